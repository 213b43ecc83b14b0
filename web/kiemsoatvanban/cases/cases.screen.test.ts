/*
 * Takes analyses through filing, further rounds, approval and deletion, against a test backend and
 * the real page state. Each test starts from the same open document and an analysis with one
 * failed item, set on page, because the save functions read them from there. The first test needs
 * no backend: it calls buildRound directly and checks the counts. The long one depends on its
 * order, as each step builds on the number of rounds left by the step before.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import type { Analysis, Finding } from '#records/assessments'
import { setCurrentUser } from '#utils/current-user'
import { buildRound, caseNameOf } from './core/round'
import { approveCaseStatus, deleteCase, loadRoundResult, openCaseDetail } from './history'
import { addRoundToCase, canBeFiled, createNewCase, saveAnalysis } from './save'
import { confirmSaveToCase, openCaseSaveDialog } from './save-dialog'
// Opened late by a case: it would come after the test's window has closed.
import '#kiemsoatvanban/revisions/history'

/**
 * Builds the few fields that the rounds look at. Each pair becomes a finding whose regulation
 * serves as its key when two rounds are compared.
 */
const analysis = (overallScore: number | null, ...items: [key: string, status: string][]): Analysis => ({
  overallScore,
  externalScore: 0,
  internalScore: null,
  summary: '',
  inconsistencies: [],
  items: items.map(([regulation, status]) => ({ regulation, status }) as Finding),
})
/**
 * The text is longer than the 3000 characters that a round keeps, so the cut can be seen.
 */
const document1 = { fileName: 'Quy_che-luong.v2.docx', text: 'x'.repeat(4000) }
const said = () => document.getElementById('toasts')?.textContent ?? ''

beforeEach(() => {
  page.analysedDocument = document1
  page.currentAnalysis = analysis(85, ['a', 'fail'])
  page.currentCaseId = null
})
afterEach(() => document.body.replaceChildren())

test('what has changed since the round before', () => {
  // The names tell the status before and after the arrow; "missing→" has nothing behind it because
  // it is absent from the second analysis.
  const first = buildRound(
    analysis(
      50,
      ['fail→warning', 'fail'],
      ['warning→warning', 'warning'],
      ['missing→', 'missing'],
      ['pass→fail', 'pass'],
    ),
    document1,
    1,
  )
  // There is no round before, hence no diff. The external score of 0 is stored as null.
  expect(first).toMatchObject({ diff: null, externalScore: null, failCount: 1, itemCount: 4 })
  expect([first.extractedText.length, caseNameOf(first.fileName)]).toEqual([3000, 'Quy che luong.v2'])
  const now = analysis(
    70,
    ['fail→warning', 'warning'],
    ['warning→warning', 'warning'],
    ['warning→warning', 'pass'], // another sentence keeps it
    ['pass→fail', 'fail'],
    ['mới', 'missing'],
  )
  // Fixed is "missing→", which is gone. "fail→warning" has improved. "warning→warning" remains
  // although one sentence passes, because the worse status wins. Of the rest only "mới" is new:
  // "pass→fail" was known before and is not counted. The delta is 70 - 50 = 20.
  expect(buildRound(now, document1, 2, first).diff).toEqual({
    fixedCount: 1,
    improvedCount: 1,
    remainingCount: 1,
    newCount: 1,
    prevScore: 50,
    scoreDelta: 20,
  })
  // A round before without fingerprints offers nothing to compare, whatever its score.
  expect(buildRound(now, document1, 2, { score: 50 }).diff).toBeNull()
  // Two unscored rounds can be compared: "a" remains and "b" is fixed. Where just one of them has
  // a score, as in the last case, there is no diff.
  const unjudged = buildRound(analysis(null, ['a', 'fail'], ['b', 'fail']), document1, 1)
  const diff = { fixedCount: 1, remainingCount: 1, prevScore: null, scoreDelta: null }
  expect(buildRound(analysis(null, ['a', 'fail']), document1, 2, unjudged).diff, 'without an AI service').toMatchObject(
    diff,
  )
  expect(buildRound(analysis(null), document1, 2, first), 'nothing was judged').toMatchObject({
    score: null,
    diff: null,
  })
})

test('a case goes through its rounds, is approved after a look, and goes with them', async () => {
  const backend = await withBackend({}, { as: { uid: 'sep', role: 'admin' } })
  setCurrentUser('sep', { role: 'admin', name: 'Sếp' })
  await saveAnalysis()
  // An imported binding is live, so the same name shows true after saving and false after filing.
  expect(canBeFiled).toBe(true)
  await createNewCase('Quy chế lương')
  expect(canBeFiled).toBe(false)
  const id = page.currentCaseId!
  const path = `assessment_cases/${id}`
  const state = () => {
    const { status, totalRounds, latestScore } = backend.documents.get(path)!
    return [status, totalRounds, latestScore]
  }
  expect(state()).toEqual(['in_progress', 1, 85])

  page.currentAnalysis = analysis(80)
  // Both calls must end with a round of their own: 1 + 2 = 3. Had they taken the same number, one
  // would have overwritten the other.
  await Promise.all([addRoundToCase(id), addRoundToCase(id)]) // two people at once
  expect(state()).toEqual(['pending_approval', 3, 80])
  expect(backend.documents.get(`${path}/rounds/2`)).toMatchObject({ diff: { fixedCount: 1, prevScore: 85 } })

  // The dialog now remembers three rounds. The fourth is filed behind its back, so the first
  // approval is refused and reloads the dialog; the second one then goes through.
  await openCaseDetail(id)
  page.currentAnalysis = analysis(80)
  await addRoundToCase(id)
  await approveCaseStatus(id)
  expect([state()[0], said()]).toEqual(['pending_approval', expect.stringContaining('hãy xem lại')])
  await approveCaseStatus(id)
  expect(state()[0]).toBe('approved')
  page.currentAnalysis = analysis(null)
  await addRoundToCase(id)
  // A new round without a score takes the approval back and leaves the latest score at null.
  expect(state()).toEqual(['in_progress', 5, null])
  page.currentAnalysis = analysis(79)
  // The analysis is replaced before the filing has ended. The stored score must be 79, which shows
  // that it was picked up at the start of the call.
  const filing = addRoundToCase(id)
  page.currentAnalysis = analysis(12) // that of another document ends meanwhile
  await filing
  expect(state()).toEqual(['in_progress', 6, 79])

  await loadRoundResult(id, '1')
  expect(page.currentAnalysis.overallScore).toBe(85)

  // Not awaited yet: the promise waits for the answer in the dialog, so the button has to be
  // clicked first.
  const gone = deleteCase(id, 'Quy chế lương')
  ;[...document.querySelectorAll('#customConfirmDialog button')]
    .find((one) => one.textContent!.trim() === 'Xóa')!
    .dispatchEvent(new MouseEvent('click'))
  await gone
  // The rounds are checked separately, because deleting a record does not delete the collections
  // below it.
  expect([backend.documents.get(path), backend.documents.list(`${path}/rounds`)]).toEqual([null, []])
  vi.spyOn(console, 'error').mockReturnValue()
  await expect(addRoundToCase(id)).rejects.toThrow('Hồ sơ không tồn tại')
})

test('who may not approve does not, and a case needs a name', async () => {
  const backend = await withBackend({}, { as: { uid: 'an', role: 'user' } })
  setCurrentUser('an', { role: 'user', name: 'An' })
  await createNewCase('A')
  vi.spyOn(console, 'error').mockReturnValue()
  // approveCaseStatus checks no right itself; the backend turns the write down. The error is
  // logged, hence the muted console, and the status stays as it was.
  await approveCaseStatus(page.currentCaseId!)
  expect(backend.documents.get(`assessment_cases/${page.currentCaseId}`)!.status).toBe('in_progress')
  openCaseSaveDialog()
  // The list of cases arrives after the dialog has opened, so the test polls for it.
  await expect.poll(() => document.getElementById('existingCase')!.textContent).toContain('A (85/100, 1 lượt)')
  ;(document.getElementById('newCaseName') as HTMLInputElement).value = ' '
  // A name of blanks counts as none. Nothing is filed, and the one case from above is still the
  // only one.
  expect(await confirmSaveToCase()).toBe(false)
  expect(said()).toContain('Vui lòng nhập tên hồ sơ')
  expect(backend.documents.list('assessment_cases')).toHaveLength(1)
})
