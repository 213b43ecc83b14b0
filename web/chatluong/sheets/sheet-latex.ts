// The test sheets of centrifuged latex on the page. A sheet has the rows that were stored, and those that somebody begins;
// the screen that shows them is the tab `latex`.
import { askOnce } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { hasBeenRead } from '#components/tables/server-list'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { LATEX_SAMPLES } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import type { Reading, TestRow } from '#records/laboratory-sheets'
import { type DateKind, samplesOf } from '#chatluong/sheets/core/gathering'
import {
  computeRow,
  hasResult,
  hasValue,
  LATEX_INDICATORS_CONFIG,
  type LatexIndicator,
  latexFlags,
} from '#chatluong/terms/core/indicators'
import {
  filedAs,
  latexIndicators,
  latexLots,
  latexStatuses,
  type LatexYear,
  latexYear,
} from '#chatluong/sheets/core/latex'
import { newRow } from '#chatluong/sheets/core/typing'
import { seesIndicator } from '#chatluong/frame/rights'
import { latexSampleList, latexSamples } from '#chatluong/samples/samples'
import { bookFollows, bookThere, openChosen } from './early-day'
import { latexSampleNow, samplesFor, sheetLists, testsLatex } from './sheets'
import { getLatexSpecs } from '#chatluong/verdicts/standards'
import { followCurrent, today } from '#utils/dates'
import { db, doc, updateDoc } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { sheetDay } from './sheet-day'
import { sheetGrid } from './sheet-grid'
import { tellSaved } from './sheet-saved'

export const SUMMARY = 'TONGHOP'
export const latexView = {
  /** An indicator, or the summary. */
  tab: 'TSC',
  by: 'prepDate' as DateKind,
  date: '',
}
const isIndicator = (key: string): key is LatexIndicator => Object.hasOwn(LATEX_INDICATORS_CONFIG, key)
export const openLatexIndicator = () => (isIndicator(latexView.tab) ? latexView.tab : undefined)

export const maySeeLatex = (key: string) => seesIndicator('latex', key)
export const isLatexLocked = () => !me.may(`laboratory.enters:${latexView.tab}`)

// ---- rows

export const samplesOfDay = () => samplesOf('LATEX', samplesFor('LATEX'), latexDay.by, latexDay.date)
const isAsked = (sample: LatexSample, key: LatexIndicator) => latexFlags[key].some((flag) => sample[flag])

const inOrder = new Intl.Collator('vi', { numeric: true })
/** The lots of the day that are tested for the indicator and have no row yet, as the bottles stand there. */
export function lotsWithoutRow(key: LatexIndicator) {
  const there = new Set(latexDay.sheets[key]!.rows.map(({ lot }) => String(lot)))
  return samplesOfDay()
    .filter((one) => one.batchPKN && isAsked(one, key) && !there.has(one.batchPKN))
    .sort((one, other) => inOrder.compare(one.batchPKN!, other.batchPKN!))
}

/** Somebody has begun to test them: each of their sheets has a row for them. */
const begun = new Set<string>()
function fillRows(indicator: string) {
  const key = indicator as LatexIndicator
  for (const { id, batchPKN, grade } of lotsWithoutRow(key))
    if (begun.has(id))
      latexDay.sheets[key]!.rows.push({ ...newRow(LATEX_INDICATORS_CONFIG[key]), lot: batchPKN!, sampleNo: 1, grade })
}

export function beginLots(samples: readonly LatexSample[]) {
  for (const { id } of samples) begun.add(id)
  latexIndicators.forEach(fillRows)
  latexGrid.renew()
}

/** Indicators whose results are given per 100 g of solids. */
const bySolids = ['VFA', 'KOH'] as const
/** What the rows took from the lot's other sheets; a value that somebody typed there stays. */
const taken = new WeakMap<TestRow, Partial<Record<string, Reading>>>()
/** What the lot's other sheets say comes along with the readings. */
function takeSolids() {
  for (const key of bySolids) {
    if (!me.may(`laboratory.enters:${key}`)) continue
    const definition = LATEX_INDICATORS_CONFIG[key]
    for (const row of latexDay.sheets[key]!.rows) {
      if (!hasValue(row.m) && !hasValue(row.V)) continue
      for (const part of ['TSC', 'DRC'] as const) {
        const measured = (one: TestRow) =>
          one.lot === row.lot && hasResult(LATEX_INDICATORS_CONFIG[part], one) && !one.generated
        const found = latexDay.sheets[part]!.rows.filter(measured).at(-1)
        if (!found || row[part] === found.result || !definition.columns.some(({ field }) => field === part)) continue
        const before = latexDay.storedRows(part).filter(measured).at(-1)?.result
        if (hasValue(row[part]) && row[part] !== before && row[part] !== taken.get(row)?.[part]) continue
        row[part] = found.result
        taken.set(row, { ...taken.get(row), [part]: found.result })
        computeRow(definition, row)
        latexGrid.changed(row)
      }
    }
  }
}

// ---- the day and its grid

export const latexDay = sheetDay('LATEX', {
  fill: fillRows,
  busy: () => !!document.activeElement?.closest('#latexSheetBody') || latexGrid.wrong() > 0,
  elsewhere: ({ lot }) => latexSampleNow(lot),
  taken() {
    takeSolids()
    updateLatexStatuses()
  },
})
export const latexSheetState = latexDay.sheets

export const latexGrid = sheetGrid({
  day: latexDay,
  sampleOf: ({ lot }) => latexSampleNow(lot),
  lots: () => samplesOfDay().flatMap(({ batchPKN }) => batchPKN || []),
  specs: getLatexSpecs,
  limits: () => getLatexSpecs(),
  filled: takeSolids,
  readOnly: isLatexLocked,
})

/** Samples follow what is stored of their results. What the device alone knows does not tell how far they are. */
export function updateLatexStatuses() {
  if (!me.writes || !latexDay.whole || bookFollows('LATEX')) return
  const changes = latexStatuses(samplesOfDay(), latexDay.storedRows)
  if (!changes.length) return
  for (const { sample, status } of changes) {
    const was = sample.status
    sample.status = status
    if (isUnsentId(sample.id)) continue
    updateDoc.unasked(doc(db, LATEX_SAMPLES, sample.id), { status }).catch((error: Error) => {
      sample.status = was
      console.warn('Sync latex sample status error:', error.message)
    })
  }
  changed('samples')
  redraw()
}

/** The sample book is there. A lot of another day may have been typed before. */
export function takeBook() {
  for (const { rows } of Object.values(latexDay.sheets))
    for (const row of rows) if (row.lot) row.grade ||= latexSampleNow(row.lot)?.grade
  updateLatexStatuses()
  updateLatexStats()
  latexGrid.renew()
}

// ---- the year

let year: LatexYear | undefined
let stale = false
/** The limits may arrive after the books. */
let judgedBy: object | undefined
export function updateLatexStats() {
  stale = true
  redraw()
}
/** How the latex of the year stands; nothing until its books were read. */
export function yearNow() {
  if (!hasBeenRead(latexSampleList) || !hasBeenRead(sheetLists.LATEX)) return undefined
  const limits = getLatexSpecs()
  if (stale || (year && judgedBy !== limits)) year = latexYear(latexSamples, testsLatex, getLatexSpecs, today())
  stale = false
  judgedBy = limits
  return year
}
onChanged('samples', () => year && updateLatexStats())
for (const topic of ['samplesRead', 'sheetsRead'] as const)
  onChanged(topic, (kind) => kind === 'LATEX' && updateLatexStats())
onChanged('sheets', ({ kind }) => kind === 'LATEX' && updateLatexStats())

// ---- what people do

export function switchLatexIndicator(key: string) {
  latexView.tab = key
  redraw()
}

/** The rows of the day as the server has them now. The latest choice counts. */
export const loadLatexIndicatorSheet = async () => latexView.date && openChosen(latexView, latexDay)

let planned: ReturnType<typeof setTimeout> | undefined
export function debouncedLoadLatex() {
  clearTimeout(planned)
  planned = setTimeout(() => void loadLatexIndicatorSheet(), 300)
  redraw()
}

const follow = followCurrent(today)

export async function initLatexSheet() {
  latexView.date = follow(latexView.date || today())
  if (!maySeeLatex(latexView.tab)) latexView.tab = latexIndicators.find(maySeeLatex) ?? SUMMARY
  await loadLatexIndicatorSheet()
}

/** The tab opens with this sample next: on its day, with the first of its sheets that is the person's. */
export function testSample(sample: LatexSample) {
  begun.add(sample.id)
  latexView.by = 'prepDate'
  follow(latexView.date) // a sample of yesterday keeps its day
  latexView.date = filedAs(sample).day
  latexView.tab = latexIndicators.find((key) => isAsked(sample, key) && maySeeLatex(key)) ?? latexView.tab
}

/** Rubber is a part of the solids: where a lot has more of it, one of the two sheets is wrong. */
function overTotal(key: LatexIndicator) {
  if (key !== 'TSC' && key !== 'DRC') return []
  const lots = latexLots(
    (['TSC', 'DRC'] as const).map((indicator) => ({ indicator, rows: latexDay.sheets[indicator]!.rows })),
  )
  return [...lots.values()].flatMap(({ lot, tsc, drc }) =>
    tsc !== undefined && drc !== undefined && drc > tsc
      ? `Lô ${lot}: DRC ${showNumber(drc)} % cao hơn TSC ${showNumber(tsc)} %`
      : [],
  )
}

/** Results that go by other solids than the lot has: somebody typed these, or an earlier change was not stored with them. */
function behind(key: 'TSC' | 'DRC') {
  const lots = latexLots([{ indicator: key, rows: latexDay.sheets[key]!.rows }])
  return bySolids.flatMap((other) =>
    latexDay.sheets[other]!.rows.flatMap((row) => {
      const now = lots.get(String(row.lot))?.[key === 'TSC' ? 'tsc' : 'drc']
      return hasValue(row[key]) && now !== undefined && Number(row[key]) !== now
        ? `${LATEX_INDICATORS_CONFIG[other].label} của lô ${row.lot} còn tính theo ${key} ${showNumber(Number(row[key]))}`
        : []
    }),
  )
}

export async function saveLatexSheet() {
  const key = openLatexIndicator()
  if (!key) return
  if (isLatexLocked()) throw new Error('Phiếu này chỉ để xem, không lưu được.')
  if (!(await latexGrid.stands(key)) || !(await askOnce(overTotal(key), latexGrid))) return
  await bookThere('LATEX')
  const saved = await latexDay.save(key)
  tellSaved(saved, LATEX_INDICATORS_CONFIG[key].label)
  if (saved.abandoned || (key !== 'TSC' && key !== 'DRC')) return
  // Results that follow from it would stand on this page only. Where they cannot be stored, this sheet is saved all the same.
  for (const other of bySolids) {
    const { label } = LATEX_INDICATORS_CONFIG[other]
    try {
      if (latexDay.unsaved(other) && (await latexGrid.stands(other)))
        tellSaved(await latexDay.save(other, `Theo ${key} đã sửa`), label)
    } catch (error) {
      showToast(`Phiếu ${label}, tính theo ${key} mới: ${reasonOf(error)}`, 'warning')
    }
  }
  const left = behind(key)
  if (left.length) showToast(`${left.join('; ')}: xem lại.`, 'warning')
}

publish({
  latexSheetState,
  initLatexSheet,
  switchLatexIndicator,
  updateLatexStats,
  /** The latex sheets of a day have changed outside their screen. */
  _invalidateLatexCache(written: string, atOnce = false) {
    latexDay.forget(written, atOnce)
    updateLatexStats()
  },
})
