import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_ASSIGNMENTS, LAB_EQUIPMENT, SAMPLES, TESTS_SVR } from '#records/laboratory'
import { TEST_CHANGES } from '#records/laboratory-audit'
import { CALIBRATION_LIST } from '#records/laboratory-calibration'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import type { TestSheet } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import { addDays, showDay, today } from '#utils/dates'
import { db, deleteDoc, doc, serverTimestamp, setDoc, updateDoc, writeBatch } from '#utils/db'

const path = `${TESTS_SVR}/svr_CB_20260512`
const row = (sampleNo: number, m2: number, more = {}) => ({
  lot: '91',
  sampleNo,
  m0: 10,
  m1: 20,
  m2,
  result: Math.round((m2 - 20) * 100_000) / 10_000,
  testers: { lan: 'Lan' },
  ...more,
})
const assigned = { userId: 'lan', svrIndicators: { CB: 'chinh' } }

async function start(assignment: object = assigned) {
  vi.spyOn(console, 'info').mockReturnValue()
  const sheet = { indicator: 'CB', testDate: '2026-05-12', rows: [row(1, 20.001), row(2, 20.002)] }
  return withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: assignment,
      [path]: sheet,
    },
    { as: { uid: 'lan', name: 'Lan', role: 'user', department: 'lab' } },
  )
}
const refused = expect.objectContaining({ code: 'permission-denied' })

test('past the page nobody stores what cannot be measured, signs for another, or changes a value without its entry', async () => {
  const backend = await start()
  const sheet = doc(db, path)
  const write = (...rows: object[]) => updateDoc(sheet, { rows, trimReason: String(Math.random()) })
  const kept = [row(1, 20.001), row(2, 20.002)]
  await expect(write(...kept, row(3, 19.99))).rejects.toThrow('Lô 91, mẫu 3: Tạp chất (%): từ 0 đến 100')
  await expect(write(...kept, row(3, 20.003, { m0: { toString: 'x' } }))).rejects.toThrow('số hoặc chữ')
  await expect(write(...kept, row(3, 20.05, { result: 0.01 }))).rejects.toThrow('không khớp số đọc')
  for (const testers of [{ an: 'An' }, {}])
    await expect(write(...kept, row(3, 20.003, { testers }))).rejects.toEqual(refused)
  // One's name stays with what one has measured, and a colleague's is not taken over.
  for (const testers of [{}, { lan: 'Lan', an: 'An' }])
    await expect(write({ ...kept[0], testers }, kept[1]!)).rejects.toEqual(refused)
  const ahead = { indicator: 'CB', testDate: '2026-05-13', rows: [], submittedBy: 'lan', submittedByName: 'Lan' }
  await expect(setDoc(doc(db, TESTS_SVR, 'svr_CB_20260513'), ahead)).rejects.toThrow('chưa có kết quả')
  await expect(updateDoc(sheet, { testDate: '2025-05-12' })).rejects.toEqual(refused) // where nothing was published
  await updateDoc(sheet, { tester: 'Lan' })
  await expect(updateDoc(sheet, { tester: '' })).rejects.toEqual(refused) // older rows name nobody else
  // Nor do readings lose their name by way of a row that does not count yet.
  await expect(write(...kept, row(3, 20.003, { testers: {}, archived: true }))).rejects.toEqual(refused)
  await write(...kept, row(3, 20.003, { testers: {}, generated: true }))
  await expect(write(...kept, row(3, 20.003, { testers: {} }))).rejects.toEqual(refused)
  await write(...kept, row(3, 20.003))

  for (const rows of [
    [row(1, 20.003), kept[1]!, row(3, 20.003)],
    [kept[0]!, kept[1]!],
    [row(9, 20.001), kept[1]!, row(3, 20.003)],
  ])
    await expect(write(...rows)).rejects.toThrow('có lý do')
  const entry = (field: string, oldValue: unknown, newValue: unknown, more = {}) => ({
    userId: 'lan',
    collection: TESTS_SVR,
    docId: 'svr_CB_20260512',
    indicator: 'CB',
    testDate: '2026-05-12',
    lot: '91',
    sampleNo: 1,
    field,
    oldValue,
    newValue,
    reason: 'Cân lại',
    timestamp: serverTimestamp(),
    ...more,
  })
  const explained = (...entries: object[]) => {
    const batch = writeBatch(db)
    batch.update(sheet, { rows: [row(1, 20.003), kept[1], row(3, 20.003)] })
    for (const [at, one] of entries.entries()) batch.set(doc(db, TEST_CHANGES, `e${at}`), one)
    return batch.commit()
  }
  const weighed = entry('m2', 20.001, 20.003)
  const late = entry('result', 0.01, 0.03, { timestamp: new Date('2099-01-01') }) // it would hide all others
  await expect(explained(weighed, late)).rejects.toEqual(refused)
  // People look for it by the day of its sheet, and see the address where there is no name.
  const result = (more: object) => entry('result', 0.01, 0.03, more)
  for (const other of [{ testDate: '2020-05-12' }, { userName: '', userEmail: 'an@example.com' }])
    await expect(explained(weighed, result(other))).rejects.toEqual(refused)
  await expect(explained(weighed, result({ timestampLocal: '2020-05-12T07:00:00Z' }))).rejects.toThrow('đồng hồ')
  await expect(setDoc(doc(db, TEST_CHANGES, 'alone'), weighed)).rejects.toEqual(refused)
  for (const other of [[], [entry('result', 0.01, 0.03, { reason: ' ' })], [entry('result', 0.01, 0.02)]])
    await expect(explained(weighed, ...other)).rejects.toThrow('có lý do')
  await explained(weighed, entry('result', 0.01, 0.03))
  expect(backend.documents.get(path)!.rows).toMatchObject([{ m2: 20.003 }, {}, {}])
})

test('what a sheet says of the instruments of published lots stays; what was left open is filled in', async () => {
  const backend = await start()
  const run = (lot: string, equipNames: string[], end = '') => ({ lots: [lot], equipNames, times: { say: { end } } })
  backend.documents.commit([
    { set: `${PUBLISHED_LOTS}/2026`, data: { lots: { 91: { report: '2026-05-10' } } } },
    { update: path, data: { equipAssignments: [run('91', ['Cân 01']), run('92', ['Cân 01'])] } },
  ])
  const say = (...equipAssignments: object[]) => updateDoc(doc(db, path), { equipAssignments })
  await expect(say(run('91', ['Cân 02']), run('92', ['Cân 01']))).rejects.toThrow('Lô 91 đã công bố')
  await expect(say(run('92', ['Cân 01']))).rejects.toThrow('Lô 91 đã công bố')
  await say(run('91', ['Cân 01'], '09:30'), run('92', ['Cân 02']))

  // Chosen by a page that did not look at its certificate.
  backend.documents.commit([
    { set: `${CALIBRATION_LIST}/can`, data: { year: 2026, tenThietBi: 'Cân 03', soHieu: 'CB-03', ketLuan: 'PH' } },
    { set: `${LAB_EQUIPMENT}/can`, data: { code: 'CB-03', nextCalibDate: '2026-05-01' } },
  ])
  await say(run('91', ['Cân 01'], '09:30'), run('92', ['Cân 03']))
  await backend.settled()
  const warnings = () => backend.documents.get<TestSheet>(path)!.equipAssignments!.map((one) => one.warnings)
  const overdue = { 'Cân 03': 'quá hạn hiệu chuẩn từ 01/05/2026' }
  expect(warnings()).toEqual([undefined, overdue])
  // Calibrated since, it was overdue all the same.
  backend.documents.update(`${LAB_EQUIPMENT}/can`, { nextCalibDate: '2027-05-20' })
  await say(run('91', ['Cân 01'], '09:30'), run('92', ['Cân 03'], '10:00'))
  await backend.settled()
  expect(warnings()).toEqual([undefined, overdue])
})

test('a certificate that comes after the test takes back what its sheet said; one of another device does not stay', async () => {
  const backend = await start()
  const [device, day] = [`${LAB_EQUIPMENT}/can`, today()]
  const [due, calibrated] = [addDays(day, -5), addDays(day, -9)]
  const late = { warnings: { 'Cân 03': `quá hạn hiệu chuẩn từ ${showDay(due)}`, 'Lò 1': 'hỏng' } }
  const before = { calibDate: addDays(day, -300), nextCalibDate: due }
  const runs = [{ lots: ['92'], equipNames: ['Cân 03', 'Lò 1'], ...late }]
  backend.documents.commit([
    { set: `${CALIBRATION_LIST}/can`, data: { year: 2026, tenThietBi: 'Cân 03', soHieu: 'CB-03' } },
    { set: device, data: { code: 'CB-03', ...before } },
    { update: path, data: { testDate: day, equipAssignments: runs } },
  ])
  const said = async (more: object) => {
    backend.documents.update(device, more)
    await backend.settled()
    return backend.documents.get<TestSheet>(path)!.equipAssignments![0]!.warnings
  }
  expect(await said({ calibDate: calibrated, nextCalibDate: addDays(day, 350) })).toEqual({ 'Lò 1': 'hỏng' })
  expect(await said(before)).toEqual(late.warnings)
  expect(await said({ calibDate: addDays(day, 1), nextCalibDate: addDays(day, 360) })).toEqual(late.warnings)

  // A certificate of another device said that it had failed; its own check of the day before did, too.
  const failed = [{ ...runs[0], warnings: { 'Cân 03': 'không phù hợp' } }]
  const fit = { khongDat: false, calibDate: calibrated, nextCalibDate: addDays(day, 350) }
  for (const [found, left] of [
    ['Đạt', undefined],
    ['Không đạt', failed[0]!.warnings],
  ] as const) {
    const check = { equipId: 'can', loai: 'kiemtra', ngay: addDays(day, -1), ketQua: found }
    backend.documents.commit([
      { set: `${EQUIPMENT_RECORDS}/check`, data: check },
      { update: path, data: { equipAssignments: failed } },
      { update: device, data: { khongDat: true, calibDate: day } },
    ])
    await backend.settled()
    expect(await said(fit)).toEqual(left)
  }
})

test('sheets of the days since an instrument failed say so, though the paper came a week later', async () => {
  const backend = await start()
  const day = addDays(today(), -3)
  const sheet = (days: number) => `${TESTS_SVR}/${days}`
  backend.documents.commit([
    { set: `${CALIBRATION_LIST}/can`, data: { year: 2026, tenThietBi: 'Cân 03', soHieu: 'CB-03' } },
    { set: `${LAB_EQUIPMENT}/can`, data: { code: 'CB-03' } },
    ...[-1, 1].map((days) => ({
      set: sheet(days),
      data: { testDate: addDays(day, days), equipAssignments: [{ lots: ['92'], equipNames: ['Cân 03'] }] },
    })),
  ])
  const unfit = { 'Cân 03': 'không phù hợp' }
  const said = async (ngay: string, more = {}) => {
    const record = { equipId: 'can', loai: 'hieuchuan', ngay, ketQua: 'Không đạt', ...more }
    backend.documents.set(`${EQUIPMENT_RECORDS}/paper`, record)
    await backend.settled()
    return [-1, 1].map((days) => backend.documents.get<TestSheet>(sheet(days))!.equipAssignments![0]!.warnings)
  }
  expect(await said(addDays(day, -2))).toEqual([unfit, unfit]) // a slip
  expect(await said(day)).toEqual([undefined, unfit])
  expect(await said(day, { equipId: 'other' })).toEqual([undefined, undefined])
  expect(await said(day, { loai: 'kiemtra' })).toEqual([undefined, unfit])
})

test('who only sees the page writes nothing; an entry of the trash ends when its record stands again', async () => {
  const backend = await start({ userId: 'an' })
  await expect(updateDoc(doc(db, path), { rows: [row(1, 20.001, { grade: 'x' }), row(2, 20.002)] })).rejects.toEqual(
    refused,
  )
  backend.documents.set(`${LAB_ASSIGNMENTS}/a`, assigned)
  const originalData = { indicator: 'CB', testDate: '2026-05-13', rows: [row(1, 20.001)] }
  backend.documents.set(`${TRASH_COLLECTION}/t`, { originalCollection: TESTS_SVR, originalId: 'old', originalData })
  const entry = doc(db, TRASH_COLLECTION, 't')
  await setDoc(doc(db, TESTS_SVR, 'old'), { ...originalData, rows: [] })
  await expect(deleteDoc(entry)).rejects.toEqual(refused)
  await setDoc(doc(db, TESTS_SVR, 'old'), originalData)
  await deleteDoc(entry)
  // Of what stays there is no copy to bring it back by.
  const copy = { originalCollection: TESTS_SVR, originalId: 'old', originalData, deletedBy: 'lan' }
  await expect(setDoc(doc(db, TRASH_COLLECTION, 'kept'), copy)).rejects.toEqual(refused)

  // An older sheet comes back over a newer one, as it was: also a colleague's readings, and what nobody would take today.
  const older = { ...originalData, rows: [{ lot: '91', sampleNo: 2, result: -1, testers: { an: 'An' } }] }
  backend.documents.set(`${TRASH_COLLECTION}/t`, {
    originalCollection: TESTS_SVR,
    originalId: 'old',
    originalData: older,
  })
  const over = { ...older, rows: [row(1, 20.001), ...older.rows] }
  await setDoc(doc(db, TESTS_SVR, 'old'), over)
  backend.documents.delete(`${TRASH_COLLECTION}/t`)
  await expect(setDoc(doc(db, TESTS_SVR, 'other'), over)).rejects.toThrow('từ 0 đến 100')
})

test('a stored result counts until somebody says why not: no mark, second row, second sheet or other lot takes its place', async () => {
  const sample = (batchPKN: string) => ({ batchPKN, sampleDate: '2026-05-10', prepDate: '2026-05-12', grade: 'SVR 3L' })
  const backend = await start()
  const measured = row(1, 20.05, { testers: { an: 'An' } })
  backend.documents.commit([
    { set: `${SAMPLES}/91`, data: sample('91') },
    { set: `${SAMPLES}/92`, data: sample('92') },
    { update: path, data: { rows: [measured, row(2, 20.002, { lot: '92' }), { lot: '91', sampleNo: 3 }] } },
  ])
  const [failed, good, empty] = backend.documents.get(path)!.rows as [object, object, object]
  const sheet = doc(db, path)
  const say = (rows: object[]) => updateDoc(sheet, { rows, trimReason: String(Math.random()) })
  await expect(say([{ ...failed, archived: true }, good, empty])).rejects.toThrow('đã có kết quả')
  await expect(say([{ ...failed, generated: true }, good, empty])).rejects.toThrow('đã có kết quả')
  await expect(say([row(0, 20.001), failed, good, empty])).rejects.toThrow('đếm từ 1')
  for (const twice of [row(1, 20.001), good])
    await expect(say([twice, failed, good, empty])).rejects.toThrow('hai dòng kết quả')
  const swapped = [{ ...failed, lot: '92' }, { ...good, lot: '91' }, empty]
  const batch = writeBatch(db)
  batch.update(sheet, { rows: swapped })
  batch.update(doc(db, SAMPLES, '91'), { preparer: 'Lan' }) // some sample, as when lots are numbered anew
  await expect(batch.commit()).rejects.toEqual(refused)
  // Nor does a colleague's result stand for another lot, too.
  const copied = writeBatch(db)
  const copy = row(2, 20.05, { lot: '92', testers: { an: 'An' } })
  copied.update(sheet, { rows: [failed, good, empty, copy] })
  copied.update(doc(db, SAMPLES, '91'), { preparer: 'An' })
  await expect(copied.commit()).rejects.toEqual(refused)

  const other = (id: string, testDate: string, ...rows: object[]) =>
    setDoc(doc(db, TESTS_SVR, id), { indicator: 'CB', testDate, rows })
  await expect(other('a', '2026-05-12', row(1, 20.001))).rejects.toEqual(refused)
  await expect(other('svr_CB_20260513', '2026-05-13', row(1, 20.001))).rejects.toThrow('ở phiếu ngày 12/05/2026')
  const binned = {
    originalCollection: TESTS_SVR,
    originalId: 'svr_CB_20260513',
    originalData: { rows: [] as object[] },
  }
  backend.documents.set(`${TRASH_COLLECTION}/t`, binned)
  await expect(other('svr_CB_20260513', '2026-05-13', row(1, 20.001))).rejects.toThrow('ở phiếu ngày 12/05/2026')
  // By way of the bin: the sheet of another day, and a row that did not count there.
  binned.originalData = { rows: [row(1, 20.001, { archived: true })] }
  backend.documents.set(`${TRASH_COLLECTION}/t`, binned)
  await expect(other('svr_CB_20260513', '2026-05-12', row(1, 20.001))).rejects.toEqual(refused)
  await expect(other('svr_CB_20260513', '2026-05-13', row(1, 20.001))).rejects.toThrow('ở phiếu ngày 12/05/2026')
  // Its number was given to another lot since.
  const lot = (batchNM: string) => ({ batchPKN: '95', batchNM, factory: 'A1', sampleDate: '2026-05-12' })
  const ofLot = row(1, 20.001, { lot: '95' })
  const [deletedAt, createdAt] = [new Date('2026-05-14T01:00:00Z'), new Date('2026-05-14T02:00:00Z')]
  const name95 = 'svr_CB_20260514'
  const original95 = {
    indicator: 'CB',
    testDate: '2026-05-14',
    rows: [ofLot, { ...ofLot, sampleNo: 2, testers: { an: 'An' } }],
  }
  const entry = `${TRASH_COLLECTION}/sheet`
  backend.documents.set(entry, { ...binned, originalId: name95, originalData: original95, deletedAt })
  const restore = () =>
    writeBatch(db)
      .set(doc(db, TESTS_SVR, name95), original95)
      .delete(doc(db, entry))
      .commit()
  backend.documents.set(`${TRASH_COLLECTION}/sample`, { originalCollection: SAMPLES, originalData: lot('5') })
  backend.documents.set(`${SAMPLES}/again`, { ...lot('7'), createdAt })
  await expect(restore()).rejects.toThrow('nay là của lô NM 7')
  await expect(other(name95, '2026-05-14', ...original95.rows)).rejects.toThrow('nay là của lô NM 7')
  // Who measures that one may find the same, also where a colleague had found it.
  await other(name95, '2026-05-14', ofLot, { ...ofLot, sampleNo: 2 })
  backend.documents.delete(`${TESTS_SVR}/${name95}`)
  backend.documents.set(`${SAMPLES}/again`, { ...lot('5'), createdAt })
  await restore()
  // The same, when its sample was prepared anew, and one more that was tested the day after.
  await other('svr_CB_20260513', '2026-05-13', row(1, 20.05), row(4, 20.001))
  await say([failed, good, { ...empty, archived: true }])
  // A colleague finds the same figure at another sample.
  await say([failed, good, { ...empty, archived: true }, row(5, 20.05)])
})

test('P₀, which decides with the result, follows its readings, too', async () => {
  const backend = await start({ ...assigned, svrIndicators: { PRI: 'chinh' } })
  const po = (value: number | null, more = {}) => {
    const readings = { Po1: 12, Po2: 12, Po3: 12, P30_1: 12, P30_2: 12, P30_3: 12, P30: 12 }
    return { lot: '91', sampleNo: 1, ...readings, Po: value, result: 100, testers: { lan: 'Lan' }, ...more }
  }
  const name = `${TESTS_SVR}/svr_PRI_20260512`
  const say = (...rows: object[]) => updateDoc(doc(db, name), { rows })
  backend.documents.set(name, { indicator: 'PRI', testDate: '2026-05-12', rows: [po(12)] })
  for (const other of [po(40), po(null)]) await expect(say(other)).rejects.toThrow('không khớp số đọc')
  // An older row has no readings.
  const older = (value: number) => ({ lot: '92', sampleNo: 1, Po: value, result: 80, testers: { lan: 'Lan' } })
  await say(po(12), older(12))
  await expect(say(po(12), older(40))).rejects.toThrow('không khớp số đọc')
})
