// One line's drying table as it stands now: what is stored, with what was typed over it.
import type { ProcessingLine } from '#records/factories'
import type { DryingStage, DryingTrolley, LineRecord, TemperatureRow } from '#records/line-records'
import {
  isElsewhere,
  sheetsOfTable,
  tableStart,
  type TableTrolley,
  tableTrolleys,
  type TrolleyMinutes,
  trolleyMinutes,
} from '#sanxuat/drying/core/drying-days'
import { recordLoads } from '#sanxuat/crumbing/core/filled-trolleys'
import { readingStart, burnersOf } from '#sanxuat/drying/core/oven-log'
import { inRun } from '#sanxuat/drying/core/oven-run'
import { minuteOnSheet } from '#sanxuat/rolling/core/rolling-order'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { onOrAfter } from '#sanxuat/shifts/core/moments'
import { SanxuatStages } from '#sanxuat/stages'
import { besideEntries, dayEntries } from '#sanxuat/processing/day-entries'
import { daySheets } from '#sanxuat/processing/day-sheets'
import { coagulationDay, rollingLines, rollingWindowsOf } from '#sanxuat/processing/shift-windows'
import { processing } from '#sanxuat/processing/processing-state'
import { absoluteMinutes, fromAbsoluteMinutes, minutesOf, showShortDay } from '#utils/dates'
import { modules } from '#utils/modules'
import { lockedBy } from './drying-table-shifts'

/** Entries (`in`) and exits (`out`) by trolley, the times of an oven, and its log of temperatures. */
export const typed = dayEntries('drying', 'Sấy')

/** A trolley of another line that is to go through this oven; it gets a number of this one. */
export interface CrossTrolley {
  place: string
  line: string
  trolleyNo: number
  muong: number
  from: LineRecord
  rolled: string
}

export const dryingDraft = besideEntries(typed, () => ({
  cross: [] as CrossTrolley[],
  /** Trolleys that were taken out, by key, with the times that they had. */
  removed: new Map<string, string>(),
  /** Lines whose table takes in what crumbing added later. */
  filled: new Set<string>(),
  /** Rows of the temperature log, by line. */
  log: [] as { place: string; line: string }[],
  logRemoved: new Set<string>(),
}))

// ---- trolleys

export interface DryingTableRow extends TableTrolley {
  /** Of its cells. */
  place: string
  timeIn: string
  timeOut: string
  minutes: TrolleyMinutes
  /** The exit stands in the table of another day and is only shown here. */
  elsewhere: boolean
  /** The shift that alone may change the time; '' for anybody. */
  lockIn: string
  lockOut: string
  from?: { record: string; line: string }
}

export function blockRows(line: string): DryingTableRow[] {
  const { cross, filled, removed } = dryingDraft()
  const records = daySheets()
  const [first] = sheetsOfTable(records, line, processing.date)
  const trolleys: (TableTrolley & { place?: string; from?: DryingTableRow['from'] })[] = tableTrolleys(
    records,
    line,
    processing.date,
    {
      filled: filled.has(line),
      removed,
    },
  )
  if (first)
    for (const one of cross)
      if (one.line === line)
        trolleys.push({
          key: one.place,
          place: one.place,
          record: first,
          trolleyNo: one.trolleyNo,
          load: { troughs: [one.muong], filledAt: one.rolled },
          carried: false,
          from: { record: one.from.id, line: one.from.productionLine ?? '' },
        })
  const rows = trolleys.map((trolley) => {
    const { stored } = trolley
    // Another machine may give the number to another trough meanwhile: times typed for the one are not the other's.
    const place = trolley.place ?? [line, trolley.key, ...trolley.load.troughs].join('|')
    const value = (column: string, time: string | undefined) => String(typed().value(place, column, time ?? ''))
    const from = stored?.transferred
      ? { record: stored.fromRecordId ?? '', line: stored.fromDCLine ?? '' }
      : trolley.from
    return { ...trolley, place, from, timeIn: value('in', stored?.timeIn), timeOut: value('out', stored?.timeOut) }
  })
  const windows = rollingWindowsOf(line, coagulationDay())
  const start = tableStart(processing.date, windows)
  const filledAt = ({ carried, from, record, load }: (typeof rows)[number]) =>
    carried || from ? null : minuteOnSheet(record, windows)(load.filledAt)
  const minutes = trolleyMinutes(
    rows.map((row) => ({ ...row, filled: filledAt(row) })),
    processing.date,
    start,
  )
  return rows.map((row, at): DryingTableRow => {
    const { stored, carried, timeOut } = row
    const elsewhere = !!stored?.timeOut && timeOut === stored.timeOut && isElsewhere(minutes[at]!.exit, start, carried)
    return {
      ...row,
      minutes: minutes[at]!,
      elsewhere,
      lockIn: lockedBy(line, stored?.timeIn, stored?.dateIn),
      lockOut: lockedBy(line, stored?.timeOut, stored?.dateOut),
    }
  })
}

export const timeLabel = (column: 'in' | 'out', trolleyNo: number) =>
  `${column === 'in' ? 'Giờ vào lò' : 'Giờ ra lò'}, thùng ${trolleyNo}`

/** Minutes in the oven; null while it is inside. */
export const dryingTime = ({ minutes: { entry, exit } }: Pick<DryingTableRow, 'minutes'>) =>
  entry === null || exit === null ? null : exit - entry

/** A night in the oven takes up to half a day, drying itself some hours. */
const MAX_MINUTES = 18 * 60
const LEAST_MINUTES = 30

/** What is odd about the time in the oven: an exit typed as 06:03 for 10:30 lies on the next day. */
export function oddStay(row: Pick<DryingTableRow, 'minutes' | 'trolleyNo'>) {
  const stay = dryingTime(row)
  if (stay === null || (stay >= LEAST_MINUTES && stay <= MAX_MINUTES)) return ''
  const { day } = fromAbsoluteMinutes(row.minutes.exit!)
  const length = `${Math.floor(stay / 60)} giờ ${stay % 60} phút`
  return `Thùng ${row.trolleyNo} nằm lò ${length}, ra ngày ${showShortDay(day)}`
}

/** As stored: a trolley that got times meanwhile is not the one that was taken out. */
export const storedTimes = (trolley: Pick<DryingTrolley, 'timeIn' | 'timeOut'> | undefined) =>
  `${trolley?.timeIn ?? ''}–${trolley?.timeOut ?? ''}`

export const isEmpty = ({ timeIn, timeOut }: Pick<DryingTableRow, 'timeIn' | 'timeOut'>) =>
  !timeIn.trim() && !timeOut.trim()

/** Numbers of the line's day; crumbing has also given those that the table does not show yet. */
export const givenNumbers = (
  line: string,
  rows: readonly Pick<DryingTableRow, 'carried' | 'trolleyNo'>[] = blockRows(line),
) => [
  ...sheetsOfTable(daySheets(), line, processing.date).flatMap((record) => [...recordLoads(record).keys()]),
  ...rows.flatMap(({ carried, trolleyNo }) => (carried ? [] : trolleyNo)),
]

/** What crumbing filled for the day's own sheets, and how many of it the table would take in. */
export function crumbedFor(line: string) {
  const records = daySheets()
  const { filled, removed } = dryingDraft()
  const loads = sheetsOfTable(records, line, processing.date).flatMap((record) => [...recordLoads(record).values()])
  const shown = (all: boolean) => tableTrolleys(records, line, processing.date, { filled: all, removed }).length
  return {
    trolleys: loads.length,
    troughs: new Set(loads.flatMap(({ troughs }) => troughs)).size,
    more: shown(true) - shown(filled.has(line)),
  }
}

// ---- the oven

export const ovenTimeFields = [
  ['ovenStartTime', 'syStart', 'Mở lò'],
  ['ovenReadyTime', 'syReady', 'Đạt nhiệt'],
  ['ovenShutdownTime', 'syShut', 'Tắt lò'],
  ['ovenOffTime', 'syOff', 'Ngưng lò'],
] as const
export type OvenTime = (typeof ovenTimeFields)[number][0]

export const ovenPlace = (line: string) => `oven|${line}`

const CAPACITY = 24
export const ovenCapacity = ({ ovenId }: ProcessingLine) =>
  SanxuatStages.OVEN_CONFIG[modules.currentFactory as 'A1']?.find(({ id }) => id === ovenId)?.capacity ?? CAPACITY

const dryingStages = (line: string): DryingStage[] =>
  sheetsOfTable(daySheets(), line, processing.date).flatMap(({ stageData }) => stageData?.say ?? [])

export interface DryingOven extends Record<OvenTime, string> {
  /** Between two trolleys that leave. */
  minutes: number | null
  seconds: number | null
}

/** As the sheets of the line have it. */
function storedOven(line: string): DryingOven {
  const stages = dryingStages(line)
  const time = (field: OvenTime) => stages.map((stage) => stage[field]).find(Boolean) ?? ''
  const interval = stages.map(({ exitInterval }) => Number(exitInterval)).find((one) => one > 0)
  const seconds = interval === undefined ? null : Math.round(interval * 60)
  return {
    ovenStartTime: time('ovenStartTime'),
    ovenReadyTime: time('ovenReadyTime'),
    ovenShutdownTime: time('ovenShutdownTime'),
    ovenOffTime: time('ovenOffTime'),
    minutes: seconds === null ? null : Math.floor(seconds / 60),
    seconds: seconds === null ? null : seconds % 60,
  }
}

/** Minutes, also a fraction; 0 for none. */
export const exitIntervalOf = ({ minutes, seconds }: Pick<DryingOven, 'minutes' | 'seconds'>) =>
  Math.max(0, (minutes ?? 0) + (seconds ?? 0) / 60)

const ovenTyped = (line: string, shown: DryingOven) =>
  Object.fromEntries(
    Object.entries(shown).map(([field, value]) => [field, typed().value(ovenPlace(line), field, value)]),
  ) as unknown as DryingOven

/** Does a shutdown come before an exit of the same run? `lit` and `exit`: absolute; `lit` 0 where nobody said it. */
const isBefore = (shutdown: string, exit: number, lit: number) => {
  const off = onOrAfter(minutesOf(shutdown) ?? 0, lit || exit - (exit % DAY_MINUTES))
  // Three shifts dry for more than a day.
  const isNextDay = !!lit && exit - lit >= DAY_MINUTES && off + DAY_MINUTES - exit < DAY_MINUTES / 2
  return off < exit && !isNextDay
}

/**
 * The absolute minute at which the oven was lit for the day: trolleys of the night before that left until then belong to
 * the run before. `start`: by the clock; without one the oven has been burning all the time.
 */
function litAt(rows: readonly DryingTableRow[], start: string) {
  const lit = absoluteMinutes(processing.date, start)
  if (lit === null) return 0
  const entries = rows.flatMap(({ carried, minutes }) => (carried ? [] : (minutes.entry ?? [])))
  // The first shift may have begun on the evening before.
  return entries.length ? lit + DAY_MINUTES * Math.floor((Math.min(...entries) - lit) / DAY_MINUTES) : lit
}

export interface DryingBlock {
  line: ProcessingLine
  /** The day's own; without one nothing can be stored. */
  sheets: LineRecord[]
  rows: DryingTableRow[]
  /** As the cells show it while nothing is typed. */
  shown: DryingOven
  oven: DryingOven
  /** The shutdown that is shown is the last exit, also while exits are being typed. */
  reckoned: boolean
  /** It was entered by nobody, and is the last exit of another line. */
  follows: boolean
  /** When the oven was said to go off: no exit is reckoned after it. */
  closes: string
}

/**
 * All lines. Their ovens go off together, after the last trolley of all: a line whose shutdown is not entered, or lies
 * before that, shows this time, unless it was lit later.
 */
export function dryingBlocks(): DryingBlock[] {
  const blocks = rollingLines().map((line) => {
    const [rows, stored] = [blockRows(line.id), storedOven(line.id)]
    return { line, rows, stored, lit: litAt(rows, ovenTyped(line.id, stored).ovenStartTime) }
  })
  let last = { minute: -1, time: '' }
  for (const { rows, lit } of blocks)
    for (const { timeOut, elsewhere, carried, minutes } of rows)
      if (!(elsewhere && carried) && minutes.exit !== null && minutes.exit >= lit && minutes.exit > last.minute)
        last = { minute: minutes.exit, time: timeOut }
  return blocks.map(({ line, rows, stored, lit }): DryingBlock => {
    const { ovenShutdownTime: entered } = stored
    const follows = last.minute >= lit && !!last.time && (!entered || isBefore(entered, last.minute, lit))
    const shown = follows ? { ...stored, ovenShutdownTime: last.time } : stored
    const oven = ovenTyped(line.id, shown)
    // A shutdown that only followed the last trolley keeps nobody inside.
    const said = oven.ovenShutdownTime !== shown.ovenShutdownTime || (!follows && entered !== last.time)
    return {
      line,
      sheets: sheetsOfTable(daySheets(), line.id, processing.date),
      rows,
      shown,
      oven,
      reckoned: follows,
      follows: follows && oven.ovenShutdownTime === last.time && !rows.some(({ timeOut }) => timeOut === last.time),
      closes: said ? oven.ovenShutdownTime : '',
    }
  })
}

/** What is odd about the oven's own times, in words; '' for nothing. */
export function oddOven({ line, oven, rows }: Pick<DryingBlock, 'line' | 'oven' | 'rows'>) {
  const first = rows.find(({ carried, timeIn }) => !carried && timeIn)?.timeIn
  const [start, entry] = [minutesOf(oven.ovenStartTime), minutesOf(first)]
  // An oven is lit some minutes or hours before its first trolley, also across midnight.
  const isLate = start !== null && entry !== null && (entry - start + DAY_MINUTES) % DAY_MINUTES > DAY_MINUTES / 2
  return isLate ? `${line.name ?? line.id}: mở lò ${oven.ovenStartTime}, sau thùng đầu vào lò (${first})` : ''
}

// ---- the log of temperatures

export interface LogRow {
  place: string
  stored?: TemperatureRow
  from: string
  to: string
  burner1: number | null
  burner2: number | null
}

/** Of all sheets of the line, each time once, in the order of the run. */
export function storedLog(line: string): TemperatureRow[] {
  const rows = new Map<string, TemperatureRow>()
  for (const row of dryingStages(line).flatMap(({ tempLog }) => tempLog ?? []))
    if (!rows.has(readingStart(row))) rows.set(readingStart(row), row)
  const start = minutesOf(storedOven(line).ovenStartTime)
  const order = (row: TemperatureRow) => inRun(readingStart(row), start) ?? Infinity
  return [...rows.values()].sort((a, b) => order(a) - order(b) || 0)
}

export function logRows(line: string): LogRow[] {
  const { log, logRemoved } = dryingDraft()
  const stored = storedLog(line).map((row) => ({ place: `log|${line}|${readingStart(row)}`, stored: row }))
  const rows = [...stored.filter(({ place }) => !logRemoved.has(place)), ...log.filter((one) => one.line === line)]
  return rows.map((row): LogRow => {
    const { place } = row
    const before = 'stored' in row ? row.stored : undefined
    const { b1, b2 } = burnersOf(before ?? {})
    const value = (column: string, from: unknown) => typed().value(place, column, from)
    return {
      place,
      stored: before,
      from: value('from', readingStart(before ?? {})) as string,
      to: value('to', before?.to ?? '') as string,
      burner1: value('burner1', b1) as number | null,
      burner2: value('burner2', b2) as number | null,
    }
  })
}

export const hasTemperature = (line: string) => logRows(line).some(({ from }) => /^\d{2}:\d{2}$/.test(from))
