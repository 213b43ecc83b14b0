// How the laboratory counts its intervals: calibrations, expiries and reviews fall due on the same day of a later month,
// and on the last day of a month that is shorter.
import { addMonths, isDay } from '#utils/dates'

/** The day so many months later, or earlier; '' for what is no day. The time behind a stored day does not count. */
export function congThang(day: string | null | undefined, months: number): string {
  const from = String(day ?? '').slice(0, 10)
  return isDay(from) && Number.isInteger(months) ? addMonths(from, months) : ''
}

export const congNam = (day: string | null | undefined, years: number) => congThang(day, 12 * years)
