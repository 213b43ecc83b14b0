import { expect, test, vi } from 'vitest'
import { cutNetwork, withBackend } from '#backend/testing'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { PRODUCTS, SAMPLES } from '#records/laboratory'
import '#utils/documents/change-stamps'
import { serverTimestamp, Timestamp } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { labList, syncLocalToFirestore } from './lists'

interface Product {
  id: string
  code: string
  checkedAt?: unknown
  group?: string
}
const codes = (rows: Product[]) => rows.map(({ code }) => code)

test('what is saved without a network stands in the list, survives the page and is stored once, as last edited', async () => {
  const backend = await withBackend({ [`${PRODUCTS}/a`]: { code: 'SVR5', group: 'SVR' } })
  const stored = () => backend.documents.list(PRODUCTS).map(({ data }) => data)
  const list = labList<Product>(PRODUCTS, { order: 'group', ascending: true })
  await list.load()
  expect(isUnsentId(await list.save({ code: 'SVR10', group: 'SVR' }))).toBe(false)
  expect(stored()).toHaveLength(2)

  cutNetwork()
  const id = await list.save({ code: 'LATEX', group: 'Latex' })
  expect(isUnsentId(id)).toBe(true)
  expect(await list.save({ code: 'LATEX HA' }, id)).toBe(id)
  expect(codes(list.rows)[0]).toBe('LATEX HA')
  expect(stored()).toHaveLength(2)

  vi.unstubAllGlobals()
  const next = labList<Product>(PRODUCTS, { order: 'group', ascending: true }) // the page is opened again
  await next.showCopy()
  expect(codes(next.rows)[0]).toBe('LATEX HA')
  await Promise.all([syncLocalToFirestore(), syncLocalToFirestore(), next.load()])
  await next.load()
  expect(codes(next.rows)).toEqual(['LATEX HA', 'SVR5', 'SVR10'])
  expect(next.rows.some((row) => isUnsentId(row.id))).toBe(false)
  expect(stored().filter(({ code }) => code === 'LATEX HA')).toHaveLength(1)
})

test('a refusal keeps nothing, and a record that another tab has sent is changed where it is now', async () => {
  const list = labList<Product>(PRODUCTS, { order: 'group' })
  await withBackend({}, { as: { uid: 'guest', role: 'auditor' } })
  await expect(list.save({ code: 'X', group: 'SVR' })).rejects.toThrow()
  expect(localStorage.getItem(`${PRODUCTS}__local`)).toBeNull()
  expect(list.rows).toEqual([])

  const backend = await withBackend()
  await list.load()
  cutNetwork()
  const id = await list.save({ code: 'SVR20', group: 'SVR' })
  vi.unstubAllGlobals()
  const other = labList<Product>(PRODUCTS)
  await syncLocalToFirestore() // as the other tab does: this list does not hear of it
  await list.save({ code: 'SVR 20' }, id)
  expect(other.rows).toEqual([])
  // A late try of the test above may still bring its record.
  const stored = backend.documents.list(PRODUCTS).filter(({ data }) => data.group === 'SVR')
  expect(stored.map(({ data }) => data.code)).toEqual(['SVR 20'])
})

test('a saved change shows its time at once, and the device keeps it for the next opening', async () => {
  await withBackend({ [`${PRODUCTS}/a`]: { code: 'SVR5', group: 'SVR' } })
  const list = labList<Product>(PRODUCTS, { order: 'group' })
  await list.load()
  await list.save({ code: 'SVR 5', checkedAt: serverTimestamp() }, 'a')
  expect(list.byId('a')?.checkedAt).toBeInstanceOf(Timestamp)
  await vi.waitFor(async () => {
    const next = labList<Product>(PRODUCTS, { order: 'group' })
    await next.showCopy()
    expect(codes(next.rows)).toContain('SVR 5')
  })
})

test('who writes over a colleague’s value in a form hears it, and takes nothing else back', async () => {
  const backend = await withBackend({ [`${PRODUCTS}/a`]: { code: 'SVR5', group: 'SVR', packing: { bales: 36 } } })
  const showToast = vi.fn()
  publish({ showToast })
  const list = labList<Product>(PRODUCTS, { order: 'group' })
  await list.load()
  const shown = { ...list.byId('a') }
  backend.documents.update(`${PRODUCTS}/a`, { code: 'SVR 5L', packing: { bales: 36, film: 'PE' } })
  await list.save({ code: 'SVR 5', packing: { bales: 30 } }, 'a', '', shown)
  expect(backend.documents.get(`${PRODUCTS}/a`)).toMatchObject({ code: 'SVR 5', packing: { bales: 30, film: 'PE' } })
  await vi.waitFor(() => expect(showToast).toHaveBeenCalledWith(expect.stringContaining('“SVR 5L”'), 'warning'))
  expect(list.byId('a')).toMatchObject({ packing: { film: 'PE' } })
})

test('what others add, change and delete is shown at once; who has a record open keeps what he was shown', async () => {
  const sample = (batchPKN: string) => ({ batchPKN, createdAt: new Date(), _syncAt: new Date() })
  const backend = await withBackend({ [`${SAMPLES}/a`]: sample('1'), [`${SAMPLES}/b`]: sample('2') })
  const list = labList<{ id: string; batchPKN: string }>(SAMPLES, { followed: true })
  const numbers = () => list.rows.map(({ batchPKN }) => batchPKN).sort()
  await list.load()
  const open = list.byId('a')
  backend.documents.commit([
    { set: `${SAMPLES}/a`, data: sample('10') },
    { set: `${SAMPLES}/c`, data: sample('3') },
  ])
  await vi.waitFor(() => expect(numbers()).toEqual(['10', '2', '3']))
  expect(open?.batchPKN).toBe('1')
  backend.documents.commit([
    { delete: `${SAMPLES}/b` },
    { set: `${TRASH_COLLECTION}/t`, data: { originalCollection: SAMPLES, originalId: 'b', deletedAt: new Date() } },
  ])
  await vi.waitFor(() => expect(numbers()).toEqual(['10', '3']))
  // Put back, it has its old stamp.
  const old = { ...sample('2'), _syncAt: new Date(0) }
  backend.documents.commit([{ set: `${SAMPLES}/b`, data: old }, { delete: `${TRASH_COLLECTION}/t` }])
  await vi.waitFor(() => expect(numbers()).toEqual(['10', '2', '3']))
})

test('what was changed without a network does not go over what a colleague stored meanwhile, and says so', async () => {
  const backend = await withBackend({ [`${PRODUCTS}/a`]: { code: 'SVR5', group: 'SVR', density: 1 } })
  const stored = () => backend.documents.get(`${PRODUCTS}/a`)
  const list = labList<Product & { density?: number }>(PRODUCTS, { order: 'group' })
  await list.load()
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false) // nothing is kept here: what waits is sent at once
  backend.documents.update(`${PRODUCTS}/a`, { code: 'SVR 5L' })
  await list.save({ code: 'SVR5', density: 2, group: 'SVR' }, 'a')
  expect(stored()).toMatchObject({ code: 'SVR 5L', density: 2 })
  await expect(list.save({ code: 'SVR 5' }, 'a')).rejects.toThrow('SVR 5L (bạn nhập SVR 5)')
  expect(stored()).toMatchObject({ code: 'SVR 5L', density: 2 })
  backend.documents.delete(`${PRODUCTS}/a`)
  await expect(list.save({ density: 3 }, 'a')).rejects.toThrow('xóa')
})
