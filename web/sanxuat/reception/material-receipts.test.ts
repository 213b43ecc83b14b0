// The newest receipts stand on the page; who looks for one of last month, or takes them along in a file, needs all.
import { expect, it, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { MATERIAL_RECEIPTS } from '#records/material-receipts'
import * as excel from '#utils/papers/excel'
import { exportReceipts, loadReceipts, originOfReceipt, readOlder, receipts, receiptsOfDay } from './material-receipts'

it('has the receipts that are older than those of the page in the workbook, the newest first', async () => {
  // Month 11 is December and minute `at` counts up from midnight UTC, so number and age run
  // together: P0 is the oldest, and P109 of 01:49 the newest.
  const receiptOf = (at: number) => ({ receiptNo: `P${at}`, createdAt: new Date(Date.UTC(2026, 11, 1, 0, at)) })
  await withBackend(
    Object.fromEntries(Array.from({ length: 110 }, (_, at) => [`${MATERIAL_RECEIPTS}/${at}`, receiptOf(at)])),
  )
  await loadReceipts()
  // The page reads at most 100, so P10 to P109 are held and P0 to P9 can only come through the
  // reading of older ones.
  expect(receipts).toHaveLength(100)
  const save = vi.spyOn(excel, 'saveSheet').mockResolvedValue()
  // Both calls start a reading of their own, and the second replaces the promise that the export
  // waits for. The export has to follow whichever began last, or its rows would lack the older
  // ten.
  void readOlder() // somebody looks for one, and another one has just been saved
  void loadReceipts()
  await exportReceipts()
  expect(save.mock.calls[0]![0].slice(1).map((row) => (row as readonly unknown[])[0])).toEqual(
    Array.from({ length: 110 }, (_, at) => `P${109 - at}`),
  )
})

it('says whose latex a receipt is by the garden, also after another seller has got its former code', async () => {
  const receipt = { receiptNo: 'P1', gardenId: 'hoa', gardenCode: 'VC1', createdAt: new Date() }
  const garden = { area: 1, ownerName: 'Hòa', createdAt: new Date() }
  await withBackend({
    [`${MATERIAL_RECEIPTS}/a`]: receipt,
    'rubberGardens/hoa': { ...garden, code: 'VC9' },
    'rubberGardens/other': { ...garden, code: 'VC1' },
  })
  await loadReceipts()
  // Loading the receipts does not wait for the gardens; until they are there the code kept in the
  // receipt, VC1, is the answer.
  await vi.waitFor(() => expect(originOfReceipt(receipts[0]!)).toBe('VC9'))
})

it('knows what a colleague has typed in for the day since the list was read', async () => {
  const { documents } = await withBackend({})
  await loadReceipts()
  const receiptOf = (day: string) => ({ receiptNo: day, date: new Date(day), createdAt: new Date() })
  // Stored after the list was read, so only a fresh query for the day can find them; the second
  // one proves that it leaves out other days.
  for (const day of ['2026-12-31', '2027-01-01']) documents.set(`${MATERIAL_RECEIPTS}/${day}`, receiptOf(day))
  expect((await receiptsOfDay('2026-12-31')).map(({ receiptNo }) => receiptNo)).toEqual(['2026-12-31'])
})
