import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'

test('the back end judges the lots of a container, and with them its contract, whatever a page says', async () => {
  const { documents } = await withBackend({
    'eudrFinishedLots/l': { code: '7', totalBales: 10, declaredSource: { plotCodes: ['nowhere'] } },
    'eudrOrders/o': { orderCode: 'HD', channel: 'standard' },
  })
  const told = (path: string) => documents.get(path)!.compliance
  await setDoc(doc(db, 'eudrContainers/c'), {
    containerCode: 'C',
    orderId: 'o',
    publicTraceGeo: false,
    lotIds: ['l'],
    lotEntries: [{ lotId: 'l', bales: 10, weight: 0 }],
    compliance: { ok: true, badCount: 0 },
  })
  expect([told('eudrContainers/c'), told('eudrOrders/o')]).toEqual([
    { ok: false, badCount: 1 },
    { ok: false, badCount: 1 },
  ])
  await updateDoc(doc(db, 'eudrOrders/o'), { compliance: { ok: true, badCount: 0 } })
  expect(told('eudrOrders/o')).toEqual({ ok: false, badCount: 1 })
  await updateDoc(doc(db, 'eudrOrders/o'), { containerIds: ['c'] })
  await deleteDoc(doc(db, 'eudrContainers/c'))
  expect(documents.get('eudrOrders/o')).toMatchObject({ compliance: { empty: true }, containerIds: [] })
})
