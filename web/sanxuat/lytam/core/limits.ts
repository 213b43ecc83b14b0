// Readings against their limits.
import type { EnteredAmount, Indicator, Indicators, Limit, LimitSet } from '#records/latex-workbook'
import { round } from '#utils/numbers'
import { TEN_CT } from '#sanxuat/lytam/specification'
import { showRounded, showExact, toNumber } from './numbers'

/** Null: not measured. */
export function datCT(value: unknown, limit: Limit | undefined): boolean | null {
  const number = toNumber(value)
  if (number === null) return null
  const { min, max, minEx, maxEx } = limit ?? {}
  if (min !== undefined && (minEx ? number <= min : number < min)) return false
  return max === undefined || (maxEx ? number < max : number <= max)
}

/** "0,25 – 0,29", "≥ 60", "< 0,06". */
export function textCT({ min, max, minEx, maxEx }: Limit = {}): string {
  const low = min === undefined ? '' : `${minEx ? '>' : '≥'} ${showExact(min)}`
  const high = max === undefined ? '' : `${maxEx ? '<' : '≤'} ${showExact(max)}`
  if (low && high && !minEx && !maxEx) return `${showExact(min)} – ${showExact(max)}`
  return [low, high].filter(Boolean).join(' và ')
}

export interface Verdict {
  /** Null: nothing was measured. */
  dat: boolean | null
  /** What fails, in words. */
  loi: string[]
  /** How many were measured, and how many not. */
  du: number
  chua: number
}

/** Only what was measured in full tells that latex is of a kind. */
export const isComplete = ({ dat, chua }: Verdict) => dat === true && !chua

export function kiemBo(values: Indicators | null | undefined, limits: LimitSet): Verdict {
  const verdict: Verdict = { dat: null, loi: [], du: 0, chua: 0 }
  for (const [key, limit] of Object.entries(limits) as [Indicator, Limit][]) {
    const passes = datCT(values?.[key], limit)
    if (passes === null) verdict.chua++
    else verdict.du++
    if (passes === false)
      verdict.loi.push(`${TEN_CT[key] ?? key} ${showRounded(toNumber(values![key]), 3)} (${textCT(limit)})`)
  }
  if (verdict.du) verdict.dat = !verdict.loi.length
  return verdict
}

/** Solids that are no rubber; null when TSC or DRC is missing. */
export function nonRubber(values: Indicators | null | undefined): EnteredAmount {
  const [tsc, drc] = [toNumber(values?.tsc), toNumber(values?.drc)]
  return tsc === null || drc === null ? null : round(tsc - drc, 6)
}
