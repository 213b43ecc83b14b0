import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_AUDIT } from '#records/factory-rights'
import { MATERIAL_RECEIPTS } from '#records/material-receipts'
import { MATERIALS_SETTLEMENT } from '#records/materials-settlement'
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
  expect(told()).toEqual([])
  await updateDoc(ref, { drcPercent: 38, dryWeight: 380, updatedBy: 'an' })
  await updateDoc(doc(db, MATERIALS_SETTLEMENT, 'NMVALT_2026_03'), { 'tt.b': 6, 'tt.c': 1, suaBoi: 'an' })
  await deleteDoc(ref)
  const by = { userId: 'an' }
  expect(told()).toHaveLength(3)
  expect(told()).toEqual(
    expect.arrayContaining([
      { ...by, action: 'update', docId: 'r', before: { drcPercent: 30, dryWeight: 300 } },
      { ...by, action: 'update', docId: 'NMVALT_2026_03', before: { 'tt.b': 7 } },
      { ...by, action: 'delete', docId: 'r', before: expect.objectContaining({ netWeight: 1000, drcPercent: 38 }) },
    ]),
  )
})
