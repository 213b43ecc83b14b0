/*
 * Tests evaluations from the form down to the rules of the backend. The first two tests work
 * through the dialog, with typed fields and pressed buttons, and compare the stored documents; the
 * last two write straight to the database as a user with few rights, so that the backend itself
 * must refuse. The books and people lists are shared by the whole module, so a test that fills one
 * empties it again. An evaluation must be loaded into the list before `openEval` can find it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { AUDIT_LOG_COLLECTION, type LabAction } from '#records/lab-trash'
import type { LabAssignment } from '#records/laboratory'
import { EVALUATIONS, type Evaluation } from '#records/laboratory-assurance'
import { LAB_PROFILES } from '#records/laboratory-people'
import { PERSONNEL } from '#records/personnel'
import { personnelList, refill, staffAssignments } from '#chatluong/frame/page'
import { takeMethods } from '#chatluong/terms/core/methods'
import { today } from '#utils/dates'
import { db, deleteDoc, doc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { evaluations, validations } from './assurance-books'
import './evaluation-form'
import './tabs/eval'
import { QlclAssurance } from './assurance-module'

const before = modules.currentUser
// `void` keeps the assigned user from becoming the return value of the hook.
beforeAll(() => void (modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser))
afterAll(() => {
  modules.currentUser = before
  refill(staffAssignments, [])
})

/**
 * Consistent in itself: 0.3 and 0.31 differ by 0.01, which is within 0.056, so it passes.
 */
const row = { lot: '7', sampleNo: '1', result1: 0.3, result2: 0.31, deviationR: 0.01, allowedR: 0.056, pass: true }
const draft = {
  evalDate: '2026-03-07',
  indicator: 'TRO',
  grade: 'SVR 10',
  mvVersion: '2023',
  conclusion: '',
  rows: [row],
  overallResult: 'pass',
  status: 'draft',
}
/**
 * Finds a field by its label or its id, since the cells of the table have only labels and the
 * other fields have ids.
 */
const field = (label: string) => document.querySelector<HTMLInputElement>(`[aria-label="${label}"], #${label}`)!
/**
 * Sends both events, as some fields listen to `input` and others may wait for `change`. The field
 * is looked up anew each time, because the first event may redraw the form.
 */
const type = (label: string, value: string) => {
  field(label).value = value
  for (const name of ['input', 'change']) field(label).dispatchEvent(new Event(name, { bubbles: true }))
}
/**
 * Takes the last match: "Ký" is also part of the form's own "Ký duyệt" button, and the question is
 * opened after the form.
 */
const press = (text: string) =>
  [...document.querySelectorAll('button')]
    .filter((one) => one.textContent?.includes(text))
    .at(-1)!
    .click()
const told = (text: string) => expect.poll(() => document.body.textContent).toContain(text)

test('two people work on one evaluation; nobody signs what he has not seen, and signed it stays as it was judged', async () => {
  const { documents } = await withBackend({
    [`${EVALUATIONS}/e`]: { ...draft, performerId: 'lan' },
    [`${PERSONNEL}/lan`]: { hoTen: 'Lê Thị Lan', department: 'garden' }, // has left the laboratory
  })
  const stored = () => documents.get<Evaluation>(`${EVALUATIONS}/e`)!
  refill(validations.rows, [])
  await evaluations.load()
  QlclAssurance.openEval('e')
  // Comes after opening, so the form does not know of it: this plays the colleague on another
  // device. The save below must keep his conclusion beside the result typed here.
  documents.update(`${EVALUATIONS}/e`, { conclusion: 'Đo lại mẫu 1', correctiveActionId: 'c' })
  type('KQ đo lại, dòng 1', '0,9')
  await QlclAssurance.saveEval()
  expect(stored()).toMatchObject({ conclusion: 'Đo lại mẫu 1', overallResult: 'fail', rows: [{ result2: 0.9 }] })
  expect(evaluations.byId('e')).toMatchObject({ correctiveActionId: 'c', conclusion: 'Đo lại mẫu 1' })

  // The list still has the single row with 0.9, while the server now has two rows that pass. So
  // the first signing starts from an outdated view.
  documents.update(`${EVALUATIONS}/e`, { rows: [row, { ...row, sampleNo: '2' }] })
  const sign = async () => {
    QlclAssurance.openEval('e')
    // Not awaited yet, because `signEval` itself waits for the answer to its question; awaiting it
    // here would never end.
    const done = QlclAssurance.signEval()
    await expect.poll(() => document.body.textContent).toContain('Sau khi ký không sửa được')
    press('Ký')
    await done
  }
  await sign()
  await told('vừa được sửa trên máy khác')
  expect(stored().status).toBe('draft')
  // The refusal has brought the list up to date, but the open form still holds the old state. Only
  // after closing does `sign` open the two rows and succeed.
  QlclAssurance.closeEval()
  await sign()
  const asSigned = { status: 'signed', signedByUserId: 'tester', performerName: 'Lê Thị Lan', overallResult: 'pass' }
  expect(stored()).toMatchObject(asSigned)

  // A limit of 0.001 would fail the stored deviation of 0.01, so a pass below proves that the
  // signed evaluation is not judged again.
  const data = { TRO: { 'SVR 10': { r: 0, rPct: 0, R: 0.001, RPct: 0, bias: 0, U: 0 } } }
  validations.rows.push({ id: 'strict', version: '2027', status: 'active', data } as never)
  QlclAssurance.openEval('e')
  await expect.poll(() => field('evOverall').textContent).toBe('✓ ĐẠT')
  expect(field('evMVInfo').textContent).toContain('2023')
  QlclAssurance.closeEval()
  refill(validations.rows, [])

  // The method gets another name after the signing; the paper must still show the one from before.
  takeMethods({ TRO: 'TCVN 6087:2027' })
  await QlclAssurance.printPL4('e')
  const paper = document.querySelector<HTMLIFrameElement>('#reportPreview iframe')!.srcdoc
  for (const text of ['Lê Thị Lan', 'TCVN 6087:2010']) expect(paper).toContain(text)
  takeMethods({})
  // The helpers search the whole document, so what is left of the preview could be found by a
  // later test.
  document.getElementById('reportPreview')!.remove()
})

test('results leave the profile of who was named by mistake', async () => {
  // A record of another evaluation, which must survive when those of "e" are taken out.
  const own = { evalId: 'other' }
  const { documents } = await withBackend({
    [`${EVALUATIONS}/e`]: { ...draft, performerId: 'lan' },
    [`${LAB_PROFILES}/lan`]: { accuracyTestRecords: [own, { evalId: 'e' }] },
    [`${LAB_PROFILES}/binh`]: {},
  })
  refill(personnelList, [{ id: 'lan' }, { id: 'binh' }])
  await evaluations.load()
  QlclAssurance.openEval('e')
  // The select can only take a value it has an option for, so the test waits until "binh" is
  // offered.
  await expect.poll(() => document.querySelector('#evPerformer [value=binh]')).toBeTruthy()
  type('evPerformer', 'binh')
  await QlclAssurance.saveEval()
  refill(personnelList, [])
  expect(documents.get(`${LAB_PROFILES}/lan`)).toMatchObject({ accuracyTestRecords: [own] })
  expect(documents.get(`${LAB_PROFILES}/binh`)).toMatchObject({ accuracyTestRecords: [{ evalId: 'e', dat: true }] })
})

test('who only enters results neither signs nor changes what is signed', async () => {
  const assignment = { userId: 'lan', permissions: { canInput: true } } as LabAssignment
  const backend = await withBackend(
    {
      [`${EVALUATIONS}/a`]: draft,
      [`${EVALUATIONS}/b`]: { ...draft, status: 'signed', signedByUserId: 'cao' },
      'qualityRoleAssignments/1': assignment,
      'qualityPermIndex/lan': { assignments: ['1'] },
    },
    { as: { uid: 'lan', role: 'user', appRolesCache: { chatluong: { roles: ['staff'] } } } },
  )
  // Goes past the form and its checks, so a refusal here comes from the backend.
  const write = (id: string, data: object) => updateDoc(doc(db, EVALUATIONS, id), data)
  await write('a', { conclusion: 'Khá' })
  await expect(write('a', { status: 'signed', signedByUserId: 'lan' })).rejects.toThrow()
  await expect(write('b', { conclusion: 'Khá' })).rejects.toThrow()
  await expect(write('b', { status: 'draft', signedByUserId: null })).rejects.toThrow()
  // A signed evaluation still accepts the link to its corrective action, which
  // `raiseFromEvaluation` writes.
  await write('b', { correctiveActionId: 'c' })
  // A failed one does not vanish, and what he had typed stays known.
  await expect(deleteDoc(doc(db, EVALUATIONS, 'a'))).rejects.toThrow()
  await write('a', { rows: [{ ...row, result2: row.result1 }] })
  await backend.settled()
  const [entry] = backend.documents.list<LabAction>(AUDIT_LOG_COLLECTION, { where: [['docId', '==', 'a']] })
  // The log keeps the former rows alone, with the 0.31 that was overwritten by 0.3.
  expect(entry?.data.metadata).toEqual({ before: { rows: draft.rows } })
})

test('who approves signs the evaluations of others, not his own, on the day itself', async () => {
  await withBackend(
    {
      [`${EVALUATIONS}/own`]: { ...draft, performerId: 'cao' },
      [`${EVALUATIONS}/other`]: { ...draft, performerId: 'lan' },
      'qualityRoleAssignments/1': { userId: 'cao', permissions: { canApprove: true } },
      'qualityPermIndex/cao': { assignments: ['1'] },
    },
    { as: { uid: 'cao', role: 'user', appRolesCache: { chatluong: { roles: ['staff'] } } } },
  )
  // Only the date and the evaluation vary between the calls, so each refusal has a single cause.
  const sign = (id: string, signedAt = today()) =>
    updateDoc(doc(db, EVALUATIONS, id), { status: 'signed', signedByUserId: 'cao', signedAt })
  // The expected message ties the refusal to the date; the same evaluation is signed without
  // trouble right after, dated today.
  await expect(sign('other', '2025-03-07'), 'dated back').rejects.toThrow('Ngày giờ')
  await sign('other')
  // Differs from the accepted one in its performer, who is the signer himself.
  await expect(sign('own')).rejects.toThrow()
})
