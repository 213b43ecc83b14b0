/*
 * Checks quality reports from the choice of their lots to publication. The first tests hand plain
 * data to the rules for lots, order and period. The later ones run the store against a test
 * backend that refuses what a person may not do, so they cover the stored state as well as the
 * answers. Signed-in person and approval settings are shared by the whole module, which is why
 * they are put back after each test.
 */
import { afterEach, expect, test } from 'vitest'
import { signFor, withBackend } from '#backend/testing'
import type { SvrSample } from '#records/laboratory-samples'
import {
  APPROVAL_SETTINGS,
  QUALITY_REPORTS,
  type QualityReport,
  REPORT_NUMBERS,
  reportFile,
} from '#records/quality-reports'
import { signingPurpose } from '#records/signing'
import { changeApproval, qualityApprovalConfig, readApproval } from './approval'
import { emptyLot, judgeResults, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { missingIndicators, statusOf } from '#chatluong/verdicts/core/lot-status'
import { lotsOfDay } from '#chatluong/reports/core/report-lots-rules'
import { reportLotOf } from '#chatluong/reports/core/summary-report'
import { setCurrentUser } from '#utils/current-user'
import { today } from '#utils/dates'
import { db, deleteDoc, doc, setDoc } from '#utils/db'
import { fileAt, getDownloadURL } from '#utils/server/files'
import { modules } from '#utils/modules'
import { byNumber } from './report-lots'
import { qualityReports, changeReport, inPeriod, loadQualityReports, reportStep, storeFile } from './report-store'

/**
 * Taken before any test has read or changed the settings.
 */
const initial = { ...qualityApprovalConfig }
afterEach(() => {
  Object.assign(qualityApprovalConfig, initial)
  modules.currentUser = null
})

/**
 * An empty SVR draft; a test names only the fields it is about.
 */
const report = (more: Partial<QualityReport>) =>
  ({ type: 'SVR', status: 'DRAFT', lotsSnapshot: [], history: [], createdAt: '', ...more }) as unknown as QualityReport

test('a lot can stand in a report once it has all results that it is tested for, and limits', () => {
  // Tested for PRI and CB unless stated otherwise.
  const sample = (batchPKN: string, more: Partial<SvrSample> = {}): SvrSample => ({
    id: batchPKN,
    batchPKN,
    sampleDate: '2026-12-01',
    factory: 'A3',
    chkPRI: true,
    chkCB: true,
    ...more,
  })
  // Lots 4 and 5, of another factory and deleted, must turn up neither as eligible nor as skipped.
  // Lot 3 must turn up, so its NMMO counts with A3 here.
  const samples = [
    sample('1'),
    sample('2', { chkPRI: false }),
    sample('3', { factory: 'NMMO' }),
    sample('4', { factory: 'A1' }),
    sample('5', { deletedAt: 'now' }),
    sample('6', { chkPRI: false, grade: 'SVR CV40' }),
    sample('7', { chkCB: false, chkPRI: false }),
  ]
  // The key has the year because lot numbers come back: lot 3 of 2026 has no results, and must not
  // borrow those of 2025.
  const results = new Map([
    ['2026/1', emptyLot('1', { CB: [0.02], PRI_pri: [70, 71] })],
    ['2026/2', emptyLot('2', { CB: [0.02, 0.03] })],
    ['2026/6', emptyLot('6', { CB: [0.02, 0.03] })],
    ['2025/3', emptyLot('3', { CB: [0.02], PRI_pri: [70] })], // the same number a year ago
  ])
  const chosen = { sampleDate: '2026-12-01', factory: 'A3', materialSource: '' }
  // Two results are asked for per indicator. SVR CV40 gets an empty specification, so lot 6 has
  // all its results and still cannot be judged.
  const { eligible, skipped } = lotsOfDay(samples, results, chosen, (lot) => {
    const own = samples.find(({ batchPKN }) => batchPKN === lot.lot)!
    const judging = { rules: [], range: {}, uncertainty: {} }
    const judge = (one: SvrLot) =>
      judgeResults(one, { ...judging, spec: own.grade === 'SVR CV40' ? {} : { dirtMax: 0.05 } })
    return { status: statusOf(lot, own, () => 2, judge), missing: missingIndicators(lot, own, () => 2) }
  })
  // Lot 2 has both CB results, 0.02 and 0.03, under the limit of 0.05, and is not tested for PRI.
  expect(eligible.map(({ pkn, ketLuan }) => [pkn, ketLuan])).toEqual([['2', 'A']])
  // Each skipped lot says what it waits for: lot 1 has its two PRI results and lacks one CB, and
  // lot 7 is tested for nothing.
  expect(skipped.map(({ pkn, waits }) => `${pkn}: ${waits}`)).toEqual([
    '1: CB 1/2',
    '3: CB 0/2, PRI 0/2',
    '6: giới hạn của hạng',
    '7: kết quả',
  ])
})

test('over New Year the lots of December stand before those of January, also while their results are read', () => {
  // No results are handed over, as while they are still being read.
  const lot = (sampleDate: string, batchPKN: string) =>
    reportLotOf({ id: batchPKN, sampleDate, batchPKN } as unknown as SvrSample, undefined)
  // By number alone lot 3 would come first; the date has to decide before it.
  const lots = [lot('2027-01-02', '3'), lot('2026-12-30', '1204'), lot('2026-12-29', '998')]
  expect(lots.sort(byNumber).map(({ lot }) => lot)).toEqual(['998', '1204', '3'])
})

test('the list has the period, newest first, then what else waits for approval', () => {
  // 'old' lies before the period. 'undated' has neither date, so its day is '' and falls before
  // the start as well.
  const all = [
    report({ id: 'old', sampleDate: '2026-10-01', createdAt: '1' }),
    report({ id: 'auto', sampleDate: '2026-10-02', createdAt: '9', auto: true, status: 'PENDING_APPROVAL' }),
    report({ id: 'a', sampleDate: '2026-12-01', createdAt: '2' }),
    report({ id: 'b', sampleDate: '', fromDate: '2026-12-31', createdAt: '3' }),
    report({ id: 'undated' }),
  ]
  // 'b' has no sample day and is placed by its fromDate. 'auto' was created last of all, yet
  // stands at the end, because it is there only for its approval.
  expect(inPeriod(all, '2026-12-01', '2026-12-31').map(({ id }) => id)).toEqual(['b', 'a', 'auto'])
})

test('who has the list open sees at once what a colleague hands in', async () => {
  const { documents } = await withBackend()
  await loadQualityReports()
  // The id is the document's name and no field of it.
  const { id: _, ...handedIn } = report({ sampleDate: today(), status: 'PENDING_APPROVAL' })
  // Written straight to the backend after the list was read, so only the subscription can bring it
  // in.
  documents.set(`${QUALITY_REPORTS}/new`, handedIn)
  await expect.poll(() => qualityReports.map(({ id }) => id)).toEqual(['new'])
})

test('settings of approval: odd values count as none, and two administrators keep each other’s changes', async () => {
  const before = { ...initial, autoFrom: '2026-05-01' }
  // Three values of the wrong kind: a text for a yes or no, a text for a list, and a date in
  // another order. The list becomes empty, while the other two keep what was there before.
  expect(readApproval({ strictIsolation: 'true', tkklUids: 'an', autoFrom: '1-5-2026' }, before)).toEqual({
    ...before,
    tkklUids: [],
  })
  const backend = await withBackend({ [APPROVAL_SETTINGS]: { tkklUids: ['an'] } })
  await changeApproval(({ tpknUids }) => tpknUids.push('binh'))
  // A second administrator stores 'chi' between two changes made here. The next change must build
  // on the stored settings, or it would undo this.
  backend.documents.update(APPROVAL_SETTINGS, { tkklUids: ['an', 'chi'] })
  await changeApproval((stored) => (stored.knvByIndicator.CB = ['dung']))
  expect(backend.documents.get(APPROVAL_SETTINGS)).toMatchObject({
    tkklUids: ['an', 'chi'],
    tpknUids: ['binh'],
    knvByIndicator: { CB: ['dung'] },
  })
})

test('compilers hand their drafts in; then only approvers go on, and a published report stays as it is', async () => {
  const refused = expect.objectContaining({ code: 'permission-denied' })
  const settings = { [APPROVAL_SETTINGS]: { tkklUids: ['lan'], tpknUids: ['minh'] } }
  // Each call sets up a fresh backend, so nothing of the former person's carries over; what the
  // next one needs is passed in.
  const start = async (uid: string, reports: Record<string, object> = {}) => {
    const backend = await withBackend({ ...settings, ...reports }, { as: { uid, role: 'user' } })
    setCurrentUser(uid, { name: uid })
    return backend
  }
  const at = (id: string) => doc(db, QUALITY_REPORTS, id)
  const { id: _, ...draft } = report({ createdBy: 'lan' })
  const step = { action: 'a', note: 'n' }

  // 'lan' may compile but not approve. A report cannot start out as published, be handed in
  // without a signed file, or be given another author.
  const backend = await start('lan')
  await expect(setDoc(at('x'), { ...draft, status: 'PUBLISHED' })).rejects.toEqual(refused)
  const draftPdf = reportFile('a', 'draft')
  await backend.files.put(draftPdf, '%PDF', 'application/pdf')
  await setDoc(at('a'), { ...draft, draftPdfUrl: backend.files.url(draftPdf), history: [reportStep('created', '1')] })
  await expect(changeReport('a', step, () => ({ status: 'PENDING_APPROVAL' }))).rejects.toEqual(refused) // unsigned
  await expect(changeReport('a', step, () => ({ createdBy: 'minh' }))).rejects.toEqual(refused)
  const purpose = signingPurpose(QUALITY_REPORTS, 'a', 'signedPdfUrl')
  // Signs the given file and hands the report in with the result. Only a signature on the report's
  // own draft is accepted.
  const handIn = async (signed: string) => {
    const { pdfPath } = await signFor(backend, 'lan', purpose, signed, reportFile('a', 'signed-1'))
    const change = { status: 'PENDING_APPROVAL', signedPdfUrl: await getDownloadURL(fileAt(pdfPath)) } as const
    await changeReport('a', { ...step, action: 'sign_1' }, () => change)
  }
  await expect(handIn('another.pdf')).rejects.toEqual(refused)
  await handIn(draftPdf)
  expect(backend.documents.get(`${QUALITY_REPORTS}/a`)).toMatchObject({
    status: 'PENDING_APPROVAL',
    history: [{ note: '1' }, { note: 'n', actor: 'lan' }],
  })
  // Once handed in, the report is out of its compiler's hands: no approving and no deleting.
  await expect(changeReport('a', step, () => ({ status: 'APPROVED' }))).rejects.toEqual(refused)
  await expect(deleteDoc(at('a'))).rejects.toEqual(refused)

  const next = await start('minh', { [`${QUALITY_REPORTS}/a`]: { ...draft, auto: true, status: 'PENDING_APPROVAL' } })
  const pdf = new Blob(['%PDF'], { type: 'application/pdf' })
  const finalPdfUrl = await storeFile('a', 'finalPdfUrl', pdf)
  // Different bytes under the same name. 'minh' still has the right to approve, so the store
  // explains the refusal by somebody else's work.
  const other = new Blob(['%PDF-'], { type: 'application/pdf' })
  await expect(storeFile('a', 'finalPdfUrl', other)).rejects.toThrow('Người khác') // a second approver at the same time
  // The number and the report that bears it are stored in one transaction, so neither exists
  // without the other.
  await changeReport('a', step, (_, transaction) => {
    transaction.set(doc(db, REPORT_NUMBERS, '2026'), { last: 1 })
    return { status: 'PUBLISHED', certNumber: 'KN-2026-0001', finalPdfUrl }
  })
  // A published report keeps its number; the mark that it needs amendment may still be set.
  await expect(changeReport('a', step, () => ({ certNumber: '8' }))).rejects.toEqual(refused)
  await changeReport('a', step, () => ({ needsAmendment: true }))
  await expect(setDoc(at('a'), { ...draft, status: 'SUPERSEDED' })).rejects.toEqual(refused)
  // The right ends while the page is open. The store reads the rights again after the refusal, and
  // so names this reason instead of a colleague.
  next.documents.update(APPROVAL_SETTINGS, { tpknUids: ['hoa'] }) // while he signs
  await expect(storeFile('a', 'finalPdfUrl', other)).rejects.toThrow('đã hết')
})

test('what was withdrawn after a report had been drawn up is not published again with it', async () => {
  const lot = { pkn: '1', nm: '10', grade: 'SVR 10', ketLuan: 'A' }
  const [draft, signed] = [reportFile('b', 'draft'), reportFile('b', 'signed-1')]
  // Withdrawn at 03:00, after the report was drawn up at 02:00: its draft still has the lot as
  // good.
  const withdrawn = { ...lot, withdrawn: true, withdrawnAt: '2026-12-03T03:00:00.000Z' }
  const step = (action: string, timestamp: string) => ({ action, timestamp, actor: 'lan', actorName: 'lan', note: '' })
  const created = step('created', '2026-12-03T02:00:00.000Z')
  const day = { type: 'SVR', sampleDate: '2026-12-01', standard: 'TCCS 112:2022' }
  const backend = await withBackend(
    {
      [APPROVAL_SETTINGS]: { tpknUids: ['minh'] },
      'qualitySamples/a': {
        batchPKN: '1',
        batchNM: '10',
        sampleDate: day.sampleDate,
        grade: 'SVR 10',
        factory: 'A1',
        chkCB: true,
        qtyCB: 1,
      },
      'qualityTestsSVR/s': {
        indicator: 'CB',
        testDate: day.sampleDate,
        rows: [{ lot: '1', sampleNo: 1, grade: 'SVR 10', result: 0.05 }],
      },
      [`${QUALITY_REPORTS}/a`]: { ...day, status: 'PUBLISHED', lotsSnapshot: [withdrawn], history: [] },
    },
    { as: { uid: 'minh', role: 'user' } },
  )
  setCurrentUser('minh', { name: 'minh' })
  // Both files have to exist, since the final one is made by signing the one signed first.
  for (const file of [draft, signed]) await backend.files.put(file, '%PDF', 'application/pdf')
  const { id: _, ...waiting } = report({ ...day, status: 'PENDING_APPROVAL' } as Partial<QualityReport>)
  const place = `${QUALITY_REPORTS}/b`
  backend.documents.set(place, {
    ...waiting,
    signedPdfUrl: backend.files.url(signed),
    lotsSnapshot: [lot],
    history: [created],
  })
  const purpose = signingPurpose(QUALITY_REPORTS, 'b', 'finalPdfUrl')
  const { pdfPath } = await signFor(backend, 'minh', purpose, signed, reportFile('b', 'final'))
  const finalPdfUrl = await getDownloadURL(fileAt(pdfPath))
  const approve = () => changeReport('b', { action: 'approve', note: 'n' }, () => ({ status: 'APPROVED', finalPdfUrl }))
  // The refusal names the lot, so that the approver knows what has changed.
  await expect(approve()).rejects.toThrow('Lô 1 bị rút')
  // Drawn up again at 04:00, after the withdrawal: the same approval now goes through, although
  // the lot is still marked as withdrawn in report 'a'.
  backend.documents.update(place, { history: [created, step('regen_draft', '2026-12-03T04:00:00.000Z')] })
  await approve()
})
