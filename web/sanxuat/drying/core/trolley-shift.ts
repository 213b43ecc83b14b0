// The production day and shift of a trolley's bales: those in which it leaves the oven, and a shift counts for the day
// on which it ends.
import type { ShiftEntry } from '#records/shift-schedules'
import { minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber, dayOfNumber } from '#sanxuat/core/clock'

export interface ExitShift {
  date: string
  /** Code of the shift; '' when none of the plan was running. */
  ca: string
}

/** When a trolley left as an absolute minute. The times of a sheet begin with the lighting of the oven. */
export const exitMinute = (day: string, exit: number, ovenStart: number | null) =>
  dayNumber(day) * DAY_MINUTES + exit + (ovenStart !== null && exit < ovenStart ? DAY_MINUTES : 0)

/** The two days whose plans may hold the shift of an exit, in the order in which they are asked. */
export function planDays(absolute: number) {
  const day = Math.floor(absolute / DAY_MINUTES)
  return [dayOfNumber(day), dayOfNumber(day - 1)] as const
}

/** The shifts by the day on which they begin. */
export type ShiftPlans = ReadonlyMap<string, readonly ShiftEntry[]>

/** The shift that was running, and the production day that it counts for. */
function running(absolute: number, plans: ShiftPlans): { shift: ShiftEntry; day: string } | undefined {
  const days = planDays(absolute)
  for (const day of days)
    for (const shift of plans.get(day) ?? []) {
      const { startTime, endTime, openEnded } = shift
      const start = minutesOf(startTime)
      if (start === null) continue
      const midnight = dayNumber(day) * DAY_MINUTES
      const fixed = openEnded ? null : minutesOf(endTime)
      const end = midnight + (fixed ?? start) + (fixed === null || fixed <= start ? DAY_MINUTES : 0)
      if (absolute < midnight + start || absolute >= end) continue
      return { shift, day: fixed === null ? days[0] : dayOfNumber((end - 1) / DAY_MINUTES) }
    }
  return undefined
}

export function exitShift(absolute: number, plans: ShiftPlans): ExitShift {
  const found = running(absolute, plans)
  return found ? { date: found.day, ca: found.shift.code || '' } : { date: planDays(absolute)[0], ca: '' }
}

/** Who presses the bales of a trolley. */
export interface PressingShift {
  /** '' when neither day has a plan. */
  code: string
  crew: string
  /** Of the exit, and the production day: that on which the shift ends. */
  day: string
  endDay: string
}

/** The shift that was running; between two shifts the one before works on. */
export function pressingShift(absolute: number, plans: ShiftPlans): PressingShift {
  const days = planDays(absolute)
  let { shift, day: endDay } = running(absolute, plans) ?? { shift: undefined, day: days[0] }
  let latest = -Infinity
  if (!shift)
    for (const day of days)
      for (const one of plans.get(day) ?? []) {
        const begun = dayNumber(day) * DAY_MINUTES + (minutesOf(one.startTime) ?? Infinity)
        if (begun > absolute || begun <= latest) continue
        latest = begun
        shift = one
      }
  return { code: shift?.code || '', crew: shift?.crew || '', day: days[0], endDay }
}

/** The day with most votes; of equal ones that which had them first. */
export function mostFrequent(days: readonly string[]): string | null {
  const votes = new Map<string, number>()
  let best: string | null = null
  for (const day of days) {
    const count = (votes.get(day) ?? 0) + 1
    votes.set(day, count)
    if (best === null || count > votes.get(best)!) best = day
  }
  return best
}
