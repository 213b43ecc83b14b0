/*
 * Checks what the logs keep when a signed-in person corrects or deletes records of the factory.
 * The changes go through updateDoc and deleteDoc under that person's name, since the job passes
 * over writes that are not judged. An entry holds the former values of the telling fields that
 * were lost, or the whole record after a deletion.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_AUDIT } from '#records/factory-rights'
import { MATERIAL_RECEIPTS } from '#records/material-receipts'
import { MATERIALS_SETTLEMENT } from '#records/materials-settlement'
import { STATEMENTS } from '#records/statements'
import { AUDIT_LOG } from '#records/traceability'
import { WAREHOUSE_VOUCHERS } from '#records/warehouse-vouchers'
import { deleteDoc, db, doc, updateDoc } from '#utils/db'

test('what a receipt or a settled cell said before somebody changed it stays in the log, with his name', async () => {
  const receipt = { receiptNo: 'PN1', netWeight: 1000, drcPercent: 30, dryWeight: 300, vehicleNo: '61C-1' }
  const { documents } = await withBackend(
    {
      [`${MATERIAL_RECEIPTS}/r`]: receipt,
      [`${MATERIALS_SETTLEMENT}/NMVALT_2026_03`]: { factory: 'NMVALT', nam: 2026, thang: 3, tt: { a: 5, b: 7 } },
    },
    { as: { uid: 'an', role: 'admin' } },
  )
  const told = () =>
    documents
      .list(FACTORY_AUDIT)
      .map(({ data: { action, docId, userId, before } }) => ({ action, docId, userId, before }))
  const ref = doc(db, MATERIAL_RECEIPTS, 'r')
  await updateDoc(ref, { vehicleNo: '61C-2', updatedBy: 'an' })
  // The vehicle number is not among the telling fields of a receipt, so its correction leaves no
  // entry.
  expect(told()).toEqual([])
  // Two telling fields in one update make one entry with both former values; updatedBy is left out
  // of it.
  await updateDoc(ref, { drcPercent: 38, dryWeight: 380, updatedBy: 'an' })
  // Cells of a map are compared one by one. tt.b loses its 7; tt.c is new and replaces nothing, so
  // it is not in the entry.
  await updateDoc(doc(db, MATERIALS_SETTLEMENT, 'NMVALT_2026_03'), { 'tt.b': 6, 'tt.c': 1, suaBoi: 'an' })
  await deleteDoc(ref)
  const by = { userId: 'an' }
  expect(told()).toHaveLength(3)
  // The entries lie under new ids, so their order is not relied on. The deleted receipt is logged
  // as it last stood, with the corrected 38 and not the first 30.
  expect(told()).toEqual(
    expect.arrayContaining([
      { ...by, action: 'update', docId: 'r', before: { drcPercent: 30, dryWeight: 300 } },
      { ...by, action: 'update', docId: 'NMVALT_2026_03', before: { 'tt.b': 7 } },
      { ...by, action: 'delete', docId: 'r', before: expect.objectContaining({ netWeight: 1000, drcPercent: 38 }) },
    ]),
  )
})

test('a voucher is corrected freely, and the number of a filed statement written over: the log has what stood there', async () => {
  const voucher = {
    code: 'PK1',
    type: 'out',
    product: 'SVR3L',
    factory: 'A1',
    date: new Date('2026-12-30'),
    quantity: 4800,
  }
  const { documents } = await withBackend(
    {
      [`${WAREHOUSE_VOUCHERS}/v`]: { ...voucher, batchNo: '166', notes: 'x' },
      [`${STATEMENTS}/d`]: { status: 'submitted', diId: 'di' },
    },
    { as: { uid: 'an', role: 'admin' } },
  )
  const change = (fields: object) => updateDoc(doc(db, WAREHOUSE_VOUCHERS, 'v'), { ...fields, updatedBy: 'an' })
  await change({ notes: 'y' })
  // One entry for the batch number and one for the deletion make the two expected below; the notes
  // before them made none.
  await change({ batchNo: '98765' })
  await deleteDoc(doc(db, WAREHOUSE_VOUCHERS, 'v'))
  // The first number overwrites nothing and is not logged; the second replaces 25FR1. This goes to
  // the log of the traceability, so the factory's count stays at two.
  for (const euReferenceNumber of ['25FR1', '25FR2'])
    await updateDoc(doc(db, STATEMENTS, 'd'), { euReferenceNumber, updatedBy: 'an' })
  const told = (log: string) => documents.list(log).map(({ data: { userId, before } }) => ({ userId, before }))
  expect(told(FACTORY_AUDIT)).toHaveLength(2)
  expect(told(FACTORY_AUDIT)).toContainEqual({ userId: 'an', before: { batchNo: '166' } })
  expect(told(AUDIT_LOG)).toEqual([{ userId: 'an', before: { euReferenceNumber: '25FR1' } }])
})
