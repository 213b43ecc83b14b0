// The rows of the rolling table: stored times with what is typed over them, the shift behind each time, and the rule that
// a trough is rolled on one line only.
import type { LineRecord } from '#records/line-records'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { rolledTroughs, type RollingState, rollingStates, troughPool } from '#sanxuat/rolling/core/rolling-order'
import { lookBackDays, type RollingWindow, windowOf } from '#sanxuat/rolling/core/rolling-windows'
import type { AvailableTrough } from '#sanxuat/rolling/core/troughs'
import { batches, processing } from '#sanxuat/processing/processing-state'
import { dayEntries } from '#sanxuat/processing/day-entries'
import { type SharedParameter, storedParameters } from '#sanxuat/processing/day-parameters'
import { daySheets, sheetsOfBatch, sheetsProblem, sheetsRead } from '#sanxuat/processing/day-sheets'
import { coagulationDay, rollingLines, rollingWindowsOf } from '#sanxuat/processing/shift-windows'
import { userShiftNow } from '#sanxuat/shifts/shift-plans'

/** Times (`time`) and days (`day`) by row, and the parameters of the machines in the row `PARAMETER_ROW`. */
export const typed = dayEntries('rolling', 'Cán kéo')

export interface RollingRow {
  key: string
  line: string
  coagulated: string
  muong: number
  /** Number of the batch. */
  batchNo: string
  expected: string
  /** As it is stored on this line. */
  saved?: RollingState & { record: LineRecord }
  /** What the cell holds. */
  time: string
  timeTyped: boolean
  /** The shift of the time; null where none was found, undefined while there is nothing to find. */
  window: RollingWindow | null | undefined
  /** Day of rolling that follows from the shift, and what the cell holds. */
  autoDay: string
  day: string
  hidden: boolean
  /** Another line has a time for the same trough. */
  double: boolean
}

export const rowKey = ({ line, coagulated, muong }: Pick<RollingRow, 'line' | 'coagulated' | 'muong'>) =>
  `${line}|${coagulated}|${muong}`

function rowOf(
  line: string,
  coagulated: string,
  trough: Omit<AvailableTrough, 'seq'>,
  saved: RollingRow['saved'],
): RollingRow {
  const key = rowKey({ line, coagulated, muong: trough.muong })
  const stored = saved?.tgBatDau ?? ''
  const time = String(typed().value(key, 'time', stored))
  const timeTyped = time !== stored
  const windows = rollingWindowsOf(line, coagulationDay())
  const shifts = [saved?.record.shift, userShiftNow()]
  const found = time.length < 4 || !windows ? undefined : (windowOf(windows, time, shifts) ?? null)
  const autoDay = found ? processing.date : ''
  const usual = saved && !timeTyped ? saved.day : autoDay
  return {
    key,
    line,
    coagulated,
    muong: trough.muong,
    batchNo: trough.batchNo,
    expected: trough.tgCanDuKien,
    saved,
    time,
    timeTyped,
    window: found,
    autoDay: usual,
    day: String(typed().value(key, 'day', usual)),
    hidden: false,
    double: false,
  }
}

/** Troughs of one batch day on one line; those that only a sheet knows stand at the end. */
function rowsOfBatch(line: string, coagulated: string, pool: readonly AvailableTrough[]): RollingRow[] {
  const sheets = sheetsOfBatch(line, coagulated)
  const windows = rollingWindowsOf(line, coagulationDay())
  const states = rollingStates(sheets, () => windows)
  const saved = (trough: number) => {
    const state = states.get(trough)
    return state && { ...state, record: sheets.find(({ id }) => id === state.recordId)! }
  }
  const known = new Set(pool.map(({ muong }) => muong))
  const others = [...states.keys()].filter((trough) => !known.has(trough)).sort((a, b) => a - b)
  return [
    ...pool.map((trough) => rowOf(line, coagulated, trough, saved(trough.muong))),
    ...others.map((muong) =>
      rowOf(line, coagulated, { muong, batchId: '', batchNo: '', tgCanDuKien: '' }, saved(muong)),
    ),
  ]
}

/** By line: the troughs of the day's latex, then what older batches left over and what of it is rolled on this day. */
export function rollingRows(): Map<string, RollingRow[]> {
  const main = coagulationDay()
  const lines = rollingLines()
  const rows = new Map<string, RollingRow[]>(lines.map(({ id }) => [id, []]))
  // Only their sheets tell what older batches left over: without them all that was rolled would seem to wait.
  const older = sheetsRead() || sheetsProblem() ? lookBackDays(processing.date) : []
  for (const coagulated of [main, ...older]) {
    const pool = troughPool(batches, coagulated)
    const ofDay = lines.flatMap(({ id }) => rowsOfBatch(id, coagulated, pool))
    const typedHere = new Set(ofDay.flatMap(({ timeTyped, muong }) => (timeTyped ? muong : [])))
    const filled = new Map<number, Set<string>>()
    const earlier = new Set<number>()
    for (const { muong, line, time, saved } of ofDay) {
      if (time.trim()) filled.set(muong, (filled.get(muong) ?? new Set()).add(line))
      if (saved && saved.day < processing.date) earlier.add(muong)
    }
    for (const row of ofDay) {
      if (earlier.has(row.muong) && !typedHere.has(row.muong)) continue
      const on = filled.get(row.muong)
      row.hidden = on?.size === 1 && !on.has(row.line)
      row.double = !!row.time.trim() && (on?.size ?? 0) > 1
      rows.get(row.line)!.push(row)
    }
  }
  return rows
}

// ---- the machines

/** The gaps of the rolls, the same on every line. */
export const machineFields: readonly SharedParameter[] = [
  { key: 'paramDayCanKeo', id: 'cmp_dayCanKeo', label: 'Dày sau cán kéo (mm)', target: '50 - 70 mm' },
  { key: 'paramKheCan1', id: 'cmp_kheCan1', label: 'Khe hở cán 1 (mm)', target: '5.0 ± 1 mm' },
  { key: 'paramKheCan2', id: 'cmp_kheCan2', label: 'Khe hở cán 2 (mm)', target: '2.0 ± 1 mm' },
  { key: 'paramKheCan3', id: 'cmp_kheCan3', label: 'Khe hở cán 3 (mm)', target: '0.5 ± 0.1 mm' },
  { key: 'paramDayTruocBam', id: 'cmp_dayTruocBam', label: 'Dày tờ mủ trước bằm (mm)', target: '≤ 8.0 mm' },
]

/** The sheets that are rolled on the day in view. */
export function rolledToday(): LineRecord[] {
  const lines = new Set(rollingLines().map(({ id }) => id))
  return daySheets().filter(
    (record) =>
      lines.has(record.productionLine ?? '') &&
      productionDay(record) === processing.date &&
      rolledTroughs(record).length > 0,
  )
}

export const machineParameters = () => storedParameters(rolledToday(), 'canmu', machineFields)
