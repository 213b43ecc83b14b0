/*
 * Drives the latex sheet of TSC and KOH through its day, grid and save functions against a test
 * backend, and reads the stored documents back after each step. Each test loads the samples and
 * the test sheets first and then opens the day, because typing a lot and saving rely on both. The
 * current user and the staff assignments are shared module state, so they are put back after every
 * test. Results that follow later than the awaited save are polled for.
 */
import { render } from 'lit-html'
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { refill, staffAssignments } from '#chatluong/frame/page'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { saveLatexSample } from '#chatluong/samples/latex-entry'
import { latexSampleList, loadLatexSamples } from '#chatluong/samples/samples'
import { deleteLots } from './delete-lots'
import { latexDay, latexGrid, saveLatexSheet, switchLatexIndicator } from './sheet-latex'
import { loadTestsLatex } from './sheets'

const DAY = '2026-05-12'
/**
 * `more` is spread last, so a test can override any default, such as the day of the third lot.
 */
const sample = (nth: number, more: Partial<LatexSample> = {}) => ({
  batchPKN: `LTX260512-00${nth}`,
  batchNM: `AD${nth}`,
  grade: 'Zudor AD',
  sampleDate: DAY,
  prepDate: DAY,
  chkTSC: true,
  status: 'pending',
  createdAt: new Date(),
  ...more,
})

const before = modules.currentUser
afterEach(() => {
  modules.currentUser = before
  refill(staffAssignments, [])
})

test('a lot of latex is tested, corrected and deleted from its sheet', async () => {
  const backend = await withBackend({
    [`${LATEX_SAMPLES}/a`]: sample(1, { nguon: 'lytam', lyTamLoId: 'bon-1' }),
    [`${LATEX_SAMPLES}/b`]: sample(2),
    [`${LATEX_SAMPLES}/c`]: sample(3, { sampleDate: '2026-05-13', prepDate: '2026-05-13' }),
  })
  // The id of a sheet carries its day without dashes: 2026-05-12 is stored under
  // latex_TSC_20260512. One indicator has one document for a day.
  const stored = (date: string) => backend.documents.get(`${TESTS_LATEX}/latex_TSC_${date}`) as TestSheet | null
  const sampleNow = (id: string) => backend.documents.get(`${LATEX_SAMPLES}/${id}`) as LatexSample
  const lotsOf = (date: string) => stored(date)?.rows?.map(({ lot }) => lot)
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof before
  await Promise.all([loadLatexSamples(), loadTestsLatex()])
  await latexDay.open('prepDate', DAY)

  // Rows count from 0 and lots from 1, hence `nth - 1`. All three get the same reading, 1,24 out
  // of 2, which gives 62.
  for (const nth of [1, 2, 3]) {
    latexGrid.add('TSC')
    latexGrid.fill('TSC', nth - 1, 'lot', `LTX260512-00${nth}`)
    latexGrid.fill('TSC', nth - 1, 'm1', '2')
    latexGrid.fill('TSC', nth - 1, 'k1', '1,24')
  }
  // The third is a sample of the next day: it is saved there, and leaves this one.
  expect(await latexDay.save('TSC')).toMatchObject({
    unknown: [],
    moved: [{ lot: 'LTX260512-003', day: '2026-05-13' }],
  })
  // Both documents are checked, because the save writes the lot that moved into the sheet of its
  // own day as well as shortening this one.
  expect([lotsOf('20260512'), lotsOf('20260513')]).toEqual([['LTX260512-001', 'LTX260512-002'], ['LTX260512-003']])
  expect([latexDay.sheets.TSC!.rows.length, latexDay.unsaved('TSC')]).toEqual([2, 0])
  // The status of the sample is not settled when the save returns, so it is waited for.
  await vi.waitFor(() => expect(sampleNow('a').status).toBe('completed'))

  // A corrected grade is the one by which its results are judged.
  await saveLatexSample({ grade: 'Latex LA' }, latexSampleList.byId('b')!)
  await vi.waitFor(() => expect(latexDay.sheets.TSC!.rows.map(({ grade }) => grade)).toEqual(['Zudor AD', 'Latex LA']))

  // Another number and day: its results go along, and what the factory wrote stays.
  const first = () => latexSampleList.byId('a')!
  // LTX260512-002 is the number of sample b. The save must be refused before anything moves, or
  // the results of two lots would stand under one number.
  await expect(saveLatexSample({ batchPKN: 'LTX260512-002', sampleDate: DAY }, first())).rejects.toThrow('đã dùng')
  // `first()` looks the sample up again, so this save starts from the list as it is after the
  // refused one.
  await saveLatexSample({ batchPKN: 'LTX260513-009', sampleDate: '2026-05-13' }, first())
  // The row has left the sheet of the 12th and stands behind the one already on the 13th, under
  // its new number.
  expect([lotsOf('20260512'), lotsOf('20260513')]).toEqual([['LTX260512-002'], ['LTX260512-003', 'LTX260513-009']])
  // Only the number and the sampling day were given, yet the preparation day moves along with
  // them, while the fields that were not given keep their values.
  expect(sampleNow('a')).toMatchObject({ lyTamLoId: 'bon-1', prepDate: '2026-05-13', batchNM: 'AD1' })

  // A sheet is shortened, or goes into the trash as a whole.
  const remove = (...lots: string[]) =>
    deleteLots({ day: latexDay, grid: latexGrid, indicator: 'TSC' }, new Set(lots), 'Nhầm lô')
  // Deleting works on the day that is open, so the 13th has to be opened first.
  await latexDay.open('prepDate', '2026-05-13')
  await remove('LTX260512-003')
  expect(lotsOf('20260513')).toEqual(['LTX260513-009'])
  await remove('LTX260513-009')
  // Removing the last row removes the document itself. The earlier deletion only shortened the
  // sheet, which is why the trash below holds a single entry with the one row that was left.
  expect(stored('20260513')).toBeNull()
  const trash = backend.documents.list<{ originalData: TestSheet }>(TRASH_COLLECTION)
  expect(trash.map(({ data }) => data.originalData.rows)).toMatchObject([[{ lot: 'LTX260513-009', result: 62 }]])
}, 30_000)

test('a row that was added for the wrong lot goes again', async () => {
  await withBackend({ [`${LATEX_SAMPLES}/a`]: sample(1) })
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof before
  await Promise.all([loadLatexSamples(), loadTestsLatex()])
  await latexDay.open('prepDate', DAY)
  latexGrid.add('TSC')
  latexGrid.fill('TSC', 0, 'lot', 'LTX260512-001')
  // Only one of the two readings is typed, so the row has no result yet and has never been saved.
  latexGrid.fill('TSC', 0, 'm1', '2')
  await latexDay.refresh() // what is typed stays
  render(latexGrid.view('TSC', 'rows'), document.body)
  document.querySelector<HTMLElement>('[title="Bỏ dòng này"]')!.click()
  expect(latexDay.sheets.TSC!.rows).toEqual([])
})

test('what is counted by the solids of a lot is stored with them, whichever sheet was typed first', async () => {
  const backend = await withBackend({ [`${LATEX_SAMPLES}/a`]: sample(1, { chkKOH: true }) })
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof before
  await Promise.all([loadLatexSamples(), loadTestsLatex()])
  await latexDay.open('prepDate', DAY)
  // Types into one tab and saves, but returns the solids and the result of the KOH sheet whichever
  // tab was typed. That shows what a change in TSC does to the stored KOH.
  const type = async (tab: string, cells: Record<string, string>) => {
    switchLatexIndicator(tab)
    // A row is added only on the first visit to a tab; later calls correct the same row.
    if (!latexDay.sheets[tab]!.rows.length) {
      latexGrid.add(tab)
      latexGrid.fill(tab, 0, 'lot', 'LTX260512-001')
    }
    for (const [field, text] of Object.entries(cells)) latexGrid.fill(tab, 0, field, text)
    await saveLatexSheet()
    const sheet = backend.documents.get(`${TESTS_LATEX}/latex_KOH_20260512`) as TestSheet
    return [sheet.rows![0]!.TSC ?? null, sheet.rows![0]!.result ?? null]
  }
  // KOH is typed before any solids exist: the row is stored, but without solids it has no result.
  expect(await type('KOH', { m: '50', V: '5' })).toEqual([null, null])
  // 1,22 out of 2 is 61, and saving TSC alone fills in the KOH row. The result falls as the solids
  // rise: 61 gives 0.46, and 56 below gives 0.5.
  expect(await type('TSC', { m1: '2', k1: '1,22' })).toEqual([61, 0.46])
  expect(await type('TSC', { k1: '1,12' })).toEqual([56, 0.5])

  // Solids that somebody typed there stay, and are told.
  expect(await type('KOH', { TSC: '58' })).toEqual([58, 0.48])
  // TSC is now 1,14 out of 2, so 57, but the 58 typed in the KOH sheet is kept.
  expect(await type('TSC', { k1: '1,14' })).toEqual([58, 0.48])
  await vi.waitFor(() => expect(document.body.textContent).toContain('KOH của lô LTX260512-001 còn tính theo TSC 58'))
  // Typing 57, the same as the TSC sheet has, ends the difference: further down KOH follows again
  // when TSC becomes 60.
  expect(await type('KOH', { TSC: '57' })).toEqual([57, 0.49])

  // A tester gives one reason for all of it; without one nothing follows.
  modules.currentUser = { id: 'tester', role: 'user' } as typeof before
  refill(staffAssignments, [
    { id: 'a', userId: 'tester', latexIndicators: { TSC: 'chinh', KOH: 'chinh' }, permissions: { canInput: true } },
  ])
  Permissions.take(['laboratory.enters:TSC', 'laboratory.enters:KOH'])
  // The value is set by script, which fires no event of its own, so the input event is sent by
  // hand before the button is pressed.
  const answer = async (button: string) => {
    await vi.waitFor(() => expect(document.getElementById('auditCommonReason')).toBeTruthy())
    const common = document.querySelector<HTMLInputElement>('#auditCommonReason')!
    common.value = 'Cân lại'
    common.dispatchEvent(new Event('input', { bubbles: true }))
    document.getElementById(button)!.click()
  }
  // Not awaited yet, because the save stands still until the question is answered. Cancelling
  // leaves the KOH sheet at 57.
  const left = type('TSC', { k1: '1,2' })
  await answer('auditCancelBtn')
  expect(await left).toEqual([57, 0.49])
  // No cell is typed: the 1,2 from the cancelled attempt still stands in the grid, so saving asks
  // again and now stores 60.
  const saving = type('TSC', {})
  await answer('auditConfirmBtn')
  expect(await saving).toEqual([60, 0.47])
  const reasons = backend.documents
    .list<TestChange>(TEST_CHANGES)
    .map(({ data }) => `${data.indicator}: ${data.reason}`)
  // Compared as sets, since one save may log several changes with the same reason. KOH gets a
  // reason of its own that points to TSC.
  expect(new Set(reasons)).toEqual(new Set(['TSC: Cân lại', 'KOH: Theo TSC đã sửa']))
})
