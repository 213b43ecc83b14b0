// The temperature log of a drying oven with its two burners, and how long trolleys were heated.
import type { DryingStage, TemperatureRow } from '#records/line-records'
import { minutesOf, showMinutes } from '#utils/dates'
import { mean, round } from '#utils/numbers'
import { DAY_MINUTES } from '#sanxuat/core/clock'

export interface Temperatures {
  b1: number | null
  b2: number | null
}
/** `mins` may reach past midnight. */
export interface TemperaturePoint extends Temperatures {
  time: string
  mins: number
}
type Points = readonly TemperaturePoint[] | null | undefined

/** Readings further away than this say nothing about a moment. */
const NEAR_MINUTES = 15
const UNKNOWN: Temperatures = { b1: null, b2: null }
const byTime = (a: TemperaturePoint, b: TemperaturePoint) => a.mins - b.mins

/** When a row begins, and what it says of the burners: older rows have other names for both. */
export const readingStart = ({ from, time }: TemperatureRow) => from ?? time ?? ''
export const burnersOf = ({ burner1, b1, burner2, b2 }: TemperatureRow): Temperatures => ({
  b1: burner1 ?? b1 ?? null,
  b2: burner2 ?? b2 ?? null,
})

/** Each row gives a point where it begins and one where it ends; an end that is not after its start lies on the next day. */
export function temperaturePoints(rows: readonly TemperatureRow[] | null | undefined): TemperaturePoint[] {
  const points: TemperaturePoint[] = []
  for (const row of rows ?? []) {
    const time = readingStart(row)
    const mins = minutesOf(time)
    if (mins === null) continue
    const readings = burnersOf(row)
    points.push({ time, mins, ...readings })
    const end = minutesOf(row.to)
    if (end !== null) points.push({ time: row.to!, mins: end + (end <= mins ? DAY_MINUTES : 0), ...readings })
  }
  return points.sort(byTime)
}

export function nearestIndex(points: Points, minute: number | null | undefined): number | null {
  if (!points?.length || minute === null || minute === undefined) return null
  const away = points.map(({ mins }) => Math.abs(mins - minute))
  return away.indexOf(Math.min(...away))
}

export function nearestTemperatures(points: Points, minute: number): Temperatures {
  const at = nearestIndex(points, minute)
  const point = at === null ? undefined : points![at]
  return point && Math.abs(point.mins - minute) <= NEAR_MINUTES ? { b1: point.b1, b2: point.b2 } : UNKNOWN
}

/** Both ends of the window belong to it. */
export function burnerStatistics(points: Points, from: number, to: number) {
  const inside = (points ?? []).filter(({ mins }) => from <= mins && mins <= to)
  const statistics = (burner: 'b1' | 'b2') => {
    const readings = inside.map((point) => point[burner]).filter((reading) => reading !== null)
    const average = mean(readings)
    return average === null ? [null, null] : [round(average, 1), Math.max(...readings)]
  }
  const [[avgB1, maxB1], [avgB2, maxB2]] = [statistics('b1'), statistics('b2')]
  return { avgB1: avgB1!, maxB1: maxB1!, avgB2: avgB2!, maxB2: maxB2! } as Record<
    'avgB1' | 'maxB1' | 'avgB2' | 'maxB2',
    number | null
  >
}

/** The points of a window, with one at its beginning and one at its end. */
export function temperatureTimeline(points: Points, from: number, to: number): TemperaturePoint[] {
  if (!points?.length) return []
  const known = new Map<number, Temperatures>()
  for (const { mins, b1, b2 } of points) if (from <= mins && mins <= to) known.set(mins, { b1, b2 })
  const minutes = new Set([from, ...known.keys(), to])
  if (minutes.size < 2) {
    minutes.clear()
    for (let minute = Math.floor(from / 10) * 10; minute <= Math.ceil(to / 10) * 10; minute += 10) minutes.add(minute)
  }
  return [...minutes]
    .map((mins) => ({ time: showMinutes(mins), mins, ...(known.get(mins) ?? nearestTemperatures(points, mins)) }))
    .sort(byTime)
}

/** What the burners stood at: each reading holds until the next one, nothing before the first and after the last. */
export function temperatureSteps(points: Points, from: number | null, to: number | null): TemperaturePoint[] {
  if (!points?.length || from === null || to === null || !(to > from)) return []
  const [first, last] = [points[0]!.mins, points.at(-1)!.mins]
  const at = (minute: number, burner: 'b1' | 'b2') => {
    if (minute < first || minute > last) return null
    return points.filter((point) => point.mins <= minute && point[burner] !== null).at(-1)?.[burner] ?? null
  }
  const minutes = new Set([from, ...points.map(({ mins }) => mins).filter((mins) => from < mins && mins < to), to])
  return [...minutes]
    .map((mins) => ({ mins, time: showMinutes(mins), b1: at(mins, 'b1'), b2: at(mins, 'b2') }))
    .filter(({ b1, b2 }) => b1 !== null || b2 !== null)
    .sort(byTime)
}

export interface HeatSummary {
  /** Trolleys that entered before the oven was at its temperature, and that were inside when the burners went off. */
  warmupCount: number
  shutdownCount: number
  /** Shortest and longest heating in minutes. */
  minHeat: number | null
  maxHeat: number | null
}

/** Heating of the trolleys of a saved drying stage; the oven may burn over midnight. */
export function heatSummary(stage: DryingStage | null | undefined): HeatSummary {
  const summary: HeatSummary = { warmupCount: 0, shutdownCount: 0, minHeat: null, maxHeat: null }
  const start = minutesOf(stage?.ovenStartTime)
  /** The first such time at or after another one. */
  const after = (time: number | null, earlier: number | null) =>
    time !== null && earlier !== null && time < earlier ? time + DAY_MINUTES : time
  const ready = after(minutesOf(stage?.ovenReadyTime), start)
  const shutdown = after(minutesOf(stage?.ovenShutdownTime), start)
  const heats: number[] = []
  for (const trolley of stage?.trolleyDrying ?? stage?.params?.trolleyDrying ?? []) {
    let entry = minutesOf(trolley.timeIn)
    if (entry === null) continue
    // Shortly before the burners were lit it waited inside; half a day before is the morning after.
    if (start !== null && start - entry > DAY_MINUTES / 2) entry += DAY_MINUTES
    let exit = minutesOf(trolley.timeOut)
    while (exit !== null && exit < entry) exit += DAY_MINUTES
    if (ready !== null && entry < ready) summary.warmupCount++
    if (shutdown !== null && (exit === null || exit > shutdown)) summary.shutdownCount++
    const [from, to] = [Math.max(entry, start ?? entry), exit ?? shutdown]
    if (to !== null && to >= from) heats.push(to - from)
  }
  if (heats.length) Object.assign(summary, { minHeat: Math.min(...heats), maxHeat: Math.max(...heats) })
  return summary
}
