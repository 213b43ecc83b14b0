// Is a lot accepted by variables? From the mean and the spread of each indicator, against limits of the plan's own.
import type { InspectionMode } from '#records/laboratory-plan'
import type { SvrFlag } from '#records/laboratory-samples'
import { showNumber } from '#utils/numbers'
import { planLine } from './acceptability'
import { usesSMethod, SAMP_CODE_LETTER } from './sampling-sizes'

export interface EvaluatedIndicator {
  name: string
  /** Upper and lower limit. */
  U: number | null
  L: number | null
}
export interface GradeLimits {
  /** The grade as samples and records write it. */
  label: string
  indicators: readonly EvaluatedIndicator[]
}

/** Initial plasticity and its retention are read from one sheet. */
const flags: Record<string, SvrFlag> = {
  'Tạp chất': 'chkCB',
  Tro: 'chkTRO',
  Nitơ: 'chkNITO',
  'Bay hơi': 'chkBH',
  P0: 'chkPRI',
  PRI: 'chkPRI',
  Màu: 'chkMAU',
  'ML(1+4)': 'chkML',
}
const upper = [true, true, true, true, false, false, true]
const grade = (label: string, limits: readonly (number | null)[], mooney?: readonly [number, number]): GradeLimits => ({
  label,
  indicators: [
    ...limits.map((limit, at) => {
      return { name: Object.keys(flags)[at]!, U: upper[at] ? limit : null, L: upper[at] ? null : limit }
    }),
    ...(mooney ? [{ name: 'ML(1+4)', L: mooney[0], U: mooney[1] }] : []),
  ],
})
/** In the order of `flags`: dirt, ash, nitrogen, volatile matter at most; P0 and PRI at least; colour at most. */
export const SVR_LIMITS: Readonly<Record<string, GradeLimits>> = {
  SVRL: grade('SVR L', [0.02, 0.4, 0.6, 0.5, 35, 70, 4]),
  SVR3L: grade('SVR 3L', [0.03, 0.5, 0.6, 0.5, 35, 70, 6]),
  SVR5: grade('SVR 5', [0.05, 0.5, 0.6, 0.8, 30, 60, null]),
  SVR10: grade('SVR 10', [0.1, 0.75, 0.6, 0.8, 30, 50, null]),
  SVR20: grade('SVR 20', [0.2, 1, 0.6, 0.8, 30, 40, null]),
  SVRCV50: grade('SVR CV50', [0.05, 0.5, 0.6, 0.8, null, 60, null], [45, 55]),
  SVRCV60: grade('SVR CV60', [0.05, 0.5, 0.6, 0.8, null, 60, null], [55, 65]),
}

export const hasLimit = ({ U, L }: EvaluatedIndicator) => U !== null || L !== null

/** Viscosity is allowed to stray a little more. */
const aqlOf = (name: string) => (name === 'ML(1+4)' ? '1.50' : '1.00')

/** How an indicator is judged in this phase: in the first one its spread is estimated from the lot. */
export function planForIndicator({ name }: EvaluatedIndicator, phase: 1 | 2, mode: InspectionMode) {
  const method = phase === 1 || usesSMethod(flags[name]!) ? 's' : 'sigma'
  return { method, ...planLine(method, SAMP_CODE_LETTER, aqlOf(name), phase === 1 ? 'normal' : mode) } as const
}

export interface Judgement {
  /** Distance of the mean from the limits, in spreads. */
  Q: string
  passed: boolean
}
/** Nothing without a mean and a spread above 0. */
export function judgeSample(
  { U, L }: EvaluatedIndicator,
  mean: number | null | undefined,
  sd: number | null | undefined,
  k: number | null,
): Judgement | undefined {
  if (typeof mean !== 'number' || typeof sd !== 'number' || sd <= 0) return undefined
  const distances = [U !== null && (U - mean) / sd, L !== null && (mean - L) / sd].filter((one) => one !== false)
  const decimals = distances.length > 1 ? 2 : 3
  return {
    Q: distances.map((one) => showNumber(one, decimals)).join(' / '),
    passed: k === null || distances.every((one) => one >= k),
  }
}
