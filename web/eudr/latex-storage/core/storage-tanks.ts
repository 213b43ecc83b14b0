// Storage tanks of centrifuged latex: their cycles, and what the fills from feeder tanks add up to.
import type { Tank } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import { addDays } from '#utils/dates'
import { round } from '#utils/numbers'
import { union } from '#eudr/blending/core/tanks'

export type DailyFill = NonNullable<FinishedLot['dailyFills']>[number]

/** The next filling of a tank in the year; deleted cycles give their number back only from the end. */
export const nextCycle = (tanks: readonly FinishedLot[], tankNo: number | string, year: number) =>
  tanks.reduce(
    (most, tank) =>
      String(tank.tankNo) === String(tankNo) && Number(tank.binYear ?? year) === year
        ? Math.max(most, Number(tank.cycle) || 1)
        : most,
    0,
  ) + 1

/** Day on which a feeder tank was full: nothing is drawn from it before. */
export const tooEarly = (day: string, feeder: Pick<Tank, 'date'> | undefined) =>
  !!day && !!feeder?.date && day < feeder.date
export const firstDayFrom = (feeder: Pick<Tank, 'date'>) => addDays(feeder.date, 1)

export function sumFills(fills: readonly DailyFill[], feederById: (id: string) => Tank | undefined) {
  const totalKg = round(
    fills.reduce((sum, { kg }) => sum + kg, 0),
    2,
  )
  const plotCodes = union(fills.map(({ feedingId }) => feederById(feedingId ?? '')?.plotCodes))
  const days = fills.map(({ date }) => date).sort((one, other) => (one < other ? -1 : 1))
  return { totalKg, plotCodes, first: days[0] ?? '', last: days.at(-1) ?? '' }
}
