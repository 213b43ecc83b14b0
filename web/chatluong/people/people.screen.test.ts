/*
 * Drives the forms, tables and print view for laboratory people, mostly by filling a backend with
 * records, loading them through QlclHR, working the form by field id and button text, and reading
 * back what is stored. A recurring case is a record that changes in the backend while its form is
 * open: saving must bring in what was changed in the form and leave the other person's changes
 * alone. The order is therefore open, change the backend, type, save, wait for the form to close,
 * compare. The personnel and assignment lists, the current user and the state behind QlclHR are
 * shared between tests, so leftovers have to be cleared.
 */
import { render } from 'lit-html'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { LAB_ASSESSMENTS, LAB_PROFILES, LAB_REQUIREMENTS, LAB_TRAININGS } from '#records/laboratory-people'
import { personnelList, refill, staffAssignments } from '#chatluong/frame/page'
import { setCurrentUser } from '#utils/current-user'
import { today } from '#utils/dates'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { POSITION_LABELS } from '#chatluong/frame/core/levels'
import { assessedAs, requirements } from './people-books'
import { QlclHR } from './people-module'
import { loadStaff } from './staff'
import { editStaff } from './staff/staff-form'
import './tabs/assessment'
import './tabs/competence'
import { view as supervision } from './tabs/supervision'
import './tabs/training'

// Tests start as an administrator with one person, An, in the register; those that need other
// people refill the list themselves.
beforeEach(() => {
  setCurrentUser('u', { name: 'Trưởng phòng', role: 'admin' })
  refill(personnelList, [{ id: 'an', hoTen: 'An', employeeCode: 'NV1' }])
})
// The lists are imported objects that outlive a test, so rows left in them would turn up in the
// next one.
afterEach(() => {
  refill(personnelList, [])
  refill(staffAssignments, [])
  modules.currentUser = null
})

/**
 * Takes the last match because a confirmation repeats the label of the button that opened it: the
 * first press of "Ký phê duyệt" reaches the form, the second the dialog, which stands later in the
 * document. A label that is not found throws here.
 */
const press = (text: string) =>
  [...document.querySelectorAll('button')]
    .filter((button) => button.textContent?.includes(text))
    .at(-1)!
    .click()
/**
 * Setting a value from code fires no event, so the change is sent by hand; it bubbles to reach
 * listeners on an ancestor too.
 */
const type = (id: string, value: string) => {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  field.dispatchEvent(new Event('change', { bubbles: true }))
}
/**
 * Saving is asynchronous, and the vanished form is the sign that it went through. Read the backend
 * only after awaiting this.
 */
const closed = (id: string) => expect.poll(() => document.getElementById(id)).toBeNull()

test('the empty form of requirements is filled once, and never after a failed reading', async () => {
  const backend = await withBackend({})
  // One load reports failure, later ones run for real. The list is then empty because it was not
  // read, not because nothing is stored, so the ten default rows must not be written.
  vi.spyOn(requirements, 'load').mockResolvedValueOnce(false)
  await QlclHR.loadCompetenceRequirements()
  expect(backend.documents.list(LAB_REQUIREMENTS)).toEqual([])

  await QlclHR.loadCompetenceRequirements()
  expect(backend.documents.list(LAB_REQUIREMENTS)).toHaveLength(10)
  // A row that was edited must survive the next load. Adding the defaults again would repeat
  // orders, and restoring them would lose "Khác".
  backend.documents.update(`${LAB_REQUIREMENTS}/knvSVR`, { order: 6, positionLabel: 'Khác' })
  await QlclHR.loadCompetenceRequirements()
  expect(QlclHR._state().competenceReqs.map(({ order }) => order)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10])
  expect(QlclHR._state().competenceReqs[5]!.positionLabel).toBe('Khác')

  // Who only enters results reads them.
  Permissions.take(['laboratory.canInput'])
  QlclHR.openCompetenceReq('knvSVR')
  expect(document.getElementById('competenceReqModal')).toBeNull()
})

test('a profile begins with the person’s name and keeps what others write into it meanwhile', async () => {
  const backend = await withBackend({})
  await QlclHR.loadAll()
  await QlclHR.openProfile('an')
  type('hrProfile-namSinh', '1999')
  press('+ Nơi công tác') // left empty
  press('+ Lần kiểm tra')
  press('Lưu hồ sơ')
  await closed('profileModal')
  const stored = () => backend.documents.get(`${LAB_PROFILES}/an`)
  // The row "+ Lần kiểm tra" adds when nothing is typed into it. It is stored as it is, with dat
  // true, while the untouched row of "+ Nơi công tác" is dropped and leaves an empty list.
  const own = { ngay: '', chiTieu: '', maMau: '', ketQua: '', nguoiKiemTra: '', dat: true }
  expect(stored()).toMatchObject({
    userId: 'an',
    hoTen: 'An',
    employeeCode: 'NV1',
    namSinh: '1999',
    status: 'draft',
    quaTrinhCongTac: [],
    accuracyTestRecords: [own],
  })
  expect(QlclHR.computeProfileStatus('an').hoSo).toBe(false)

  await QlclHR.openProfile('an')
  const evaluated = { ...own, chiTieu: 'CB', evalId: 'e1' }
  // Written after the form was opened with only [own], so the form knows neither the second test
  // row nor queQuan nor buocTiep.
  backend.documents.update(`${LAB_PROFILES}/an`, {
    accuracyTestRecords: [own, evaluated],
    queQuan: 'Huế',
    buocTiep: { phancong: { by: 'u' } },
  })
  type('hrProfile-status', 'active')
  press('+ Lần kiểm tra')
  press('Lưu hồ sơ')
  await closed('profileModal')
  expect(stored()).toMatchObject({ queQuan: 'Huế', status: 'active', buocTiep: { phancong: { by: 'u' } } })
  // The rows are merged against what the form began with: it opened on [own] and added one, the
  // store had meanwhile gained evaluated, so three remain. The new row equals the first and must
  // still not be folded into it; storing the form's own two rows would lose evaluated.
  expect(stored()!.accuracyTestRecords).toEqual([own, evaluated, own])
  expect(QlclHR.computeProfileStatus('an').hoSo).toBe(true)
})

test('an assessment takes what two people write, and keeps still once it is signed', async () => {
  const backend = await withBackend(
    { [`${LAB_PROFILES}/an`]: { hoTen: 'An', chucDanhHienTai: 'knvSVR' } },
    { as: { uid: 'u', role: 'admin' } },
  )
  // Replaced so that no next steps are really opened; only the call is of interest.
  const moLoai = vi.spyOn(QlclBuoc, 'moLoai').mockResolvedValue()
  await QlclHR.loadAll()
  const path = `${LAB_ASSESSMENTS}/an_2026`
  // The radios come in pairs, one pair for an item: place item * 2 passes it and the one after
  // fails it. So judge(2) passes the second item and judge(3) fails it.
  const judge = (place: number) => document.querySelectorAll<HTMLInputElement>('#assessmentModal [type=radio]')[place]!
  QlclHR.openAssessment('an', 2026)
  for (const item of [0, 1, 2, 3]) judge(item * 2).click()
  type('hrAssess-ketLuan', 'Được')
  press('Lưu nháp')
  await closed('assessmentModal')
  expect(backend.documents.get(path)).toMatchObject({
    status: 'draft',
    nam: 2026,
    createdBy: 'u',
    noiDung: { n1_trinhDoCM: { dat: true }, n2_kinhNghiem: { dat: true } },
  })
  expect(moLoai).toHaveBeenCalledExactlyOnceWith('danhgianam', expect.objectContaining({ id: 'an_2026' }))

  // Somebody else writes a conclusion while the second item is judged.
  QlclHR.openAssessment('an', 2026)
  judge(3).click()
  type('hrAssess-giaiThichKhongDat', 'Mới vào nghề')
  // The open form still shows "Được" as the conclusion, while the store now says "Tốt".
  backend.documents.update(path, { ketLuan: 'Tốt', buocTiep: { in: { by: 'x' } } })
  press('Ký phê duyệt')
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBeTruthy()
  press('Ký phê duyệt')
  // Signing is refused even after the confirmation, since the signature would cover a conclusion
  // this form does not show. The form stays open with the message, and a draft may still be saved
  // from it.
  await expect
    .poll(() => document.querySelector('#assessmentModal [role=alert]')?.textContent)
    .toContain('Mở lại phiếu')
  press('Lưu nháp')
  await closed('assessmentModal')
  // "Được" was not touched since opening, so it does not overwrite "Tốt"; the failed second item
  // was changed here and is written.
  expect(backend.documents.get(path)).toMatchObject({ ketLuan: 'Tốt', noiDung: { n2_kinhNghiem: { dat: false } } })

  QlclHR.openAssessment('an', 2026)
  press('Ký phê duyệt')
  const asked = () => document.querySelector('[role=alertdialog]')?.textContent
  // Opened afresh, the form may be signed. Items that were not judged are named in the question
  // but do not prevent signing: the second press goes through.
  await expect.poll(asked).toContain('Còn thiếu: đánh giá "Vấn đề khác".')
  press('Ký phê duyệt')
  await closed('assessmentModal')
  // Signing stores the label of the position, not its key knvSVR, and leaves the other person's
  // buocTiep in place.
  const signed = {
    status: 'signed',
    chucDanh: 'Kiểm nghiệm viên SVR',
    kyTPQLCL: { userId: 'u' },
    buocTiep: { in: { by: 'x' } },
  }
  expect(backend.documents.get(path)).toMatchObject(signed)
  QlclHR.openAssessment('an', 2026)
  expect(judge(0).disabled).toBe(true)
  press('Hủy ký')
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBeTruthy()
  press('Hủy ký')
  await closed('assessmentModal')
  // Cancelling empties the signature and returns to draft, but the judged content stays.
  expect(backend.documents.get(path)).toMatchObject({ status: 'draft', kyTPQLCL: null, ketLuan: 'Tốt' })
})

test('whoever was assessed stays in the year’s list, also after leaving the laboratory', async () => {
  const year = today().slice(0, 4)
  refill(personnelList, [
    { id: 'an', hoTen: 'An' },
    { id: 'cuc', hoTen: 'Cúc', status: 'inactive' },
  ])
  // Bình is missing from the register and is listed because of this year's assessment, with the
  // name from the profile. Cúc is inactive and has none, so she is left out. The two unsigned
  // forms told below are Bình's of this year and An's of last year.
  await withBackend({
    [`${LAB_PROFILES}/binh`]: { userId: 'binh', hoTen: 'Bình', employeeCode: 'NV2' },
    [`${LAB_ASSESSMENTS}/binh_${year}`]: { userId: 'binh', nam: +year, status: 'draft' },
    [`${LAB_ASSESSMENTS}/an_${+year - 1}`]: { userId: 'an', nam: +year - 1, status: 'draft' },
  })
  await QlclHR.loadAll()
  document.body.innerHTML = '<div id="adminSubTab1"></div>'
  await QlclHR.showTab('assessment')
  const names = () => [...document.querySelectorAll('#qlclHr_assessment tbody b')].map((name) => name.textContent)
  await expect.poll(names).toEqual(['An', 'Bình'])
  // What last year left unsigned is still told.
  await expect.poll(() => document.querySelector('#qlclHr_assessment')!.textContent).toContain('2 phiếu đánh giá')
})

test('a signed assessment keeps the name and the position of its day', async () => {
  refill(personnelList, [{ id: 'an', hoTen: 'Trần An' }])
  await withBackend({ [`${LAB_PROFILES}/an`]: { userId: 'an', chucDanhHienTai: 'toTruong' } })
  await QlclHR.loadAll()
  // Name and position both differ from today's register and profile, so the result shows which
  // source was used: the stored copies once signed, the current ones while a draft.
  const one = { userId: 'an', hoTen: 'Trần Văn An', chucDanh: 'Kiểm nghiệm viên SVR' }
  expect(assessedAs({ ...one, status: 'signed' })).toEqual({ name: 'Trần Văn An', position: 'Kiểm nghiệm viên SVR' })
  expect(assessedAs({ ...one, status: 'draft' })).toEqual({ name: 'Trần An', position: POSITION_LABELS.toTruong })
})

test('only a signed assessment is printed as signed', async () => {
  const kyTPQLCL = { userId: 'u', ten: 'Cao Thị Hiền', ngayKy: '2026-12-30' }
  const one = { userId: 'an', status: 'signed', kyTPQLCL }
  await withBackend({
    [`${LAB_ASSESSMENTS}/an_2025`]: { ...one, nam: 2025 },
    [`${LAB_ASSESSMENTS}/an_2026`]: { ...one, nam: 2026, status: 'draft' },
  })
  await QlclHR.loadAll()
  const printed: string[] = []
  for (const year of [2025, 2026]) {
    const page = document.implementation.createHTMLDocument()
    const write = (markup: string) => void printed.push(markup)
    // Takes the place of the print window; write collects the markup for the comparison below.
    const opened = { document: { body: page.body, write, close() {} }, addEventListener() {}, closed: true }
    vi.spyOn(window, 'open').mockReturnValue(opened as unknown as Window)
    await QlclHR.printPL5('an', year)
  }
  expect(printed.map((markup) => markup.includes('Đã ký: Cao Thị Hiền'))).toEqual([true, false])
})

test('only who approves signs, and a signed assessment is nobody’s to change', async () => {
  const draft = { userId: 'an', nam: 2026, status: 'draft', ketLuan: 'Tốt', kyTPQLCL: null }
  const signature = { userId: 'lan', ten: 'Lan', ngayKy: '2026-12-23' }
  // The assignment of lan names no permissions, so she may work on drafts but not approve. The
  // writes below go past the forms, which shows that the refusals come from the backend and not
  // from a disabled button.
  await withBackend(
    {
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan' },
      [`${LAB_ASSESSMENTS}/a`]: draft,
      [`${LAB_ASSESSMENTS}/b`]: { ...draft, status: 'signed', kyTPQLCL: signature },
      [`${LAB_TRAININGS}/a`]: { userId: 'an' },
    },
    { as: { uid: 'lan', role: 'user', appRolesCache: { chatluong: { roles: ['staff'] } } } },
  )
  const { db, deleteDoc, doc, updateDoc } = await import('#utils/db')
  const write = (id: string, data: object) => updateDoc(doc(db, LAB_ASSESSMENTS, id), data)
  await write('a', { ketLuan: 'Khá' })
  await expect(write('a', { status: 'signed', kyTPQLCL: signature })).rejects.toThrow()
  await expect(write('b', { ketLuan: 'Khá' })).rejects.toThrow()
  // Next steps are still recorded after signing, so this one field stays open on a signed
  // assessment.
  await write('b', { buocTiep: { in: { by: 'lan', at: new Date().toISOString() } } })
  await expect(deleteDoc(doc(db, LAB_TRAININGS, 'a'))).rejects.toThrow()
})

test('an effect is stored of courses that were held; a new one of these opens its next steps', async () => {
  const backend = await withBackend({})
  const moLoai = vi.spyOn(QlclBuoc, 'moLoai').mockResolvedValue()
  await QlclHR.loadAll()
  QlclHR.openTraining()
  type('hrTraining-userId', 'an')
  type('hrTraining-type', 'completed')
  // The effect's fields exist only for a course that was held, and appear after the type has
  // changed.
  await expect.poll(() => document.getElementById('hrEffect-ketLuan')).toBeTruthy()
  type('hrEffect-ketLuan', ' Đạt ')
  press('💾 Lưu')
  await closed('trainingModal')
  const stored = () => backend.documents.list(LAB_TRAININGS)[0]!.data
  expect(stored()).toMatchObject({ createdBy: 'u', hinhThuc: 'internal', danhGiaHieuQua: { ketLuan: 'Đạt' } })
  expect(QlclHR.computeProfileStatus('an').daoTao).toBe(true)
  expect(moLoai).toHaveBeenCalledOnce()

  // Somebody else judges it while the result is written here.
  const { id } = QlclHR._state().trainingRecords[0]!
  QlclHR.openTraining(id)
  // The dotted path changes one member inside the effect. It must be merged member by member: the
  // judge comes from here, ghiChu from the form, and ketLuan stays as first saved.
  backend.documents.update(`${LAB_TRAININGS}/${id}`, { 'danhGiaHieuQua.nguoiDanhGia': 'Lan' })
  type('hrTraining-ketQua', 'Giỏi')
  type('hrEffect-ghiChu', 'x')
  press('💾 Lưu')
  await closed('trainingModal')
  const effect = { nguoiDanhGia: 'Lan', ketLuan: 'Đạt', ghiChu: 'x' }
  expect(stored()).toMatchObject({ ketQua: 'Giỏi', danhGiaHieuQua: effect })

  QlclHR.openTraining(id)
  type('hrTraining-type', 'planned')
  press('💾 Lưu')
  await closed('trainingModal')
  // A course that is only planned can have no effect, so the stored one is cleared with null.
  // Neither this save nor the edit before it opens the next steps again.
  expect(stored()).toMatchObject({ type: 'planned', danhGiaHieuQua: null, createdBy: 'u' })
  expect(moLoai).toHaveBeenCalledOnce()
})

test('a right that was taken away while the form was open stays away', async () => {
  const assignment = {
    userId: 'an',
    name: 'An',
    position: 'knvSVR',
    validFrom: '2026-01-01',
    svrIndicators: { CB: 'chinh' },
    permissions: { canInput: true, canApprove: true },
  }
  const backend = await withBackend({ [`${LAB_ASSIGNMENTS}/a`]: assignment })
  await loadStaff()
  await editStaff('a')
  // The open form still has canApprove ticked and knows nothing of ML. Writing its permissions
  // back whole would return the right; only the note was changed here, so only the note may be
  // written.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { 'permissions.canApprove': false, 'svrIndicators.ML': 'G' })
  const note = document.getElementById('staffNote') as HTMLInputElement
  note.value = 'ca 2'
  // This field is sent an input event, which the type helper does not do.
  note.dispatchEvent(new Event('input', { bubbles: true }))
  press('Lưu phân công')
  await closed('staffModal')
  expect(backend.documents.get(`${LAB_ASSIGNMENTS}/a`)).toMatchObject({
    note: 'ca 2',
    svrIndicators: { CB: 'chinh', ML: 'G' },
    permissions: { canInput: true, canApprove: false },
  })
})

test('nobody supervises a new colleague who has left', () => {
  const since = { supervisedFrom: today(), status: 'active' }
  const { profiles } = QlclHR._state()
  refill(profiles, [
    { id: 'an', ...since },
    { id: 'binh', ...since },
  ] as typeof profiles)
  refill(personnelList, [{ id: 'an' }, { id: 'binh', status: 'resigned' }] as typeof personnelList)
  const place = document.createElement('div')
  render(supervision(), place)
  // The first figure would be 2 if binh, who resigned, were still counted.
  expect([...place.querySelectorAll('.k-kpi b')].map((one) => one.textContent)).toEqual(['1', '0', '0', '1'])
  // The profiles are not among the lists emptied after each test, so they are cleared here.
  refill(profiles, [])
})
