/*
 * Runs the saving, waiting, sending and reading of SVR test sheets against a test backend, whose
 * stored documents the tests read and change directly. Readings go in as row changes through
 * `saveSheets`; what finds no network waits on the device until `sendSheets` delivers it, and what
 * the server then refuses is kept in a list of its own. Samples and sheets are held in the
 * modules' own lists, so a test loads them before the checks that depend on them.
 */
import { expect, test, vi } from 'vitest'
import { cutNetwork, withBackend } from '#backend/testing'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import type { TestSheet } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import { db, disableNetwork, doc, enableNetwork, updateDoc } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import { SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { rowChange } from './core/sheet-merge'
import { loadSamples } from '#chatluong/samples/samples'
import { changeSheet } from './sheet-changes'
import { refusedChanges, saveSheets, sendRefused, sendSheets, waitingChanges } from './sheet-sending'
import { fetchSvrByPrepDate, countFilledSamples, loadTestsSVR } from './sheets'
import { testedLots } from '#chatluong/verdicts/tested-lots'

const day = '2026-05-12'
const lot = { batchPKN: '57', grade: 'SVR 3L', sampleDate: '2026-05-10', prepDate: day, createdAt: new Date() }
/**
 * Built against no stored row, as if the tester had seen an empty sheet, so joining it with the
 * row on the server is left to the save.
 */
const reading = (sampleNo: number, cells: object) => ({
  kind: 'SVR' as const,
  indicator: 'CB',
  testDate: day,
  rows: [rowChange(SVR_INDICATORS.CB, undefined, { lot: '57', sampleNo, ...cells })!],
})

test('four testers fill one sheet at the same moment, one of them without a network', async () => {
  // Both samples bear the number 57, a year apart, so only the year in the key tells their results
  // apart further down.
  const backend = await withBackend({
    [`${SAMPLES}/a`]: lot,
    [`${SAMPLES}/before`]: { ...lot, sampleDate: '2025-05-10', prepDate: '2025-05-12' },
  })
  const stored = () => backend.documents.get(`${TESTS_SVR}/svr_CB_20260512`) as TestSheet | undefined
  await loadSamples()
  await Promise.all([1, 2, 3, 4].map((nth) => saveSheets([reading(nth, { m0: 10, m1: 20 })])))
  // These changes bring m2 without m0 and m1, so a result can only come from joining them with the
  // cells of the round before. For sample 1, m2 is 0.001 above m1, which over an m0 of 10 makes
  // 0.01 percent.
  await Promise.all([1, 2, 3, 4].map((nth) => saveSheets([reading(nth, { m2: 20 + nth / 1000 })])))
  const results = stored()!
    .rows!.map(({ sampleNo, result }) => [Number(sampleNo), result!] as const)
    .sort(([a], [b]) => a - b)
  expect(results).toEqual([
    [1, 0.01],
    [2, 0.02],
    [3, 0.03],
    [4, 0.04],
  ])

  await disableNetwork(db)
  // The network comes back even when the save throws; otherwise the sending below could not
  // succeed.
  const { offline } = await saveSheets([reading(5, { m0: 9 })]).finally(() => enableNetwork(db))
  if (offline) expect(waitingChanges('SVR')).toHaveLength(1)
  await vi.waitFor(async () => {
    await sendSheets()
    expect(waitingChanges('SVR')).toHaveLength(0)
  }, 10_000)
  expect(stored()!.rows).toHaveLength(5)

  await loadTestsSVR()
  // Sample 5 has only m0 and hence no result: it counts in the total but not as filled.
  expect(countFilledSamples('2026/57', 'CB')).toEqual({ filled: 4, total: 5, hasData: true })
  expect(countFilledSamples('2025/57', 'CB')).toMatchObject({ total: 0 })
  expect((await fetchSvrByPrepDate(day)).CB).toMatchObject({ docId: 'svr_CB_20260512', rows: { length: 5 } })

  // An old copy cannot shorten a sheet.
  const ref = doc(db, TESTS_SVR, 'svr_CB_20260512')
  await expect(updateDoc(ref, { rows: [] })).rejects.toThrow()
  await changeSheet('SVR', ref.id, ({ rows = [] }) => ({ rows: rows.slice(1) }), 'bulk-delete-lots')
  // Repeating the reason that the deletion has just stored does not permit another shortening.
  await expect(updateDoc(ref, { rows: [], trimReason: stored()!.trimReason })).rejects.toThrow()
  expect(stored()!.rows).toHaveLength(4)

  await changeSheet('SVR', ref.id, () => ({ submittedBy: 'a' }))
  await expect(saveSheets([reading(6, { m0: 1 })])).rejects.toThrow('hoàn tất')
  // A refusal for a closed sheet reaches the tester at once and must not be queued as if the
  // network were missing.
  expect(waitingChanges('SVR')).toHaveLength(0)
}, 30_000)

test('what the server refuses after the network is back is kept for the tester, and holds back no other lot', async () => {
  const published = { lots: { 57: { report: '2026-05-10' } } }
  const backend = await withBackend({
    [`${SAMPLES}/a`]: lot,
    [`${SAMPLES}/b`]: { ...lot, batchPKN: '58' },
    [`${PUBLISHED_LOTS}/2026`]: published,
  })
  const rowOf = (number: string) =>
    rowChange(SVR_INDICATORS.CB, undefined, { lot: number, sampleNo: 1, m0: 10, m1: 20, m2: 20.001 })!
  const change = { kind: 'SVR' as const, indicator: 'CB', testDate: day, rows: [rowOf('57'), rowOf('58')] }
  // Put straight into the device's list, as one change with both lots, so the refusal of 57 has to
  // be separated from 58.
  keepOnDevice('qualityTests__waiting', [{ ...change, id: 'svr_CB_20260512' }])
  await sendSheets()
  const stored = () => (backend.documents.get(`${TESTS_SVR}/svr_CB_20260512`) as TestSheet).rows!
  expect(stored().map((row) => row.lot)).toEqual(['58'])
  expect(waitingChanges('SVR')).toHaveLength(0)
  expect(refusedChanges('SVR')).toMatchObject([{ rows: [{ lot: '57' }], refused: expect.any(String) as string }])

  // Typing goes on in the same sheet; a withdrawn lot can be sent again.
  await saveSheets([reading(2, { m0: 9 })]).catch(() => undefined)
  // Lot 57 is still published here, so the save above may fail; either way the refused reading
  // must neither vanish nor double.
  expect(refusedChanges('SVR')).toHaveLength(1)
  backend.documents.commit([{ set: `${PUBLISHED_LOTS}/2026`, data: { lots: {} } }])
  await sendRefused(refusedChanges('SVR')[0]!)
  expect(refusedChanges('SVR')).toHaveLength(0)
  expect(stored().map((row) => row.lot)).toContain('57')
}, 30_000)

test('readings that waited for the network stay with their samples, which have other numbers and another day by then', async () => {
  const backend = await withBackend({
    [`${SAMPLES}/a`]: lot,
    [`${SAMPLES}/b`]: { ...lot, batchPKN: '58' },
    [`${SAMPLES}/c`]: { ...lot, batchPKN: '59' },
  })
  await loadSamples()
  // Each m0 equals the lot's old number, which shows later whose reading ended up where.
  const rows = ['57', '58', '59'].map((number) =>
    rowChange(SVR_INDICATORS.CB, undefined, { lot: number, sampleNo: 1, m0: Number(number) }),
  )
  cutNetwork()
  await saveSheets([{ kind: 'SVR', indicator: 'CB', testDate: day, rows: rows.map((row) => row!) }])
  // Samples a and b swap numbers and b also moves to the 13th, so the reading 57 belongs under lot
  // 58 and the reading 58 under lot 57 on the next day's sheet. Number 59 passes from the deleted
  // c to the new d, which must not inherit c's reading.
  backend.documents.commit([
    { update: `${SAMPLES}/a`, data: { batchPKN: '58', _syncAt: new Date() } },
    { update: `${SAMPLES}/b`, data: { batchPKN: '57', prepDate: '2026-05-13', _syncAt: new Date() } },
    { delete: `${SAMPLES}/c` },
    { set: `${SAMPLES}/d`, data: { ...lot, batchPKN: '59', _syncAt: new Date() } },
  ])
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  await vi.waitFor(async () => {
    await sendSheets()
    expect(waitingChanges('SVR')).toHaveLength(0)
  }, 15_000)
  const stored = (name: string) =>
    (backend.documents.get(`${TESTS_SVR}/${name}`) as TestSheet).rows!.map((row) => [row.lot, row.m0])
  expect([stored('svr_CB_20260512'), stored('svr_CB_20260513')]).toEqual([[['58', 57]], [['57', 58]]])
  expect(refusedChanges('SVR')).toMatchObject([{ rows: [{ lot: '59' }] }]) // its number is another lot's
  keepOnDevice('qualityTests__waiting', undefined)
}, 30_000)

test('a lot is judged by results that came after all sheets were read, too', async () => {
  await withBackend({ [`${SAMPLES}/a`]: lot })
  await loadSamples()
  const full = (sampleNo: number) => reading(sampleNo, { m0: 10, m1: 20, m2: 20.001 })
  await saveSheets([full(1)])
  await loadTestsSVR()
  // A function, so that the lot is judged anew at each check; a result list kept from before the
  // second save would still have one entry.
  const results = () => testedLots(new Set(['2026/57'])).get('2026/57')?.CB
  expect(results()).toHaveLength(1)
  // The other day puts this reading on a second sheet, one that did not exist when all sheets were
  // loaded.
  await saveSheets([{ ...full(2), testDate: '2026-05-13' }])
  expect(results()).toHaveLength(2)
})
