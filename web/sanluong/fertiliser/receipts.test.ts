/*
 * Checks the way of a voucher that is stored late, from the waiting list to the database, against
 * a test backend. The first test loads two years while the voucher waits, then saves it twice and
 * counts what was stored. The second puts a colleague's voucher in the database first and expects
 * a warning once the own one is saved.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FERTILISER_HISTORY, FERTILISER_RECEIPTS } from '#records/fertiliser'
import { publish } from '#utils/modules'
import { loadYear, programme } from './programme'
import { receiptEntry } from './receipt-entry'

test('a voucher that waits for a network stays in the balance of its year, and arrives once with its line in the history', async () => {
  const { documents } = await withBackend()
  const by = { createdBy: 'tester', createdByName: 'An' }
  const voucher = { nam: 2027, loai: 'nhap' as const, doi: 'VA', ngay: '2026-12-30', kg: [5000, 0, 0, 0], ...by }
  const line = { nam: 2027, loai: 'nhap', doi: 'VA', by: 'tester', byName: 'An' }
  // Stands in for the device's waiting list, so that loadYear finds a voucher the database does
  // not have yet.
  const waits = vi.spyOn(receiptEntry, 'waiting').mockResolvedValue([{ ...voucher, id: 'a', line }])
  await loadYear(2027, true)
  expect(programme.receipts).toMatchObject([{ id: 'a', kg: [5000, 0, 0, 0] }])
  // The voucher is dated in 2026 but has `nam` 2027: the year it is booked to decides, not its
  // day.
  await loadYear(2026, true)
  expect(programme.receipts).toEqual([])

  // The answer of the first one got lost.
  for (const _ of [1, 2]) await receiptEntry.save({ ...voucher, id: 'a', line }, { title: 'Phiếu' })
  await loadYear(2027, true)
  expect(programme.receipts).toHaveLength(1)
  waits.mockRestore()
  expect(documents.list(FERTILISER_RECEIPTS)).toMatchObject([{ data: voucher }])
  expect(documents.list(FERTILISER_HISTORY)).toHaveLength(1)
})

test('a voucher that a colleague entered while this phone had no network is told when it arrives', async () => {
  const voucher = { nam: 2027, loai: 'nhap' as const, doi: 'VA', ngay: '2026-12-30', soPhieu: 'PX-12' }
  await withBackend({ [`${FERTILISER_RECEIPTS}/theirs`]: { ...voucher, kg: [500, 0, 0, 0], createdByName: 'Bình' } })
  const tell = vi.fn()
  publish({ showToast: tell })
  const line = { nam: 2027, loai: 'nhap', doi: 'VA', by: 'tester', byName: 'An' }
  const mine = {
    ...voucher,
    id: 'mine',
    soPhieu: 'px-12',
    kg: [550, 0, 0, 0],
    createdBy: 'tester',
    createdByName: 'An',
  }
  // Weights differ and the numbers differ in letter case, so the match has to come from the
  // number.
  await receiptEntry.save({ ...mine, line, unseen: true }, { title: 'Phiếu' })
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith(expect.stringContaining('(Bình nhập)'), 'warning'))
})
