// The rows of the crumbing table: each trough that was rolled on the day in view, with the number of its trolleys.
import type { LineRecord } from '#records/line-records'
import { crumbedTroughs, type CrumbedTrough, MOST_FROM_TROUGH } from '#sanxuat/crumbing/core/crumbing-plan'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { troughPool } from '#sanxuat/rolling/core/rolling-order'
import { dayEntries } from '#sanxuat/processing/day-entries'
import { type SharedParameter, storedParameters } from '#sanxuat/processing/day-parameters'
import { daySheets } from '#sanxuat/processing/day-sheets'
import { coagulationDay, rollingLines, rollingWindowsOf } from '#sanxuat/processing/shift-windows'
import { batches, processing } from '#sanxuat/processing/processing-state'

/** Counts (`thung`) by row, the cells of single trolleys (see `trolleys`), and the parameters. */
export const typed = dayEntries('crumbing', 'Băm tinh')

export interface CrumbingRow extends CrumbedTrough {
  /** Of its cells. */
  place: string
  line: string
  batchNo: string
  /** What the cell holds; null for no number. */
  now: number | null
  countTyped: boolean
  /** Without a number the oven gets no trolleys of this trough. */
  missing: boolean
}

/** A line's sheets that count for the day, also those of batches that had to wait. */
export const sheetsOfLine = (line: string, day = processing.date): LineRecord[] =>
  daySheets().filter((record) => record.productionLine === line && productionDay(record) === day)

export function crumbingRows(line: string, day = processing.date): CrumbingRow[] {
  const others = daySheets().filter((record) => record.productionLine !== line)
  const troughs = crumbedTroughs(sheetsOfLine(line, day), () => rollingWindowsOf(line, coagulationDay()), others)
  const numbers = new Map<string, string>(
    [...new Set(troughs.map(({ coagulated }) => coagulated))].flatMap((coagulated) =>
      troughPool(batches, coagulated).map(({ muong, batchNo }) => [`${coagulated}|${muong}`, batchNo] as const),
    ),
  )
  return troughs.map((trough) => {
    const place = `${line}|${trough.key}`
    const stored = trough.count || null
    const now = typed().value(place, 'thung', stored) as number | null
    return {
      ...trough,
      place,
      line,
      batchNo: numbers.get(trough.key) ?? '',
      now,
      countTyped: now !== stored,
      missing: !((now ?? 0) > 0),
    }
  })
}

/** Why a count cannot be saved; '' when it can. */
export const countProblem = ({ now }: CrumbingRow) =>
  now !== null && (!Number.isInteger(now) || now < 0 || now > MOST_FROM_TROUGH) ? 'số thùng không đúng' : ''

/** "30" for 3: far more than the other troughs of the day filled. Beyond `MOST_FROM_TROUGH` it is refused, not asked about. */
export function oddCounts(rows: readonly CrumbingRow[]): string[] {
  const counts = rows.flatMap(({ now }) => now || []).sort((a, b) => a - b)
  const usual = counts[Math.floor((counts.length - 1) / 2)] ?? 0
  return rows
    .filter((row) => row.countTyped && !countProblem(row))
    .filter(({ now }) => (now ?? 0) > Math.max(2 * usual, 4) + (counts.length > 1 ? 0 : 8))
    .map(({ muong, now }) => `Mương ${muong}: ${now} thùng, các mương khác thường ${usual} thùng`)
}

// ---- parameters

export const crumbFields: readonly SharedParameter[] = [
  { key: 'paramKichThuocHat', id: 'thp_kichThuocHat', label: 'Kích thước hạt (mm)' },
  { key: 'paramKLHoc', id: 'thp_klHoc', label: 'KL mỗi hộc (kg)' },
  { key: 'paramTGDeRao', id: 'thp_tgDeRao', label: 'Thời gian để ráo (giờ)' },
]

/** The sheets of all lines that hold crumbing for the day. */
export const crumbedToday = () =>
  rollingLines().flatMap(({ id }) => sheetsOfLine(id).filter(({ stageData }) => stageData?.taohat))
export const crumbParameters = () => storedParameters(crumbedToday(), 'taohat', crumbFields)
