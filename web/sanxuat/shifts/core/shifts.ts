// Which shift a time belongs to. A shift begins with its first minute and ends before its last; it may run past midnight.
import type { ShiftEntry, ShiftSchedule } from '#records/shift-schedules'
import { minutesOf, thisMoment, timeNow, today } from '#utils/dates'
import { onOrAfter } from './moments'

/** How an open-ended shift shows its end. */
export const UNTIL_USED_UP = 'hết mủ'

type Plan = readonly Pick<ShiftEntry, 'code' | 'name' | 'startTime' | 'endTime' | 'openEnded'>[] | null | undefined

/** Shifts that take place: not switched off, and with a start. */
export const isPlanned = (shift: Pick<ShiftEntry, 'active' | 'startTime'>) =>
  shift.active !== false && !!shift.startTime

/** A line group's shifts of a day as they are stored; older plans have one list for all groups. */
export const shiftsOfGroup = (
  plan: Pick<ShiftSchedule, 'lineSchedules' | 'shifts'> | null | undefined,
  group: string,
) => (plan?.lineSchedules ? plan.lineSchedules[group] : plan?.shifts) ?? []

/** The first shift of the plan in which the time lies. Open-ended ones end with the earliest start. */
export function shiftAt(time: string | null | undefined, plan: Plan): { code: string; name: string } | null {
  const minute = minutesOf(time)
  if (minute === null || !plan?.length) return null
  const starts = plan.map(({ startTime }) => minutesOf(startTime))
  const earliest = Math.min(...starts.filter((start) => start !== null))
  for (const [at, { code, name, endTime, openEnded }] of plan.entries()) {
    const start = starts[at] ?? null
    const end = openEnded ? earliest : minutesOf(endTime)
    if (start === null || end === null) continue
    const within = start < end ? start <= minute && minute < end : start === end || minute >= start || minute < end
    if (within) return { code, name }
  }
  return null
}

/** The latest end as a minute of the day: 22:00 goes before a night shift's 06:00. Null while a shift is open-ended. */
export function scheduleEnd(plan: Plan): number | null {
  if (!plan?.length || plan.some((shift) => shift.openEnded)) return null
  const ends = plan.map((shift) => minutesOf(shift.endTime)).filter((end) => end !== null)
  return ends.length ? Math.max(...ends) : null
}

/** A shift that rolls the latex of a day; `absStart` counts from midnight of the day of coagulation. */
export interface ShiftWindow {
  code: string
  name?: string
  crew?: string
  dayOffset?: number
  startDate?: string
  startTime?: string
  endTime?: string
  openEnded?: boolean
  absStart: number
}

/** The last window (sorted by start) that has opened by then; '' without windows or time. */
export function windowAt(windows: readonly ShiftWindow[] | null | undefined, time: string | null | undefined): string {
  const [hours, minutes] = String(time ?? '')
    .split(':')
    .map((part) => Number.parseInt(part, 10))
  const first = windows?.[0]
  if (!first || hours === undefined || minutes === undefined || Number.isNaN(hours + minutes)) return ''
  const minute = hours * 60 + minutes
  const absolute = onOrAfter(minute, first.absStart)
  let code = first.code
  for (const window of windows!) {
    if (window.absStart > absolute) break
    code = window.code
  }
  return code
}

/** Is a shift over that is listed under the day on which it ends? */
export function isShiftOver(
  day: string,
  shift: { start?: string; end?: string } | null | undefined,
  now = thisMoment(),
) {
  if (day !== today(now)) return day < today(now)
  if (!shift?.start || !shift.end || shift.end === UNTIL_USED_UP) return false
  const end = minutesOf(shift.end)
  return end !== null && minutesOf(timeNow(now))! >= end
}
