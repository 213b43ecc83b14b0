import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FERTILISER_HISTORY, FERTILISER_RECEIPTS } from '#records/fertiliser'
import { load, year } from './programme'
import { receiptEntry } from './receipt-entry'

test('a voucher that waits for a line stays in the balance of its year, and arrives once with its line in the history', async () => {
  const { documents } = await withBackend()
  const by = { createdBy: 'tester', createdByName: 'An' }
  const voucher = { nam: 2027, loai: 'nhap' as const, doi: 'VA', ngay: '2026-12-30', kg: [5000, 0, 0, 0], ...by }
  const line = { nam: 2027, loai: 'nhap', doi: 'VA', by: 'tester', byName: 'An' }
  const waits = vi.spyOn(receiptEntry, 'waiting').mockResolvedValue([{ ...voucher, id: 'a', line }])
  await load(2027, true)
  expect(year.receipts).toMatchObject([{ id: 'a', kg: [5000, 0, 0, 0] }])
  await load(2026, true)
  expect(year.receipts).toEqual([])

  for (const _answerGotLost of [1, 2]) await receiptEntry.save({ ...voucher, id: 'a', line }, { title: 'Phiếu' })
  await load(2027, true)
  expect(year.receipts).toHaveLength(1)
  waits.mockRestore()
  expect(documents.list(FERTILISER_RECEIPTS)).toMatchObject([{ data: voucher }])
  expect(documents.list(FERTILISER_HISTORY)).toHaveLength(1)
})
