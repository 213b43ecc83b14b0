// What a printed test sheet says: its figures, the times of the method's steps, and which rows of a production day's sheets
// belong on paper.
import type { EquipmentRun, TestRow, TestSheet } from '#records/laboratory-sheets'
import { showDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { INDICATOR_TIME_EQUIP_CONFIG, runsOfLot } from './equipment-rules'
import { hasValue, type IndicatorDefinition, type SheetColumn, stepDecimals } from '#chatluong/terms/core/indicators'
import { rowKey } from './sheet-merge'
import { readingsOf } from './typing'

/** `plain`: as the set of all sheets prints figures, without raising halves that are stored a little lower. */
export function printedValue(value: unknown, column: SheetColumn, plain = false): string {
  if (!hasValue(value)) return ''
  if (typeof value !== 'number') return String(value)
  const { decimals, isDirectResult, step = 0, type } = column
  const fixed = (places: number, half = !plain) => (half ? round(value, places) : value).toFixed(places)
  const ofStep = stepDecimals(step)
  const text =
    decimals !== undefined
      ? fixed(decimals)
      : isDirectResult && step
        ? fixed(Math.max(1, ofStep))
        : type === 'result'
          ? fixed(3)
          : ofStep
            ? fixed(ofStep, false)
            : String(value)
  return text.replace('.', ',')
}

const UNKNOWN = '..............'

/** A line for each timed step of the method; dots where no time is known, to be filled in by hand. */
export function timeLines(indicator: string, runs: readonly EquipmentRun[], lot?: string) {
  const own = lot ? runsOfLot(runs, lot) : []
  return (INDICATOR_TIME_EQUIP_CONFIG[indicator]?.times ?? []).map(({ key, label }) => {
    const times = own.flatMap(({ times: slots }) => {
      const { start, end, date } = slots?.[key] ?? {}
      return start || end ? `${start || '...'} – ${end || '...'}${date ? `, ${showDay(date)}` : ''}` : []
    })
    return `–  TG ${label.toLowerCase()}: ${times.join('; ') || UNKNOWN}`
  })
}

/** What may stand on paper as a result: nothing that was made up for practice, nor samples that the lot no longer needs. */
export const isPrinted = ({ generated, archived }: TestRow) => !generated && !archived

/** Who measured these rows; of older ones only the sheet's tester is known. */
export const testersOf = (rows: readonly TestRow[], ofSheet = '') =>
  [...new Set(rows.flatMap(({ testers }) => (testers ? Object.values(testers) : ofSheet || [])))].join(', ')

export interface PrintedLot {
  lot: string
  rows: TestRow[]
  /** Of the sheets in which its rows lie. */
  tester: string
}

const byNumber = new Intl.Collator('vi', { numeric: true })
const number = ({ sampleNo }: TestRow) => Number(sampleNo) || 0

/**
 * The lots of a production day that have readings of an indicator, by number, with their rows from all its sheets.
 * `days`: when each lot was prepared. One that was prepared twice keeps the readings of both days; older sheets lie under the
 * production day, and count where the others have nothing.
 */
export function printedLots(
  definition: IndicatorDefinition,
  sheets: readonly TestSheet[],
  days: ReadonlyMap<string, ReadonlySet<string>>,
): PrintedLot[] {
  const readings = readingsOf(definition)
  const lots = new Map<string, Map<string, Found[]>>()
  for (const { testDate, rows = [], tester = '' } of sheets)
    for (const row of rows) {
      const lot = String(row.lot)
      const prepared = days.get(lot)
      if (!prepared || !isPrinted(row)) continue
      const samples = lots.get(lot) ?? new Map<string, Found[]>()
      lots.set(lot, samples)
      const filled = readings.some((field) => hasValue(row[field]))
      const found = { row, filled, tester, day: prepared.has(testDate) ? testDate : '' }
      samples.set(rowKey(row), [...(samples.get(rowKey(row)) ?? []), found])
    }
  return [...lots]
    .map(([lot, samples]) => ({ lot, found: [...samples.values()].flatMap(ofSample) }))
    .filter(({ found }) => found.some(({ filled }) => filled))
    .map(({ lot, found }) => ({
      lot,
      rows: found.map(({ row }) => row).sort((a, b) => number(a) - number(b)),
      tester: [...new Set(found.flatMap(({ row, filled, tester }) => (filled && testersOf([row], tester)) || []))].join(
        ', ',
      ),
    }))
    .sort((a, b) => byNumber.compare(a.lot, b.lot))
}

interface Found {
  row: TestRow
  filled: boolean
  tester: string
  /** On which the lot was prepared; '' for an older sheet. */
  day: string
}

function ofSample(found: readonly Found[]): Found[] {
  const filled = found.filter((one) => one.filled)
  const ofDays = filled.filter(({ day }, at) => day && filled.findIndex((one) => one.day === day) === at)
  return ofDays.length ? ofDays : [filled[0] ?? found[0]!]
}
