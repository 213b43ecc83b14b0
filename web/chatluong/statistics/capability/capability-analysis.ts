// A run of the capability analysis: the results of a grade over some time, from the test sheets as the server has them.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { factoriesOf } from '#records/factories'
import {
  byLot,
  type CapabilityResult,
  type CapabilityValue,
  capabilityOf,
  capabilityRating,
  latexLimits,
  type SpecLimits,
  quarterOf,
  resultsOfValues,
  svrLimits,
  valuesOfSheets,
} from '#chatluong/statistics/core/capability'
import { SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import { settingsLoaded } from '#chatluong/settings-loaded'
import { refill } from '#chatluong/frame/page'
import {
  latexSampleList,
  latexSampleOf,
  latexSamples,
  loadLatexSamples,
  loadSamples,
  labLots,
  sampleList,
  samples,
} from '#chatluong/samples/samples'
import { sheetsNow } from '#chatluong/sheets/sheets'
import { getActiveSpecs, getLatexSpecs } from '#chatluong/verdicts/standards'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { deviation, mean } from '#utils/numbers'

export type CpkType = 'SVR' | 'Latex'
export interface Choice {
  type: CpkType
  grade: string
  /** '' for all. */
  factory: string
  /**
   * Both ends belong to the range. They are compared as text with the test dates, so they must be
   * written in the same form, year first.
   */
  from: string
  to: string
}

/** What the fields above the figures say. */
export const capabilityChoice: Choice = { type: 'SVR', grade: '', factory: '', from: '', to: '' }
/** What the figures were made of. */
export const lastRun: { of?: Choice; practised: LotKey[] } = { practised: [] }
/**
 * Filled by indicator. This one object lives as long as the page: other modules and the published
 * names hold it, so a run empties and refills it and must not put a new one in its place.
 */
export const capabilityValues: Record<string, CapabilityValue[]> = {}
export const capabilityResults: CapabilityResult[] = []

const kindOf = (type: CpkType): SheetKind => (type === 'SVR' ? 'SVR' : 'LATEX')

// ---- the fields

export function initCpkTab() {
  // Only an empty start date brings in the current quarter, so dates picked earlier survive when
  // the tab is opened again.
  if (!capabilityChoice.from) Object.assign(capabilityChoice, quarterOf(today()))
  onCpkTypeChange()
}

export function onCpkTypeChange() {
  // A grade that is not on offer is cleared, and runCpkAnalysis then refuses to start until one is
  // picked. This keeps an SVR grade from being used with latex sheets.
  if (!gradesOffered().includes(capabilityChoice.grade)) capabilityChoice.grade = ''
  redraw()
}

export function gradesOffered(): string[] {
  const book = capabilityChoice.type === 'SVR' ? samples : latexSamples
  // A sample without a grade gives an empty list, which flatMap drops: A, none, B, A becomes A, B.
  // Only when no sample has a grade do the fixed options or the latex standards stand in.
  const found = [...new Set(book.flatMap(({ grade }) => grade || []))].sort()
  if (found.length) return found
  return capabilityChoice.type === 'SVR' ? [...SAMPLE_GRADE_OPTIONS] : Object.keys(getLatexSpecs())
}

// ---- limits

const svrLimitsNow = (grade: string, indicator: string): SpecLimits => svrLimits(getActiveSpecs(grade), indicator)
const latexLimitsNow = (grade: string, indicator: string): SpecLimits => latexLimits(getLatexSpecs(grade), indicator)
/**
 * Takes the choice as an argument and does not read capabilityChoice, so that figures already made
 * can be given the limits of their own grade after the fields have changed.
 */
export const limitsFor = ({ type, grade }: Choice, indicator: string) =>
  type === 'SVR' ? svrLimitsNow(grade, indicator) : latexLimitsNow(grade, indicator)

// ---- a run

const sameFactory = (wanted: string, code = '') =>
  !wanted ||
  code === wanted ||
  factoriesOf(code).some((one) => (factoriesOf(wanted) as readonly string[]).includes(one))

/** Names the lot of a row that was sampled for the grade, hidden samples too. */
function lotsOf({ type, grade, factory }: Choice) {
  // The grade must match exactly. The factory goes through sameFactory, which lets everything pass
  // when none is chosen and otherwise also accepts codes that share a factory.
  const wanted = (sample: { grade?: string; factory?: string }) =>
    sample.grade === grade && sameFactory(factory, sample.factory)
  // Latex rows are found by lot number alone, SVR rows by test date and lot number together.
  // Either way undefined means that the row's lot does not belong to the chosen grade and factory.
  if (type !== 'SVR')
    return (_: string, lot: string): LotKey | undefined => {
      const sample = latexSampleOf(lot)
      return sample && wanted(sample) ? lotKey(sample) : undefined
    }
  // The wanted keys are gathered once per run, so each row of a sheet costs one look-up and not a
  // walk through all samples. Samples without a batchPKN are left out.
  const keys = new Set(samples.filter((sample) => sample.batchPKN && wanted(sample)).map(lotKey))
  const book = labLots()
  return (testDate: string, lot: string) => {
    const key = book.keyOfRow(testDate, lot)
    return keys.has(key) ? key : undefined
  }
}

async function read(type: CpkType) {
  const [book, load] = type === 'SVR' ? [sampleList, loadSamples] : [latexSampleList, loadLatexSamples]
  // The three loads run side by side. A fresh book puts plain true into the list, which
  // Promise.all accepts. If one of them rejects, the whole read rejects and runCpkAnalysis reports
  // it.
  const [sheets] = await Promise.all([sheetsNow(kindOf(type)), settingsLoaded(), book.fresh || load()])
  // Looked at after the wait, so that a problem noted on the list also stops a run whose load did
  // not reject.
  if (book.problem) throw new Error(book.problem)
  return sheets
}

export async function runCpkAnalysis() {
  // A copy, because the fields can be changed while the sheets load. Everything below works with
  // it, so the grade, the dates and the limits of one run belong together.
  const chosen = { ...capabilityChoice }
  const { type, grade, from, to } = chosen
  if (!grade || !from || !to) return showToast('Chọn Hạng + Khoảng ngày', 'warning')
  showToast('Đang tải dữ liệu...', 'info')
  let sheets
  try {
    sheets = await read(type)
  } catch (error) {
    // Values, results and lastRun are replaced only further down, so a failed load leaves the
    // earlier figures as they were.
    return showToast(`Lỗi tải data: ${(error as Error).message}`, 'error')
  }
  const inRange = sheets.filter(({ testDate, deletedAt }) => !deletedAt && testDate >= from && testDate <= to)
  const practised = new Set<LotKey>()
  // The callback gathers the lots set aside as practice. A set names a lot once, however many of
  // its rows are reported.
  const values = valuesOfSheets(kindOf(type), inRange, lotsOf(chosen), (key) => practised.add(key))
  // Without this, an indicator that has no values in the new run would keep those of the run
  // before, since Object.assign only overwrites the keys it is given.
  for (const key of Object.keys(capabilityValues)) delete capabilityValues[key]
  Object.assign(capabilityValues, values)
  refill(
    capabilityResults,
    resultsOfValues(kindOf(type), values, (indicator) => limitsFor(chosen, indicator)),
  )
  // There is no await between the new values and this line, so no redraw can show new figures
  // beside the old choice.
  lastRun.of = chosen
  lastRun.practised = [...practised].sort(byLot)
  redraw()
  showToast(`Phân tích xong: ${capabilityResults.length} chỉ tiêu`, 'success')
}

const names = {
  initCpkTab,
  onCpkTypeChange,
  runCpkAnalysis,
  _cpkRawValues: capabilityValues,
  _cpkResults: capabilityResults,
  _cpkCalcIndices: capabilityOf,
  _cpkRating: capabilityRating,
  _cpkGetSpecForSVR: svrLimitsNow,
  _cpkGetSpecForLatex: latexLimitsNow,
  _cpkMean: mean,
  _cpkStdDev: deviation,
}
publish(names)
