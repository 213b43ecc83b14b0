/*
 * Drives `QlclHR` the way a user would, through its methods and the fields and buttons in the
 * document, then compares what reached `backend.documents`. Each test starts its own backend,
 * while the signed-in user and the lists of people and assignments are shared by the page, so they
 * are set before and emptied after each test. Saving runs on after the click, so the stored
 * profile is read only once its dialog has gone.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_PROFILES, LAB_REQUIREMENTS } from '#records/laboratory-people'
import { personnelList, refill, staffAssignments } from '#src/chatluong/page'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { requirements } from './books'
import { QlclHR } from './module'
import './tabs/competence'

beforeEach(() => {
  setCurrentUser('u', { name: 'Trưởng phòng', role: 'admin' })
  refill(personnelList, [{ id: 'an', hoTen: 'An', employeeCode: 'NV1' }])
})
// The assignment made in the first test would otherwise still decide the rights of the same user
// 'u' in the second.
afterEach(() => {
  refill(personnelList, [])
  refill(staffAssignments, [])
  modules.currentUser = null
})

const press = (text: string) =>
  [...document.querySelectorAll('button')].find((button) => button.textContent?.includes(text))!.click()
/**
 * Setting `value` by script raises no event, so the change is dispatched by hand; it bubbles for
 * listeners further up.
 */
const type = (id: string, value: string) => {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  field.dispatchEvent(new Event('change', { bubbles: true }))
}
const closed = (id: string) => expect.poll(() => document.getElementById(id)).toBeNull()

test('the empty form of requirements is filled once, and never after a failed reading', async () => {
  const backend = await withBackend({})
  // Only the first reading answers false. Nothing may be written then, as an unread collection is
  // not known to be empty.
  vi.spyOn(requirements, 'load').mockResolvedValueOnce(false)
  await QlclHR.loadCompetenceRequirements()
  expect(backend.documents.list(LAB_REQUIREMENTS)).toEqual([])

  await QlclHR.loadCompetenceRequirements()
  expect(backend.documents.list(LAB_REQUIREMENTS)).toHaveLength(10)
  // The changed label must survive the next load with ten orders still in place: the defaults are
  // not written over stored requirements.
  backend.documents.update(`${LAB_REQUIREMENTS}/knvSVR`, { order: 6, positionLabel: 'Khác' })
  await QlclHR.loadCompetenceRequirements()
  expect(QlclHR._state().competenceReqs.map(({ order }) => order)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10])
  expect(QlclHR._state().competenceReqs[5]!.positionLabel).toBe('Khác')

  // An assignment decides for an administrator too.
  refill(staffAssignments, [{ id: 'a', userId: 'u', permissions: { canInput: true } }])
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
  // A new test row counts as filled in because `dat` starts as true; the blank workplace row is
  // dropped.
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
  // Written while the dialog is open with one row. Saving puts the dialog's two rows first and
  // keeps the one added here, which gives [own, own, evaluated].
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
  expect(stored()!.accuracyTestRecords).toEqual([own, own, evaluated])
  expect(QlclHR.computeProfileStatus('an').hoSo).toBe(true)
})
