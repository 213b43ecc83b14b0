/*
 * Checks the rule that a stored laboratory reading may only be replaced with a reason, first on
 * the pure comparison and log export, then through the page against a test backend. The long test
 * is one story whose steps depend on each other: load a sheet, edit it, cancel, save with reasons,
 * try writes on sheets of other indicators, then close the sheet. It reads results straight from
 * the backend's documents, so what the page shows cannot hide a write that failed or one that
 * should not have happened.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS, SAMPLES, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { SHIPPING_ORDERS } from '#records/quality-shipping'
import { setCurrentUser } from '#utils/current-user'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { changedReadings, logCsv } from './core/edits'
import { refill, staffAssignments } from '#chatluong/frame/page'
import { loadSamples } from '#chatluong/samples/samples'
import { changeSheet } from './sheet-changes'
import { saveSheets } from './sheet-sending'
import { loadSVRIndicatorSheet, saveSVRSheet, svrView, svrSheetState } from './svr'
import { submitSVRIndicator } from './sheet-submission'

const testDate = '2026-05-12'
/**
 * The result is the weight gain as a percentage of the 10 in m0, to four decimals: m2 = 20.01
 * gives 0.01 / 10 = 0.1.
 */
const row = (sampleNo: number, m2: number): TestRow => ({
  lot: '91',
  sampleNo,
  grade: 'SVR 3L',
  m0: 10,
  m1: 20,
  m2,
  result: Math.round((m2 - 20) * 100_000) / 10_000,
})
const sheet = (indicator: string, rows: TestRow[]): Omit<TestSheet, 'id'> => ({ indicator, testDate, rows })
const access = { 'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] } }
const as = { uid: 'lan', hoTen: 'Lan', role: 'user', department: 'lab' } as const
/**
 * The id carries the same day as testDate, without dashes; change both together or the page looks
 * for another document.
 */
const path = (indicator: string) => `${TESTS_SVR}/svr_${indicator}_20260512`

// These are module-wide objects that the page code shares, so what one test leaves in them would
// reach the next.
afterEach(() => {
  modules.currentUser = null
  refill(staffAssignments, [])
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: '' })
})

test('only a value that stood there and is another one now is a change', () => {
  const old = [row(1, 20.01), { lot: '91', sampleNo: 2, m0: null }, { lot: '58', sampleNo: 1, result: 5 }]
  // The text '10' equals the stored 10 and is no change, while clearing m1 and turning 0.1 into
  // '1.0' are. Sample 2 held null and sample 3 had no row, so their values are first entries.
  const edited = { ...row(1, 20.01), m0: '10', m1: null, result: '1.0' } as unknown as TestRow
  const changes = changedReadings(old, [edited, row(2, 1), row(3, 1)], 'CB')
  expect(changes.map(({ field, newValue }) => [field, newValue])).toEqual([
    ['m1', null],
    ['result', '1.0'],
  ])
  // With an unknown indicator the result is still compared, 5 against 6. The new m0 had no earlier
  // value, and the rows of lot 91 missing from the new list count as nothing.
  expect(changedReadings(old, [{ lot: '58', sampleNo: 1, result: 6, m0: 1 }], '?')).toHaveLength(1)

  // Sample number 0 and the null new value must come out as empty cells, and the quotes within the
  // reason doubled.
  const entry = { ...changes[0]!, collection: TESTS_LATEX, sampleNo: 0, reason: 'Đọc "nhầm"', timestampLocal: 'T' }
  expect(logCsv([entry as unknown as TestChange]).split('\n')).toEqual([
    '\uFEFF"Thời gian","Người sửa","Email","Loại","Chỉ tiêu","Ngày TN","Lô","Mẫu#","Trường","Cũ","Mới","Lý do"',
    '"T","","","Latex","","","91","","m1","20","","Đọc ""nhầm"""',
  ])
})

test('a tester says why a stored value changes, closes the sheet, and cannot reach the sheets of others', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  // Lan is assigned CB only, which is what later makes TRO and PRI sheets of others.
  const assignment = { userId: 'lan', svrIndicators: { CB: 'chinh' }, permissions: { canInput: true } }
  const backend = await withBackend(
    {
      ...access,
      [`${LAB_ASSIGNMENTS}/a`]: assignment,
      [`${SAMPLES}/a`]: {
        batchPKN: '91',
        grade: 'SVR 3L',
        chkCB: true,
        sampleDate: '2025-12-31', // the year that its certificate names
        prepDate: testDate,
        createdAt: new Date(),
      },
      [`${SHIPPING_ORDERS}/a`]: { certNo: '021/SVR', certDate: testDate, selectedLots: ['2025/91'] },
      [path('CB')]: sheet('CB', [row(1, 20.01), row(2, 20.02)]),
      [path('TRO')]: sheet('TRO', [row(1, 20.01), { lot: '91', sampleNo: 2 }]),
    },
    { as },
  )
  await backend.settled()
  setCurrentUser('lan', { hoTen: 'Lan', role: 'user' })
  refill(staffAssignments, [{ ...assignment, id: 'a', svrIndicators: { CB: 'chinh' } }])
  const stored = (indicator = 'CB') => backend.documents.get(path(indicator)) as unknown as TestSheet
  const entries = () => backend.documents.list<TestChange>(TEST_CHANGES).map(({ data }) => data)
  const press = (id: string) => document.getElementById(id)!.click()
  // Setting a value from script fires no event, so the input event is sent by hand for the dialog
  // to notice the text.
  const reason = (text: string, at = 0) => {
    const fields = document.querySelectorAll<HTMLInputElement>('#auditReasonModal input')
    fields[at]!.value = text
    fields[at]!.dispatchEvent(new Event('input', { bubbles: true }))
  }
  await loadSamples()
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: testDate })
  await loadSVRIndicatorSheet()

  // Only m2 is typed, yet the dialog must list two rows, because the result derived from it moves
  // as well, from 0.1 to 0.3.
  svrSheetState.CB!.rows[0]!.m2 = 20.03
  // Somebody else's change meanwhile is not this person's to explain.
  backend.documents.update(path('CB'), { rows: [row(1, 20.01), { ...row(2, 20.04) }] })
  const abandoned = saveSVRSheet()
  await vi.waitFor(() => expect(document.querySelectorAll('#auditReasonModal tbody tr')).toHaveLength(2))
  // The certificate lists the lot as 2025/91, so it is found by the year of the sample date, not
  // by that of the test in 2026.
  await vi.waitFor(() => expect(document.getElementById('auditReasonModal')!.textContent).toContain('021/SVR'))
  press('auditCancelBtn')
  await abandoned
  expect(stored().rows![0]!.m2).toBe(20.01)

  const saving = saveSVRSheet()
  await vi.waitFor(() => expect(document.getElementById('auditReasonModal')).toBeTruthy())
  // This input belongs to m2, so the result still lacks a reason and the dialog stays open, naming
  // row 2. The first input then fills that gap without replacing what was typed for m2, as the two
  // log entries show.
  reason('Cân lại', 1)
  press('auditConfirmBtn')
  await vi.waitFor(() =>
    expect(document.getElementById('auditReasonModal')!.textContent).toContain('Thiếu lý do ở dòng 2'),
  )
  reason('Đọc nhầm')
  press('auditConfirmBtn')
  await saving
  // Both edits survive: 20.03 from this page and 20.04 written by the colleague while it was open.
  expect(stored().rows!.map(({ m2 }) => m2)).toEqual([20.03, 20.04])
  await vi.waitFor(() => expect(entries()).toHaveLength(2))
  const [m2, result] = ['m2', 'result'].map((name) => entries().find(({ field }) => field === name)!)
  expect(m2).toMatchObject({ oldValue: 20.01, newValue: 20.03, reason: 'Cân lại', userId: 'lan', lot: '91', testDate })
  expect(result!.reason).toBe('Đọc nhầm')

  const refused = expect.objectContaining({ code: 'permission-denied' })
  const ash = doc(db, path('TRO'))
  const [other, empty] = stored('TRO').rows!
  await expect(updateDoc(ash, { rows: [{ ...other, m2: 21 }, empty] })).rejects.toEqual(refused)
  await expect(updateDoc(ash, { submittedBy: 'lan' })).rejects.toEqual(refused)
  await expect(setDoc(doc(db, path('PRI')), sheet('PRI', [row(1, 1)]))).rejects.toEqual(refused)
  await expect(updateDoc(ash, { rows: [{ ...other, archived: true }, empty] })).rejects.toEqual(refused)
  // Correcting the grade of a row with readings is allowed, and so is archiving a row that has
  // none; archiving the row with readings was refused just above.
  const repaired = [{ grade: 'SVR 5' }, { archived: true }]
  await updateDoc(ash, { rows: [other, empty].map((one, at) => ({ ...one, ...repaired[at] })) })
  // The right to delete does not stand in for the right to input, even on Lan's own indicator.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { permissions: { canDelete: true, canInput: false } })
  await expect(updateDoc(doc(db, path('CB')), { tester: 'x' })).rejects.toEqual(refused)
  await expect(updateDoc(ash, { rows: [{ ...other, lot: '58' }, empty] })).rejects.toEqual(refused) // without its sample

  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { permissions: { canInput: true } })
  // The page hears of its rights a moment later; before that it asks nothing.
  let closing: Promise<unknown> | undefined
  await vi.waitFor(async () => {
    const asks = () => document.querySelector('[role=alertdialog]')
    // Submitting again only while no dialog is open keeps the promise in closing the one that the
    // open dialog will settle.
    if (!asks()) closing = submitSVRIndicator()
    await new Promise((done) => setTimeout(done, 20))
    expect(asks()).toBeTruthy()
  })
  document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')!.click()
  await closing
  expect(stored()).toMatchObject({ submittedBy: 'lan', submittedByName: 'Lan' })
  await expect(saveSVRSheet()).rejects.toThrow('chỉ để xem')
  // A closed sheet is refused at three levels: by the page's save, by saveSheets when called
  // directly with a typed cell, and by the backend itself for a bare change.
  const typed = { lot: '91', sampleNo: 1, cells: { m0: { was: [10], now: 11 } } }
  await expect(saveSheets([{ kind: 'SVR', indicator: 'CB', testDate, rows: [typed] }])).rejects.toThrow('hoàn tất')
  await expect(changeSheet('SVR', 'svr_CB_20260512', () => ({ tester: 'x' }))).rejects.toEqual(refused)
}, 30_000)
