// Days and times on one running count, so that shifts, dryings and campaigns may pass midnight.
import { addDays, isDay, minutesOf, showMinutes } from '#utils/dates'

export const DAY_MINUTES = 1440
const DAY = 86_400_000

/** Whole days since 1970; NaN for what is no day. Times 1440 plus the minute of the day: an absolute minute. */
export const dayNumber = (day: string | null | undefined) => (isDay(day) ? Date.parse(day) / DAY : Number.NaN)

/** `YYYY-MM-DD`; '' for no number. */
export const dayOfNumber = (number: number) => addDays('1970-01-01', Math.floor(number))

/** Second of the day of `HH:MM` or `HH:MM:SS`; null for what is no time. */
export function secondsOf(time: string | null | undefined): number | null {
  const minutes = minutesOf(time)
  const seconds = +(/:\d{2}:(\d{2})\s*$/.exec(time ?? '')?.[1] ?? 0)
  return minutes === null || seconds > 59 ? null : minutes * 60 + seconds
}

/** So many minutes later, or earlier, by the clock; '' for no time. */
export function timeAfter(time: string, minutes: number) {
  const start = minutesOf(time)
  return start === null ? '' : showMinutes(start + minutes)
}

/** So many minutes a clock on the wall may be ahead: nobody is asked about times that have not come yet for less. */
export const CLOCK_TOLERANCE = 120
