import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc } from '#utils/db'
import { correctReceipt } from './receipt-correction'

test('two people correct one receipt: each keeps what the other changed, and the dry weight follows both', async () => {
  const stored = { vehicleNo: '61C-1', netWeight: 1000, drcPercent: 30, dryWeight: 300 }
  const { documents } = await withBackend({ 'factoryReceipts/r': stored })
  const ref = doc(db, 'factoryReceipts/r')
  const by = { updatedBy: 'tester' }
  await correctReceipt(ref, { netWeight: 2000, dryWeight: 600 }, by)
  await correctReceipt(ref, { drcPercent: 40, dryWeight: 400 }, by) // as the second form still reckons
  expect(documents.get('factoryReceipts/r')).toEqual({
    ...stored,
    ...by,
    netWeight: 2000,
    drcPercent: 40,
    dryWeight: 800,
  })
  documents.delete('factoryReceipts/r')
  await expect(correctReceipt(ref, { drcPercent: 40 }, by)).rejects.toThrow('người khác xóa')
})
