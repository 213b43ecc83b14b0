// The test sheets of block rubber on the page: the day and the indicator that are open, the rows that its samples ask
// for, and the lots with what is still missing. The screen that shows them is the tab `svr`.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { TestRow } from '#records/laboratory-sheets'
import { followCurrent, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { type DateKind, samplesOf, type SheetState } from '#chatluong/sheets/core/gathering'
import {
  flagOf,
  hasResult,
  hasValue,
  namingFields,
  quantityOf,
  SVR_INDICATORS,
  svrIndicators,
} from '#chatluong/terms/core/indicators'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { resolutionOf } from '#chatluong/sheets/core/equipment-rules'
import { newRow, nextSampleNo } from '#chatluong/sheets/core/typing'
import { isLotPublished, lockPublishedRows, LOT_IS_PUBLISHED } from '#chatluong/reports/report-locks'
import { seesIndicator } from '#chatluong/frame/rights'
import { me } from '#utils/me'
import { bookTurn, labLots } from '#chatluong/samples/samples'
import { getSampleQty, getSampleQtyForLot } from '#chatluong/sampling/sampling-quantities'
import { keepRefused } from './sheet-sending'
import { getActiveSpecs, gradeTable } from '#chatluong/verdicts/standards'
import { neededResults, requiredResults } from '#chatluong/verdicts/verdict'
import { bookThere, openChosen } from './early-day'
import { sheetDay } from './sheet-day'
import { isEarly, samplesFor } from './sheets'
import { sheetGrid } from './sheet-grid'
import { tellSaved } from './sheet-saved'

export const SUMMARY = 'TONGHOP'
export const svrView = {
  /** An indicator, or the summary. */
  tab: 'CB',
  by: 'prepDate' as DateKind,
  date: '',
  /** Only this lot is shown. */
  lot: null as string | null,
}
const isIndicator = (key: string): key is SvrIndicator => Object.hasOwn(SVR_INDICATORS, key)
export const openSvrIndicator = () => (isIndicator(svrView.tab) ? svrView.tab : undefined)

// ---- rights

export const maySeeSvr = (key: string) => seesIndicator('svr', key)
export const mayEdit = (key: string) => me.may(`laboratory.enters:${key}`)
export const isSvrLocked = () => !mayEdit(svrView.tab) || !!svrDay.sheets[svrView.tab]?.submittedBy

// ---- rows

const isAsked = (sample: SvrSample, key: SvrIndicator) =>
  sample[flagOf(key)] === true && getSampleQty(sample.grade, flagOf(key)) > 0
let ofDay:
  | { book: readonly SvrSample[]; turn: number; day: string; samples: SvrSample[]; byLot: Map<string, SvrSample> }
  | undefined
/** Found once for each day: every cell asks. */
function samplesOfDay() {
  const [book, turn, now] = [samplesFor('SVR'), bookTurn(), `${svrDay.by} ${svrDay.date}`]
  if (ofDay?.book !== book || ofDay.turn !== turn || ofDay.day !== now) {
    const found = samplesOf('SVR', book, svrDay.by, svrDay.date)
    ofDay = { book, turn, day: now, samples: found, byLot: new Map(found.map((one) => [String(one.batchPKN), one])) }
  }
  return ofDay
}
/** The lots of the day that are tested for the indicator. */
export const lotsTestedFor = (key: SvrIndicator) => samplesOfDay().samples.filter((sample) => isAsked(sample, key))

// How many results the lots of an early day need, they say themselves (`saysNeeds`).
const required = (sample: SvrSample, key: SvrIndicator) =>
  isEarly('SVR') ? getSampleQtyForLot(sample, flagOf(key)) : requiredResults(sample, key)
const needed = (sample: SvrSample, key: SvrIndicator) =>
  isEarly('SVR') ? required(sample, key) || Number(sample[quantityOf(flagOf(key))]) || 0 : neededResults(sample, key)

const rowsFor = (sample: SvrSample, key: SvrIndicator, count: number) =>
  Array.from({ length: count }, (_, at): TestRow => ({
    ...newRow(SVR_INDICATORS[key]),
    lot: String(sample.batchPKN),
    sampleNo: at + 1,
    grade: sample.grade,
  }))

const text = new Intl.Collator('vi')
const byFactory = (a: SvrSample, b: SvrSample) =>
  text.compare(a.factory ?? '', b.factory ?? '') ||
  text.compare(a.grade ?? '', b.grade ?? '') ||
  Number(a.batchNM) - Number(b.batchNM)

/** Lots without rows get as many as they need. */
function fillRows(indicator: string) {
  const key = indicator as SvrIndicator
  const state = svrDay.sheets[key]!
  const there = new Set(state.rows.map(({ lot }) => String(lot)))
  for (const sample of lotsTestedFor(key).sort(byFactory)) {
    const lot = String(sample.batchPKN)
    if (there.has(lot)) for (const row of state.rows) if (String(row.lot) === lot) row.grade = sample.grade || row.grade
    if (!there.has(lot)) state.rows.push(...rowsFor(sample, key, needed(sample, key)))
    there.add(lot)
  }
}

// ---- the day and its grid

/** Texts that are no number yet stand in their cells alone: a sheet that is read anew would lose them. */
const busy = () => !!document.activeElement?.closest('#svrSheetBody') || svrGrid.wrong() > 0

export const svrDay = sheetDay('SVR', {
  fill: fillRows,
  fixed: (row) => isPublishedRow(row),
  refused: (changes) => keepRefused(changes, 'Lô đã công bố trước khi bạn lưu.'),
  busy,
  taken() {
    changed('openDay')
    void lockRows()
  },
})
export const svrSheetState = svrDay.sheets

/** The sample of the open day to which a row belongs. */
export const sampleOfRow = ({ lot }: TestRow) => samplesOfDay().byLot.get(String(lot))

/** Does the row belong to a lot whose result is published? */
export function isPublishedRow(row: TestRow) {
  const sample = row.lot ? sampleOfRow(row) : undefined
  return !!row.lot && isLotPublished(sample ? lotKey(sample) : labLots().keyOfRow(svrDay.date, row.lot))
}
/** Rows of the open sheet that are locked because of that. */
export const lockedRows = (key: SvrIndicator) => svrDay.sheets[key]!.rows.filter(isPublishedRow).length

/** What was typed into rows of lots that have been published since is told above the sheet, which shows what is stored. */
export async function lockRows(force = false) {
  await lockPublishedRows(force)
  svrDay.release()
}

// Rows are locked once the sheet is read anew: what was typed into them is told beside what is stored.
onChanged('published', () => void svrDay.refresh())

export const svrGrid = sheetGrid({
  day: svrDay,
  shows: ({ lot }) => svrView.lot === null || String(lot) === svrView.lot,
  sampleOf: sampleOfRow,
  specs: getActiveSpecs,
  limits: gradeTable,
  stepOf: (lot) => getMLResolutionForLot(lot),
  readOnly: isSvrLocked,
  fixed: (row) => (isPublishedRow(row) ? LOT_IS_PUBLISHED : undefined),
})

const runsOf = (state: SheetState | undefined) => state?.equipAssignments ?? []
const getMLResolutionForLot = (lot: string) => resolutionOf(runsOf(svrSheetState.ML), lot)

export interface LotTag {
  sample: SvrSample
  lot: string
  results: number
  needed: number
  /** Somebody has filled in something. */
  data: boolean
}

/** The lots of a sheet, by number. */
export function lotTags(key: SvrIndicator): LotTag[] {
  const counts = new Map<string, { results: number; data: boolean }>()
  for (const row of svrDay.sheets[key]!.rows) {
    const lot = String(row.lot)
    const count = counts.get(lot) ?? { results: 0, data: false }
    if (!row.archived && hasResult(SVR_INDICATORS[key], row) && !row.generated) count.results++
    count.data ||= Object.entries(row).some(([field, value]) => !namingFields.includes(field) && hasValue(value))
    counts.set(lot, count)
  }
  return lotsTestedFor(key)
    .sort((a, b) => Number(a.batchPKN) - Number(b.batchPKN))
    .map((sample) => {
      const lot = String(sample.batchPKN)
      const { results, data } = counts.get(lot) ?? { results: 0, data: false }
      return { sample, lot, needed: required(sample, key) || results, results, data }
    })
}

/** Some samples get the number of their results from the sample book and the plan. */
export const saysNeeds = (sample: SvrSample) =>
  svrIndicators.every((key) => !isAsked(sample, key) || hasValue(sample[quantityOf(flagOf(key))]))

// ---- what people do

export function filterSVRSheetByLot(lot: string | null) {
  svrView.lot = lot
  const key = openSvrIndicator()
  const state = key && svrDay.sheets[key]
  if (key && state && lot !== null && !state.rows.some((row) => String(row.lot) === lot)) {
    const sample = lotsTestedFor(key).find(({ batchPKN }) => String(batchPKN) === lot)
    if (sample) state.rows.push(...rowsFor(sample, key, Number(sample[quantityOf(flagOf(key))]) || 4))
  }
  redraw()
}

export function switchSVRIndicator(key: string) {
  if (!maySeeSvr(key))
    return showToast('⛔ Bạn không có quyền truy cập CT này (KNV chỉ thấy CT được phân công)', 'error')
  svrView.tab = key
  svrView.lot = null
  if (key === SUMMARY) changed('openSummary')
  redraw()
}

/** The rows of the day as the server has them now. The latest choice counts. */
export async function loadSVRIndicatorSheet() {
  if (!svrView.date) return
  if (svrView.date !== svrDay.date || svrView.by !== svrDay.by) svrView.lot = null
  await openChosen(svrView, svrDay)
}

let planned: ReturnType<typeof setTimeout> | undefined
export function debouncedLoadSVR() {
  clearTimeout(planned)
  planned = setTimeout(() => void loadSVRIndicatorSheet(), 300)
  redraw()
}

const follow = followCurrent(today)

export async function initSVRSheet() {
  svrView.date = follow(svrView.date || today())
  if (!maySeeSvr(svrView.tab)) svrView.tab = svrIndicators.find(maySeeSvr) ?? SUMMARY
  await loadSVRIndicatorSheet()
}

export function addSheetRow() {
  const key = openSvrIndicator()
  if (!key) return
  const { lot } = svrView
  if (lot === null) return svrGrid.add(key)
  const rows = svrDay.sheets[key]!.rows.filter((row) => String(row.lot) === lot)
  const sample = lotsTestedFor(key).find(({ batchPKN }) => String(batchPKN) === lot)
  const limit = Number(sample?.[quantityOf(flagOf(key))]) || 0
  svrGrid.add(key, { lot, sampleNo: nextSampleNo(rows, limit), grade: rows.find((row) => row.grade)?.grade })
}

export async function saveSVRSheet() {
  const key = openSvrIndicator()
  if (!key) return
  if (isSvrLocked()) throw new Error('Phiếu này chỉ để xem, không lưu được.')
  if (!(await svrGrid.stands(key))) return
  await bookThere('SVR')
  const locked = lockedRows(key)
  /** Another device may have published a lot meanwhile. */
  const moreLocked = async () => {
    await lockRows(true)
    return lockedRows(key) !== locked
  }
  try {
    const saved = await svrDay.save(key)
    if (!saved.disputed || !(await moreLocked())) return tellSaved(saved, SVR_INDICATORS[key].label)
    showToast('Có lô vừa được công bố với số của người khác. Số bạn nhập cho lô đó ghi ở đầu trang.', 'warning')
  } catch (error) {
    if (!(await moreLocked())) throw error
    showToast(
      'Có lô vừa được công bố nên dòng của lô đó đã khoá; số bạn nhập ghi ở đầu trang. Bấm Lưu lần nữa để lưu các lô còn lại.',
      'warning',
    )
  }
}

publish({
  svrSheetState,
  initSVRSheet,
  switchSVRIndicator,
  debouncedLoadSVR,
  loadSVRIndicatorSheet,
  filterSVRSheetByLot,
  saveSVRSheet,
  getMLResolutionForLot,
  _invalidateSVRCache: (written: string, atOnce = false) => svrDay.forget(written, atOnce),
})
declare module '#utils/news' {
  interface News {
    /** The sheets of the open day of block rubber are on the page, anew. */
    openDay: void
    /** Somebody has turned to the summary of that day. */
    openSummary: void
  }
}
