// The shifts whose times stand beside the entries and exits of a drying table. Unlike rolling, a time may lie in none.
import type { ShiftEntry } from '#records/shift-schedules'
import { addDays, minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'

export interface DryingWindow {
  code: string
  name: string
  /** '' when the plan names none. */
  crew: string
  /** Absolute minutes; the end does not belong to it. */
  startAbs: number
  endAbs: number
}

/** The days whose plans may hold shifts for the trolleys of a sheet; `anchor` is its day of coagulation. */
export const windowDays = (anchor: string) => [-2, -1, 0, 1, 2].map((days) => addDays(anchor, days))

/**
 * By their start, those that work the latex of the anchor day. `plans`: shifts by the day in whose plan they stand; on the
 * coagulum line that is the production day, on which they end, and all of them count.
 */
export function dryingWindows(
  anchor: string,
  plans: ReadonlyMap<string, readonly ShiftEntry[]>,
  { coagulum = false }: { coagulum?: boolean } = {},
): DryingWindow[] {
  const windows = new Map<string, DryingWindow>()
  for (const [day, shifts] of plans)
    for (const { code, name, crew = '', startTime, endTime, openEnded, coagDate } of shifts) {
      const start = minutesOf(startTime)
      if (start === null || (!coagulum && coagDate && coagDate !== anchor)) continue
      const end = openEnded ? null : minutesOf(endTime)
      const duration = end === null ? DAY_MINUTES : end - start + (end < start ? DAY_MINUTES : 0)
      const midnight = dayNumber(day) * DAY_MINUTES
      const startAbs = coagulum ? midnight + (end ?? start) - duration : midnight + start
      const window = { code, name: name || code, crew, startAbs, endAbs: startAbs + duration }
      const same = `${code}|${startAbs}|${window.endAbs}`
      if (!windows.has(same)) windows.set(same, window)
    }
  return [...windows.values()].sort((a, b) => a.startAbs - b.startAbs)
}

/** The shift that covers a time of the day, before others one with a crew. Undefined for none. */
export function shiftOfClock(windows: readonly DryingWindow[], time: string): DryingWindow | undefined {
  const minute = minutesOf(time)
  if (minute === null) return undefined
  const covering = windows.filter(({ startAbs, endAbs }) => {
    const [start, end] = [startAbs % DAY_MINUTES, endAbs % DAY_MINUTES]
    return start === end || (start < end ? start <= minute && minute < end : minute >= start || minute < end)
  })
  return covering.find(({ crew }) => crew) ?? covering[0]
}
