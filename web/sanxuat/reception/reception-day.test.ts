/*
 * Drives the live receipt list of `reception-day` against an in-memory backend. Each test seeds
 * records, publishes a factory, asks for a day and waits until the shared `factoryReceipts` and
 * `reception` settle, because the listeners answer later than the call. Both are module state, so
 * the listeners and the published factory are reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { publish } from '#utils/modules'
import { factoryReceipts, loadFactoryReceipts, reception, showReceiptsOf, stopReceipts } from './reception-day'

afterEach(() => {
  stopReceipts()
  publish({ currentFactory: undefined })
})
const numbers = () => factoryReceipts.map(({ receiptNo }) => receiptNo)

test('the list follows the store, the day and the factory', async () => {
  const truck = (wexDvcs: string, importDate = '2026-02-14') => ({ importDate, wexDvcs, muNuoc: 10, source: 'WEX' })
  const typed = { date: '2026-02-14', factory: 'A3', receiptNo: 'PC1' }
  const { documents } = await withBackend({
    'harvestData/b': truck('A02'),
    'harvestData/c': truck('A01'),
    'harvestData/d': truck('A02', '2026-02-13'),
    'factoryReceipts/m': typed,
  })
  publish({ currentFactory: 'A3' })
  showReceiptsOf('2026-02-14')
  // Checked without waiting: the flag is set before `showReceiptsOf` returns.
  expect(reception.loading).toBe(true)
  await vi.waitFor(() => expect(numbers()).toEqual(['WEX-20260214-1', 'PC1']))
  documents.set('harvestData/a', truck('A02'))
  await vi.waitFor(() => expect(numbers()).toEqual(['WEX-20260214-1', 'WEX-20260214-2', 'PC1']))

  publish({ currentFactory: 'A1' })
  // The factory is read once per call, so a newly published one needs this call to take effect.
  loadFactoryReceipts()
  await vi.waitFor(() => expect(factoryReceipts.map(({ id }) => id)).toEqual(['c']))
  // The one record of this day belongs to A02, which A1 does not match: an empty list that has
  // finished loading.
  showReceiptsOf('2026-02-13')
  await vi.waitFor(() => expect([reception.loading, numbers()]).toEqual([false, []]))
})

test('what cannot be read is named, not shown as an empty day', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const partner: Person = { uid: 'p', role: 'user', claims: { userType: 'partner', partnerId: 'x' } }
  await withBackend({ 'harvestData/a': { importDate: '2026-02-14', wexDvcs: 'A02' } }, { as: partner })
  publish({ currentFactory: 'A3' })
  showReceiptsOf('2026-02-14')
  const closed = new Set(['harvestData', 'factoryReceipts'])
  await vi.waitFor(() => expect(reception).toMatchObject({ loading: false, unread: closed }))
})
