import { Bytes, deleteDoc, doc, getDoc, serverTimestamp, setDoc, updateDoc } from 'firebase/firestore'
import { expect, test } from 'vitest'
import type { Data } from '#backend/contract'
import { fromFields, toFields } from '#backend/documents/plain'
import { withBackend } from '#backend/testing'
import { db } from '#utils/db'
import { typedData } from './kinds'

test('a record in which another program left null or 0 for a list, or a time for a day, can be corrected and stops no job', async () => {
  const path = 'eudrFinishedLots/old'
  const day = new Date('2026-03-02')
  const lot = { factory: 'A1', productionDate: day, blendingRefs: null, hoBanh: 0, plotCodes: [null, 'L1'] }
  const { documents, runJob } = await withBackend({
    [path]: lot,
    'categoryPersonnel/old': { email: 7, roles: null },
  })
  await updateDoc(doc(db, path), { notes: 'đã xem' })
  expect(fromFields(documents.store.read(path)!.fields)).toEqual({ ...lot, notes: 'đã xem' })
  expect(documents.get(path)).toEqual({
    factory: 'A1',
    productionDate: '2026-03-02',
    plotCodes: ['L1'],
    notes: 'đã xem',
  })
  for (const name of ['material balance', 'laboratory rights', 'guard-shifts']) await runJob(name)
  const typed = (collection: string, data: Data) => typedData({ path: `${collection}/a`, fields: toFields(data) })
  const container = { containerCode: 7, lotIds: 'old', lotEntries: 'x', totalBales: 5 }
  expect(typed('eudrContainers', container)).toEqual({ containerCode: '7', lotIds: ['old'], totalBales: 5 })
  const person = {
    team: {},
    phone: ['09'],
    assignments: { 0: { positionId: 'p' } },
    appRolesCache: { vpp: { roles: {} } },
  }
  expect(typed('categoryPersonnel', person)).toEqual({
    assignments: [{ positionId: 'p' }],
    appRolesCache: { vpp: {} },
  })
})

test('a value of another kind than the records hold stops no page: it is not stored; an old one stays', async () => {
  const old = { vehicleRefs: 7, plotCodes: { 0: null, 1: 'L1' }, allocations: [null], totalWeight: 5, note: { a: 1 } }
  const { documents } = await withBackend({ 'eudrBlending/old': old })
  // Pages get it as they can show it.
  expect((await getDoc(doc(db, 'eudrBlending/old'))).data()).toEqual({
    plotCodes: ['L1'],
    allocations: [],
    totalWeight: 5,
  })
  const tank = { factory: 'A1', date: '2026-03-02', drc: 27.5, vehicleRefs: [], plotCodes: ['L1'] }
  const wrong: [more: object, words: string][] = [
    [{ vehicleRefs: 7 }, 'vehicleRefs: không phải là danh sách'],
    [{ vehicleRefs: Bytes.fromUint8Array(new Uint8Array(2)) }, 'vehicleRefs: không phải là danh sách'],
    [{ vehicleRefs: [null] }, 'vehicleRefs 1: không phải là nhóm mục'],
    [{ allocations: [{ deliveryId: { a: 1 } }] }, 'allocations 1.deliveryId: không phải là chữ'],
    [{ totalWeight: Number.NaN }, 'totalWeight: không phải là số'],
    [{ plotCodes: {} }, 'plotCodes: không phải là danh sách'],
    [{ binCategory: 'khac' }, 'binCategory: không có "khac"'],
    [{ sourceType: 'constructor' }, 'sourceType: không có "constructor"'],
  ]
  for (const [more, words] of wrong)
    await expect(setDoc(doc(db, 'eudrBlending/new'), { ...tank, ...more }), words).rejects.toThrow(words)
  await expect(setDoc(doc(db, 'cansanluong_config/doi_managers'), { map: { an: 5 } })).rejects.toThrow('map.an')
  const unreadable = { techParams: { drc: [{ toString: 'x' }] } } // every page that shows it would fail
  await expect(setDoc(doc(db, 'productionBatches/new'), unreadable)).rejects.toThrow('techParams.drc')
  await setDoc(doc(db, 'eudrBlending/new'), tank)
  await updateDoc(doc(db, 'eudrBlending/old'), { note: 'đã xem', vehicleRefs: 8 })
  expect(documents.get('eudrBlending/old')).toMatchObject({ note: 'đã xem', plotCodes: ['L1'] })
})

test('a text is as long as somebody types it, and administrators delete what lies on everybody’s telephone', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'binh', role: 'user' } })
  const alert = doc(db, 'garden_alerts/a')
  const report = { status: 'active', createdBy: 'binh', createdAt: serverTimestamp() }
  for (const name of ['note', 'description'])
    await expect(setDoc(alert, { ...report, [name]: 'x'.repeat(900_000) })).rejects.toThrow('dài hơn')
  await setDoc(alert, { ...report, note: 'Cây gãy đổ. '.repeat(1000) })
  await expect(deleteDoc(alert)).rejects.toThrow()

  documents.set('giamsatMuEntries/a', { ngay: '2026-12-30' })
  documents.update('categoryPersonnel/binh', { role: 'admin' })
  for (const path of ['garden_alerts/a', 'giamsatMuEntries/a']) await deleteDoc(doc(db, path))
})
