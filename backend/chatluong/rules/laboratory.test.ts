/*
 * Drives the laboratory's rules through the same db calls that pages make, and checks which writes
 * go through and which are refused, mostly by a part of the message. A test seeds its documents,
 * acts as one signed-in user, and then mixes two kinds of access: calls on db are judged by the
 * rules, while backend.documents changes the store past them to set the stage. Steps within a test
 * build on one another, since a write that succeeds stays stored for the next lines. Moving or
 * dropping a line can therefore change why a later one is refused.
 */
import { expect, test, vi } from 'vitest'
import { signFor, withBackend } from '#backend/testing'
import {
  LAB_ASSIGNMENTS,
  LAB_EQUIPMENT,
  LATEX_SAMPLES,
  type LabPermission,
  SAMPLES,
  SAMPLING_TRACKING,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import { EQUIPMENT_PLANS } from '#records/equipment-sheets'
import { AUDIT_LOG_COLLECTION, TRASH_COLLECTION } from '#records/lab-trash'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { QTY_RULES } from '#records/laboratory-plan'
import { STORAGE_LOTS } from '#records/latex-workbook'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { LAB_ASSESSMENTS, LAB_PROFILES, LAB_TRAININGS } from '#records/laboratory-people'
import { COMPLAINTS } from '#records/laboratory-registers'
import { APPROVAL_SETTINGS, QUALITY_REPORTS, REPORT_NUMBERS } from '#records/quality-reports'
import { SHIPPING_ORDERS } from '#records/quality-shipping'
import { signingPurpose } from '#records/signing'
import { ASSESSED_SKILLS } from '#chatluong/people/core/competence'
import { deleteObject, ref, storage } from '#utils/server/files'
import { db, deleteDoc, doc, getDocFromServer, setDoc, updateDoc, writeBatch } from '#utils/db'
import { today } from '#utils/dates'

/**
 * Matches by code alone, for refusals where the wording is not what is tested. Where several rules
 * could refuse the same write, the tests match a piece of the message instead, so that the right
 * rule has to answer.
 */
const refused = expect.objectContaining({ code: 'permission-denied' })

/** "lan" works in the laboratory, with these rights. */
async function start(documents: Record<string, object>, ...rights: LabPermission[]) {
  // Keeps what is logged with console.info out of the test output.
  vi.spyOn(console, 'info').mockReturnValue()
  // Rights become a map, so 'canInput' is stored as { canInput: true }. Without rights the map is
  // empty, yet the assignment itself still makes lan somebody who works in the laboratory: the
  // first test adds samples that way. The test's own documents are spread last, and replace a
  // seeded one under the same path.
  return withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan', permissions: Object.fromEntries(rights.map((one) => [one, true])) },
      ...documents,
    },
    { as: { uid: 'lan', hoTen: 'Lan', role: 'user', department: 'lab' } },
  )
}

/**
 * Gives chkCB: true with qtyCB: 13, and the same pair for the other four. A flag with a quantity
 * of 0 counts as not tested, so both halves are needed for a sample of SVR 5 to be accepted.
 */
const tested = Object.fromEntries(
  ['CB', 'TRO', 'BH', 'NITO', 'PRI'].flatMap((one) => [
    [`chk${one}`, true],
    [`qty${one}`, 13],
  ]),
)
/**
 * What is passed in more comes last and overrides any default. The defaults describe one lot of
 * 2026 in factory A3 from one source, so a test names just the field in which its sample differs.
 */
const sample = (batchPKN: string, batchNM: string, more = {}) => ({
  ...tested,
  batchPKN,
  batchNM,
  grade: 'SVR 5',
  factory: 'A3',
  materialSource: 'congty',
  materialSuffix: '',
  sampleDate: '2026-05-10',
  prepDate: '2026-05-12',
  ...more,
})

test('a lot has one sample, with the next number and all the tests of its grade', async () => {
  // One visible sample and one hidden: lot 107 is taken, lot 106 is free again, but both numbers
  // 714 and 715 remain used. Lan has no special rights here, so no exception for administrators or
  // approvers can let a write through.
  const backend = await start({
    [`${SAMPLES}/a`]: sample('715', '107'),
    [`${SAMPLES}/b`]: sample('714', '106', { deletedAt: 'now' }),
  })
  // The id comes from the number, as x716. A refused write stores nothing, so the same id can be
  // tried again and is still a new sample, until the first success.
  const add = (...fields: Parameters<typeof sample>) => setDoc(doc(db, SAMPLES, `x${fields[0]}`), sample(...fields))
  // Same lot number, year, factory, source and grade as the sample 715. The new number 716 is
  // itself in order, so that the lot alone is the reason.
  await expect(add('716', '107')).rejects.toThrow('Lô NM 107 hạng SVR 5 đã có mẫu số P.KN 715')
  // Another suffix does not make another lot while the material source is the same: either of the
  // two being equal is enough. Further down, HT passes because its source differs as well.
  await expect(add('716', '107', { materialSuffix: 'K' })).rejects.toThrow('P.KN 715')
  await expect(add('715', '108')).rejects.toThrow('Số P.KN 715 đã có trong năm 2026')
  // There is no 89999 in the book, so the whole year is looked through, and 90000 lies far more
  // than the 1000 permitted skips behind 715.
  await expect(add('90000', '108')).rejects.toThrow('cách xa số cuối đang có (715)')
  // Lots are compared by their exact text, so "0107" would pass for a lot other than "107" if such
  // spellings were let in.
  for (const other of ['0107', '107 ']) await expect(add('716', other)).rejects.toThrow('viết là "107"')
  await add('716', '106') // the other one was hidden
  await add('717', '107', { factory: 'A1' })
  await add('718', '107', { materialSuffix: 'HT', materialSource: 'hungthinh' })
  // Number 1499 does not exist either, but the highest is now 718, and a gap of 782 stays within
  // the 1000 that may be skipped.
  await add('1500', '108')

  const change = (fields: object) => updateDoc(doc(db, SAMPLES, 'a'), fields)
  // Within a year the number changes only with the right to delete samples, because sheets and
  // labels already name it.
  await expect(change({ batchPKN: '1501' })).rejects.toThrow('Mã hóa lại số P.KN')
  await expect(change({ chkCB: false })).rejects.toThrow('phải thử Tạp chất')
  // Any quantity other than 0 keeps the indicator tested, so 6 in place of 13 needs no right to
  // issue quantities, whereas clearing the flag does.
  await change({ qtyCB: 6 }) // reduced inspection
  await expect(change({ preparer: 7 })).rejects.toThrow('preparer: không phải là chữ')
  // No page would show the sample any more, nor what changes after it.
  backend.documents.update(`${SAMPLES}/a`, { createdAt: new Date() })
  await expect(change({ createdAt: null })).rejects.toThrow('createdAt: không được xóa')
})

test('slips in a tested sample are corrected; a lot that failed keeps its sample until somebody who answers for it decides', async () => {
  // A row finds its sample by the P.KN number 713, not by the lot number 105. The result therefore
  // stays with the sample while its lot, factory and source are corrected below.
  const sheet = { indicator: 'CB', testDate: '2026-05-12', rows: [{ lot: '713', sampleNo: 1, result: 0.01 }] }
  const backend = await start({ [`${SAMPLES}/c`]: sample('713', '105'), [`${TESTS_SVR}/svr_CB_20260512`]: sheet })
  const change = (fields: object) => updateDoc(doc(db, SAMPLES, 'c'), fields)
  const slips = [{ batchNM: '106' }, { factory: 'A1' }, { materialSource: 'muangoai' }, { sampleDate: '2026-05-11' }]
  // The slips add up, one on top of the other, and nothing stops them because the lot has not
  // failed. Writing the whole sample afterwards puts its fields back before the result is made
  // worse.
  for (const slip of slips) await change(slip)
  await change(sample('713', '105'))
  // The test writes no log itself: the entry arises from the update, and holds just the field that
  // changed, with its former value.
  const told = backend.documents.list(AUDIT_LOG_COLLECTION, { where: [['docId', '==', 'c']] })
  expect(told.map(({ data }) => data.metadata)).toContainEqual({ before: { batchNM: '105' } })

  // With 0.5 the lot is judged RH under its grade. Hiding it or changing a field that names the
  // lot now takes the right to delete or to approve, and lan has neither.
  backend.documents.update(`${TESTS_SVR}/svr_CB_20260512`, { rows: [{ lot: '713', sampleNo: 1, result: 0.5 }] })
  for (const way of [{ deletedAt: 'now' }, { batchNM: '106' }, { factory: 'A1' }])
    await expect(change(way)).rejects.toThrow('không đạt: nhờ người có quyền xóa hoặc phê duyệt')
  // Under the grade that it had, too, it is the same lot.
  await change({ grade: 'SVR 10', chkML: true, qtyML: 2 })
  const again = () => setDoc(doc(db, SAMPLES, 'again'), sample('714', '105'))
  await expect(again()).rejects.toThrow('P.KN 713, nay là hạng SVR 10: bỏ dòng này')
  // Approving is enough to hide the failed sample. The right is taken away again before the last
  // line, which shows that anybody who works here may add a sample once the old one is hidden.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { permissions: { canApprove: true } })
  await change({ deletedAt: 'now', deletedBy: 'lan' })
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { permissions: {} })
  await again()
})

test('what left under its grade keeps it in the laboratory', async () => {
  const sold = { batchNM: '105', code: '105', product: 'SVR5', factory: 'A3', materialSource: 'congty', year: 2026 }
  const backend = await start({
    [`${SAMPLES}/c`]: sample('713', '105'),
    [`${FINISHED_LOTS}/sold`]: { ...sold, leftBeside: [{ units: 5 }] }, // by a voucher
  })
  const lower = () => updateDoc(doc(db, SAMPLES, 'c'), { grade: 'SVR 20' })
  await expect(lower()).rejects.toThrow('Lô 105 đã xuất với hạng SVR 5')
  // Replaces the whole lot, so leftBeside is gone. From here the shipped container, which lists
  // the lot's id, is the sole sign that it has left; each of the two signs must hold the grade by
  // itself.
  backend.documents.set(`${FINISHED_LOTS}/sold`, sold)
  backend.documents.set(`${CONTAINERS}/c`, { containerCode: 'C', lotIds: ['sold'], status: 'shipped' })
  await expect(lower()).rejects.toThrow('Lô 105 đã xuất với hạng SVR 5')
  // Nothing of the lot has left any more, so the same change that was refused twice goes through.
  backend.documents.delete(`${CONTAINERS}/c`)
  await lower()
})

test('no record of the laboratory has a member of another kind, by which its pages would stop', async () => {
  const backend = await start({}, 'canInput')
  const add = (name: string, fields: object) => setDoc(doc(db, name, 'x'), fields)
  await expect(add(SAMPLING_TRACKING, { date: 7 })).rejects.toThrow('date: không phải là chữ')
  await expect(add(SHIPPING_ORDERS, { selectedLots: 7 })).rejects.toThrow('không phải là danh sách')
  // Twenty digits, beyond what a JavaScript number holds exactly. Such a number in the book would
  // push the following ones just as far, so it is refused like any other that is too far ahead.
  const far = '99999999999999999999'
  for (const so of [`KHN-2026-${far}`, `KHN-2026-${far}-2026-1`])
    // as pages read it, both are that far
    await expect(add(COMPLAINTS, { so })).rejects.toThrow('cách xa số cuối')
  await expect(add(LATEX_SAMPLES, { batchPKN: `LTX261224-${far}` })).rejects.toThrow('cách xa số cuối')
  const latex = { batchPKN: 'LTX261224-179', sampleDate: '2026-05-12', chkDRC: true, chkVFA: true, chkPH: true }
  for (const batchNM of ['6,1', '6-1', 'Bồn 6.1', '6.1, 7.1'])
    await expect(add(LATEX_SAMPLES, { ...latex, batchNM }), batchNM).rejects.toThrow('ghi số của một bồn')
  await add(LATEX_SAMPLES, { ...latex, batchNM: '61' })
  // Tank and tests are still free to change because no sheet names this number yet. From the next
  // lines on a result exists, and the order of these steps is what is tested.
  await updateDoc(doc(db, LATEX_SAMPLES, 'x'), { chkPH: false, batchNM: '6.1' }) // slips, before anything is measured
  const rows = [{ lot: latex.batchPKN, sampleNo: 1, result: 60 }]
  backend.documents.set(`${TESTS_LATEX}/s`, { indicator: 'DRC', testDate: latex.sampleDate, rows })
  await expect(updateDoc(doc(db, LATEX_SAMPLES, 'x'), { sampleDate: '2026-05-13' })).rejects.toThrow('đã có kết quả')
  // The same row with 50 instead of 60 turns the sample into a failed one, which keeps its tank,
  // its tests and its place in the book.
  backend.documents.update(`${TESTS_LATEX}/s`, { rows: [{ ...rows[0], result: 50 }] })
  for (const change of [{ deletedAt: 'now' }, { batchNM: '7.1' }, { chkVFA: false }])
    await expect(updateDoc(doc(db, LATEX_SAMPLES, 'x'), change)).rejects.toThrow('kết quả không đạt')
  // A trailing space, a zero-width space, a full-width letter and an accent stored apart from its
  // letter: on the screen these ids look like ordinary ones, and would make a second record beside
  // the first.
  for (const id of ['x ', 'x\u200b', 'ｘ', 'o\u0302'])
    await expect(setDoc(doc(db, COMPLAINTS, id), { so: 'KHN-2026-004' })).rejects.toThrow('gõ lại')
  await expect(setDoc(doc(db, EQUIPMENT_PLANS, '2026 '), { thietBi: [] }), 'a copy').rejects.toThrow('gõ lại')
  // The counterpart to the refusals: null, an empty list and an empty object are accepted, so the
  // check of kinds does not stop forms that were left partly empty.
  await add(COMPLAINTS, { so: 'KHN-2026-004', noiDung: 'Sai nhãn', thuocTrachNhiem: null, tep: [], buocTiep: {} })
})

test('a failed sample stays with its tank, also when a tester dates it to the old year', async () => {
  // The tank's record carries its year, 2026, in its path. A sample dated 2025-12-31 would belong
  // to another year than the tank that holds its failed result.
  const [number, day, tank] = ['LTX260105-001', '2026-01-05', `${STORAGE_LOTS}/A2_2026_B06_1`]
  const failed = { ngay: day, pkn: number, nguon: 'QLCL', drc: 50 }
  const latex = { batchPKN: number, batchNM: '6.1', sampleDate: day, prepDate: day }
  const documents = {
    [`${LATEX_SAMPLES}/a`]: latex,
    [`${TESTS_LATEX}/s`]: { indicator: 'DRC', testDate: day, rows: [{ lot: number, sampleNo: 1, result: 50 }] },
    [tank]: { code: '6.1', nam: 2026, bon: 6, nhap: { '2026-01-03': { kg: 9 } }, kn: { [`kQLCL${number}`]: failed } },
  }
  const backend = await start(documents, 'canInput')
  const date = (sampleDate: string) => updateDoc(doc(db, LATEX_SAMPLES, 'a'), { sampleDate })
  await expect(date('2025-12-31')).rejects.toThrow('ngày lấy mẫu')
  await date('2026-01-04')
  // The list must have exactly one entry: the result was neither lost nor doubled when the day was
  // corrected within the year.
  expect(Object.values(backend.documents.get(tank)!.kn as object)).toMatchObject([{ drc: 50 }])
})

test('who approves signs the assessments of others, in his own name; nobody proves his own competence', async () => {
  // Both profiles start out the same, so whatever is refused for lan and accepted for an depends
  // on whose profile it is, and not on its contents.
  const supervised = { supervisedFrom: '2026-01-05', supervisedUntil: '' }
  const profiles = { [`${LAB_PROFILES}/lan`]: supervised, [`${LAB_PROFILES}/an`]: supervised }
  const backend = await start({ ...profiles, 'categoryPersonnel/an': { hoTen: 'An' } }, 'canApprove', 'canInput')
  const change = (uid: string, fields: object) => updateDoc(doc(db, LAB_PROFILES, uid), fields)
  for (const proof of [{ supervisedUntil: '2026-02-05' }, { accuracyTestRecords: [{ chiTieu: 'TRO', dat: true }] }]) {
    await expect(change('lan', proof)).rejects.toThrow('của chính mình')
    await change('an', proof)
  }
  // Compared is what is said, without empty values: a missing list and an empty one both come out
  // as [], so nothing of the proof has changed. The home town is not proof, and anybody may write
  // his own if he keeps such records.
  await change('lan', { queQuan: 'Tây Ninh', accuracyTestRecords: [] }) // as the form stores it
  const course = (userId: string, ketLuan: string) =>
    setDoc(doc(db, LAB_TRAININGS, userId), { userId, type: 'completed', danhGiaHieuQua: { ketLuan } })
  await expect(course('lan', 'Đạt')).rejects.toThrow('của chính mình')
  // An empty conclusion is filtered out and equals no conclusion, so lan may enter his own course
  // as long as he does not judge it.
  await course('lan', '')
  await course('an', 'Đạt')
  const noiDung = Object.fromEntries(ASSESSED_SKILLS.map(([key]) => [key, { dat: true, giaiThich: '' }]))
  // The signer's id is lan in every call; the tests vary the person assessed, the name signed
  // with, and the day. The default day is worked out at each call, so it is the current one.
  const sign = (userId: string, ten = 'Lan', id = `${userId}_2026`, ngayKy = today()) =>
    setDoc(doc(db, LAB_ASSESSMENTS, id), {
      userId,
      nam: 2026,
      noiDung,
      ketLuan: 'Đạt',
      status: 'signed',
      kyTPQLCL: { userId: 'lan', ten, ngayKy },
    })
  // Once the personnel record has an e-mail address, userId may name lan by it, in capitals too.
  // Without that comparison he could sign his own assessment under another spelling.
  backend.documents.update('categoryPersonnel/lan', { email: 'lan@dorvan.example' })
  for (const own of ['lan', 'lan@dorvan.example', 'Lan@Dorvan.example'])
    await expect(sign(own), own).rejects.toThrow('của chính mình')
  await expect(sign('an', 'An')).rejects.toEqual(refused)
  await expect(sign('an', 'Lan', 'an_2026', '2025-12-18'), 'dated back').rejects.toThrow('Ngày giờ')
  await sign('an')
  const assessment = doc(db, LAB_ASSESSMENTS, 'an_2026')
  await expect(updateDoc(assessment, { ketLuan: 'Không đạt' })).rejects.toThrow('hủy ký')
  // Setting it back to a draft and clearing the signature go together, and take the right to
  // approve. Deleting takes that right as well, also for a draft, which is why lan fails once he
  // has just canInput.
  await updateDoc(assessment, { status: 'draft', kyTPQLCL: null })
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { permissions: { canInput: true } })
  await expect(deleteDoc(assessment)).rejects.toEqual(refused)
  // Who only sees the page reads nothing of its people.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { userId: 'an' })
  await expect(getDocFromServer(doc(db, LAB_PROFILES, 'an'))).rejects.toEqual(refused)
  // The snapshot of a deleted assessment would tell what the profile no longer tells him. The
  // entry itself stays readable, but metadata is left out of it.
  backend.documents.set(`${AUDIT_LOG_COLLECTION}/gone`, { action: 'delete', metadata: { before: { noiDung } } })
  const shown = await getDocFromServer(doc(db, AUDIT_LOG_COLLECTION, 'gone'))
  expect(shown.data()).toEqual({ action: 'delete' })
})

test('out of the bin comes no sample whose number or lot another one has got since, for administrators either', async () => {
  const entry = `${TRASH_COLLECTION}/t`
  // Set up without start, because the user here is an administrator. He may otherwise write
  // numbers and lots twice, as a backup needs; what comes out of the bin does not get that
  // exception.
  const { documents } = await withBackend(
    {
      [`${SAMPLES}/now`]: sample('9', '107'),
      [entry]: { originalCollection: SAMPLES, originalId: 'old', originalData: sample('9', '105') },
    },
    { as: { uid: 'chi', role: 'admin' } },
  )
  // Record and bin entry change in one commit: an entry may go when its record is back as the
  // entry holds it.
  const restore = () =>
    writeBatch(db)
      .set(doc(db, SAMPLES, 'old'), sample('9', '105'))
      .delete(doc(db, entry))
      .commit()
  await expect(restore()).rejects.toThrow('đổi số P.KN của mẫu mới')
  // Number 9 is free now, but lot 105 is taken, so the second refusal comes from the lot. Giving
  // lot 107 back afterwards removes the last obstacle.
  documents.update(`${SAMPLES}/now`, { batchPKN: '10', batchNM: '105' })
  await expect(restore()).rejects.toThrow('đã có mẫu số P.KN 10')
  documents.update(`${SAMPLES}/now`, { batchNM: '107' })
  await restore()
})

test('quantities are issued in one’s own name, from now on; a partner keeps its material source', async () => {
  const sources = [{ id: 'cty' }, { id: 'hp', partnerId: 'p' }]
  const backend = await start({ [`${MATERIAL_SOURCES}/default`]: { sources } })
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, {
    permissions: { canEditSampleQty: true },
    svrIndicators: { CB: 'R' },
  })
  const combination = { factory: 'A1', grade: 'SVR 5', materialSource: '' }
  const issue = (more: object, id = 'r') =>
    setDoc(doc(db, QTY_RULES, id), {
      ...combination,
      indicator: 'chkCB',
      qty: 4,
      fromDate: '2026-01-01',
      createdAt: new Date().toISOString(),
      createdBy: 'lan',
      ...more,
    })
  await expect(issue({ createdBy: 'an' })).rejects.toEqual(refused)
  await expect(issue({ createdAt: '9999-12-31T00:00:00.000Z' })).rejects.toThrow('đồng hồ')
  await issue({})
  const version = doc(db, QTY_RULES, 'r')
  await expect(updateDoc(version, { qty: 1 })).rejects.toEqual(refused) // it is withdrawn, never changed
  await updateDoc(version, { archivedAt: new Date().toISOString(), archivedBy: 'lan' })
  const place = doc(db, MATERIAL_SOURCES, 'default')
  // An empty list, a list without the partner's source, and the source kept but stripped of its
  // partner. In the last two, the partner found for "hp" is no longer "p". Adding a source, as
  // below, disturbs nobody.
  for (const left of [[], [sources[0]], [sources[0], { id: 'hp' }]])
    await expect(setDoc(place, { sources: left })).rejects.toEqual(refused)
  await setDoc(place, { sources: [...sources, { id: 'tm' }] })
})

test('a device has a code of its own; what a certificate said, and its file, stay known', async () => {
  const old = { code: 'CAN-01', nextCalibDate: '2026-05-01', tepNghiemThu: [{ duong: 'equipmentRecords/can/1.pdf' }] }
  const backend = await start({ [`${LAB_EQUIPMENT}/can`]: old }, 'canInput')
  const device = doc(db, LAB_EQUIPMENT, 'can')
  // Codes are compared without regard to capitals, so can-01 is the same code as CAN-01.
  await expect(setDoc(doc(db, LAB_EQUIPMENT, 'other'), { code: 'can-01' })).rejects.toThrow('đã có thiết bị khác')
  await updateDoc(device, { nextCalibDate: '2027-04-20' }) // its paper comes next week
  const paperOf = 'equipmentRecords/can/1.pdf'
  await backend.files.put(paperOf, '%PDF', 'application/pdf')
  const gone = { originalCollection: LAB_EQUIPMENT, originalId: 'can', originalData: old }
  // The device is gone but its bin entry still names the file, and restoring it would need the
  // paper. So the file cannot be deleted in the meantime.
  backend.documents.commit([{ set: `${TRASH_COLLECTION}/t`, data: gone }, { delete: `${LAB_EQUIPMENT}/can` }])
  await expect(deleteObject(ref(storage, paperOf))).rejects.toMatchObject({ code: 'storage/unauthorized' })
  await setDoc(device, old)
  const paper = { equipId: 'can', loai: 'hieuchuan', ngay: '2026-04-20', hanKeTiep: '2027-04-20', ketQua: 'Đạt' }
  await setDoc(doc(db, EQUIPMENT_RECORDS, 'hc'), paper)
  // Beside a copy of it in the bin, which is cleared one day.
  const binned = { originalCollection: EQUIPMENT_RECORDS, originalId: 'hc', originalData: paper }
  // The copy in the bin holds the record as it stood before this commit, which the rule for the
  // bin asks for. Even so the change must reach the log, with the former result "Đạt".
  const hidden = writeBatch(db).update(doc(db, EQUIPMENT_RECORDS, 'hc'), { ketQua: 'Không đạt' })
  await hidden.set(doc(db, TRASH_COLLECTION, 'hc'), { ...binned, deletedBy: 'lan', deletedByName: 'Lan' }).commit()
  const told = backend.documents.list(AUDIT_LOG_COLLECTION, { where: [['docId', '==', 'hc']] })
  expect(told.map(({ data }) => data)).toMatchObject([
    { action: 'update', userName: 'Lan', metadata: { before: { ketQua: 'Đạt' } } },
  ])
})

test('a daily report is approved for its own day, and goes back or out', async () => {
  const report = { auto: true, status: 'PENDING_APPROVAL', sampleDate: '2026-05-10', standard: 'TCCS 112:2022' }
  const backend = await start({
    [APPROVAL_SETTINGS]: { tpknUids: ['lan'] },
    [`${QUALITY_REPORTS}/r`]: { ...report, lotsSnapshot: [], history: [] },
    [`${REPORT_NUMBERS}/2026`]: { last: 1 },
    [`${QUALITY_REPORTS}/old`]: { status: 'PUBLISHED', certNumber: 'KN-2026-0001', lotsSnapshot: [], history: [] },
  })
  const say = (fields: object) => updateDoc(doc(db, QUALITY_REPORTS, 'r'), fields)
  for (const more of [{ sampleDate: '2025-05-10' }, { certNumber: 'KN-2026-0001' }])
    await expect(say({ status: 'PUBLISHED', ...more })).rejects.toEqual(refused)
  await expect(say({ status: 'WAITING' })).rejects.toEqual(refused)
  // Number and counter are written together: the counter stands at 1, so 0002 with last 2 fits,
  // while 0003 leaves a gap.
  const publish = (certNumber: string) =>
    writeBatch(db)
      .update(doc(db, QUALITY_REPORTS, 'r'), { status: 'PUBLISHED', certNumber })
      .set(doc(db, REPORT_NUMBERS, '2026'), { last: 2 })
      .commit()
  await expect(publish('KN-2026-0003')).rejects.toEqual(refused)
  // Whatever the report says of its lots.
  const lot = { pkn: '715', nm: '107', grade: 'SVR 5', missing: [], ketLuan: 'A' }
  // The snapshot claims a verdict and nothing missing, but publishing checks the book itself.
  // First the sample does not exist; then it does, with 13 tests asked for CB and 0 done.
  backend.documents.update(`${QUALITY_REPORTS}/r`, { lotsSnapshot: [lot] })
  await expect(publish('KN-2026-0002')).rejects.toThrow('lô 715 không còn trong sổ')
  backend.documents.set(`${SAMPLES}/a`, sample('715', '107'))
  await expect(publish('KN-2026-0002')).rejects.toThrow('lô 715 còn thiếu CB 0/13')
  backend.documents.update(`${QUALITY_REPORTS}/r`, { lotsSnapshot: [] })
  await publish('KN-2026-0002')
})

test('a compiler hands in every lot of his report with its verdict', async () => {
  const backend = await start({ [APPROVAL_SETTINGS]: { tkklUids: ['lan'] } }, 'canInput')
  const report = doc(db, QUALITY_REPORTS, 'r')
  const [drawn, signed] = (['created', 'sign_1'] as const).map((action) => ({ action, actor: 'lan', actorName: 'Lan' }))
  const [draft, copy] = ['draft', 'signed-1'].map((name) => `${QUALITY_REPORTS}/r/${name}.pdf`) as [string, string]
  await backend.files.put(draft, '%PDF', 'application/pdf')
  const begun = { status: 'DRAFT', createdBy: 'lan', history: [drawn], draftPdfUrl: backend.files.url(draft) }
  await setDoc(report, { ...begun, lotsSnapshot: [], standard: 'TCCS 112:2022' })
  const { pdfUrl } = await signFor(backend, 'lan', signingPurpose(QUALITY_REPORTS, 'r', 'signedPdfUrl'), draft, copy)
  // The defaults describe a failed lot with a seal and its verdict, which may be handed in. A call
  // overrides one field to take away what makes the verdict complete.
  const handIn = (lot: object) =>
    updateDoc(report, {
      status: 'PENDING_APPROVAL',
      signedPdfUrl: pdfUrl,
      history: [drawn, signed],
      lotsSnapshot: [{ pkn: '715', nm: '107', grade: 'SVR 5', seal: 'x', ketLuan: 'RH', ...lot }],
    })
  // The failed lot would stand in a published report, and buyers would not read of it.
  for (const less of [{ withdrawn: true }, { seal: '' }]) await expect(handIn(less)).rejects.toThrow('thiếu kết luận')
  await handIn({})
})

test('a published report has one amendment, also when two people begin one at the same moment', async () => {
  const old = { status: 'PUBLISHED', certNumber: 'KN-2026-0001', lotsSnapshot: [], history: [] }
  await start({ [APPROVAL_SETTINGS]: { tkklUids: ['lan'] }, [`${QUALITY_REPORTS}/old`]: old }, 'canInput')
  const amend = (id: string) =>
    setDoc(doc(db, QUALITY_REPORTS, id), {
      status: 'DRAFT',
      createdBy: 'lan',
      createdByName: 'Lan',
      history: [],
      lotsSnapshot: [],
      standard: 'TCCS 112:2022',
      amends: 'old',
      amendsNumber: 'KN-2026-0001',
    })
  // A draft is enough to hold the place, and its createdByName supplies the name in the refusal,
  // so the second person learns whom to ask.
  await amend('a')
  await expect(amend('b')).rejects.toThrow('Lan đã lập bản sửa đổi của phiếu KN-2026-0001')
})
