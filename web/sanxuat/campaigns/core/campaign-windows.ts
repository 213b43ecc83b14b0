// The shifts of the coagulum line around a production day. Unlike rolling, a time may lie in none.
import type { ShiftEntry } from '#records/shift-schedules'
import { addDays, minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'

export interface CampaignWindow {
  code: string
  name: string
  /** '' when the plan names none. */
  crew: string
  /** Absolute minutes; the end does not belong to it. */
  startAbs: number
  endAbs: number
}

/** The production days whose shifts may stand beside the times of one. */
export const windowDays = (day: string) => [-2, -1, 0, 1, 2].map((days) => addDays(day, days))

/** By their start. `plans`: shifts by the production day, on which they end. */
export function campaignWindows(plans: ReadonlyMap<string, readonly ShiftEntry[]>): CampaignWindow[] {
  const windows = new Map<string, CampaignWindow>()
  for (const [day, shifts] of plans)
    for (const { code, name, crew = '', startTime, endTime, openEnded } of shifts) {
      const start = minutesOf(startTime)
      if (start === null) continue
      const end = openEnded ? null : minutesOf(endTime)
      const duration = end === null ? DAY_MINUTES : end - start + (end < start ? DAY_MINUTES : 0)
      const endAbs = dayNumber(day) * DAY_MINUTES + (end ?? start)
      const window = { code, name: name || code, crew, startAbs: endAbs - duration, endAbs }
      const same = `${code}|${window.startAbs}|${endAbs}`
      if (!windows.has(same)) windows.set(same, window)
    }
  return [...windows.values()].sort((a, b) => a.startAbs - b.startAbs)
}
