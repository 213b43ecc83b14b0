/*
 * Tries the rules for test sheets through ordinary database calls, with each test starting its own
 * backend that holds one sheet of two results and a tester called Lan. Writes through `db` are
 * judged by the rules, while `backend.documents` puts records in place without asking them, which
 * is how a colleague's readings get there. Within a test the steps build on one another: an
 * accepted write is the stored state that the next one is compared with, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_ASSIGNMENTS, LAB_EQUIPMENT, SAMPLES, TESTS_SVR } from '#records/laboratory'
import { TEST_CHANGES } from '#records/laboratory-audit'
import { CALIBRATION_LIST } from '#records/laboratory-calibration'
import type { TestSheet } from '#records/laboratory-sheets'
import { addDays, showDay, today } from '#utils/dates'
import { db, deleteDoc, doc, serverTimestamp, setDoc, updateDoc, writeBatch } from '#utils/db'

/**
 * The id is made of kind, indicator and day, as `isOfItsDay` wants it for a new sheet; log entries
 * name the sheet by its last part.
 */
const path = `${TESTS_SVR}/svr_CB_20260512`
/**
 * The result follows from the weighings, rounded to four decimals: `m2` of 20.001 gives 0.01, and
 * 20.05 gives 0.5. `more` comes last, so it can replace the testers or put in a result that does
 * not fit.
 */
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
/**
 * Some refusals carry no sentence and are known by their code alone; the others are matched by
 * their words.
 */
const refused = expect.objectContaining({ code: 'permission-denied' })

test('whoever tests types what can be measured, in his own name, and changes a stored value with its entry in the log', async () => {
  const backend = await start()
  const sheet = doc(db, path)
  // `keepsRows` lets a sheet get shorter only with a new `trimReason`. A fresh one each time gets
  // past that condition, so that the later ones are what the test hears from.
  const write = (...rows: object[]) => updateDoc(sheet, { rows, trimReason: String(Math.random()) })
  const kept = [row(1, 20.001), row(2, 20.002)]
  // 19.99 lies below `m1`, which makes the result -0.1.
  await expect(write(...kept, row(3, 19.99))).rejects.toThrow('Lô 91, mẫu 3: Tạp chất (%): từ 0 đến 100')
  for (const testers of [{ an: 'An' }, {}])
    await expect(write(...kept, row(3, 20.003, { testers }))).rejects.toThrow('người nhập phải là bạn')
  // One's name stays with what one has measured, and a colleague's is not taken over.
  for (const testers of [{}, { lan: 'Lan', an: 'An' }])
    await expect(write({ ...kept[0], testers }, kept[1]!)).rejects.toThrow('người nhập phải là bạn')
  // The weighings give 0.03, so `isReckoned` turns down the typed 0.012.
  const better = write(...kept, row(3, 20.003, { result: 0.012 }))
  await expect(better, 'than what was weighed').rejects.toThrow('không theo các số đo')
  await write(...kept, row(3, 20.003))
  const inHisName = updateDoc(sheet, { submittedBy: 'an', submittedByName: 'An' })
  await expect(inHisName).rejects.toThrow('hoàn tất phiếu phải là bạn')

  // A changed weighing, a missing row and a row with another sample number: in each case a stored
  // result disappears without an entry in the log.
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
  const explained = (...entries: object[]) => correct([row(1, 20.003), kept[1]!, row(3, 20.003)], ...entries)
  // Sheet and entries go in one batch, because `hasReasons` looks for the reasons among the
  // records written by the same commit.
  const correct = (rows: object[], ...entries: object[]) => {
    const batch = writeBatch(db)
    batch.update(sheet, { rows, trimReason: 'x' })
    // The number of rows is part of the id, so the later correction with one row writes `e0-1` and
    // leaves `e0-3` of this one alone.
    for (const [at, one] of entries.entries()) batch.set(doc(db, TEST_CHANGES, `e${at}-${rows.length}`), one)
    return batch.commit()
  }
  // One new weighing changes two figures, `m2` and the result, and each needs its own entry. The
  // loop leaves the second out, gives it a blank reason, then a wrong new value.
  const weighed = entry('m2', 20.001, 20.003)
  for (const other of [[], [entry('result', 0.01, 0.03, { reason: ' ' })], [entry('result', 0.01, 0.02)]])
    await expect(explained(weighed, ...other)).rejects.toThrow('có lý do')
  const late = entry('result', 0.01, 0.03, { timestamp: new Date('2099-01-01') })
  await expect(explained(weighed, late), 'it would stand above all others').rejects.toEqual(refused)
  await explained(weighed, entry('result', 0.01, 0.03))
  expect(backend.documents.get(path)!.rows).toMatchObject([{ m2: 20.003 }, {}, {}])

  // A colleague's reading is corrected with one's own name beside his.
  const his = { testers: { an: 'An' } }
  backend.documents.update(path, { rows: [row(1, 20.05, his)] })
  const reasons = [entry('m2', 20.05, 20.005), entry('result', 0.5, 0.05)]
  // The reason for the new result is there, but `m2` is still 20.05 and gives 0.5.
  await expect(correct([row(1, 20.05, { ...his, result: 0.05 })], reasons[1]!)).rejects.toThrow('không theo các số đo')
  await correct([row(1, 20.005, { testers: { an: 'An', lan: 'Lan' } })], ...reasons)
})

test('a certificate that comes after the test takes back that its instrument was overdue', async () => {
  const backend = await start()
  const day = today()
  // The sheet says overdue since five days ago. A calibration dated tomorrow comes after the test
  // and changes nothing; one of nine days ago covers it, and only this warning goes.
  const due = `quá hạn hiệu chuẩn từ ${showDay(addDays(day, -5))}`
  const runs = [{ lots: ['92'], equipNames: ['Cân 03', 'Lò 1'], warnings: { 'Cân 03': due, 'Lò 1': 'hỏng' } }]
  backend.documents.commit([
    { set: `${CALIBRATION_LIST}/can`, data: { year: 2026, tenThietBi: 'Cân 03', soHieu: 'CB-03' } },
    { set: `${LAB_EQUIPMENT}/can`, data: { code: 'CB-03', calibDate: addDays(day, -300) } },
    { update: path, data: { testDate: day, equipAssignments: runs } },
  ])
  const said = async (calibDate: string) => {
    backend.documents.update(`${LAB_EQUIPMENT}/can`, { calibDate })
    // The backend corrects the sheet after the equipment has changed, so the sheet is read once
    // that work is done.
    await backend.settled()
    return backend.documents.get<TestSheet>(path)!.equipAssignments![0]!.warnings
  }
  expect(await said(addDays(day, 1))).toEqual(runs[0]!.warnings)
  expect(await said(addDays(day, -9))).toEqual({ 'Lò 1': 'hỏng' })
})

test('who tests another indicator leaves the results as they are; who has no task there writes nothing', async () => {
  const backend = await start({ userId: 'lan', svrIndicators: { TRO: 'chinh' } })
  const write = (...rows: object[]) => updateDoc(doc(db, path), { rows, trimReason: String(Math.random()) })
  const regraded = [row(1, 20.001, { grade: 'x' }), row(2, 20.002)]
  // A grade is neither reading nor result, so for `changeOf` nothing came or went.
  await write(...regraded) // as the sample book says it
  await expect(write(...regraded, row(3, 20.003))).rejects.toThrow('do người khác phụ trách')
  await expect(write(regraded[0]!)).rejects.toThrow('do người khác phụ trách')
  // Without any task Lan no longer counts as working in the laboratory, and even a write that
  // leaves the results alone is refused.
  backend.documents.set(`${LAB_ASSIGNMENTS}/a`, { userId: 'an' })
  await expect(write(row(1, 20.001), row(2, 20.002))).rejects.toEqual(refused)
})

test('an entry of the trash ends when its record stands again, whatever it holds', async () => {
  const backend = await start()
  const originalData = { indicator: 'CB', testDate: '2026-05-13', rows: [row(1, 20.001)] }
  backend.documents.set(`${TRASH_COLLECTION}/t`, { originalCollection: TESTS_SVR, originalId: 'old', originalData })
  const entry = doc(db, TRASH_COLLECTION, 't')
  // The record stands again, but without its row, so the entry still holds something that would be
  // lost.
  await setDoc(doc(db, TESTS_SVR, 'old'), { ...originalData, rows: [] })
  await expect(deleteDoc(entry)).rejects.toEqual(refused)
  await setDoc(doc(db, TESTS_SVR, 'old'), originalData)
  await deleteDoc(entry)
  // It comes back as it was: also a colleague's readings, and what nobody would take today.
  const older = { ...originalData, rows: [{ lot: '91', sampleNo: 2, result: -1, testers: { an: 'An' } }] }
  backend.documents.set(`${TRASH_COLLECTION}/t`, {
    originalCollection: TESTS_SVR,
    originalId: 'older',
    originalData: older,
  })
  // Under another id the same content counts as newly typed, and -1 is judged like any other
  // figure.
  await expect(setDoc(doc(db, TESTS_SVR, 'other'), older)).rejects.toThrow('từ 0 đến 100')
  await writeBatch(db)
    .set(doc(db, TESTS_SVR, 'older'), older)
    .delete(doc(db, TRASH_COLLECTION, 't'))
    .commit()
})

test('a stored result counts until somebody says why not, and goes along with its sample', async () => {
  const sample = (batchPKN: string) => ({ batchPKN, sampleDate: '2026-05-10', prepDate: '2026-05-12', grade: 'SVR 3L' })
  const backend = await start()
  const measured = row(1, 20.05, { testers: { an: 'An' } })
  backend.documents.commit([
    { set: `${SAMPLES}/91`, data: sample('91') },
    { update: path, data: { rows: [measured, row(2, 20.002, { lot: '92' })] } },
  ])
  const [failed, good] = backend.documents.get(path)!.rows as [object, object]
  const sheet = doc(db, path)
  const say = (rows: object[]) => updateDoc(sheet, { rows, trimReason: String(Math.random()) })
  const swapped = [
    { ...failed, lot: '92' },
    { ...good, lot: '91' },
  ]
  // `trimReason` is no substitute for the log: it allows fewer rows, but does not explain a lost
  // result.
  for (const rows of [[{ ...failed, archived: true }, good], [{ ...failed, generated: true }, good], [good], swapped])
    await expect(say(rows)).rejects.toThrow('có lý do')
  await expect(say([row(1, 20.001), failed, good])).rejects.toThrow('hai dòng kết quả')
  // Nor does a second sheet take the place of its own, or that one go to another day.
  const second = setDoc(doc(db, TESTS_SVR, 'second'), {
    indicator: 'CB',
    testDate: '2026-05-12',
    rows: [row(1, 20.001)],
  })
  for (const astray of [second, updateDoc(sheet, { testDate: '2026-05-13' })])
    await expect(astray).rejects.toThrow('ngày hoặc chỉ tiêu khác')

  // Its day was a slip: whoever corrects the sample takes the results along, also those of a colleague.
  backend.documents.set(`${LAB_ASSIGNMENTS}/a`, { userId: 'lan', svrIndicators: { TRO: 'chinh' } })
  const next = { indicator: 'CB', testDate: '2026-05-13', rows: [failed] }
  // `changeOf` compares all sheets of the commit together. The failed row leaves one and arrives
  // on another, so it neither came nor went, and needs no reason and no right to the indicator. An
  // additional row does count as typed.
  const move = (more: object[] = []) =>
    writeBatch(db)
      .update(doc(db, SAMPLES, '91'), { prepDate: '2026-05-13' })
      .update(sheet, { rows: [good], trimReason: 'refile' })
      .set(doc(db, TESTS_SVR, 'svr_CB_20260513'), { ...next, rows: [...next.rows, ...more] })
      .commit()
  await expect(move([row(3, 20.001)])).rejects.toThrow('do người khác phụ trách')
  await move()
})

test('a sheet comes back from the bin while its numbers are those of the same lots', async () => {
  const { documents } = await start()
  const lot = (batchNM: string) => ({ batchPKN: '95', batchNM, factory: 'A1', sampleDate: '2026-05-12' })
  // The sample that now bears number 95 was created an hour after the sheet was deleted, which
  // makes `formerLot` compare the lots behind the number: 5 in the bin, 7 today.
  const [deletedAt, createdAt] = [new Date('2026-05-14T01:00:00Z'), new Date('2026-05-14T02:00:00Z')]
  const rows = [row(1, 20.001, { lot: '95', testers: { an: 'An' } })]
  const originalData = { indicator: 'CB', testDate: '2026-05-14', rows }
  const [id, entry] = ['svr_CB_20260514', `${TRASH_COLLECTION}/sheet`]
  documents.commit([
    { set: entry, data: { originalCollection: TESTS_SVR, originalId: id, originalData, deletedAt } },
    { set: `${TRASH_COLLECTION}/sample`, data: { originalCollection: SAMPLES, originalData: lot('5') } },
    { set: `${SAMPLES}/again`, data: { ...lot('7'), createdAt } },
  ])
  const restore = () =>
    writeBatch(db)
      .set(doc(db, TESTS_SVR, id), originalData)
      .delete(doc(db, entry))
      .commit()
  await expect(restore()).rejects.toThrow('kết quả của lô NM 5')
  // Now the number belongs to lot 5 again, as in the bin, and the sheet may return with a
  // colleague's reading.
  documents.set(`${SAMPLES}/again`, { ...lot('5'), createdAt })
  await restore()
})
