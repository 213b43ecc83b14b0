// The verdict on a lot: each result against its limit, and what the statistics of all of them say. Nothing is read here.
import type { SvrIndicator } from '#records/laboratory-samples'
import type {
  AllowableRange,
  DecisionRow,
  GradeSpec,
  JudgedIndicator,
  Uncertainty,
} from '#records/laboratory-standards'
import { round, showNumber } from '#utils/numbers'
import { svrIndicators } from '#chatluong/terms/core/indicators'
import type { LotKey } from '#chatluong/terms/core/lot-identity'
import { judgedIndicators, judgedLabels, mooneyBand } from './standards-rules'

/**
 * One lot's readings, an array per indicator in the order lotResults takes them. A PRI row without
 * a numeric Po adds to PRI_pri alone, so the two arrays may differ in length.
 */
export interface SvrLot {
  /** The laboratory's number. */
  lot: string
  /** With its year: the lot itself. */
  key?: LotKey
  /** Production number. */
  nm?: string
  grade: string
  CB: number[]
  TRO: number[]
  NITO: number[]
  BH: number[]
  MAU: number[]
  ML: number[]
  PRI_pri: number[]
  PRI_po: number[]
  /** Rows that were filled in for practice were left out. */
  generated?: boolean
}
export const emptyLot = (lot: string, more: Partial<SvrLot> = {}): SvrLot => ({
  lot,
  grade: '',
  CB: [],
  TRO: [],
  NITO: [],
  BH: [],
  MAU: [],
  ML: [],
  PRI_pri: [],
  PRI_po: [],
  ...more,
})

export const valuesOf = (lot: SvrLot, key: JudgedIndicator) =>
  key === 'PRI' ? lot.PRI_pri : key === 'P0' ? lot.PRI_po : lot[key]
export const resultsOf = (lot: SvrLot, key: SvrIndicator) => valuesOf(lot, key)
export const hasResults = (lot: SvrLot) => svrIndicators.some((key) => resultsOf(lot, key).length)

export const resultDecimals: Record<JudgedIndicator, number> = {
  CB: 3,
  TRO: 3,
  BH: 2,
  NITO: 2,
  P0: 1,
  PRI: 0,
  MAU: 1,
  ML: 1,
}

export interface Statistics {
  mean: number
  sd3: number
  /** The sum of the two figures beside it. */
  upper: number
  max: number
  min: number
}
/** On the figures that people see: each value is rounded first. */
export function statistics(values: readonly number[], places: number): Statistics | undefined {
  // No readings means no figures, which checksOf reports as no_data; going on would divide by
  // zero.
  if (!values.length) return undefined
  const shown = values.map((value) => round(value, places))
  const scale = 10 ** places
  // Whole units keep the sum free of binary fractions, and the tiny addend lets a half that fell
  // just short still round up. At 3 places 0.021 and 0.022 become 21 and 22, exact is 21.5 and the
  // mean 0.022.
  const units = shown.map((value) => Math.round(value * scale))
  const exact = units.reduce((sum, one) => sum + one, 0) / units.length
  const mean = round(Math.floor(exact + 0.5 + 1e-9) / scale, places)
  const average = exact / scale
  // The deviation is taken from the unrounded average, with n - 1 below; one reading alone has
  // none. For 0.021 and 0.022 around 0.0215 it gives sd3 0.002, so upper is 0.022 + 0.002 = 0.024.
  const spread = shown.length > 1 ? shown.reduce((sum, one) => sum + (one - average) ** 2, 0) / (shown.length - 1) : 0
  const sd3 = round(3 * Math.sqrt(spread), places)
  return { mean, sd3, upper: round(mean + sd3, places), max: Math.max(...shown), min: Math.min(...shown) }
}

export type CheckStatus = 'A' | 'B' | 'RH' | 'no_data' | 'skip'
export interface Check {
  name: string
  display: string
  limit: string
  status: CheckStatus
}
export interface Verdict {
  status: 'A' | 'B' | 'RH'
  items: Check[]
}

export interface Judging {
  spec: GradeSpec
  rules: readonly DecisionRow[]
  range: AllowableRange
  uncertainty: Partial<Uncertainty>
}

interface Bounds {
  min?: number
  max?: number
}
/** What a single result must keep. */
export function boundsOf(spec: GradeSpec, key: JudgedIndicator): Bounds | undefined {
  const upper = {
    CB: spec.dirtMax,
    TRO: spec.ashMax,
    BH: spec.volatileMax,
    NITO: spec.nitrogenMax,
    MAU: spec.lovibondMax,
  }
  if (key === 'ML') return mooneyBand(spec)
  // P0 and PRI have only a minimum, the others here only a maximum. Null and undefined both mean
  // no limit, while a limit of 0 still counts.
  const [min, max] = key === 'P0' ? [spec.poMin] : key === 'PRI' ? [spec.priMin] : [undefined, upper[key]]
  if (min === null || min === undefined) return max === null || max === undefined ? undefined : { max }
  return { min }
}

const keeps = ({ min = -Infinity, max = Infinity }: Bounds, value: number) => value >= min && value <= max
const limitText = ({ min, max }: Bounds) =>
  min !== undefined && max !== undefined
    ? `${showNumber(min)}–${showNumber(max)}`
    : min !== undefined
      ? `≥ ${showNumber(min)}`
      : `≤ ${showNumber(max ?? 0)}`

/** Tables from before rows had a key are matched by their label. */
const rowOf = (rules: readonly DecisionRow[], key: JudgedIndicator) =>
  rules.find((row) => (row.key ?? judgedIndicators.find((one) => row.label.startsWith(judgedLabels[one]))) === key)

function checksOf(lot: SvrLot, key: JudgedIndicator, { spec, rules, range, uncertainty }: Judging): Check[] {
  const label = judgedLabels[key]
  const bounds = boundsOf(spec, key)
  const places = resultDecimals[key]
  const figures = statistics(valuesOf(lot, key), places)
  // Asked before the figures: without a limit the indicator is skipped even when it has readings.
  if (!bounds) return [{ name: label, display: '', limit: '', status: 'skip' }]
  if (!figures) return [{ name: label, display: '-', limit: limitText(bounds), status: 'no_data' }]
  const { mean, upper, max, min } = figures
  const ticked = rowOf(rules, key)?.rules ?? []
  const has = (...ids: string[]) => ids.some((id) => ticked.includes(id))
  const text = (value: number) => showNumber(value, places)

  // Volatile matter has a limit of its own in the national standard.
  const fixed = key === 'BH' && has('A.1.3') ? range.bhFixedMax : null
  // The stricter one wins: a fixed 0.5 beside a grade limit of 0.8 gives 0.5.
  const each: Bounds = fixed ? { max: Math.min(fixed, bounds.max ?? Infinity) } : bounds
  const single = has('8.1.1', 'A.1.1') || !!fixed
  const inside = keeps(each, min) && keeps(each, max)
  // Within the limit, but by less than the test can tell.
  const doubt = uncertainty[key] || 0
  // The readings must still fit when moved outward by the doubt. With a limit of 0.05 and a doubt
  // of 0.005, a maximum of 0.044 is sure, but 0.046 could be 0.051 and brings a B.
  const sure = !doubt || (keeps(each, min - doubt) && keeps(each, max + doubt))
  const worst = each.max === undefined ? text(min) : each.min === undefined ? text(max) : `${text(min)}–${text(max)}`
  const checks: Check[] = [
    {
      name: label,
      display: worst,
      limit: limitText(each),
      status: !single || inside ? (single && !sure ? 'B' : 'A') : 'RH',
    },
  ]
  const also = (what: string, display: string, limit: string, kept: boolean) =>
    checks.push({ name: `${label} (${what})`, display, limit, status: kept ? 'A' : 'B' })
  // This holds the statistic against the grade's own limit, not the fixed one in each, and needs a
  // maximum, so P0 and PRI never get it.
  if (has('8.1.2', 'A.1.2') && bounds.max !== undefined)
    also('X̄ + 3SD', text(upper), limitText({ max: bounds.max }), upper <= bounds.max)
  const margin = range.priMeanMargin
  // A minimum of 60 with a margin of 5 asks for a mean of 65: a mean of 63 gives a B here even
  // when each single result passes. A margin of 0 or none drops the check.
  if (key === 'PRI' && has('8.1.3', 'A.1.3') && margin && bounds.min !== undefined)
    also('X̄', text(mean), `≥ ${showNumber(bounds.min + margin)}`, mean >= bounds.min + margin)
  const width = key === 'CB' || key === 'TRO' || key === 'ML' ? null : range[key]
  // Rounded because 0.8 - 0.6 comes out a little above 0.2 in binary and would break a width of
  // 0.2.
  const spread = round(max - min, places)
  if (has('8.1.4') && width) also('R', text(spread), `≤ ${showNumber(width)}`, spread <= width)
  return checks
}

/** One result beyond its limit fails the lot; what only the statistics tell is a warning. */
export function judgeResults(lot: SvrLot, judging: Judging): Verdict {
  const items = judgedIndicators.flatMap((key) => checksOf(lot, key, judging))
  const has = (status: CheckStatus) => items.some((one) => one.status === status)
  // RH outweighs B. A lot with no readings comes out as A, since no_data and skip count for
  // nothing; statusOf holds such lots back before it calls the judge.
  return { status: has('RH') ? 'RH' : has('B') ? 'B' : 'A', items }
}
