// One run of a drying oven. Trolleys go through it one after the other: each that enters pushes one out, so that each stays
// for as many intervals as the oven holds trolleys. The run may pass midnight; its times count from the lighting.
import type { TemperatureRow } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import { readingStart, burnersOf } from './oven-log'
import { fromAbsoluteMinutes, minutesOf, showMinutes } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { lastShift, shiftEnd } from '#sanxuat/shifts/core/moments'

/** All times `HH:MM`, as they are stored. */
export interface OvenTimes {
  ovenStartTime?: string | null
  /** At its temperature. */
  ovenReadyTime?: string | null
  ovenShutdownTime?: string | null
  /** In the sheet of the next day: when the burners had gone off on the day on which the overnight trolleys entered. */
  shutdownBefore?: string | null
}
export interface OvenTrolley {
  timeIn?: string | null
  timeOut?: string | null
  /** It lay in the oven when the burners went off, and left on the next day. */
  overnight?: boolean
  /** Its exit is confirmed: nothing that is reckoned changes it. */
  exitConfirmed?: boolean
  /** The shift that ended with the trolley out of the oven, and whether its row takes input from others. */
  exitedByShift?: string
  ofOtherShift?: boolean
  locked?: boolean
}

/** A time before the start of the run lies on the next day. */
export function inRun(time: string | null | undefined, start: number | null): number | null {
  const minute = minutesOf(time)
  return minute !== null && start !== null && minute < start ? minute + DAY_MINUTES : minute
}
const forward = (minutes: number) => (minutes < 0 ? minutes + DAY_MINUTES : minutes)
/** In a run of a day and more the last trolleys leave after the hour of its start; overnight ones entered before it. */
function exitInRun({ timeIn, timeOut, overnight }: OvenTrolley, start: number | null): number | null {
  const [entry, exit] = [inRun(timeIn, start), inRun(timeOut, start)]
  if (start === null || overnight || entry === null || exit === null) return exit
  return exit < entry ? exit + DAY_MINUTES : exit
}

/** Trolleys go through one behind the other: who passes a door so many minutes after the next bears a mistyped time. */
const MINUTES_BEHIND = 60
const doors = [
  ['entry', 'vào lò'],
  ['exit', 'ra lò'],
] as const

/** Absolute minutes, in the order in which the trolleys were numbered. */
export interface Passage {
  trolleyNo: number | string
  entry: number | null
  exit: number | null
  isChanged: boolean
}

/** What is doubtful about changed times beside those of the neighbours. */
export const outOfOrder = (rows: readonly Passage[]): string[] =>
  rows.slice(1).flatMap((next, at) => {
    const row = rows[at]!
    if (!row.isChanged && !next.isChanged) return []
    return doors.flatMap(([door, does]) => {
      const [first, second] = [row[door], next[door]]
      if (first === null || second === null || first - second <= MINUTES_BEHIND) return []
      const time = (minute: number) => fromAbsoluteMinutes(minute).time
      return `Thùng ${row.trolleyNo} ${does} ${time(first)}, sau thùng ${next.trolleyNo} (${time(second)})`
    })
  })

/** "4h30m", "45m" */
export function showDuration(minutes: number): string {
  const [hours, rest] = [Math.floor(minutes / 60), Math.round(minutes % 60)]
  return hours ? `${hours}h${rest ? `${rest}m` : ''}` : `${rest}m`
}

// ---- the log of temperatures

const SLOT_MINUTES = 30

/** Half hours from the lighting to the shutdown on the same day; none when that is not later. */
export function temperatureSlots(start: string, shutdown: string): { from: string; to: string }[] {
  const [first, last] = [minutesOf(start), minutesOf(shutdown)]
  const slots: { from: string; to: string }[] = []
  if (first === null || last === null) return slots
  for (let from = first; from < last; from += SLOT_MINUTES)
    slots.push({ from: showMinutes(from), to: showMinutes(Math.min(from + SLOT_MINUTES, last)) })
  return slots
}

export interface TemperatureProblem {
  /** Of the first one; '' for none. */
  message: string
  /** Places of all rows that are wrong. */
  rows: Set<number>
}

/** Rows without length, and rows that overlap. Those without a time are no part of it. */
export function temperatureProblem(log: readonly Pick<TemperatureRow, 'from' | 'to'>[]): TemperatureProblem {
  const found: TemperatureProblem = { message: '', rows: new Set() }
  const report = (message: string, ...rows: number[]) => {
    found.message ||= message
    for (const row of rows) found.rows.add(row)
  }
  const spans = log.map(({ from, to }) => ({ from, to, start: minutesOf(from), end: minutesOf(to) }))
  spans.forEach(({ from, to, start, end }, at) => {
    if (start !== null && start === end) report(`Đến giờ (${to}) không được trùng Từ giờ (${from})`, at)
  })
  const real = spans.flatMap((span, at) => {
    const { start, end } = span
    if (start === null || end === null || start === end) return []
    return { ...span, at, start, end: end < start ? end + DAY_MINUTES : end }
  })
  real.forEach((one, place) => {
    for (const other of real.slice(place + 1))
      if (one.start < other.end && other.start < one.end)
        report(`Khung ${one.from}–${one.to} chồng lấn với khung ${other.from}–${other.to}`, one.at, other.at)
  })
  return found
}

/** Highest temperature of the burners, °C. */
export const burnerLimit = (fuel: string) => (fuel === 'biomass' ? 125 : 120)

// ---- the heat of a trolley

export interface Heat {
  /** Null while it cannot be told. */
  minutes: number | null
  /** In the oven before it was at its temperature, when the burners went off, or both. */
  status: 'normal' | 'warmup' | 'shutdown' | 'both'
  badges: string[]
}

export function heatOf(trolley: OvenTrolley, oven: OvenTimes): Heat {
  const start = minutesOf(oven.ovenStartTime)
  const [entry, exit] = [minutesOf(trolley.timeIn), minutesOf(trolley.timeOut)]
  const night = minutesOf(oven.shutdownBefore ?? oven.ovenShutdownTime)
  const heat: Heat = { minutes: null, status: 'normal', badges: [] }
  if (entry === null && exit === null) return heat
  const from = inRun(trolley.timeIn, start)
  const off = inRun(oven.ovenShutdownTime, start)
  const ready = inRun(oven.ovenReadyTime, start)
  const to = exit === null ? off : inRun(trolley.timeOut, start)
  if (exit === null && off !== null) {
    heat.status = 'shutdown'
    heat.badges.push('Nằm lại lò')
  }
  if (from !== null && ready !== null && from < ready) {
    heat.status = heat.status === 'shutdown' ? 'both' : 'warmup'
    heat.badges.push('Chịu nhiệt KĐ')
  }
  if (trolley.overnight && entry !== null && night !== null && (exit === null || start !== null)) {
    // Until the burners went off, and since they were lit again.
    const until = exit ?? (oven.shutdownBefore ? off : null)
    heat.minutes = forward(night - entry) + Math.max(0, until === null || start === null ? 0 : until - start)
    heat.badges.push('Qua đêm')
  } else if (from !== null && to !== null && !trolley.overnight) heat.minutes = forward(to - from)
  return heat
}

export interface BurnerRange {
  min: number
  max: number
}
export interface TrolleyTemperatures {
  /** Rows of the log that its heat overlaps. */
  count: number
  b1: BurnerRange | null
  b2: BurnerRange | null
  overheated: boolean
}

const wider = (range: BurnerRange | null, reading: number): BurnerRange => ({
  min: Math.min(reading, range?.min ?? reading),
  max: Math.max(reading, range?.max ?? reading),
})

export function temperaturesOf(
  { timeIn, timeOut }: OvenTrolley,
  oven: OvenTimes,
  log: readonly TemperatureRow[],
  limit: number,
): TrolleyTemperatures {
  const found: TrolleyTemperatures = { count: 0, b1: null, b2: null, overheated: false }
  const start = minutesOf(oven.ovenStartTime)
  const from = inRun(timeIn, start)
  let to = minutesOf(timeOut) === null ? inRun(oven.ovenShutdownTime, start) : inRun(timeOut, start)
  if (from === null || to === null) return found
  if (to < from) to += DAY_MINUTES
  for (const row of log) {
    let first = minutesOf(readingStart(row))
    if (first === null) continue
    let last = minutesOf(row.to) ?? first
    if (last < first) last += DAY_MINUTES
    if (last <= from && first < from) [first, last] = [first + DAY_MINUTES, last + DAY_MINUTES]
    if (first >= to || last <= from) continue
    found.count++
    const readings = burnersOf(row)
    for (const burner of ['b1', 'b2'] as const) {
      const reading = readings[burner]
      if (reading === null) continue
      found[burner] = wider(found[burner], reading)
      if (reading > limit) found.overheated = true
    }
  }
  return found
}

const showRange = (name: string, range: BurnerRange | null) =>
  range && `${name} ${[...new Set([range.min, range.max])].map((reading) => showNumber(reading)).join('–')}°C`

/** "Đ1 110–118°C · Đ2 112°C"; '' without readings. */
export const showTemperatures = ({ b1, b2 }: TrolleyTemperatures) =>
  [showRange('Đ1', b1), showRange('Đ2', b2)].filter(Boolean).join(' · ')

// ---- entries and exits

/**
 * Confirmed rows keep their times, and so do those that a shift handed over, which the form may hide, and those of the
 * day before: they did not enter at this day's interval.
 */
const isFixed = ({ exitConfirmed, overnight, exitedByShift, ofOtherShift, locked }: OvenTrolley) =>
  [exitConfirmed, overnight, exitedByShift, ofOtherShift, locked].some(Boolean)

/** By row, the entries that follow from that of `base`, else from the first one. `interval` in minutes, also fractions. */
export function entryTimes(
  rows: readonly OvenTrolley[],
  interval: number,
  base = rows.findIndex(({ timeIn, overnight }) => !overnight && minutesOf(timeIn) !== null),
): Map<number, string> {
  const times = new Map<number, string>()
  const { timeIn, overnight } = rows[base] ?? {}
  if (overnight || minutesOf(timeIn) === null || !(interval > 0)) return times
  const first = minutesOf(timeIn)!
  rows.forEach((row, at) => {
    if (at > base && !isFixed(row)) times.set(at, showMinutes(first + interval * (at - base)))
  })
  return times
}

/** The end of the day's last shift in minutes since the midnight before it; null while one has no end. */
export function planEnd(plan: readonly ShiftEntry[] | null | undefined): number | null {
  const last = lastShift(plan ?? [])
  return last ? shiftEnd(last) : null
}

export interface ExitPlan extends OvenTimes {
  interval: number
  /** How many trolleys the oven holds. */
  trolleys: number
  /** The day's end where no shutdown is known, see `planEnd`. */
  planEnd?: number | null
}
export interface Exits {
  /** By row; '' for a trolley that stays in the oven. */
  times: Map<number, string>
  stay: number
  /** The latest exit that was allowed, `HH:MM`. */
  latest: string
}

export function exitTimes(rows: readonly OvenTrolley[], plan: ExitPlan): Exits {
  const exits: Exits = { times: new Map(), stay: 0, latest: '' }
  if (!(plan.interval > 0)) return exits
  const first = rows.find(({ timeIn, overnight }) => !overnight && minutesOf(timeIn) !== null)
  // Trolleys may enter before the oven is at its temperature: the run begins with the lighting.
  const start = minutesOf(plan.ovenStartTime) ?? minutesOf(plan.ovenReadyTime) ?? minutesOf(first?.timeIn)
  let latest = minutesOf(plan.ovenShutdownTime) ?? plan.planEnd ?? null
  if (latest !== null && start !== null && latest < start) latest += DAY_MINUTES
  const entries = rows.flatMap(({ timeIn, overnight }) => (overnight ? [] : (inRun(timeIn, start) ?? [])))
  const span = plan.trolleys * plan.interval
  // Three shifts keep it burning until the next morning: trolleys come in after this time, and none has left before it.
  const isNextDay = (off: number) => off < Math.max(...entries) && off < Math.min(...entries) + span
  if (latest !== null && plan.ovenShutdownTime && isNextDay(latest)) latest += DAY_MINUTES
  exits.latest = latest === null ? '' : showMinutes(latest)
  rows.forEach((row, at) => {
    const entry = inRun(row.timeIn, start)
    if (entry === null || isFixed(row)) return
    const exit = entry + span
    const stays = latest !== null && exit > latest
    if (stays) exits.stay++
    exits.times.set(at, stays ? '' : showMinutes(exit))
  })
  return exits
}

export interface RunSummary {
  /** Minutes from the lighting to the working temperature, and from the last exit to the shutdown. */
  warmUp: number | null
  afterLast: number | null
}

export function runSummary(rows: readonly OvenTrolley[], oven: OvenTimes): RunSummary {
  const [start, ready] = [minutesOf(oven.ovenStartTime), minutesOf(oven.ovenReadyTime)]
  const shutdown = inRun(oven.ovenShutdownTime, start)
  const exits = rows.map((row) => exitInRun(row, start)).filter((exit) => exit !== null)
  return {
    warmUp: start === null || ready === null ? null : forward(ready - start),
    afterLast: shutdown === null || !exits.length ? null : forward(shutdown - Math.max(...exits)),
  }
}

// ---- shifts of the whole stage

export interface ShiftedTrolley extends OvenTrolley {
  shiftIn?: { code?: string } | null
  shiftOut?: { code?: string } | null
}

/** Codes of the shifts in which the first trolley entered and the last one left; '' where none is known. */
export function stageShifts(rows: readonly ShiftedTrolley[], ovenStart: string | null | undefined) {
  const start = minutesOf(ovenStart)
  let [first, last]: { minute: number; code: string }[] = []
  for (const row of rows) {
    const { timeIn, shiftIn, shiftOut } = row
    const [entry, exit] = [inRun(timeIn, start), exitInRun(row, start)]
    if (entry !== null && (!first || entry < first.minute)) first = { minute: entry, code: shiftIn?.code ?? '' }
    if (exit !== null && (!last || exit > last.minute)) last = { minute: exit, code: shiftOut?.code ?? '' }
  }
  return { in: first?.code ?? '', out: last?.code ?? '' }
}
