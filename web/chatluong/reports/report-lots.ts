// The lots of a report with their results, and what it says of each.
import type { SvrSample } from '#records/laboratory-samples'
import type { Standard } from '#records/laboratory-standards'
import type { DateKind } from '#chatluong/sheets/core/gathering'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { inWords, type JudgedLot, type ReportLot, reportLotOf } from '#chatluong/reports/core/summary-report'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus, lacksLimits, missingResults, NO_LIMITS } from '#chatluong/verdicts/verdict'

export type { JudgedLot }

const number = ({ lot }: ReportLot) => parseInt(lot, 10) || 0
const year = ({ key = '' }: ReportLot) => key.slice(0, 4)
/** Numbers begin again each year: the first lots of January stand behind December's. */
export const byNumber = (one: ReportLot, other: ReportLot) =>
  year(one).localeCompare(year(other)) || number(one) - number(other)

/** In the order of their numbers; also lots without results. `by`: the day that the report names. */
export function reportLots(samples: readonly SvrSample[], by?: DateKind): ReportLot[] {
  const chosen = new Map(samples.filter(({ batchPKN }) => batchPKN).map((sample) => [lotKey(sample), sample]))
  const results = testedLots(new Set(chosen.keys()))
  return [...chosen].map(([key, sample]) => reportLotOf(sample, results.get(key), by)).sort(byNumber)
}

export function judgeLot(lot: ReportLot, standard?: Standard): JudgedLot {
  const missing = missingResults(lot).map(({ indicator }) => indicator)
  const judged = inWords(lot, lotStatus(lot, standard), missing)
  const isUnlimited = judged.status === 'pending' && lacksLimits(lot, standard)
  return isUnlimited ? { ...judged, verdict: NO_LIMITS, state: 'Đủ KQ' } : judged
}
