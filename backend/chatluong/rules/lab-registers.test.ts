/*
 * Writes to the laboratory's registers through the same `db` calls that pages use, and checks
 * which writes are refused and what is stored afterwards. Each test first calls `withBackend` with
 * its documents and, where it matters, the user who is signed in. Within a test the order of steps
 * counts, since a later write is judged against what earlier ones left. Where numbers are given
 * after the commit, `settled` is awaited before the register is read.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { AUDIT_LOG_COLLECTION, type LabAction } from '#records/lab-trash'
import { LAB_ASSIGNMENTS, PRODUCTS } from '#records/laboratory'
import {
  CHEMICALS,
  COMPLAINTS,
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  ENV_AREAS,
  ENV_SHEETS,
  RISK_ROUNDS,
  SUPPLIERS,
} from '#records/laboratory-registers'
import { ISO_NCRS, OLDER_NONCONFORMING } from '#records/shared-register'
import { PERSONNEL } from '#records/personnel'
import { db, deleteDoc, deleteField, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

/**
 * Matches by code alone, so it doesn't tell which rule refused; where that matters, a test looks
 * for words of the message instead.
 */
const refused = { code: 'permission-denied' }
const at = (path: string) => doc(db, path)
/**
 * Taken anew at each use: `isOnlyOpen` looks for other sheets only where `createdAt` is just now.
 */
const now = () => new Date().toISOString()

test('a room and a control sample have one open sheet, and stay while sheets rest on them; a product is there once', async () => {
  const room = (hanHC: string) => ({
    maPhieu: 'MT',
    ngayBatDau: '2026-01-01',
    ts: { khuVucId: 'can', hanHC },
    dongDo: [],
  })
  // The subject of a control sheet is device and sample together: "m po" for `po`, "m ml" for
  // `ml`.
  const control = (mauId: string) => ({ maPhieu: 'KS', thietBiId: 'm', ts: { mauId, hanDung: '' }, dongDo: [] })
  await withBackend(
    {
      [`${ENV_AREAS}/can`]: { ten: 'Phòng cân' },
      [`${ENV_AREAS}/kho`]: { ten: 'Kho' },
      [`${ENV_SHEETS}/old`]: room('2026-02-01'),
      [`${CONTROL_SAMPLES}/po`]: { maMau: 'PO' },
      [`${CONTROL_SHEETS}/a`]: control('po'),
      [`${PRODUCTS}/a`]: { code: 'SVR10' },
    },
    { as: { uid: 'u', role: 'admin' } },
  )
  await setDoc(at(`${ENV_SHEETS}/new`), { ...room(''), createdAt: now() }) // the old one has ended
  // The room has got another instrument.
  const other = { ...room(''), ts: { ...room('').ts, thietBiId: 'nk-2' }, createdAt: now() }
  await setDoc(at(`${ENV_SHEETS}/other`), other)
  // `new` has the same `ts` as this one, so being outdated can't let it pass; `isFollowed` does,
  // because `other` came after it.
  await setDoc(at(`${ENV_SHEETS}/back`), { ...room(''), createdAt: now() }) // and then its own one again
  // `back` is still open with the same room and the same values, and one such sheet is enough to
  // refuse.
  await expect(setDoc(at(`${ENV_SHEETS}/x`), { ...room(''), createdAt: now() })).rejects.toMatchObject(refused)
  // Same fields as the refused sheet but for an old `createdAt`, as from a backup: the rule
  // returns before it looks for others.
  await setDoc(at(`${ENV_SHEETS}/restored`), { ...room(''), createdAt: '2026-01-01T00:00:00.000Z' })
  await expect(setDoc(at(`${CONTROL_SHEETS}/b`), { ...control('po'), createdAt: now() })).rejects.toMatchObject(refused)
  // Sheet `a` is open for "m po", which doesn't stand in the way of "m ml".
  await setDoc(at(`${CONTROL_SHEETS}/c`), { ...control('ml'), createdAt: now() })
  // The weight has been calibrated anew.
  const anew = { ...control('po'), ts: { mauId: 'po', mean: 200.4, S: 0.1, hanDung: '' }, createdAt: now() }
  await setDoc(at(`${CONTROL_SHEETS}/anew`), anew)
  // `isUnused` asks only whether a sheet names the id, so sheets that have ended or are outdated
  // hold the room and the sample too, even against an admin.
  for (const path of [`${ENV_AREAS}/can`, `${CONTROL_SAMPLES}/po`])
    await expect(deleteDoc(at(path)), path).rejects.toMatchObject(refused)
  await deleteDoc(at(`${ENV_AREAS}/kho`))
  // Codes are compared without regard to case and spaces: "svr 10" is "SVR10", though the document
  // id differs.
  await expect(setDoc(at(`${PRODUCTS}/b`), { code: 'svr 10' })).rejects.toThrow('Đã có sản phẩm')
})

test('records of an older register move over as they were, and nobody changes them there', async () => {
  const work = {
    so: 'KPH-2024-150',
    ngayPhatHien: '2024-03-05',
    nguoiChoPhep: 'Cao Thị Hiền',
    ngayChoPhep: '2024-03-02',
    createdBy: 'hien',
    tep: [{ ten: 'a.pdf', duong: 'qlcl/nonconforming/a/1_a.pdf' }],
  }
  await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'u', permissions: { canInput: true } },
      [`${PERSONNEL}/hien`]: { hoTen: 'Cao Thị Hiền' },
      [`${OLDER_NONCONFORMING}/a`]: work,
    },
    { as: { uid: 'u', role: 'user', department: 'lab' } },
  )
  const shared = { domain: 'lab17025', labKind: 'nonconforming', ncrCode: work.so, migratedFrom: OLDER_NONCONFORMING }
  const older = at(`${OLDER_NONCONFORMING}/a`)
  // `isMoved` holds only while every changed field is one of `MARKS`; an approver's name isn't,
  // while the two fields set at the end of this test are.
  await expect(updateDoc(older, { nguoiChoPhep: 'Lan' })).rejects.toMatchObject(refused)
  await expect(setDoc(at(`${ISO_NCRS}/b`), { ...work, ...shared })).rejects.toMatchObject(refused) // from nowhere
  // The same data was refused under `b`: a moved record needs the id of the older one that it
  // comes from.
  await setDoc(at(`${ISO_NCRS}/a`), { ...work, ...shared })
  await updateDoc(older, { migratedToIsoNCRs: true, migratedAt: now() })
})

test('steps are confirmed in one’s own name, and taken back by everybody', async () => {
  const hien = { by: 'hien', byName: 'Cao Thị Hiền', at: '2026-01-01', ghiChu: '' }
  const own = { by: 'u', byName: 'Lan', at: now(), ghiChu: '' }
  await withBackend(
    {
      [`${CHEMICALS}/a`]: { ten: 'Axit', buocTiep: { nhan: hien } },
      [`${PERSONNEL}/hien`]: { hoTen: 'Cao Thị Hiền' },
    },
    { as: { uid: 'u', role: 'admin', hoTen: 'Lan' } },
  )
  const place = at(`${CHEMICALS}/a`)
  // In turn: another's id and name, one's own id under another's name, another's id under one's
  // own name. Id and name must both be the user's, also for an admin.
  for (const tick of [hien, { ...own, byName: 'Cao Thị Hiền' }, { ...hien, byName: 'Lan' }])
    await expect(updateDoc(place, { 'buocTiep.tem': tick })).rejects.toMatchObject(refused)
  // Even a note inside a step that somebody else confirmed can't be changed.
  await expect(updateDoc(place, { 'buocTiep.nhan.ghiChu': 'số 12' })).rejects.toMatchObject(refused)
  await expect(updateDoc(place, { 'buocTiep.tem': { ...own, at: '2026-01-01' } })).rejects.toThrow('Ngày giờ')
  await updateDoc(place, { 'buocTiep.tem': own })
  // This step was confirmed by somebody else; removing it whole is allowed where changing it was
  // not.
  await updateDoc(place, { 'buocTiep.nhan': deleteField() })
})

test('a register says who approved as the signed paper has it, whoever copies it; the log keeps what stood there', async () => {
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'u', permissions: { canInput: true, canManageHR: true } },
      [`${PERSONNEL}/hien`]: { hoTen: 'Cao Thị Hiền' },
    },
    { as: { uid: 'u', role: 'user', department: 'lab', hoTen: 'Lan' } },
  )
  const approved = { nguoiPheDuyet: 'Cao Thị Hiền' }
  // The id equals the number, so `keepsNumbers` doesn't take the record for a late one and asks
  // that the number be the only one.
  await setDoc(at(`${COMPLAINTS}/KHN-2026-001`), { so: 'KHN-2026-001', noiDung: 'Sai nhãn', ...approved })
  await setDoc(at(`${RISK_ROUNDS}/a`), { nam: 2026, ...approved })
  const work = { so: 'KPH-2026-001', ncrCode: 'KPH-2026-001', nguoiChoPhep: 'Cao Thị Hiền' }
  await setDoc(at(`${ISO_NCRS}/KPH-2026-001`), { domain: 'lab17025', labKind: 'nonconforming', ...work })
  await setDoc(at(`${SUPPLIERS}/a`), { ten: 'Đo lường', ketQuaDanhGia: 'Đạt', ...approved })
  await updateDoc(at(`${SUPPLIERS}/a`), { ketQuaDanhGia: 'Không đạt' })
  // So does until when a reagent was good.
  await setDoc(at(`${CHEMICALS}/a`), { ten: 'Axit', hanNSX: '2026-11-30' })
  const later = { ten: 'Axit axetic', hanNSX: '2028-11-30', ngayMo: '2026-01-05', thangSauMo: 6 }
  await updateDoc(at(`${CHEMICALS}/a`), later)
  // Changes the 6 months that the update before has just set, so the log must hold a state for
  // each of the two updates.
  await updateDoc(at(`${CHEMICALS}/a`), { thangSauMo: 36 })
  // … and between which limits a room had to be.
  await setDoc(at(`${ENV_AREAS}/a`), { ten: 'Phòng cân', tMax: 29 })
  await updateDoc(at(`${ENV_AREAS}/a`), { tMax: 35 })
  const log = backend.documents.list<LabAction>(AUDIT_LOG_COLLECTION).map(({ data }) => data.metadata)
  for (const before of [{ ketQuaDanhGia: 'Đạt' }, { hanNSX: '2026-11-30' }, { thangSauMo: 6 }, { tMax: 29 }])
    expect(log).toContainEqual({ before: expect.objectContaining(before) })
})

test('complaints that arrive together under one number get one each, and keep nobody waiting', async () => {
  const { documents, settled } = await withBackend()
  const list = vi.spyOn(documents, 'list')
  const batch = writeBatch(db)
  // These ids differ from the number, so each record counts as late and is accepted although all
  // 200 claim "KHN-2026-001".
  const late = Array.from({ length: 200 }, (_, row) => doc(db, `${COMPLAINTS}/late${row}`))
  for (const one of late) batch.set(one, { so: 'KHN-2026-001', ngayNhan: '2026-12-20' })
  await batch.commit()
  await settled()
  // Reading the register once per record would make 200 calls; the limit proves that numbering
  // shares its reads.
  expect(list.mock.calls.filter(([name]) => name === COMPLAINTS).length).toBeLessThan(10)
  list.mockRestore()
  expect(new Set(documents.list(COMPLAINTS).map(({ data }) => data.so)).size).toBe(200)
})

test('a corrective action from a time without a network takes the next number; one that stands on paper keeps its own', async () => {
  const sheet = { domain: 'lab17025', labKind: 'car', carCode: 'HĐKP-2026-004/QLCL', ncrCode: 'HĐKP-2026-004/QLCL' }
  const { documents, settled } = await withBackend({
    [`${ISO_NCRS}/theirs`]: sheet,
    [`${ISO_NCRS}/last`]: { ...sheet, carCode: 'HĐKP-2026-011', ncrCode: 'HĐKP-2026-011' },
  })
  // Number 004 is taken by `theirs` and the highest is 011, so this one becomes 012: the gap from
  // 005 to 010 stays, and so does its own ending "/QLCL".
  await setDoc(at(`${ISO_NCRS}/late`), sheet)
  // "SC" is a series of its own, where 004 is free, so the number stays although the id differs
  // from it.
  await setDoc(at(`${ISO_NCRS}/repair`), { ...sheet, carCode: 'SC-2026-004', ncrCode: 'SC-2026-004' })
  // A sheet with `lanMoPhieu` may share its number with an earlier one, and so may one with
  // `migratedFrom`.
  await setDoc(at(`${ISO_NCRS}/again`), { ...sheet, lanMoPhieu: '2' })
  await setDoc(at(`${ISO_NCRS}/moved`), { ...sheet, migratedFrom: 'qlclCorrectiveActions' })
  await settled()
  const numbers = documents.list<typeof sheet>(ISO_NCRS).map(({ id, data }) => [id, data.carCode, data.ncrCode])
  const [own, next] = [sheet.carCode, 'HĐKP-2026-012/QLCL']
  expect(Object.fromEntries(numbers.map(([id, ...both]) => [id, both]))).toEqual({
    theirs: [own, own],
    last: ['HĐKP-2026-011', 'HĐKP-2026-011'],
    late: [next, next],
    repair: ['SC-2026-004', 'SC-2026-004'],
    again: [own, own],
    moved: [own, own],
  })
})
