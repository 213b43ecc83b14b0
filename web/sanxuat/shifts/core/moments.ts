// Times are typed by the clock alone. To which moment they belong, and which shift of which plan runs then, is told here:
// clock times themselves have no order, as 06:00 ends the night that began at 22:00.
import type { ShiftEntry } from '#records/shift-schedules'
import { minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber, dayOfNumber } from '#sanxuat/core/clock'

/** The shifts of a line by the day on which they begin. */
export type ShiftPlans = ReadonlyMap<string, readonly ShiftEntry[]>

/** The first absolute minute with this clock time, not before another one. */
export const onOrAfter = (minute: number, first: number) =>
  minute + DAY_MINUTES * Math.ceil((first - minute) / DAY_MINUTES)

/** The two days whose plans may hold the shift of a moment, in the order in which they are asked. */
export function planDays(absolute: number) {
  const day = Math.floor(absolute / DAY_MINUTES)
  return [dayOfNumber(day), dayOfNumber(day - 1)] as const
}

/** In minutes since the midnight before the shift; null for one that works until the latex is used up. */
export function shiftEnd({
  startTime,
  endTime,
  openEnded,
}: Pick<ShiftEntry, 'startTime' | 'endTime' | 'openEnded'>): number | null {
  const [start, end] = [minutesOf(startTime), openEnded ? null : minutesOf(endTime)]
  return end === null ? null : end + (start !== null && end <= start ? DAY_MINUTES : 0)
}

/** The shift that closes a day's plan. */
export function lastShift(plan: readonly ShiftEntry[]): ShiftEntry | undefined {
  const end = (shift: ShiftEntry) => (shift.openEnded ? Infinity : (shiftEnd(shift) ?? -1))
  return plan
    .filter(({ active }) => active !== false)
    .reduce<ShiftEntry | undefined>((last, one) => (last && end(last) > end(one) ? last : one), undefined)
}

export interface Moment {
  shift: ShiftEntry
  /** The day whose plan has the shift: it begins then. */
  planned: string
  /** The production day: the shift ends then. An open-ended one works for the day that it is. */
  day: string
}

/** What runs at an absolute minute; undefined between two shifts, and without a plan. */
export function momentOf(absolute: number, plans: ShiftPlans): Moment | undefined {
  const [today] = planDays(absolute)
  for (const planned of planDays(absolute)) {
    const midnight = dayNumber(planned) * DAY_MINUTES
    const running = (plans.get(planned) ?? []).filter((shift) => {
      const start = minutesOf(shift.startTime) ?? Infinity
      return midnight + start <= absolute && absolute < midnight + (shiftEnd(shift) ?? start + DAY_MINUTES)
    })
    // Who works until the latex is used up has ended when another shift has begun.
    const shift = running.find((one) => shiftEnd(one) !== null) ?? running[0]
    const end = shift && shiftEnd(shift)
    if (shift) return { shift, planned, day: end == null ? today : dayOfNumber((midnight + end - 1) / DAY_MINUTES) }
  }
  return undefined
}
