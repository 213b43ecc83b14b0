// The sampling plan by variables: which code letter a lot size has, and the constants that decide whether a lot passes.
//
// The constants are calculated, not copied from a printed table: a lot of which exactly the AQL is outside the limit is
// accepted 95 times in 100. With the spread known (σ) that is k = z − u/√n; with the spread estimated from the lot (s) it
// is the one-sided tolerance factor of the normal distribution. Tightened inspection judges by the next lower AQL, reduced
// inspection by the same AQL with fewer samples. THE LABORATORY HEAD CONFIRMS THEM, and may put printed values in place.
import type { InspectionMode } from '#records/laboratory-plan'
import { showNumber } from '#utils/numbers'
import { SAMP_SIZES_S, SAMP_SIZES_SIG } from './sampling-sizes'

export type PlanMethod = 's' | 'sigma'

/** Percent outside the limit, and the point of the normal distribution beyond which so many lie. The first is only a step. */
const steps: readonly (readonly [aql: string, z: number])[] = [
  ['0.065', 3.216],
  ['0.10', 3.0902],
  ['0.15', 2.9677],
  ['0.25', 2.807],
  ['0.40', 2.6521],
  ['0.65', 2.4838],
  ['1.00', 2.3263],
  ['1.50', 2.1701],
  ['2.50', 1.96],
  ['4.00', 1.7507],
  ['6.50', 1.5141],
  ['10.0', 1.2816],
]
export const AQL_LEVELS: readonly string[] = steps.slice(1).map(([aql]) => aql)
/** Of the accepted 95 in 100. */
const u = 1.6449

/** The part of a normal distribution below x, to seven decimals. */
function below(x: number): number {
  if (x < 0) return 1 - below(-x)
  const t = 1 / (1 + 0.2316419 * x)
  const series = t * (0.31938153 + t * (-0.356563782 + t * (1.781477937 + t * (-1.821255978 + t * 1.330274429))))
  return 1 - (Math.exp((-x * x) / 2) / Math.sqrt(2 * Math.PI)) * series
}

const STEPS = 400
/** How often a lot with this share outside the limit is accepted by k, over all spreads that n samples may show. */
function accepted(k: number, n: number, z: number) {
  const widest = 1 + 6 / Math.sqrt(2 * (n - 1))
  let [sum, all] = [0, 0]
  for (let step = 1; step < STEPS; step++) {
    const spread = (widest * step) / STEPS // of the true one
    const often = Math.exp((n - 2) * Math.log(spread) - ((n - 1) * (spread ** 2 - 1)) / 2)
    all += often
    sum += often * below(Math.sqrt(n) * (z - k * spread))
  }
  return sum / all
}

const known = new Map<string, number>()
function constant(method: PlanMethod, n: number, z: number) {
  if (method === 'sigma') return z - u / Math.sqrt(n)
  const key = `${n} ${z}`
  let k = known.get(key)
  if (k === undefined) {
    let [low, high] = [0, z]
    while (high - low > 1e-5) {
      const middle = (low + high) / 2
      if (accepted(middle, n, z) > 0.95) low = middle
      else high = middle
    }
    known.set(key, (k = (low + high) / 2))
  }
  return k
}

export interface PlanLine {
  n: number | null
  /** Null where the plan has none. */
  k: number | null
}

/** Samples and constant by code letter; tightened inspection takes the normal number of samples. */
export function planLine(method: PlanMethod, letter: string, aql: string, mode: InspectionMode): PlanLine {
  const sizes = (method === 's' ? SAMP_SIZES_S : SAMP_SIZES_SIG)[letter]
  const n = sizes?.[mode === 'reduced' ? 'reduced' : 'normal'] ?? null
  const at = steps.findIndex(([one]) => one === aql)
  const z = at > 0 && steps[mode === 'tight' ? at - 1 : at]![1]
  return { n, k: n && z ? constant(method, n, z) : null }
}
/** With three decimals, as the printed tables have them. */
export const fmtK = (k: number | null) => (k === null ? '—' : showNumber(k, 3))

// ---- code letters by lot size

export const INSPECTION_LEVELS = ['I', 'II', 'III'] as const
export type InspectionLevel = (typeof INSPECTION_LEVELS)[number]

export interface LotSizes {
  min: number
  max: number
  codes: Record<InspectionLevel, string>
}
const range = (min: number, max: number, [I, II, III]: string): LotSizes => ({
  min,
  max,
  codes: { I: I!, II: II!, III: III! },
})
const SAMP_LOT_RANGES: readonly LotSizes[] = [
  range(2, 8, 'BBB'),
  range(9, 15, 'BBC'),
  range(16, 25, 'BCD'),
  range(26, 50, 'CDE'),
  range(51, 90, 'CEF'),
  range(91, 150, 'DFG'),
  range(151, 280, 'EGH'),
  range(281, 500, 'FHJ'),
  range(501, 1200, 'GJK'),
  range(1201, 3200, 'HKL'),
  range(3201, 10_000, 'JLM'),
  range(10_001, 35_000, 'KMN'),
  range(35_001, 150_000, 'LNP'),
]

export const codeLetter = (size: number, level: InspectionLevel) =>
  SAMP_LOT_RANGES.find(({ min, max }) => size >= min && size <= max)?.codes[level]
