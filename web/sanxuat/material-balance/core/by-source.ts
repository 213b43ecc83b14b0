// The balance of tanks by material source, and when a loss is worth a look.
import { round, sum } from '#utils/numbers'
import { balanceOf, type MergedRow } from './tank-balance'

export interface SourceTotal {
  id: string
  nl: number
  tp: number
  /** Tanks; those that are through; trucks. */
  ho: number
  hoDone: number
  xe: number
  /** Raw material of tanks that are still worked; difference and loss are those of the others. */
  nlPend: number
  diff: number
  hh: number
}

/** One that was divided among tanks counts once, where the records tell. */
const trucksOf = (tanks: readonly MergedRow[]) =>
  new Set(tanks.flatMap(({ trips }) => trips)).size + sum(tanks.map(({ trips, numXe }) => (trips.length ? 0 : numXe)))

/** The source with most raw material first. */
export function bySource(rows: readonly MergedRow[]): SourceTotal[] {
  const sources = new Map<string, MergedRow[]>()
  for (const row of rows) sources.set(row.source, [...(sources.get(row.source) ?? []), row])
  return [...sources]
    .map(([id, tanks]) => {
      const { nl, tp, through, diff, hh, inWork } = balanceOf(tanks)
      return {
        id,
        nl,
        tp,
        ho: tanks.length,
        hoDone: through,
        xe: trucksOf(tanks),
        nlPend: inWork,
        diff,
        hh,
      }
    })
    .sort((a, b) => b.nl - a.nl)
}

export type Verdict = 'within' | 'loss' | 'gain'
/** Exactly the limit is still within it; rounded, so that 3,3 % is not above a limit of 3,3. */
export const judgeLoss = (hh: number, limit: number): Verdict =>
  round(Math.abs(hh), 6) <= limit ? 'within' : hh > 0 ? 'loss' : 'gain'

/** "H3/1-07/07/2026" is "H3/1-07/07" on a chart. */
export const shortLabel = (label: string) => label.split('_')[0]!.replace(/(\d{1,2}\/\d{1,2})\/\d{2,4}$/, '$1')
