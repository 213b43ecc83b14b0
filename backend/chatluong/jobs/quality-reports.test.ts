/*
 * Follows lots from their test results into nightly reports, and from published reports to the
 * results that buyers see. Each test fills a backend of its own, and its steps build on what the
 * earlier ones left there, so their order matters. Writes through `db` are a user's and may be
 * refused; those through `backend.documents` set the scene or stand for the server's own. Verdicts
 * are read as short strings, "A" for a lot that passes and "RH" for one that fails.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { QTY_RULES } from '#records/laboratory-plan'
import {
  APPROVAL_SETTINGS,
  LOT_RESULTS,
  type LotResult,
  QUALITY_REPORTS,
  type QualityReport,
  REPORT_NUMBERS,
} from '#records/quality-reports'
import { addDays, today } from '#utils/dates'
import { db, deleteDoc, doc, updateDoc, writeBatch } from '#utils/db'
import { publishResults } from './quality-reports'

/**
 * One CB result completes such a lot unless `more` says otherwise. Number 1 gets the batchNM "10",
 * by which the finished lots and report lines further down are matched to it.
 */
const sample = (batchPKN: string, sampleDate: string, factory: string, more = {}) => ({
  batchPKN,
  sampleDate,
  factory,
  prepDate: sampleDate,
  batchNM: `${batchPKN}0`,
  grade: 'SVR 10',
  chkCB: true,
  qtyCB: 1,
  ...more,
})
/**
 * A second result of the same lot needs another `sampleNo`, given in `more`.
 */
const row = (lot: string, result: number | null, more = {}) => ({ lot, sampleNo: 1, grade: 'SVR 10', result, ...more })

test('each night brings the lots that are complete by then into reports, every lot once', async () => {
  const backend = await withBackend({
    [APPROVAL_SETTINGS]: { autoFrom: '2026-03-01' },
    'qualitySamples/a': sample('1', '2026-03-02', 'A1'),
    'qualitySamples/b': sample('2', '2026-03-02', 'NMVALT'),
    'qualitySamples/c': sample('3', '2026-03-02', 'A4', { qtyCB: 2 }), // has one result of two
    'qualitySamples/d': sample('4', '2026-03-02', 'A3'),
    'qualitySamples/e': sample('5', '2026-02-28', 'A3'), // before the first day
    'qualitySamples/f': sample('6', '2026-03-02', 'A3', { chkML: true, qtyML: 2 }), // nobody asks for these any more
    [`${QTY_RULES}/none`]: { factory: 'A3', grade: 'SVR 10', indicator: 'chkML', qty: 0, fromDate: '2026-01-01' },
    'qualityTestsSVR/s': {
      indicator: 'CB',
      testDate: '2026-03-02',
      rows: [row('1', 0.05), row('2', null), row('3', 0.05), row('4', 0.5), row('5', 0.05), row('6', 0.05)],
    },
  })
  // A report becomes "khoi,lan,lots", with 0 for a missing `lan`. Plain string comparison puts
  // capitals first, so "own" comes after "MO" and "VA".
  const run = async () => {
    await backend.runJob('quality reports')
    return backend.documents
      .list<QualityReport>(QUALITY_REPORTS)
      .map(({ data: { khoi, lan = 0, lotsSnapshot } }) =>
        [khoi, lan, ...lotsSnapshot.map(({ pkn, ketLuan }) => `${pkn} ${ketLuan}`)].join(),
      )
      .sort((one, other) => (one < other ? -1 : 1))
  }
  // Lots 4 and 6 of A3 share a report, lot 1 of A1 has another. Lot 2 has only an empty row, lot 3
  // one result of two, and lot 5 is too early.
  const first = ['MO,0,4 RH,6 A', 'VA,0,1 A']
  expect(await run()).toEqual(first)
  expect(await run()).toEqual(first)
  // This replaces all rows of the sheet. The lots reported before lose their results there, yet
  // their reports stay as they are; lot 2 comes into a further report of the same day, with `lan`
  // 1.
  backend.documents.update('qualityTestsSVR/s', { rows: [row('2', 0.05)] })
  expect(await run()).toEqual([...first, 'VA,1,2 A'])
  // Lot 1 was withdrawn, and is left out of the amendment.
  const [report] = backend.documents
    .list(QUALITY_REPORTS, { where: [['khoi', '==', 'VA']] })
    .filter(({ data }) => !data.lan)
  // No report that still counts names lot 1 now, so its next result brings it into a new one. The
  // superseded report keeps its `lan` 0, and the new one gets 2.
  backend.documents.update(report!.path, { status: 'SUPERSEDED' })
  backend.documents.update('qualityTestsSVR/s', { rows: [row('1', 0.05)] })
  const all = [...first, 'VA,1,2 A', 'VA,2,1 A']
  expect(await run()).toEqual(all)
  // Somebody began a report of his own with lot 3, and left it lying.
  const draft = { status: 'DRAFT', sampleDate: '2026-03-02', khoi: 'own', lotsSnapshot: [{ pkn: '3', ketLuan: 'RH' }] }
  // The age of a draft is told by its history: one of 2 days still holds its lot, one of 9 days
  // does not.
  const begun = (days: number) => ({ history: [{ timestamp: `${addDays(today(), -days)}T08:00:00.000Z` }] })
  backend.documents.set(`${QUALITY_REPORTS}/own`, { ...draft, ...begun(2) })
  // Now lot 3 has the two results that its `qtyCB` asks for; only the draft keeps it out of a
  // nightly report.
  backend.documents.update('qualityTestsSVR/s', { rows: [row('3', 0.05), row('3', 0.5, { sampleNo: 2 })] })
  expect(await run()).toEqual([...all, 'own,0,3 RH'])
  backend.documents.update(`${QUALITY_REPORTS}/own`, begun(9))
  // The old draft is not removed: lot 3 stands in it and in the new report.
  expect(await run()).toEqual([all[0], 'MO,1,3 RH', ...all.slice(1), 'own,0,3 RH'])
  // Lot 7 was withdrawn and moved into another year: its number is that of a new lot.
  const published = { ...draft, status: 'PUBLISHED', sampleDate: '2026-03-03', khoi: 'old' }
  backend.documents.set(`${QUALITY_REPORTS}/old`, { ...published, lotsSnapshot: [{ pkn: '7', withdrawn: true }] })
  backend.documents.set('qualitySamples/g', sample('7', '2026-03-02', 'A1'))
  backend.documents.update('qualityTestsSVR/s', { rows: [row('7', 0.05)] })
  // The list holds the report "old", too, so only the new entry is looked for.
  expect(await run()).toContain('VA,3,7 A')
})

test('results of published lots stay, for administrators too, until the last report has let the lot go', async () => {
  const report = (lots: object[], more = {}) => ({
    status: 'PUBLISHED',
    sampleDate: '2026-03-02',
    lotsSnapshot: lots,
    ...more,
  })
  // Lot 1 has a second row without a result: filling it must be refused just as changing the
  // first.
  const rows = [row('1', 0.05), row('2', 0.05), row('1', null, { sampleNo: 2 })]
  const backend = await withBackend({
    'qualityTestsSVR/s': { indicator: 'CB', testDate: '2026-03-04', rows },
    'qualityTestsSVR/next': { indicator: 'CB', testDate: '2027-01-20', rows },
    [`${QUALITY_REPORTS}/r`]: report([{ pkn: '1' }]),
    [`${QUALITY_REPORTS}/q`]: report([{ pkn: '1' }, { pkn: '2', withdrawn: true }]),
  })
  // The rows are written as a whole, so each call has to pass on those that it leaves alone.
  const write = (id: string, changed: object[]) => updateDoc(doc(db, 'qualityTestsSVR', id), { rows: changed })
  const [one, two, empty] = rows as [object, object, object]
  const refused = expect.objectContaining({ code: 'permission-denied' })

  await expect(write('s', [{ ...one, result: 0.01 }, two, empty])).rejects.toEqual(refused)
  await expect(write('s', [one, two, { ...empty, result: 0.01 }])).rejects.toEqual(refused)
  // What may change: grade and archiving of a published lot, as its results stay the same, and the
  // result of lot 2, which its only report has withdrawn.
  await write('s', [
    { ...one, grade: 'SVR 20' },
    { ...two, result: 0.01 },
    { ...empty, archived: true },
  ])
  await write('next', [{ ...one, result: 0.01 }, two, empty]) // lot 1 of the year after

  // Report q still holds lot 1, so letting it go in r alone is not enough.
  backend.documents.update(`${QUALITY_REPORTS}/r`, { lotsSnapshot: [{ pkn: '1', withdrawn: true }] })
  await expect(write('s', [{ ...one, result: 0.01 }, two, empty])).rejects.toEqual(refused)
  backend.documents.update(`${QUALITY_REPORTS}/q`, { status: 'SUPERSEDED' })
  await write('s', [{ ...one, result: 0.01 }, two, empty])
})

test('buyers see the results that the server finds, of the very lots that were approved', async () => {
  const lot = (pkn: string, more = {}) => ({ pkn, nm: `${pkn}0`, grade: 'SVR 10', ketLuan: 'A', ...more })
  const waiting = {
    status: 'PENDING_APPROVAL',
    auto: true,
    sampleDate: '2026-03-02',
    standard: 'TCCS 112:2022',
    lotsSnapshot: [lot('1'), lot('2'), lot('3', { nm: '99' })],
    history: [],
  }
  const backend = await withBackend(
    {
      [APPROVAL_SETTINGS]: { tpknUids: ['minh'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'minh', status: 'active', permissions: { canInput: true, canApprove: true } },
      [`${QUALITY_REPORTS}/r`]: waiting,
      'qualitySamples/a': sample('1', '2026-03-02', 'A1'),
      'qualitySamples/b': sample('2', '2026-03-02', 'A1'),
      'qualitySamples/c': sample('3', '2026-03-02', 'A1'),
      'eudrFinishedLots/made': { batchNM: '10', factory: 'A1', product: 'SVR10', productionDate: '2026-03-01' },
      // Since its sample was taken the factory has given it another grade.
      'eudrFinishedLots/regraded': { batchNM: '20', factory: 'A1', product: 'SVR20', productionDate: '2026-03-02' },
      'qualityTestsSVR/s': { indicator: 'CB', testDate: '2026-03-02', rows: [row('1', 0.05), row('2', 0.5)] },
    },
    { as: { uid: 'minh', role: 'user' } },
  )
  // Trimming drops the blank at the end where no finished lot was found.
  const seen = () =>
    backend.documents
      .list<LotResult>(LOT_RESULTS)
      .map(({ data: { pkn, status, lotId } }) => `${pkn} ${status} ${lotId}`.trim())
      .sort()
  const report = doc(db, QUALITY_REPORTS, 'r')
  const say = (...lotsSnapshot: object[]) => updateDoc(report, { lotsSnapshot })
  await expect(say(...waiting.lotsSnapshot, lot('4'))).rejects.toThrow() // and then approve it with them
  // Report and running number go in one batch: a refused try uses up nothing, and 0001 is still
  // free for the next. It is returned uncommitted, so that another write can join it.
  const publishing = (lotsSnapshot: object[]) =>
    writeBatch(db)
      .update(report, { status: 'PUBLISHED', certNumber: 'KN-2026-0001', lotsSnapshot })
      .set(doc(db, REPORT_NUMBERS, '2026'), { last: 1 })
  const publish = (...lots: object[]) => publishing(lots).commit()
  // Its result of 0.5 is over the limit, so only this verdict agrees with what the server finds.
  const failing = lot('2', { ketLuan: 'RH' })
  await expect(publish(lot('1'), failing, lot('3', { nm: '99' }))).rejects.toThrow('số 3 là lô 99')
  await expect(publish(lot('4'))).rejects.toThrow('lô 4 không còn trong sổ')
  await expect(publish(lot('1', { seal: 'of others' }), failing)).rejects.toThrow('kết quả lô 1 đã đổi')
  await expect(publish(lot('1'), lot('2'))).rejects.toThrow('lô 2: đạt hạng → RỚT HẠNG')
  const renamed = publishing([lot('1'), failing]).update(doc(db, 'qualitySamples/b'), { batchNM: '77' })
  await expect(renamed.commit(), 'the failed one is nobody’s in that moment').rejects.toThrow()
  // Lot 3 may be left out of what was waiting; lines may go, but none may be added or altered.
  await publish(lot('1'), failing)
  expect(seen()).toEqual(['1 A made', '2 RH regraded'])
  expect(backend.documents.get('eudrFinishedLots/made')!.published, 'no bales are added unasked').toBe(true)

  const [, failed] = backend.documents.list(LOT_RESULTS, { orderBy: 'pkn' })
  await expect(deleteDoc(doc(db, failed!.path))).rejects.toThrow()
  await expect(updateDoc(doc(db, failed!.path), { status: 'A' })).rejects.toThrow()
  await expect(say(lot('1', { ketLuan: 'RH' }), failing)).rejects.toThrow()
  // Shown once more, after the limits have changed, it says what it said.
  backend.documents.set('qualitySettings/standardSpecs_TCCS112', { specs: { 'SVR 10': { dirtMax: 1 } } })
  // Under the new limit of 1 the result of 0.5 would pass. With the shown verdict gone, too, RH
  // can only come from the published report.
  backend.documents.delete(failed!.path)
  const { data, id } = backend.documents.list<Omit<QualityReport, 'id'>>(QUALITY_REPORTS)[0]!
  publishResults(backend.documents, { ...data, id })
  expect(seen()).toEqual(['1 A made', '2 RH regraded'])
  await say(lot('1'), { ...failing, withdrawn: true })
  expect(seen()).toEqual(['1 A made'])
})

test('limits that change before an approved report is published leave buyers the verdicts that were signed', async () => {
  const { documents } = await withBackend({
    'qualitySamples/a': sample('1', '2026-03-02', 'A1'),
    'qualityTestsSVR/s': { indicator: 'CB', testDate: '2026-03-02', rows: [row('1', 0.05)] },
  })
  const report = `${QUALITY_REPORTS}/r`
  // The only result is 0.05: it fails at 0.01 and passes at 0.08.
  const limit = (dirtMax: number) =>
    documents.set('qualitySettings/standardSpecs_TCCS112', { specs: { 'SVR 10': { dirtMax } } })
  const say = (status: string) => documents.update(report, { status })
  const shown = () => documents.list<LotResult>(LOT_RESULTS).map(({ data }) => data.status)
  limit(0.01)
  // Approved first under the strict limit, then rejected and approved again under the wider one:
  // the last approval counts, neither the first nor the limit on the day of publishing.
  documents.set(report, { status: 'APPROVED', sampleDate: '2026-03-02', lotsSnapshot: [{ pkn: '1' }] })
  say('REJECTED')
  limit(0.08)
  say('APPROVED')
  // Approval alone shows buyers nothing.
  expect(shown()).toEqual([])
  limit(0.01)
  say('PUBLISHED')
  expect(shown()).toEqual(['A'])
})
