/*
 * Runs loads, writes and deletions against a stubbed back end, with the copies in `localStorage`.
 * Messages are gathered in `toasts`, which tells a silent fallback from a reported failure. The
 * tests lean on `beforeEach` for empty storage and fresh mocks, as copies and queued answers would
 * otherwise reach the next test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { CRUDService } from './crud-service'

const service = { getDocs: vi.fn(), getDoc: vi.fn(), createDoc: vi.fn(), updateDoc: vi.fn(), deleteDoc: vi.fn() }
let toasts: string[] = []

beforeEach(() => {
  localStorage.clear()
  toasts = []
  for (const one of Object.values(service)) one.mockReset().mockResolvedValue(undefined)
  for (const kind of ['warn', 'error', 'debug'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
  vi.stubGlobal('FirestoreService', service)
  vi.stubGlobal('showToast', (message: string) => toasts.push(message))
  vi.stubGlobal('currentUser', { uid: 'u1' })
})

test('a list is served from its copy for five minutes, and from an old one when the back end fails', async () => {
  const load = (options = {}) => CRUDService.load('tests', { factory: true, ...options })
  // Without fake timers this fixes only the date; real timers go on running.
  vi.setSystemTime('2026-02-14T01:00:00Z')
  vi.stubGlobal('currentFactory', 'A1')
  service.getDocs.mockResolvedValueOnce([{ id: 'a' }])
  expect(await load()).toEqual([{ id: 'a' }])
  expect(await load()).toEqual([{ id: 'a' }])
  expect(service.getDocs).toHaveBeenCalledTimes(1)

  // Another factory, another condition, another day: each its own list.
  service.getDocs.mockImplementation(async (_, query) => [{ id: JSON.stringify(query) }])
  // The mock returns the query itself as the id, so four different ids show that no list came from
  // another's copy.
  const ids = new Set<string>()
  vi.stubGlobal('currentFactory', 'A2')
  for (const list of [
    await load(),
    await load({ where: [['ok', '==', true]] }),
    await CRUDService.loadByDate('tests', 'date', '2026-02-14'),
    await CRUDService.loadByDate('tests', 'date', '2026-02-13'),
  ])
    ids.add(list[0]!.id)
  expect(ids.size).toBe(4)

  vi.stubGlobal('currentFactory', 'A1')
  // Exactly 300 000 ms have passed, and a copy must be younger than that to be served at once, so
  // the back end is asked first.
  vi.setSystemTime('2026-02-14T01:05:00Z')
  service.getDocs.mockRejectedValue(new Error('offline'))
  expect(await load()).toEqual([{ id: 'a' }])
  expect(toasts).toEqual([])
  vi.stubGlobal('currentUser', { id: 'u2' }) // somebody else on this device
  expect(await load()).toEqual([])
  expect(toasts).toEqual(['Lỗi tải dữ liệu: offline'])
  vi.useRealTimers()
})

test('a write makes the copies old, and its outcome does not depend on what follows', async () => {
  for (const key of ['tests', 'tests_A1', 'mine', 'testsOther']) localStorage.setItem(key, '{}')
  service.createDoc.mockResolvedValue('')
  const onSuccess = () => {
    throw new Error('later')
  }
  // The id is made before the write, so the empty answer of `createDoc` does not matter, and what
  // `onSuccess` throws is only logged.
  const id = await CRUDService.save('tests', { a: 1 }, null, { cacheKey: 'mine', onSuccess })
  expect(service.createDoc).toHaveBeenCalledWith('tests', { a: 1 }, id)
  // `testsOther` stays: a key goes if it is the collection's name, starts with that name and an
  // underscore, or is the given `cacheKey`.
  expect(Object.keys(localStorage)).toEqual(['testsOther'])
  service.updateDoc.mockRejectedValue(new Error('refused'))
  expect(await CRUDService.save('tests', { a: 1 }, 'x')).toBeNull()
  expect(toasts).toEqual(['Thêm mới thành công!', 'Lỗi: refused'])
})

test('nothing is deleted when the person says no', async () => {
  // Not awaited yet: the promise settles only once the dialog is answered.
  const answer = CRUDService.remove('tests', 'x')
  document.querySelector<HTMLElement>('[role=alertdialog] .btn-outline-secondary')!.click()
  expect(await answer).toBe(false)
  expect(service.deleteDoc).not.toHaveBeenCalled()
  expect(await CRUDService.remove('tests', 'x', { confirm: false })).toBe(true)
  expect(toasts).toEqual(['Đã xóa thành công!'])
})
