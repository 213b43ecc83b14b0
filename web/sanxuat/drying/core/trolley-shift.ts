// The production day and shift of a trolley's bales: those in which it leaves the oven, and a shift counts for the day
// on which it ends.
import { minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { momentOf, planDays, type ShiftPlans } from '#sanxuat/shifts/core/moments'

export interface ExitShift {
  date: string
  /** Code of the shift; '' when none of the plan was running. */
  ca: string
}

/** When a trolley left as an absolute minute. The times of a sheet begin with the lighting of the oven. */
export const absoluteExitMinute = (day: string, exit: number, ovenStart: number | null) =>
  dayNumber(day) * DAY_MINUTES + exit + (ovenStart !== null && exit < ovenStart ? DAY_MINUTES : 0)

export function exitShift(absolute: number, plans: ShiftPlans): ExitShift {
  const found = momentOf(absolute, plans)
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
  let { shift, day: endDay } = momentOf(absolute, plans) ?? { shift: undefined, day: days[0] }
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
