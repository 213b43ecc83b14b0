import { expect, test, vi } from 'vitest'
import { judgeLots } from '#backend/chatluong/rules/lot-verdicts'
import { readerFor } from '#backend/rules/reader'
import { withBackend } from '#backend/testing'
import { SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import { QTY_RULES, type Tracking } from '#records/laboratory-plan'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { addDays } from '#utils/dates'
import { oneAtATime } from '#utils/offline/upload-queue'
import { INDICATOR_KEYS, quantityOf, SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { rowChange } from '#chatluong/sheets/core/sheet-merge'
import { loadPublishedLots } from '#chatluong/reports/report-locks'
import { sampleList } from '#chatluong/samples/samples'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus } from '#chatluong/verdicts/verdict'
import { saveSheets } from '#chatluong/sheets/sheet-sending'
import { sheetLists } from '#chatluong/sheets/sheets'
import { getPhaseForFactoryGrade, seasonList, trackingList } from './sampling-plan'
import { getAutoSampleQty, ruleList } from './sampling-quantities'
import './sampling-records'
import { repairOncePerSession, autoUpdateReducedSampleQty } from './sampling-repair'
import { upsertSamplingTracking } from './tracking'

const lists = [sampleList, sheetLists.SVR, trackingList, seasonList, ruleList]
const load = () => Promise.all([...lists.map((list) => list.load()), loadPublishedLots(true)])

const lot = (number: number, sampleDate: string, quantity: number) => ({
  factory: 'A1',
  grade: 'SVR 5',
  batchPKN: String(number),
  batchNM: String(number),
  sampleDate,
  prepDate: addDays(sampleDate, 2),
  chkCB: true,
  qtyCB: quantity,
  createdAt: new Date(),
})
/** Dirt of so many samples; 0.02 % is good rubber, 0.2 % is not. */
const sheet = (number: number, prepDate: string, results: (number | null)[]) => ({
  indicator: 'CB',
  testDate: prepDate,
  rows: results.map((result, at) => ({ lot: String(number), sampleNo: at + 1, grade: 'SVR 5', result })),
  createdAt: new Date(),
})
const good = Array.from({ length: 13 }, () => 0.02)
const first = '2026-03-02'

test('good lots earn their combination fewer samples, whose numbers begin again with the year', async () => {
  const backend = await withBackend({
    ...Object.fromEntries(
      Array.from({ length: 11 }, (_, at) => [`${SAMPLES}/${at + 1}`, lot(at + 1, addDays(first, at), 13)]),
    ),
    // The same number a year before, which failed.
    [`${SAMPLES}/before`]: lot(10, '2025-03-11', 13),
    ...Object.fromEntries(
      Array.from({ length: 9 }, (_, at) => {
        const day = addDays(first, at + 2)
        return [`${TESTS_SVR}/svr_CB_${day.replaceAll('-', '')}`, sheet(at + 1, day, good)]
      }),
    ),
    [`${TESTS_SVR}/svr_CB_20250313`]: sheet(
      10,
      '2025-03-13',
      Array.from({ length: 13 }, () => 0.2),
    ),
    ...Object.fromEntries(
      Array.from({ length: 9 }, (_, at) => [
        `${SAMPLING_TRACKING}/auto_A1_SVR_5_none_${at + 1}`,
        {
          ...lot(at + 1, addDays(first, at), 13),
          lotPKN: String(at + 1),
          date: first,
          result: 'A',
          createdBy: '_auto',
        },
      ]),
    ),
    [`${SAMPLING_TRACKING}/auto_A1_SVR_5_none_10`]: {
      ...lot(10, '2025-03-11', 13),
      lotPKN: '10',
      date: '2025-03-13',
      result: 'NA',
      createdBy: '_auto',
    },
  })
  const stored = () => backend.documents.list<Tracking>(SAMPLING_TRACKING)
  await load()
  const asked = () => getAutoSampleQty('A1', 'SVR 5', 'chkTRO', '', '2026-03-20', undefined, '40')
  expect([getPhaseForFactoryGrade('A1', 'SVR 5', '', '2026-03-20'), asked()]).toEqual([1, 13])

  // Two testers save the tenth lot together; its record is written behind their backs, once.
  const rows = (from: number, to: number) =>
    good
      .map((result, at) =>
        rowChange(SVR_INDICATORS.CB, undefined, { lot: '10', sampleNo: at + 1, m0: 10, m1: 20, m2: 20 + result / 10 })!,
      )
      .slice(from, to)
  const typed = (from: number, to: number) => [
    { kind: 'SVR' as const, indicator: 'CB', testDate: '2026-03-13', rows: rows(from, to) },
  ]
  await Promise.all([saveSheets(typed(0, 7)), saveSheets(typed(7, 13))])
  await vi.waitFor(() => expect(stored()).toHaveLength(11), 8000)
  const record = backend.documents.get(`${SAMPLING_TRACKING}/auto_A1_SVR_5_none_2026_10`) as Tracking
  expect(record).toMatchObject({ result: 'A', qualifiesForReductionTrigger: true, sampleDate: '2026-03-11' })
  expect(stored().find(({ id }) => id === 'auto_A1_SVR_5_none_10')!.data.result).toBe('NA')
  await vi.waitFor(() => expect(getPhaseForFactoryGrade('A1', 'SVR 5', '', '2026-03-20')).toBe(2))
  // Without a day the season of today counts; its first lots are tested in full again.
  vi.setSystemTime('2026-03-20T05:00:00Z')
  expect(asked()).toBe(4)
  vi.setSystemTime('2027-01-05T05:00:00Z')
  expect(asked()).toBe(13)
  vi.useRealTimers()

  // What a person wrote stays; the same verdict again is no write.
  const eleven = { factory: 'A1', grade: 'SVR 5', lotPKN: '11', year: '2026' }
  const verdict = { result: 'A' as const, date: '2026-03-14', sampleDate: '2026-03-12' }
  await upsertSamplingTracking(eleven, { ...verdict, result: 'NA' }, { actor: 'nv0017' })
  expect((await upsertSamplingTracking(eleven, verdict)).action).toBe('manual')
  expect((await upsertSamplingTracking({ ...eleven, lotPKN: '10' }, { result: 'A' })).action).toBe('same')
  const twice = await Promise.all([1, 2].map(() => upsertSamplingTracking({ ...eleven, lotPKN: '12' }, verdict)))
  expect(twice.map(({ action }) => action).sort()).toEqual(['created', 'same'])
  await oneAtATime('sampling records', async () => {}) // what follows a record has ended
}, 30_000)

test('a lower quantity takes out empty rows only, whoever types meanwhile', async () => {
  const day = '2026-05-12'
  const results = [0.02, 0.02, null, null, null, 0.03]
  const backend = await withBackend({
    [`${SAMPLES}/a`]: lot(57, '2026-05-10', 6),
    [`${SAMPLES}/before`]: lot(57, '2025-05-10', 6),
    [`${TESTS_SVR}/svr_CB_20260512`]: sheet(57, day, results),
    [`${TESTS_SVR}/svr_CB_20250512`]: sheet(57, '2025-05-12', results),
    [`${SAMPLING_TRACKING}/x`]: { factory: 'A1', date: day },
    [`${QTY_RULES}/r`]: {
      factory: 'A1',
      grade: 'SVR 5',
      materialSource: '',
      indicator: 'chkCB',
      qty: 2,
      fromBatchNM: 0,
      fromDate: '2026-01-01',
      createdAt: '2026-01-01',
    },
  })
  await load()
  // A colleague has weighed the fourth sample since this page has read the sheet.
  const change = rowChange(SVR_INDICATORS.CB, undefined, { lot: '57', sampleNo: 4, m0: 10 })!
  const stored = () => backend.documents.get(`${TESTS_SVR}/svr_CB_20260512`) as unknown as TestSheet
  const rowsNow = stored().rows!.map((row) => (row.sampleNo === 4 ? { ...row, m0: change.cells.m0!.now } : row))
  backend.documents.commit([{ update: `${TESTS_SVR}/svr_CB_20260512`, data: { rows: rowsNow } }])
  await Promise.all([repairOncePerSession(), autoUpdateReducedSampleQty('A1', 'SVR 5')])
  expect(stored().rows!.map(({ archived }) => !!archived)).toEqual([false, false, true, false, true, false])
  expect((backend.documents.get(`${SAMPLES}/a`) as unknown as SvrSample).qtyCB).toBe(2)
  const old = backend.documents.get(`${SAMPLES}/before`) as unknown as SvrSample
  expect(INDICATOR_KEYS.map((flag) => old[quantityOf(flag)])).toContain(6)
  expect(
    (backend.documents.get(`${TESTS_SVR}/svr_CB_20250512`) as unknown as TestSheet).rows!.some(
      ({ archived }) => archived,
    ),
  ).toBe(false)
  sessionStorage.clear()
}, 30_000)

test('a version that was withdrawn at once leaves no lot waiting for its samples', async () => {
  const rule = (createdAt: string, archivedAt: string, fromDate: string) => ({
    factory: 'A1',
    grade: 'SVR 5',
    materialSource: '',
    indicator: 'chkCB',
    qty: 18,
    fromBatchNM: 0,
    fromDate,
    createdAt,
    archivedAt,
  })
  const backend = await withBackend({
    [`${SAMPLES}/slip`]: lot(57, '2026-05-10', 18),
    [`${SAMPLES}/worked-by`]: lot(30, '2026-03-10', 18),
    [`${QTY_RULES}/long`]: rule('2026-03-01T02:00:00Z', '2026-04-30T02:00:00Z', '2026-03-01'),
    [`${QTY_RULES}/slip`]: rule('2026-05-11T02:00:00Z', '2026-05-11T02:05:00Z', '2026-05-01'),
  })
  await load()
  await autoUpdateReducedSampleQty('A1', 'SVR 5')
  const quantityOfSample = (id: string) => (backend.documents.get(`${SAMPLES}/${id}`) as unknown as SvrSample).qtyCB
  expect(['slip', 'worked-by'].map(quantityOfSample)).toEqual([13, 18])
}, 30_000)

test('a published lot keeps its verdict and its quantity when more samples are asked for since', async () => {
  const day = '2026-05-12'
  const keys = new Set(['2026/57', '2026/58'])
  const backend = await withBackend({
    ...Object.fromEntries([57, 58].map((number) => [`${SAMPLES}/${number}`, lot(number, '2026-05-10', 4)])),
    [`${TESTS_SVR}/svr_CB_20260512`]: {
      ...sheet(57, day, []),
      rows: [57, 58].flatMap((number) => sheet(number, day, good.slice(9)).rows),
    },
    [`${PUBLISHED_LOTS}/2026`]: { lots: { 57: { report: '2026-05-10' } } },
    [`${QTY_RULES}/r`]: {
      factory: 'A1',
      grade: 'SVR 5',
      materialSource: '',
      indicator: 'chkCB',
      qty: 13,
      fromBatchNM: 0,
      fromDate: '2026-01-01',
      createdAt: '2026-05-13T02:00:00Z',
    },
  })
  await load()
  await autoUpdateReducedSampleQty('A1', 'SVR 5')
  const { statusOfLot } = judgeLots(readerFor(backend.documents), keys)
  const tested = testedLots(keys)
  const found = [...keys].map((key) => [
    lotStatus(tested.get(key)!),
    statusOfLot(key).status,
    (backend.documents.get(`${SAMPLES}/${key.slice(5)}`) as unknown as SvrSample).qtyCB,
  ])
  expect(found).toEqual([
    ['A', 'A', 4],
    ['pending', 'pending', 13],
  ])
  backend.documents.set(`${PUBLISHED_LOTS}/2026`, { lots: {} })
  await loadPublishedLots(true)
}, 30_000)
