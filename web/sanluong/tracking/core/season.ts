// How far a year's yield should have come by a day: from the company's daily model, or from the shares of the months.
import type { DayWeight, YieldTracking } from '#records/yield-tracking'
import { addDays, daysBetween, lastDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { SEASON_SHARES } from '#sanluong/tracking/constants'

/** Percent by month, January first. */
export type MonthShares = readonly number[]
/** This year's shares, or the average of earlier years. */
export type Standard = 'kh' | 'bq'

const MONTHS = Array.from({ length: 12 }, (_, at) => at + 1)
const sharesOf = (year: Record<string, number> | undefined): MonthShares =>
  MONTHS.map((month) => Number(year?.[month]) || 0)

/** A model with fewer days than this is no model of a year. */
const WHOLE_MODEL = 300
export const hasDailyModel = (record: Pick<YieldTracking, 'hsLn'> | undefined) =>
  (record?.hsLn?.length ?? 0) > WHOLE_MODEL

export function monthShares(harvest: YieldTracking['mua'] = {}, year: number, standard: Standard): MonthShares {
  const own = harvest[year]
  if (standard === 'kh' && own) return sharesOf(own)
  const before = Object.keys(harvest).filter((one) => Number(one) < year)
  if (!before.length) return own ? sharesOf(own) : SEASON_SHARES
  return MONTHS.map((month) =>
    round(before.reduce((total, one) => total + (Number(harvest[one]![month]) || 0), 0) / before.length, 3),
  )
}

/** Percent of the season that has passed at the end of the day. */
export function seasonPassed(shares: MonthShares, day: string) {
  const month = Number(day.slice(5, 7))
  const before = shares.slice(0, month - 1).reduce((total, share) => total + share, 0)
  return before + (shares[month - 1]! * Number(day.slice(8))) / Number(lastDay(day.slice(0, 7)).slice(8))
}

/** The same for each of these days; the model's own reach 100 at the last of them. */
export function standardPercents(
  days: readonly string[],
  model: readonly DayWeight[] | null | undefined,
  shares: MonthShares,
) {
  if (hasDailyModel({ hsLn: (model ?? null) as DayWeight[] | null })) {
    const weights = new Map(model!.map(({ d, v }) => [d, v]))
    const total = days.reduce((sum, day) => sum + (weights.get(day) ?? 0), 0)
    let running = 0
    if (total > 0) return days.map((day) => ((running += weights.get(day) ?? 0) / total) * 100)
  }
  return days.map((day) => seasonPassed(shares, day))
}

export const runningSum = (values: readonly number[]) => {
  let total = 0
  return values.map((value) => (total += value))
}

export const daysOfYear = (year: number) =>
  Array.from({ length: daysBetween(`${year}-01-01`, `${year}-12-31`) + 1 }, (_, at) => addDays(`${year}-01-01`, at))
