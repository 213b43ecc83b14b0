// The lots of a report with their results, and what it says of each.
import type { SvrSample } from '#records/laboratory-samples'
import type { Standard } from '#records/laboratory-standards'
import { emptyLot } from '#src/chatluong/core/evaluate'
import type { DateKind } from '#src/chatluong/core/gathering'
import { lotKey } from '#src/chatluong/core/lot-identity'
import type { ReportLot } from '#src/chatluong/core/summary-report'
import { testedLots } from '#src/chatluong/tested-lots'
import { _getLotStatus, type LotStatus, missingResults } from '#src/chatluong/verdict'

/**
 * Reads the leading digits: "12A" gives 12. A lot that begins with no digit gives 0 and so goes to
 * the front of its year.
 */
const number = ({ lot }: ReportLot) => parseInt(lot, 10) || 0

/** In the order of their numbers; also lots without results. `by`: the day that the report names. */
export function reportLots(samples: readonly SvrSample[], by: DateKind = 'sampleDate'): ReportLot[] {
  // Samples without `batchPKN` are left out. Of several with the same key the last one counts, at
  // the place of the first.
  const chosen = new Map(samples.filter(({ batchPKN }) => batchPKN).map((sample) => [lotKey(sample), sample]))
  const results = testedLots(new Set(chosen.keys()))
  const found = [...chosen].map(([key, sample]): ReportLot => {
    const { batchPKN = '', batchNM = '', materialSuffix = '', grade = '', factory, materialSource } = sample
    // Without results the lot still gets a row, built empty with its key and grade.
    const lot = results.get(key) ?? emptyLot(String(batchPKN), { key, grade })
    return { ...lot, nm: `${batchNM}${materialSuffix}`, testDate: sample[by] || '', factory, materialSource }
  })
  // Sorts by the first four characters of the key, then by number: lot 120 of 2024 comes before
  // lot 3 of 2025, and 9 before 10, which comparing as text would reverse.
  const year = ({ key = '' }: ReportLot) => key.slice(0, 4)
  return found.sort((one, other) => year(one).localeCompare(year(other)) || number(one) - number(other))
}

export interface JudgedLot {
  lot: ReportLot
  status: LotStatus
  /** "SVR 10 (A)", "Rớt hạng" … */
  verdict: string
  /** What it still waits for. */
  state: string
}

/**
 * `verdict` follows the status alone, `state` looks at missing results first: a pending lot that
 * lacks some names them, and says "Chưa có KQ" only if none is listed as missing. The note on
 * practice data is added to whichever text was chosen.
 */
export function judgeLot(lot: ReportLot, standard?: Standard): JudgedLot {
  const status = _getLotStatus(lot, standard)
  const missing = missingResults(lot).map(({ indicator }) => indicator)
  return {
    lot,
    status,
    verdict: status === 'pending' ? 'Chờ KN' : status === 'RH' ? 'Rớt hạng' : `${lot.grade} (${status})`,
    state:
      (missing.length ? `Thiếu ${missing.join(', ')}` : status === 'pending' ? 'Chưa có KQ' : 'Đủ KQ') +
      (lot.generated ? ' (không tính số liệu tập luyện)' : ''),
  }
}
