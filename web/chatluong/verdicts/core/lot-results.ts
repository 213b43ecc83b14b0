// The results of each lot, gathered from the test sheets: as many of each indicator as the lot needs.
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { TestRow } from '#records/laboratory-sheets'
import { emptyLot, type SvrLot } from './evaluate'
import { hasResult, SVR_INDICATORS, svrIndicators } from '#chatluong/terms/core/indicators'

export interface ResultSource {
  /** Rows of an indicator, whichever sheets they lie in. */
  rows: (indicator: SvrIndicator) => readonly TestRow[]
  /** The lot's record in the sample book, and what names the lot. */
  sampleOf: (row: TestRow) => SvrSample | undefined
  keyOf: (row: TestRow) => string
  /** Samples that the lot needs of the indicator; 0: not known. */
  needed: (sample: SvrSample, indicator: SvrIndicator, grade: string) => number
}

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

export function lotResults({ rows, sampleOf, keyOf, needed }: ResultSource): SvrLot[] {
  const lots = new Map<string, SvrLot>()
  for (const indicator of svrIndicators) {
    const groups = new Map<string, TestRow[]>()
    for (const row of rows(indicator)) {
      if (!String(row.lot ?? '').trim() || row.archived) continue
      const key = keyOf(row)
      groups.set(key, [...(groups.get(key) ?? []), row])
    }
    for (const [key, own] of groups) {
      const sample = sampleOf(own[0]!)
      let lot = lots.get(key)
      if (!lot) lots.set(key, (lot = emptyLot(String(own[0]!.lot), { key, nm: sample?.batchNM ?? '' })))
      own.sort((one, other) => (Number(one.sampleNo) || 0) - (Number(other.sampleNo) || 0))
      for (const { grade } of own) if (grade) lot.grade = grade
      const count = (sample && needed(sample, indicator, lot.grade)) || own.length
      let taken = 0
      for (const row of own) {
        if (taken >= count) break
        // Filled in for practice: nobody measured it.
        if (row.generated) lot.generated = true
        else if (isNumber(row.result) && hasResult(SVR_INDICATORS[indicator], row)) {
          taken++
          if (indicator !== 'PRI') lot[indicator].push(row.result)
          else {
            lot.PRI_pri.push(row.result)
            if (isNumber(row.Po)) lot.PRI_po.push(row.Po)
          }
        }
      }
    }
  }
  return [...lots.values()]
}
