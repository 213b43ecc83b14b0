// The test sheets of the page: all of them in memory, those of a day as the server has them, and how many results each
// lot has. Writing is in `sheet-changes`.
import { stampedLists, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { LatexSample, SvrSample } from '#records/laboratory-samples'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { showToast } from '#components/toast'
import { addDays, instantOf, showDay } from '#utils/dates'
import { collection, db, getDocs, query, type QuerySnapshot, where } from '#utils/db'
import { publish } from '#utils/modules'
import { readWhole } from '#utils/lists/whole-collection'
import { changed } from '#utils/news'
import { sheetName } from './core/sheet-name'
import { type DateKind, daysToRead, gatherSheets, parseSheets, samplesOf } from './core/gathering'
import { isMeasured } from './core/typing'
import { groupsBy } from '#utils/lists/groups'
import { mapInSlices } from '#utils/page/slices'
import { definitionOf, hasResult, type SheetKind } from '#chatluong/terms/core/indicators'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import { labList, type LabList } from '#chatluong/frame/lists'
import { bookGrade, latexSampleList, latexSampleOf, labLots, sampleList } from '#chatluong/samples/samples'
import { compareStored, changedSince } from '#chatluong/frame/whole-lists'

/** Sheets that others have written, or deleted: then `now` is without them. */
const followed = (kind: SheetKind) => (before: TestSheet[], now: TestSheet[]) => {
  // What this page has written comes back, too.
  const said = (sheet?: TestSheet) => JSON.stringify([sheet?.rows, sheet?.equipAssignments, sheet?.submittedBy])
  const other = now.filter((sheet) => said(sheet) !== said(before.find(({ id }) => id === sheet.id)))
  const gone = before.filter(({ id }) => !now.some((sheet) => sheet.id === id))
  const days = [...other, ...gone].map(({ testDate }) => testDate)
  if (days.length) changed('sheets', { kind, days, written: [...before, ...other] })
}

export const sheetLists: Record<SheetKind, LabList<TestSheet>> = {
  SVR: labList<TestSheet>(TESTS_SVR, {
    only: ({ deletedAt }) => !deletedAt,
    renewed() {
      index = places = undefined
      version++
    },
    followed: followed('SVR'),
  }),
  LATEX: labList<TestSheet>(TESTS_LATEX, { followed: followed('LATEX') }),
}
export const testsSVR = sheetLists.SVR.rows
export const testsLatex = sheetLists.LATEX.rows

export interface SampleOf {
  SVR: SvrSample
  LATEX: LatexSample
}
export const sampleBooks: { [Kind in SheetKind]: LabList<SampleOf[Kind]> } = { SVR: sampleList, LATEX: latexSampleList }
/** Samples of the one day whose sheets stand before the sample book has been read. */
const early: { [Kind in SheetKind]?: readonly SampleOf[Kind][] } = {}
export const isEarly = (kind: SheetKind) => !!early[kind] && !sampleBooks[kind].fresh
export const setEarlySamples = <Kind extends SheetKind>(kind: Kind, ofDay?: readonly SampleOf[Kind][]) =>
  void (early[kind] = ofDay as (typeof early)[Kind])
export const samplesFor = <Kind extends SheetKind>(kind: Kind): readonly SampleOf[Kind][] =>
  isEarly(kind) ? early[kind]! : sampleBooks[kind].rows
/** The sample of a number, also before the book is there. */
export const latexSampleNow = (number: unknown) =>
  latexSampleOf(number) ??
  (isEarly('LATEX') ? early.LATEX!.find((one) => !one.deletedAt && one.batchPKN === String(number ?? '')) : undefined)

function svrSheetId(indicator: string, testDate: string) {
  if (!indicator || !testDate) throw new Error('_buildTestsSVRId: indicator + testDate bắt buộc')
  return sheetName('SVR', indicator, testDate)
}

/** The stored sheet of an indicator and a day, or the id that a new one gets. */
export function sheetId(kind: SheetKind, indicator: string, testDate: string) {
  const id = kind === 'SVR' ? svrSheetId(indicator, testDate) : sheetName(kind, indicator, testDate)
  const { rows } = sheetLists[kind]
  const there = rows.filter((sheet) => sheet.indicator === indicator && sheet.testDate === testDate)
  return there.some((sheet) => sheet.id === id) ? id : (there[0]?.id ?? id)
}

// ---- all sheets

export async function loadTestsSVR() {
  void sheetLists.SVR.showCopy()
  await sheetLists.SVR.load()
  changed('sheetsRead', 'SVR')
  const { groups, add } = groupsBy(indicatorAndDay)
  await mapInSlices([...testsSVR], add)
  validateTestsSVRIntegrity({}, groups)
  await indexSheets()
}
export async function loadTestsLatex() {
  await sheetLists.LATEX.load()
  changed('sheetsRead', 'LATEX')
}

/** All sheets as the server has them now. Fails when it does not answer. */
export async function sheetsNow(kind: SheetKind): Promise<readonly TestSheet[]> {
  const { name, rows, fresh, load } = sheetLists[kind]
  if (!fresh || !stampedLists.includes(name)) {
    if (!(await load())) throw new Error(sheetLists[kind].problem)
    return rows
  }
  const newer = await changedSince(name, rows)
  const ids = new Set(newer.map(({ id }) => id))
  return [...rows.filter(({ id }) => !ids.has(id)), ...newer]
}

/** The sheets by the numbers of the lots that they name, with their places in the list; until one of them changes. */
let places: Map<string, { at: number; sheet: TestSheet }[]> | undefined
let version = 0
const lotsOn = ({ rows = [] }: TestSheet) => new Set(rows.map(({ lot }) => String(lot)))
let placing: Promise<void> | undefined
/** Ten years have half a million rows: who then asks for the sheets of some lots need not go through all of them. */
export const indexSheets = () => (placing ??= findPlaces().finally(() => (placing = undefined)))
async function findPlaces() {
  const before = version
  const found: typeof places = new Map()
  await mapInSlices(places ? [] : [...testsSVR.entries()], ([at, sheet]) => {
    for (const lot of lotsOn(sheet)) {
      const own = found.get(lot)
      if (own) own.push({ at, sheet })
      else found.set(lot, [{ at, sheet }])
    }
  })
  if (before === version) places ??= found
}
/** In the order of the list. More than these, while they have no places. */
export function sheetsNaming(numbers: readonly string[]): readonly TestSheet[] {
  if (!places) return testsSVR
  const found = new Map(numbers.flatMap((number) => places!.get(number) ?? []).map(({ at, sheet }) => [at, sheet]))
  return [...found].sort(([one], [other]) => one - other).map(([, sheet]) => sheet)
}

const indicatorAndDay = ({ indicator, testDate }: TestSheet) =>
  indicator && testDate ? `${indicator}|${testDate}` : undefined
const twins = () => {
  const { groups, add } = groupsBy(indicatorAndDay)
  testsSVR.forEach(add)
  return groups
}
/** Two living sheets of one indicator and day: readers take the fuller one, but somebody must join them. */
function validateTestsSVRIntegrity({ silent = false } = {}, groups = twins()) {
  const dupGroups = [...groups]
    .filter(([, docs]) => docs.length > 1)
    .map(([key, docs]) => ({
      key,
      docs: docs.map(({ id, updatedAt, createdAt }) => ({ id, updatedAt: updatedAt ?? createdAt })),
    }))
  if (!silent && !dupGroups.length) console.warn(`[integrity] qualityTestsSVR sạch — ${groups.size} combo unique.`)
  if (!silent && dupGroups.length) {
    console.error(`🚨 [integrity] PHÁT HIỆN ${dupGroups.length} GROUP TRÙNG trong qualityTestsSVR!`)
    console.table(
      dupGroups.map(({ key, docs }) => ({ combo: key, count: docs.length, ids: docs.map(({ id }) => id).join(' | ') })),
    )
    showToast(`⚠️ testsSVR phát hiện ${dupGroups.length} (indicator,testDate) trùng — liên hệ IT`, 'error')
  }
  return { ok: !dupGroups.length, dupGroups }
}

// ---- the sheets of a day

const sheetsIn = (snapshot: QuerySnapshot) => snapshot.docs.map((one) => ({ ...one.data(), id: one.id }) as TestSheet)

async function askDay(kind: SheetKind, day: string) {
  const { name, rows } = sheetLists[kind]
  const all = collection(db, name)
  try {
    const found = await readWhole(all, [['testDate', '==', day]])
    return { sheets: found.map(({ id, data }) => ({ ...data, id }) as unknown as TestSheet), whole: true }
  } catch {
    // The SDK knows what the device has, or why the server refuses.
  }
  const snapshot = await getDocs(query(all, where('testDate', '==', day)))
  const read = sheetsIn(snapshot)
  if (!snapshot.metadata.fromCache) return { sheets: read, whole: true }
  // No network: what the page knows of the day counts as well, and mostly is newer than what the SDK has kept.
  await sheetLists[kind].showCopy()
  const timeOf = ({ updatedAt }: TestSheet) => instantOf(updatedAt)?.getTime() ?? 0
  const kept = read.filter((one) => timeOf(one) > timeOf(sheetLists[kind].byId(one.id) ?? ({} as TestSheet)))
  const ids = new Set(kept.map(({ id }) => id))
  return { sheets: [...kept, ...rows.filter(({ id, testDate }) => testDate === day && !ids.has(id))], whole: false }
}

/** Older answers are of no use, ms. */
const MAX_AGE_MS = 10_000
let ahead: { kind: SheetKind; day: string; at: number; answer: ReturnType<typeof askDay> } | undefined
/** Asks for the sheets of a day while the sample book is still being read; the next who reads them takes the answer. */
export function askAhead(kind: SheetKind, day: string) {
  const answer = askDay(kind, day)
  answer.catch(() => {})
  ahead = { kind, day, at: Date.now(), answer }
}
function askedAhead(kind: SheetKind, day: string) {
  if (ahead?.kind !== kind || ahead.day !== day) return undefined
  const { answer, at } = ahead
  ahead = undefined
  return Date.now() - at < MAX_AGE_MS ? answer : undefined
}

/** The stored sheets of a day. Fails when they cannot be read. */
export const readDaySheets = async (kind: SheetKind, day: string) => (await askDay(kind, day)).sheets

/** So far a sample's day is corrected. */
const CORRECTED_DAYS = 31
/**
 * The days whose sheets concern the samples prepared, or produced, on a day. A sample may have got another day while readings of
 * it waited for the network: these came to the sheet on which they were typed.
 */
export function daysWith(kind: SheetKind, by: DateKind, day: string): string[] {
  const days = daysToRead(kind, samplesFor(kind), by, day)
  if (!days.length) return days
  const numbers = new Set(samplesOf(kind, samplesFor(kind), by, day).map(({ batchPKN }) => String(batchPKN)))
  const [from, to] = [addDays(day, -CORRECTED_DAYS), addDays(day, CORRECTED_DAYS)]
  const holding = sheetLists[kind].rows.filter(({ testDate, indicator, deletedAt, rows = [] }) => {
    if (deletedAt || testDate < from || testDate > to || days.includes(testDate)) return false
    const definition = definitionOf(kind, indicator)
    return !!definition && rows.some((row) => numbers.has(String(row.lot)) && isMeasured(definition, row))
  })
  return [...new Set([...days, ...holding.map(({ testDate }) => testDate).sort()])]
}

/**
 * The sheets that concern the samples prepared, or produced, on a day. Fails when they cannot be read; without a
 * network they are not `whole`.
 */
export async function readSheets(kind: SheetKind, by: DateKind, day: string) {
  const days = daysWith(kind, by, day)
  const read = await Promise.all(days.map((one) => askedAhead(kind, one) ?? askDay(kind, one)))
  return { sheets: read.flatMap(({ sheets }) => sheets), whole: read.every(({ whole }) => whole) }
}

/** They as one sheet for each indicator, with the grades of the sample book. */
export function gatherDay(kind: SheetKind, by: DateKind, day: string, sheets: readonly TestSheet[]) {
  const gathering = gatherSheets(kind, sheets, samplesFor(kind), by, day)
  const gradeOf = (lot: unknown) => (kind === 'SVR' ? bookGrade(day, lot) : latexSampleNow(lot)?.grade)
  for (const { rows } of Object.values(gathering)) for (const row of rows) row.grade = gradeOf(row.lot) || row.grade
  return gathering
}
const fetchDay = async (kind: SheetKind, by: DateKind, day: string) =>
  gatherDay(kind, by, day, (await readSheets(kind, by, day)).sheets)

export const fetchSvrByPrepDate = (day: string) => fetchDay('SVR', 'prepDate', day)

// ---- the results of each lot

export interface SampleEntry {
  sampleNo: unknown
  result: unknown
  archived: boolean
  testDate: string
  generated: boolean
}
let index: Map<string, Map<LotKey, SampleEntry[]>> | undefined
let indexedBy: object | undefined

const changeOf = ({ updatedAt }: TestSheet) =>
  typeof updatedAt === 'string' ? { seconds: Date.parse(updatedAt) / 1000, nanoseconds: 0 } : updatedAt

/** By indicator and lot. Built anew only after sheets or samples have changed. */
export function resultIndex() {
  const book = labLots()
  if (index && indexedBy === book) return index
  index = new Map()
  indexedBy = book
  for (const sheet of [...testsSVR].sort((a, b) => compareStored(changeOf(a), changeOf(b)))) {
    const { indicator, testDate, rows } = sheet
    let byLot = index.get(indicator)
    if (!byLot) index.set(indicator, (byLot = new Map()))
    for (const [at, row] of (rows ?? []).entries()) {
      const key = book.keyOfRow(testDate, row.lot)
      const { sampleNo, result, archived, generated } = row
      const entry = { sampleNo: sampleNo ?? at, result, archived: !!archived, testDate, generated: !!generated }
      const entries = byLot.get(key)
      if (entries) entries.push(entry)
      else byLot.set(key, [entry])
    }
  }
  return index
}

/** The lot as a sample or by its key, "2026/57"; a number alone means its latest lot. */
export function countFilledSamples(lot: Parameters<typeof lotKey>[0] | string, indicator: string, prepDate?: string) {
  if (!testsSVR.length) return { filled: 0, total: 0, hasData: false }
  const latest = typeof lot === 'string' && !lot.includes('/') ? labLots().latest(lot) : lot
  const key = typeof latest === 'object' ? lotKey(latest) : (latest ?? '')
  const all = new Set<string>()
  const filled = new Set<string>()
  for (const entry of resultIndex().get(indicator)?.get(key) ?? []) {
    if (entry.archived || (prepDate && entry.testDate && entry.testDate !== prepDate)) continue
    all.add(String(entry.sampleNo))
    if (hasResult(definitionOf('SVR', indicator), { result: entry.result as TestRow['result'] }) && !entry.generated)
      filled.add(String(entry.sampleNo))
  }
  return { filled: filled.size, total: all.size, hasData: true }
}

/** The day of preparation that a printed sheet names: several, when the lots of a production day were prepared on several. */
export function printedPrepDays(type: string, dateType: string, day: string, lot?: string) {
  if (dateType !== 'sampleDate') return day
  const book = samplesFor(type === 'SVR' ? 'SVR' : 'LATEX')
  const of = book.filter(
    (one) => !one.deletedAt && one.sampleDate === day && (!lot || String(one.batchPKN) === String(lot)),
  )
  const days = [...new Set(of.map(({ prepDate }) => prepDate || ''))].filter(Boolean).sort()
  return days.length > 1 ? days.map(showDay).join(', ') : (days[0] ?? day)
}

publish({
  testsSVR,
  testsLatex,
  loadTestsSVR,
  loadTestsLatex,
  validateTestsSVRIntegrity,
  _buildTestsSVRId: svrSheetId,
  _fetchSVRByPrepDate: fetchSvrByPrepDate,
  _fetchSVRBySampleDate: (day: string) => fetchDay('SVR', 'sampleDate', day),
  _fetchLatexByPrepDate: (day: string) => fetchDay('LATEX', 'prepDate', day),
  _fetchLatexBySampleDate: (day: string) => fetchDay('LATEX', 'sampleDate', day),
  _parseSVRSnap: (snapshot: QuerySnapshot, day: string) => parseSheets('SVR', sheetsIn(snapshot), day),
  _parseLatexSnap: (snapshot: QuerySnapshot) => parseSheets('LATEX', sheetsIn(snapshot), ''),
  _scGetCsIndex: resultIndex,
  countFilledSamples,
  _resolvePrepDateForPhieu: printedPrepDays,
})
declare module '#utils/news' {
  interface News {
    /** All test sheets were read from the server, as far as it answered. */
    sheetsRead: SheetKind
    /** The test sheets of these days are no longer what pages have read of them: they were written, or their samples. */
    sheets: {
      kind: SheetKind
      days: Iterable<string | undefined>
      /** Also under the hands of somebody who is typing there. */
      atOnce?: boolean
      /** By testers on this page: a day that is saving them shows them by itself. */
      typed?: boolean
      /** Those that were written, as they were before and are now. */
      written?: readonly TestSheet[]
    }
  }
}
