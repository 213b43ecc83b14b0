// Does a lot still wait for results, and what is its verdict? Nothing is read here: pages and the server ask with what each
// of them knows.
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { getGradeIndicatorsAt, isInternalGrade } from '#chatluong/terms/core/constants'
import { hasResults, resultsOf, type SvrLot, type Verdict } from './evaluate'
import { flagOf, hasValue, svrIndicators } from '#chatluong/terms/core/indicators'
import { type LotBook, type LotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { lotResults, type ResultSource } from './lot-results'

export type LotStatus = 'pending' | Verdict['status']
/** Samples that a lot needs of an indicator; 0: none, or not known. */
export type Needed = ResultSource['needed']

/** Is the indicator asked for, by the sample and by its grade? */
export function isRequired(sample: SvrSample, indicator: SvrIndicator) {
  const flag = flagOf(indicator)
  const set = getGradeIndicatorsAt(sample.grade, sample.sampleDate)
  return !!sample[flag] && (!set || set[flag])
}

export interface Missing {
  indicator: SvrIndicator
  done: number
  needed: number
}
/** Indicators that wait for results, with how many there are and how many it takes. */
export const missingIndicators = (lot: SvrLot, sample: SvrSample | undefined, neededOf: Needed): Missing[] =>
  !sample
    ? []
    : svrIndicators.flatMap((indicator) => {
        if (!isRequired(sample, indicator)) return []
        const [needed, done] = [neededOf(sample, indicator, lot.grade), resultsOf(lot, indicator).length]
        return done < needed ? [{ indicator, done, needed }] : []
      })

/** Why a lot has no verdict yet, for those who can change it: "CB 4/13, PRI 0/13". */
export const waitsFor = (lot: SvrLot, missing: readonly Missing[]) =>
  missing.map(({ indicator, done, needed }) => `${indicator} ${done}/${needed}`).join(', ') ||
  (hasResults(lot) ? 'giới hạn của hạng' : 'kết quả')

/** Only a lot that has all its results, and limits to be held against, has a verdict: nothing else passes. */
export function statusOf(
  lot: SvrLot,
  sample: SvrSample | undefined,
  needed: Needed,
  judge: (lot: SvrLot, grade: string) => Verdict,
): LotStatus {
  const grade = lot.grade || sample?.grade || ''
  if (!hasResults(lot) || missingIndicators(lot, sample, needed).length) return 'pending'
  // Readings that nobody measured do not make a verdict.
  if (lot.generated && !sample) return 'pending'
  if (isInternalGrade(grade)) return 'A'
  const { status, items } = judge(lot, grade)
  return items.every((one) => one.status === 'skip') ? 'pending' : status
}

interface Sheets {
  sheets: readonly TestSheet[]
  book: LotBook<SvrSample>
  needed: Needed
  only?: ReadonlySet<LotKey>
  every?: boolean
}
type Row = NonNullable<TestSheet['rows']>[number]
/** What was measured counts before what was filled in for practice, that before an empty row. */
const weightOf = ({ result, generated }: Row) => (!hasValue(result) ? 0 : generated ? 1 : 2)

/** The lots with their results, from the sheets of all days. */
export function gatherLots({ sheets, book, needed, only, every = false }: Sheets): Map<LotKey, SvrLot> {
  const numbers = only && new Set([...only].map(lotNumber))
  const keys = new Map<Row, LotKey>()
  /** By indicator, lot and sample: where a sample stands on two sheets, the one with a result counts. */
  const found = new Map<string, Map<string, Row>>()
  for (const [sheet, { indicator, testDate, rows = [] }] of sheets.entries()) {
    let own = found.get(indicator)
    if (!own) found.set(indicator, (own = new Map()))
    let lot: unknown
    let isWanted = !numbers
    for (let line = 0; line < rows.length; line++) {
      const row = rows[line]!
      // The rows of a lot stand together, and ten years have half a million rows.
      if (numbers && (!line || row.lot !== lot)) isWanted = numbers.has(String((lot = row.lot)))
      if (!isWanted || row.archived) continue
      const key = book.keyOfRow(testDate, row.lot)
      if (only && !only.has(key)) continue
      const place = every ? `${sheet}|${line}` : `${key}|${row.sampleNo}`
      const there = own.get(place)
      if (there && weightOf(there) >= weightOf(row)) continue
      own.set(place, row)
      keys.set(row, key)
    }
  }
  const results = lotResults({
    rows: (indicator: SvrIndicator) => [...(found.get(indicator)?.values() ?? [])],
    keyOf: (row) => keys.get(row)!,
    sampleOf: (row) => book.get(keys.get(row)!),
    needed: every ? () => 0 : needed,
  })
  for (const lot of results) lot.grade = book.get(lot.key!)?.grade || lot.grade
  return new Map(results.map((lot) => [lot.key!, lot]))
}
