// The shifts that roll the troughs of one day of coagulation, the shift behind a typed time, and how a shift is shown.
//
//   const windows = rollingWindows('2026-03-08', plans)  // plans: the line's shifts that begin on the 8th and on the 9th
//   windowOf(windows, '04:50')                           // → the window of SX-3: its code, crew, start
//   shiftColours('SX-3')                                 // → { color, bg, number }
//
// On the factory page the windows of a line are read and kept by `sanxuat/processing/shift-windows`.
import type { ShiftEntry } from '#records/shift-schedules'
import { addDays, minutesOf } from '#utils/dates'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { isPlanned, shiftAt, type ShiftWindow, windowAt } from '#sanxuat/shifts/core/shifts'

/** Days before yesterday whose troughs may still wait for rolling. */
export const LOOK_BACK_DAYS = 5
/** The same for the sheets that crumbing asks for: what was rolled today coagulated yesterday or on one of these days. */
const SPILL_DAYS = LOOK_BACK_DAYS
/** A drying trolley whose entry lies further from its sheet's day did not come from it. */
export const STRAY_DAYS = LOOK_BACK_DAYS + 2
/** The first shift may begin to roll before its time, minutes. */
export const EARLY_START = 60

const longAgo = (day: string, days: number) => Array.from({ length: days }, (_, at) => addDays(day, -2 - at))

/** Days of coagulation, newest first, whose troughs may still be rolled on `day`; yesterday's is not among them. */
export const lookBackDays = (day: string) => (day ? longAgo(day, LOOK_BACK_DAYS) : [])

/** Days of coagulation whose sheets may count for `day`, newest first: at most ten, for one query. */
export const spillDays = (day: string) => (day ? [addDays(day, -1), ...longAgo(day, SPILL_DAYS)] : [])

export interface RollingWindow extends ShiftWindow {
  name: string
  /** '' when the plan names none. */
  crew: string
  /** 1: it begins on the day after coagulation. */
  dayOffset: 0 | 1
  startDate: string
  startTime: string
  endTime: string
  openEnded: boolean
}

/** The first whole number in a shift's code; null without one. */
const shiftNumber = (code: string | null | undefined) => {
  const [number] = /\d+/.exec(code ?? '') ?? []
  return number === undefined ? null : Number(number)
}

/** By their start. `own` begin on the day of coagulation, `next` on the day after it; either may serve other batches. */
export function rollingWindows(
  day: string,
  { own, next }: { own: readonly ShiftEntry[]; next: readonly ShiftEntry[] },
): RollingWindow[] {
  const serving = [
    ...own.filter(({ coagDate }) => !coagDate || coagDate === day).map((shift) => ({ shift, dayOffset: 0 as const })),
    ...next.filter(({ coagDate }) => coagDate === day).map((shift) => ({ shift, dayOffset: 1 as const })),
  ]
  return serving
    .flatMap(({ shift, dayOffset }): RollingWindow[] => {
      const start = minutesOf(shift.startTime)
      if (!isPlanned(shift) || start === null) return []
      const { code, name, crew = '', startTime, endTime = '', openEnded = false } = shift
      const absStart = dayOffset * DAY_MINUTES + start - (shiftNumber(code) === 1 ? EARLY_START : 0)
      const startDate = addDays(day, dayOffset)
      return [{ code, name: name || code, crew, dayOffset, startDate, startTime, endTime, openEnded, absStart }]
    })
    .sort((a, b) => a.absStart - b.absStart)
}

/**
 * The window in which a typed time lies; undefined without windows, and for what is no whole time. The hour before the
 * first shift is also the last one of the night shift: it belongs to that where the night shift is one of `shifts`, which
 * are those of the sheet that holds the time and of the person who types it.
 */
export function windowOf(
  windows: readonly RollingWindow[] | null | undefined,
  time: string | null | undefined,
  shifts: readonly (string | null | undefined)[] = [],
): RollingWindow | undefined {
  if (minutesOf(time) === null) return undefined
  const planned = shiftAt(time, windows)?.code
  const code = planned && shifts.includes(planned) ? planned : windowAt(windows, time)
  return windows?.find((window) => window.code === code)
}

/** By the number of the shift: 5 looks like 1 again, and so does a code without a number. */
const colours = [
  { color: 'var(--k-ca1)', bg: 'var(--k-ca1-soft)' },
  { color: 'var(--k-ca2)', bg: 'var(--k-ca2-soft)' },
  { color: 'var(--k-ca3)', bg: 'var(--k-ca3-soft)' },
  { color: 'var(--k-ca4)', bg: 'var(--k-ca4-soft)' },
] as const

export function shiftColours(code: string | null | undefined) {
  const number = shiftNumber(code) ?? 1
  return { ...colours[(Math.max(number, 1) - 1) % colours.length]!, number }
}
