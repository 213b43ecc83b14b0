/*
 * Runs the page of issued plans against a test backend and checks who may approve, draw up and
 * delete versions. `start` seeds a year with version 0 in force and version 1 as a draft, signs a
 * user in and draws the page. The first test works through the page's buttons and reads the result
 * from the backend's documents. The second writes to the database directly as well, so that
 * refusals come from the backend and not from a hidden button.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import { LAB_ASSIGNMENTS, LAB_EQUIPMENT } from '#records/laboratory'
import { EQUIPMENT_PLANS, type EquipmentPlan } from '#records/equipment-sheets'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { loadQualityApprovalConfig } from '#chatluong/reports/approval'
import * as plans from './issued-plans'
import { setCurrentUser } from '#utils/current-user'
import { today, thisYear } from '#utils/dates'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'

const nam = thisYear()
/**
 * The number in the year is also the end of the document's path, so `version(1, …)` belongs at
 * `path(1)`.
 */
const version = (lan: number, trangThai: EquipmentPlan['trangThai']) => ({
  nam,
  lan,
  trangThai,
  nguoiLapTen: 'Lan',
  thietBi: [{ id: 'a', code: 'CB-01', plan: { hieuchuan: { chuKy: 12, moc: '2026-03-10' } }, conclusion: 'PH' }],
})
/** As an older program wrote it. */
const older = { code: 'BE-01', year: '2015', note: null }
const path = (lan: number) => `${EQUIPMENT_PLANS}/v${lan}`

/**
 * Both tests sign in with the same role and department; what sets them apart is whether the uid is
 * listed in `tpknUids`.
 */
async function start(uid: string) {
  const as: Person = { uid, role: 'user', department: 'lab' }
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [APPROVAL_SETTINGS]: { tpknUids: ['hien'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: uid },
      [`${LAB_EQUIPMENT}/be`]: older,
      [path(0)]: version(0, 'active'),
      [path(1)]: version(1, 'draft'),
    },
    { as },
  )
  setCurrentUser(uid, { name: uid, role: 'user' })
  // Loaded before the page is drawn, as the approve button depends on who is signed in.
  await loadQualityApprovalConfig()
  document.body.innerHTML = '<div id="box"></div>'
  show('box', plans.view)
  drawNow()
  const year = document.getElementById('bnNam') as HTMLSelectElement
  year.value = String(nam) // the page's own was set when the module was loaded, maybe in another test's time
  year.dispatchEvent(new Event('change'))
  drawNow() // without the versions of the test before
  // The versions arrive later than the drawing, so the table is waited for.
  await expect.poll(() => document.querySelector('#box tbody')).toBeTruthy()
  return backend
}
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === label)
/**
 * While the button is not there the click throws, and `waitFor` tries again until it is.
 */
const press = (label: string) => vi.waitFor(() => button(label)!.click())

afterEach(() => {
  // The signed-in user is shared state that would otherwise reach the next test.
  modules.currentUser = null
})

test('a supplement takes the place of the version in force, by the hand of an approver', async () => {
  const backend = await start('hien')
  const stored = (lan: number) => backend.documents.get(path(lan)) as unknown as EquipmentPlan
  backend.documents.set(path(2), version(2, 'active')) // by a colleague, since this page has read the year
  await press('✅ Duyệt ban hành')
  await press('Ban hành')
  await vi.waitFor(() => expect(stored(1).trangThai).toBe('active'))
  expect(stored(1)).toMatchObject({ ngayDuyet: today(), nguoiDuyet: 'hien', thietBi: [{ code: 'CB-01' }] })
  // Version 2 has to give way too, though the page had not read it: approval must go by what is
  // stored.
  expect([0, 2].map((lan) => stored(lan).trangThai)).toEqual(['obsolete', 'obsolete'])
})

test('others draw up versions and drop their drafts, but change nothing that was issued', async () => {
  await start('lan')
  // Seeing the delete button also shows that the draft is on the page, so the absent approve
  // button is not just a page still empty.
  expect([button('✅ Duyệt ban hành'), button('🗑 Xóa bản này')].map(Boolean)).toEqual([false, true])
  const refused = expect.objectContaining({ code: 'permission-denied' })
  const [issued, draft] = [0, 1].map((lan) => doc(db, path(lan)))
  await expect(updateDoc(draft!, { trangThai: 'active' })).rejects.toEqual(refused)
  await expect(updateDoc(issued!, { trangThai: 'obsolete' })).rejects.toEqual(refused)
  // Entering an approver is refused even where the status stays 'draft'.
  await expect(updateDoc(draft!, { nguoiDuyet: 'hien', nguoiDuyetTen: 'Hiền' })).rejects.toEqual(refused)
  await expect(deleteDoc(issued!)).rejects.toEqual(refused)
  const drawsUp = (more: object) => setDoc(doc(db, path(2)), { nam, lan: 2, trangThai: 'draft', ...more })
  const drawn = { nguoiLap: 'lan', nguoiLapTen: 'lan', ngayLap: `${nam - 1}-01-02` }
  // The date lies in the year before, and the text 'dated back' labels this expectation if it
  // fails.
  await expect(drawsUp({ thietBi: [], ...drawn }), 'dated back').rejects.toThrow('Ngày giờ')
  await deleteDoc(draft!)
  await plans.open()
  drawNow()
  expect(button('🗑 Xóa bản này')).toBeUndefined()
  // No `expect` is needed: a refusal would reject and fail the test. The device entry with a year
  // as text and a null note has to be accepted.
  await drawsUp({ thietBi: [{ ...older, id: 'be' }] })
})
