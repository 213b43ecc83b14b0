import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { collection, db, getDocs } from '#utils/db'
import { isUnsentId, keepList, deviceRows, localId, saveWaiting, sendList, type ListStore } from './device-list'
import { modules, publish } from '#utils/modules'

test('what only the device has survives a reload and is stored once', async () => {
  await withBackend({ 'categoryPositions/old': { so: 1 } })
  const kept = new Map<string, unknown>()
  const store: ListStore = { read: (key) => kept.get(key), write: (key, rows) => kept.set(key, rows) }
  const id = localId()
  kept.set('categoryPositions', [{ id, so: 2 }, { id: 'gone', so: 3 }]) // prettier-ignore
  expect(keepList('categoryPositions', [{ id: 'old', so: 1 }], store).map((row) => row.id)).toEqual([id, 'old'])

  const sent = vi.fn()
  await Promise.all([sendList('categoryPositions', sent, store), sendList('categoryPositions', sent, store)])
  expect(sent).toHaveBeenCalledOnce()
  expect(deviceRows('categoryPositions', store).some((row) => isUnsentId(row.id))).toBe(false)
  const stored = (await getDocs(collection(db, 'categoryPositions'))).docs.map((doc) => doc.data())
  expect(stored).toHaveLength(2)
  expect(stored).toContainEqual(expect.objectContaining({ so: 2, syncedFrom: 'offline' }))
})

test('a device that is full still saves what the server takes at once', async () => {
  const backend = await withBackend()
  const full: ListStore = { read: () => [], write: () => false }
  const [id] = await saveWaiting('categoryPositions', [{ so: 1 } as object], undefined, full)
  expect(backend.documents.get(`categoryPositions/${id}`)).toMatchObject({ so: 1 })
})

test('what the server refuses stays on the device, and its person hears why, once', async () => {
  await withBackend({}, { as: { uid: 'lan', hoTen: 'Lan', role: 'user' } })
  const { showToast } = modules
  const told = vi.fn()
  publish({ showToast: told })
  const rows = [{ id: localId(), so: 1 }]
  const store: ListStore = { read: () => rows, write: () => {} }
  for (let times = 0; times < 2; times++)
    expect(await sendList('categoryPositions', undefined, store)).toEqual({ sent: 0, failed: 1 })
  expect(told).toHaveBeenCalledOnce()
  publish({ showToast })
})
