// The clock of the coagulum line. A production day is the day on which its shifts end, so it begins in the evening before: a
// time that is typed for it may lie on either of two days. Minutes are absolute, days are numbers (see `clock`).
import type { ShiftEntry } from '#records/shift-schedules'
import { minutesOf, showMinutes } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import type { CampaignWindow } from './campaign-windows'

type Windows = readonly CampaignWindow[]

const dayOfMinute = (minute: number) => Math.floor(minute / DAY_MINUTES)
const dayOfWindow = ({ endAbs }: CampaignWindow) => dayOfMinute(endAbs - 1)

/** When the first shift of a production day begins; null without one. */
const firstMinute = (windows: Windows, day: number): number | null =>
  windows.find((window) => dayOfWindow(window) === day)?.startAbs ?? null

/** Where a time lies that is typed for a production day. `minute`: of the day. */
export function typedMinute(windows: Windows, day: number, minute: number): number {
  const start = firstMinute(windows, day)
  const evening = start !== null && dayOfMinute(start) < day && minute >= start % DAY_MINUTES
  return (evening ? day - 1 : day) * DAY_MINUTES + minute
}

/** The production day of a moment; outside the shifts that of the calendar. */
export function productionDayAt(windows: Windows, minute: number): number {
  const window = windows.find(({ startAbs, endAbs }) => startAbs <= minute && minute < endAbs)
  return window ? dayOfWindow(window) : dayOfMinute(minute)
}

export interface NearShift {
  window: CampaignWindow
  /** False: the oven was warming up or cooling down beside the shift. */
  exact: boolean
}

/** The shift of a moment, else the nearest one of its calendar day; undefined for a day without shifts. */
export function shiftNear(windows: Windows, minute: number): NearShift | undefined {
  const day = dayOfMinute(minute)
  let near: CampaignWindow | undefined
  let least = Infinity
  for (const window of windows) {
    const { startAbs, endAbs } = window
    if (startAbs <= minute && minute < endAbs) return { window, exact: true }
    if (dayOfMinute(startAbs) !== day && dayOfWindow(window) !== day) continue
    const distance = startAbs > minute ? startAbs - minute : minute - endAbs + 1
    if (distance >= least) continue
    least = distance
    near = window
  }
  return near && { window: near, exact: false }
}

/** A shift whose bales are counted for a production day; absolute seconds, the end does not belong to it. */
export interface CountedShift {
  code: string
  name: string
  /** '' when the plan names none. */
  crew: string
  start: string
  end: string
  a: number
  b: number
}

/** By their start. Open-ended shifts have no place here. */
export function countedShifts(day: string, shifts: readonly ShiftEntry[]): CountedShift[] {
  const found = new Map<string, CountedShift>()
  for (const { code, name, crew = '', startTime, endTime = '', openEnded } of shifts) {
    const [start, end] = [minutesOf(startTime), openEnded ? null : minutesOf(endTime)]
    if (!code || start === null || end === null) continue
    const b = (dayNumber(day) * DAY_MINUTES + end) * 60
    const a = b - (end - start + (end <= start ? DAY_MINUTES : 0)) * 60
    const shift = { code, name: name || code, crew, start: startTime.slice(0, 5), end: endTime.slice(0, 5), a, b }
    found.set(`${code}|${a}|${b}`, shift)
  }
  return [...found.values()].sort((one, other) => one.a - other.a)
}

/** The oven is lit so long before the first trolley, and goes off so long after the last one, minutes. */
export const WARM_UP = 20

export interface OvenDay {
  ovenStartTime: string
  ovenReadyTime: string
  productionEndTime: string
  ovenShutdownTime: string
}

/** The oven's day by the shifts of a production day; null where none has a time. */
export function ovenDayOf(shifts: readonly Pick<ShiftEntry, 'startTime' | 'endTime'>[]): OvenDay | null {
  let [first, last] = [Infinity, -Infinity]
  for (const { startTime, endTime } of shifts) {
    const start = minutesOf(startTime)
    if (start === null) continue
    const end = minutesOf(endTime) ?? start
    first = Math.min(first, end < start ? start - DAY_MINUTES : start)
    last = Math.max(last, end)
  }
  if (first === Infinity) return null
  return {
    ovenStartTime: showMinutes(first - WARM_UP),
    ovenReadyTime: showMinutes(first),
    productionEndTime: showMinutes(last),
    ovenShutdownTime: showMinutes(last + WARM_UP),
  }
}
