import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { AUDIT_LOG_COLLECTION, type LabAction, TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_ASSIGNMENTS, LAB_EQUIPMENT } from '#records/laboratory'
import { EVALUATIONS } from '#records/laboratory-assurance'
import { LAB_ASSESSMENTS, LAB_PROFILES, LAB_TRAININGS } from '#records/laboratory-people'
import {
  CHEMICALS,
  COMPLAINTS,
  CONTROL_SAMPLES,
  type ControlSample,
  CONTROL_SHEETS,
  ENV_AREAS,
  type EnvArea,
  ENV_SHEETS,
  RISK_ROUNDS,
  SUPPLIERS,
} from '#records/laboratory-registers'
import { ISO_NCRS, OLDER_NONCONFORMING } from '#records/shared-register'
import { PERSONNEL } from '#records/personnel'
import { copyOfArea } from '#chatluong/registers/environment/core/environment-rules'
import { snapshotOf } from '#chatluong/registers/stability/core/stability-rules'
import { arrayUnion, db, deleteDoc, deleteField, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

const refused = { code: 'permission-denied' }
const at = (path: string) => doc(db, path)
const now = () => new Date().toISOString()

test('a room and a control sample have one open sheet, and stay while sheets rest on them', async () => {
  const room = (hanHC: string) => ({
    maPhieu: 'MT',
    ngayBatDau: '2026-01-01',
    ts: { khuVucId: 'can', hanHC },
    dongDo: [],
  })
  const control = (mauId: string) => ({ maPhieu: 'KS', thietBiId: 'm', ts: { mauId, hanDung: '' }, dongDo: [] })
  await withBackend(
    {
      [`${ENV_AREAS}/can`]: { ten: 'Phòng cân' },
      [`${ENV_AREAS}/kho`]: { ten: 'Kho' },
      [`${ENV_SHEETS}/old`]: room('2026-02-01'),
      [`${CONTROL_SAMPLES}/po`]: { maMau: 'PO' },
      [`${CONTROL_SHEETS}/a`]: control('po'),
    },
    { as: { uid: 'u', role: 'admin' } },
  )
  await setDoc(at(`${ENV_SHEETS}/new`), { ...room(''), createdAt: now() }) // the old one has ended
  // The room has got another instrument.
  const other = { ...room(''), ts: { ...room('').ts, thietBiId: 'nk-2' }, createdAt: now() }
  await setDoc(at(`${ENV_SHEETS}/other`), other)
  await setDoc(at(`${ENV_SHEETS}/back`), { ...room(''), createdAt: now() }) // and then its own one again
  await expect(setDoc(at(`${ENV_SHEETS}/x`), { ...room(''), createdAt: now() })).rejects.toMatchObject(refused)
  await expect(setDoc(at(`${ENV_SHEETS}/bare`), { maPhieu: 'MT', dongDo: [] })).rejects.toMatchObject(refused)
  await setDoc(at(`${ENV_SHEETS}/restored`), { ...room(''), createdAt: '2026-01-01T00:00:00.000Z' })
  await expect(setDoc(at(`${CONTROL_SHEETS}/b`), { ...control('po'), createdAt: now() })).rejects.toMatchObject(refused)
  await setDoc(at(`${CONTROL_SHEETS}/c`), { ...control('ml'), createdAt: now() })
  // The weight has been calibrated anew.
  const anew = { ...control('po'), ts: { mauId: 'po', mean: 200.4, S: 0.1, hanDung: '' }, createdAt: now() }
  await setDoc(at(`${CONTROL_SHEETS}/anew`), anew)
  for (const path of [`${ENV_AREAS}/can`, `${CONTROL_SAMPLES}/po`])
    await expect(deleteDoc(at(path)), path).rejects.toMatchObject(refused)
  await deleteDoc(at(`${ENV_AREAS}/kho`))
})

test('readings of a room are judged by what was measured, and by the limits of the room', async () => {
  const older = { maMau: 'PO', chiTieuTen: 'Po', mean: 40, S: 1, buoc: 0.5 }
  const tMin = '20' as unknown as number // as older programs stored it
  const area = { ten: 'Phòng cân', tMin, tMax: 25, shcNhiet: 0.5, thietBiId: 'nhiet-ke' }
  await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'u', permissions: { canInput: true } },
      [`${ENV_AREAS}/can`]: area,
      [`${CONTROL_SAMPLES}/po`]: older,
      [`${LAB_EQUIPMENT}/nhiet-ke`]: { code: 'NK-01', nextCalibDate: '2026-03-01' },
      [`${ENV_SHEETS}/unread`]: { maPhieu: 'MT-2022', ky: '2022-03', ts: { khuVucId: 'can' } },
    },
    { as: { uid: 'u', role: 'user', department: 'lab' } },
  )
  const sheet = at(`${ENV_SHEETS}/a`)
  const begin = (more: object, hanHC = '2026-03-01', createdAt = now()) => {
    const ts = { ...copyOfArea({ ...area, id: 'can' } as EnvArea, hanHC, 'Lan'), ...more }
    return setDoc(sheet, { maPhieu: 'MT', ngayBatDau: '2026-02-01', ts, dongDo: [], createdAt })
  }
  for (const since of [now(), '2026-02-01T00:00:00.000Z'])
    await expect(begin({ tMax: 40 }, '2026-03-01', since)).rejects.toMatchObject(refused)
  await expect(begin({}, '2099-01-01')).rejects.toMatchObject(refused)
  await begin({})
  const read = (more: object) => {
    const reading = { ngay: '2026-02-02', buoi: '1', nhietDoDo: 24, doAmDo: null, nhietDo: 24.5, doAm: null, xuLy: '' }
    return updateDoc(sheet, { dongDo: arrayUnion({ ...reading, ...more }) })
  }
  await expect(read({ nhietDoDo: 30 })).rejects.toThrow('không khớp số đọc')
  await expect(read({ nhietDoDo: 30, nhietDo: 30.5 })).rejects.toThrow('xử lý thế nào')
  await expect(read({ ngay: '2026-03-02' })).rejects.toThrow('quá hiệu lực hiệu chuẩn')
  await expect(updateDoc(sheet, { 'ts.tMax': 40, updatedBy: 'u' })).rejects.toMatchObject(refused)
  await read({})

  await updateDoc(at(`${ENV_SHEETS}/unread`), { 'buocTiep.luu': { by: 'u', byName: '', at: now(), ghiChu: '' } })

  // An older control sample has neither a last day nor a reference instrument, nor a unit.
  const ts = snapshotOf({ ...older, id: 'po' } as ControlSample & { id: string })
  const control = { maPhieu: 'KS', thietBiId: 'm', ngayBatDau: '2026-02-01', dongDo: [], createdAt: now() }
  const controls = at(`${CONTROL_SHEETS}/a`)
  await expect(setDoc(controls, { ...control, ts: { ...ts, S: 9 } })).rejects.toMatchObject(refused)
  await setDoc(controls, { ...control, ts })
  const value = { ngay: '2026-02-02', soDoc: 60, giaTri: 40, xuLy: '' }
  await expect(updateDoc(controls, { dongDo: arrayUnion(value) })).rejects.toThrow('không khớp số đọc')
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
  await expect(updateDoc(older, { nguoiChoPhep: 'Lan' })).rejects.toMatchObject(refused)
  await expect(setDoc(at(`${ISO_NCRS}/b`), { ...work, ...shared })).rejects.toMatchObject(refused) // from nowhere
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
  for (const tick of [hien, { ...own, byName: 'Cao Thị Hiền' }, { ...hien, byName: 'Lan' }])
    await expect(updateDoc(place, { 'buocTiep.tem': tick })).rejects.toMatchObject(refused)
  await expect(updateDoc(place, { 'buocTiep.nhan.ghiChu': 'số 12' })).rejects.toMatchObject(refused)
  await expect(updateDoc(place, { 'buocTiep.tem': { ...own, at: '2026-01-01' } })).rejects.toThrow('Ngày giờ')
  await updateDoc(place, { 'buocTiep.tem': own })
  await updateDoc(place, { 'buocTiep.nhan': deleteField() })
})

test('nobody signs a blank assessment, nor one from before its year', async () => {
  const blank = { status: 'draft', nam: 2026, ngayDanhGia: '2016-12-31' }
  await withBackend({ [`${LAB_ASSESSMENTS}/an_2026`]: blank }, { as: { uid: 'u', role: 'admin' } })
  const signed = { status: 'signed', kyTPQLCL: { userId: 'u', ten: 'U', ngayKy: '2026-12-24' } }
  await expect(updateDoc(at(`${LAB_ASSESSMENTS}/an_2026`), signed)).rejects.toThrow(
    /Còn thiếu: đánh giá .*, ngày đánh giá từ năm 2026/,
  )
})

test('who approves enters his own name; one that nobody here has is taken as it is typed', async () => {
  const registers = [
    [SUPPLIERS, 'nguoiPheDuyet', {}],
    [RISK_ROUNDS, 'nguoiPheDuyet', { nam: 2026 }],
    [COMPLAINTS, 'nguoiPheDuyet', {}],
    [ISO_NCRS, 'nguoiChoPhep', { domain: 'ISO/IEC 17025', labKind: 'nonconforming' }],
  ] as const
  const backend = await withBackend(
    {
      ...Object.fromEntries(registers.map(([name, field, more]) => [`${name}/a`, { ...more, [field]: 'Ông Tư' }])),
      [`${PERSONNEL}/hien`]: { hoTen: 'Cao Thị Hiền' },
      [`${PERSONNEL}/tu`]: { hoTen: 'Trần Văn Tư', status: 'resigned' },
      [`${PERSONNEL}/nam`]: { name: 'Đỗ Văn Năm' }, // as older records have it
    },
    { as: { uid: 'u', role: 'admin', hoTen: 'Lan' } },
  )
  for (const [name, field] of registers) {
    const place = at(`${name}/a`)
    for (const other of ['Cao Thị Hiền', 'TP. cao thi hien'])
      await expect(updateDoc(place, { [field]: other }), name).rejects.toThrow('nhờ Cao Thị Hiền')
    await expect(updateDoc(place, { [field]: 'Đỗ Văn Năm' }), name).rejects.toThrow('nhờ Đỗ Văn Năm')
    for (const own of ['', 'Trần Văn Tư', 'Ban Giám đốc', 'Lan']) await updateDoc(place, { [field]: own })
  }
  // What he approved stays known.
  await updateDoc(at(`${SUPPLIERS}/a`), { ketQuaDanhGia: 'Đạt' })
  await updateDoc(at(`${SUPPLIERS}/a`), { ketQuaDanhGia: 'Không đạt' })
  // So does until when a reagent was good.
  await setDoc(at(`${CHEMICALS}/a`), { ten: 'Axit', hanNSX: '2026-11-30' })
  await updateDoc(at(`${CHEMICALS}/a`), {
    ten: 'Axit axetic',
    hanNSX: '2028-11-30',
    ngayMo: '2026-01-05',
    thangSauMo: 6,
  })
  await updateDoc(at(`${CHEMICALS}/a`), { thangSauMo: 36 })
  // … and between which limits a room had to be.
  await setDoc(at(`${ENV_AREAS}/a`), { ten: 'Phòng cân', tMax: 29 })
  await updateDoc(at(`${ENV_AREAS}/a`), { tMax: 35 })
  const log = backend.documents.list<LabAction>(AUDIT_LOG_COLLECTION).map(({ data }) => data.metadata)
  expect(log).toContainEqual({ before: { ketQuaDanhGia: 'Đạt' } })
  expect(log).toContainEqual({ before: { hanNSX: '2026-11-30' } })
  expect(log).toContainEqual({ before: { thangSauMo: 6 } })
  expect(log).toContainEqual({ before: { tMax: 29 } })
})

test('who only enters results allows no work to go on, and judges nobody in the name of another', async () => {
  const nonconforming = { domain: 'lab17025', labKind: 'nonconforming', so: 'KPH-2026-001', ncrCode: 'KPH-2026-001' }
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'u', permissions: { canInput: true } },
      [`${PERSONNEL}/hien`]: { hoTen: 'Cao Thị Hiền' },
      [`${LAB_EQUIPMENT}/a`]: { code: 'CB-01', kiemTraTroLai: [{ ngay: '2026-01-05', nguoiChoPhep: 'Cao Thị Hiền' }] },
      [`${COMPLAINTS}/a`]: { so: 'KHN-2026-001' },
      [`${ISO_NCRS}/a`]: nonconforming,
      [`${LAB_PROFILES}/nam`]: { userId: 'nam', supervisedFrom: '2026-01-02', accuracyTestRecords: [] },
      [`${LAB_TRAININGS}/a`]: { userId: 'nam', type: 'completed' },
    },
    { as: { uid: 'u', role: 'user', department: 'lab', hoTen: 'Lan' } },
  )
  const hien = { ngay: '2026-01-05', nguoiChoPhep: 'Cao Thị Hiền' }
  const back = (nguoiChoPhep: string) =>
    updateDoc(at(`${LAB_EQUIPMENT}/a`), {
      updatedBy: 'u',
      kiemTraTroLai: [hien, { ngay: '2026-02-05', noiDung: 'sau sửa chữa', nguoiChoPhep }],
    })
  const approvals = [
    back,
    (nguoiPheDuyet: string) => updateDoc(at(`${COMPLAINTS}/a`), { nguoiPheDuyet }),
    (nguoiChoPhep: string) => updateDoc(at(`${ISO_NCRS}/a`), { nguoiChoPhep }),
  ]
  for (const approve of approvals) {
    await expect(approve('Cao Thị Hiền')).rejects.toThrow('nhờ Cao Thị Hiền')
    for (const own of ['Lan', 'KTV. Lan']) await expect(approve(own)).rejects.toThrow('chưa có quyền phê duyệt')
    await approve('')
  }
  const judgements = [
    (nguoiDanhGia: string) =>
      updateDoc(at(`${LAB_TRAININGS}/a`), { danhGiaHieuQua: { nguoiDanhGia, ngay: '2026-02-05', ketLuan: 'Đạt' } }),
    (nguoiKiemTra: string) =>
      updateDoc(at(`${LAB_PROFILES}/nam`), {
        accuracyTestRecords: [{ ngay: '2026-02-05', chiTieu: 'TRO', nguoiKiemTra, dat: true }],
      }),
  ]
  for (const judge of judgements) {
    await expect(judge('Cao Thị Hiền')).rejects.toThrow('nhờ Cao Thị Hiền')
    await judge('Lan')
  }
  const judged = { userId: 'nam', noiDung: 'Độ tro', danhGiaHieuQua: { nguoiDanhGia: 'Cao Thị Hiền', ketLuan: 'Đạt' } }
  backend.documents.set(`${LAB_TRAININGS}/b`, judged)
  await expect(updateDoc(at(`${LAB_TRAININGS}/b`), { userId: 'moi' })).rejects.toThrow('nhờ Cao Thị Hiền')
  await updateDoc(at(`${LAB_TRAININGS}/b`), { noiDung: 'Độ tro SVR' })

  await expect(updateDoc(at(`${LAB_PROFILES}/nam`), { supervisedUntil: '2026-02-05' })).rejects.toThrow('giám sát')
  // Older profiles lie under ids of their own: one under the person's would be read first.
  backend.documents.set(`${LAB_PROFILES}/older`, { userId: 'moi', supervisedFrom: '2026-01-02' })
  await expect(setDoc(at(`${LAB_PROFILES}/moi`), { userId: 'moi' })).rejects.toThrow('giám sát')
  await expect(updateDoc(at(`${LAB_PROFILES}/older`), { userId: 'khac' })).rejects.toThrow('giám sát')
  await setDoc(at(`${LAB_PROFILES}/moi`), { userId: 'moi', supervisedFrom: '2026-01-02' })

  // Nor by way of a copy in the bin, or of somebody else's evaluation.
  const allowed = { code: 'CB-01', kiemTraTroLai: [hien] }
  const old = { originalCollection: LAB_EQUIPMENT, originalId: 'a', originalData: allowed }
  backend.documents.set(`${TRASH_COLLECTION}/old`, old)
  backend.documents.set(`${LAB_EQUIPMENT}/a`, { ...allowed, kiemTraTroLai: [] })
  await expect(setDoc(at(`${LAB_EQUIPMENT}/a`), allowed)).rejects.toThrow('nhờ Cao Thị Hiền')
  backend.documents.delete(`${LAB_EQUIPMENT}/a`)
  await setDoc(at(`${LAB_EQUIPMENT}/a`), allowed)
  backend.documents.set(`${EVALUATIONS}/e`, { performerId: 'lan' })
  const row = { ngay: '2026-02-05', chiTieu: 'TRO', nguoiKiemTra: 'Cao Thị Hiền', dat: true, evalId: 'e', maMau: '7/1' }
  const borrow = () => updateDoc(at(`${LAB_PROFILES}/nam`), { accuracyTestRecords: [row] })
  await expect(borrow()).rejects.toThrow('nhờ Cao Thị Hiền')
  const evaluated = { performerId: 'nam', indicator: 'TRO', rows: [{ lot: '7', sampleNo: '1', pass: false }] }
  backend.documents.set(`${EVALUATIONS}/e`, evaluated)
  await expect(borrow()).rejects.toThrow('nhờ Cao Thị Hiền')
  backend.documents.set(`${EVALUATIONS}/e`, { ...evaluated, rows: [{ lot: '7', sampleNo: '1', pass: true }] })
  await borrow()
})

test('complaints that arrive together under one number get one each, and keep nobody waiting', async () => {
  const { documents, settled } = await withBackend()
  const list = vi.spyOn(documents, 'list')
  const batch = writeBatch(db)
  const late = Array.from({ length: 200 }, (_, row) => doc(db, `${COMPLAINTS}/late${row}`))
  for (const one of late) batch.set(one, { so: 'KHN-2026-001', ngayNhan: '2026-12-20' })
  await batch.commit()
  await settled()
  expect(list.mock.calls.filter(([name]) => name === COMPLAINTS).length).toBeLessThan(10)
  list.mockRestore()
  expect(new Set(documents.list(COMPLAINTS).map(({ data }) => data.so)).size).toBe(200)
})
