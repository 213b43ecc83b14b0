// Lots with all their results, from every test sheet of the page. The summary of a day has its own: it also shows what is
// being typed.
import type { SvrIndicator } from '#records/laboratory-samples'
import type { TestRow } from '#records/laboratory-sheets'
import type { SvrLot } from './core/evaluate'
import { hasValue } from './core/indicators'
import { type LotKey, numberOf } from './core/lot-identity'
import { lotResults } from './core/lot-results'
import { lots } from './samples'
import { testsSVR } from './sheets'
import { neededResults } from './verdict'

/**
 * The results by which lots are judged, everywhere: of each indicator as many as the lot needs. `only`: these lots, which
 * is much faster than all. `every`: also what lies beyond, and repeated tests, for figures that name all results.
 */
export function testedLots(only?: ReadonlySet<LotKey>, { every = false } = {}): Map<LotKey, SvrLot> {
  const book = lots()
  const numbers = only && new Set([...only].map(numberOf))
  const keys = new Map<TestRow, LotKey>()
  /** By indicator, lot and sample: where a sample stands on two sheets, the one with a result counts. */
  const found = new Map<string, Map<string, TestRow>>()
  for (const [sheet, { indicator, testDate, rows = [] }] of testsSVR.entries()) {
    let own = found.get(indicator)
    if (!own) found.set(indicator, (own = new Map()))
    for (const [line, row] of rows.entries()) {
      if (row.archived || (numbers && !numbers.has(String(row.lot)))) continue
      const key = book.keyOfRow(testDate, row.lot)
      if (only && !only.has(key)) continue
      const place = every ? `${sheet}|${line}` : `${key}|${row.sampleNo}`
      const there = own.get(place)
      if (there && (hasValue(there.result) || !hasValue(row.result))) continue
      own.set(place, row)
      keys.set(row, key)
    }
  }
  const results = lotResults({
    rows: (indicator: SvrIndicator) => [...(found.get(indicator)?.values() ?? [])],
    keyOf: (row) => keys.get(row)!,
    sampleOf: (row) => book.get(keys.get(row)!),
    needed: every ? () => 0 : neededResults,
  })
  for (const lot of results) lot.grade = book.get(lot.key!)?.grade || lot.grade
  return new Map(results.map((lot) => [lot.key!, lot]))
}
