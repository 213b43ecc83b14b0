// What the charts of an oven's run are drawn from. Minutes count from the midnight before the run was lit, so that a run
// over midnight goes on to the right, and the run of the day before lies below zero.
import type { TemperatureRow } from '#records/line-records'
import { daysBetween, minutesOf } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { burnerStatistics, readingStart, type TemperaturePoint, temperaturePoints, temperatureSteps } from './oven-log'
import { inRun, type OvenTimes, type OvenTrolley, showDuration } from './oven-run'

export interface ChartTrolley {
  trolleyNo: number
  timeIn: string
  timeOut: string | null
  inMins: number
  outMins: number | null
  /** It entered on the day before. */
  isOvernight: boolean
}

export interface OvenChart {
  tempLog: TemperaturePoint[]
  trolleys: ChartTrolley[]
  ovenStart: number | null
  ovenReady: number | null
  ovenShutdown: number | null
}

/** So long before the lighting a trolley may already wait inside, minutes; what is earlier lies on the next day. */
const WAITS_INSIDE = 180

const onRun = (minute: number, start: number | null) =>
  start !== null && minute < start - WAITS_INSIDE ? minute + DAY_MINUTES : minute

/** In the order of the run: where a row ends and another begins, the new reading comes second. */
function pointsOf({ tempLog, day }: Pick<ChartSource, 'tempLog' | 'day'>, start: number | null): TemperaturePoint[] {
  const byTime = (a: TemperaturePoint, b: TemperaturePoint) => a.mins - b.mins
  const rows = (tempLog ?? []).flatMap((row) => {
    const points = temperaturePoints([row])
    if (!points[0]) return []
    const later =
      day && row.date ? daysBetween(day, row.date) * DAY_MINUTES : onRun(points[0].mins, start) - points[0].mins
    return [points.map((point) => ({ ...point, mins: point.mins + later }))]
  })
  return rows
    .sort(([a], [b]) => byTime(a!, b!))
    .flat()
    .sort(byTime)
}

export interface ChartSource extends OvenTimes {
  tempLog?: readonly TemperatureRow[] | null
  trolleys: readonly (OvenTrolley & { trolleyNo: unknown })[]
  /** Trolleys marked as overnight entered on the day before; else they leave on the day after. */
  carried: boolean
  /** Of a campaign, whose readings name their days. */
  day?: string
}

export function ovenChart({ tempLog, trolleys, carried, day, ...times }: ChartSource): OvenChart {
  const ovenStart = minutesOf(times.ovenStartTime)
  const ovenReady = inRun(times.ovenReadyTime, ovenStart)
  const entered = trolleys.find(({ overnight }) => !overnight)?.timeIn
  const start = ovenStart ?? ovenReady ?? minutesOf(readingStart(tempLog?.[0] ?? {}) || entered)
  const dried = trolleys.flatMap((trolley): ChartTrolley[] => {
    const number = Number.parseInt(String(trolley.trolleyNo), 10)
    const [entry, exit] = [minutesOf(trolley.timeIn), minutesOf(trolley.timeOut)]
    if (!number || entry === null) return []
    const isOvernight = !!trolley.overnight && carried
    const inMins = isOvernight ? entry - DAY_MINUTES : onRun(entry, start)
    const earliest = isOvernight ? 0 : trolley.overnight ? DAY_MINUTES : inMins
    let outMins = exit
    while (outMins !== null && outMins < earliest) outMins += DAY_MINUTES
    return [
      {
        trolleyNo: number,
        timeIn: trolley.timeIn!,
        timeOut: exit === null ? null : trolley.timeOut!,
        inMins,
        outMins,
        isOvernight,
      },
    ]
  })
  const shutdown = inRun(times.ovenShutdownTime, ovenStart)
  // Nothing enters behind the shutdown: in a run of a day and more it lies on the next day, after the hour of the lighting.
  const entries = dried.flatMap(({ isOvernight, inMins }) => (isOvernight ? [] : inMins))
  const isLong =
    shutdown !== null &&
    entries.length > 0 &&
    (Math.min(...entries) > shutdown || Math.max(...entries) > shutdown + DAY_MINUTES / 2)
  return {
    ovenStart,
    ovenReady,
    ovenShutdown: isLong ? shutdown + DAY_MINUTES : shutdown,
    tempLog: pointsOf({ tempLog, day }, start),
    trolleys: dried,
  }
}

// ---- one trolley

export interface TrolleyCurve {
  from: number
  to: number
  /** Each reading holds until the next one. Empty without readings. */
  steps: TemperaturePoint[]
  /** The burners were off. */
  gap?: { from: number; to: number }
  /** "Vào: 10:05  →  Ra: 12:35  (2h 30m)" */
  info: string
  /** "ĐĐ1: TB 112°C, Max 118°C" */
  statistics: string[]
}

function statisticsOf(points: readonly TemperaturePoint[], from: number, to: number) {
  const { avgB1, maxB1, avgB2, maxB2 } = burnerStatistics(points, from, to)
  const text = (name: string, average: number | null, most: number | null) =>
    average === null ? [] : `${name}: TB ${showNumber(average)}°C, Max ${showNumber(most)}°C`
  return [text('ĐĐ1', avgB1, maxB1), text('ĐĐ2', avgB2, maxB2)].flat()
}

export function trolleyCurve({ tempLog }: OvenChart, trolley: ChartTrolley): TrolleyCurve {
  const { inMins: from, outMins, timeIn, timeOut } = trolley
  const last = outMins ?? tempLog.at(-1)?.mins ?? from
  const to = last > from ? last : from + 60
  const inside = outMins === null ? null : outMins - from
  const exit = inside === null ? '' : `  →  Ra: ${timeOut}  (${Math.floor(inside / 60)}h ${inside % 60}m)`
  return {
    from,
    to,
    steps: temperatureSteps(tempLog, from, to),
    info: `Vào: ${timeIn}${exit}`,
    statistics: statisticsOf(tempLog, from, to),
  }
}

/** The run of the day before, as it is stored. */
export type PreviousRun = (OvenTimes & { tempLog?: readonly TemperatureRow[] | null }) | null

/** In the oven when the burners went off on the day before, and when they were lit again. */
export function overnightCurve(chart: OvenChart, trolley: ChartTrolley, previous: PreviousRun): TrolleyCurve {
  const run = ovenChart({ ...previous, trolleys: [], carried: false })
  const before = run.tempLog.map((point) => ({ ...point, mins: point.mins - DAY_MINUTES }))
  const { tempLog } = chart
  const { inMins: from, outMins, timeIn, timeOut } = trolley
  const begin = chart.ovenStart ?? tempLog[0]?.mins ?? 0
  const to = Math.max(outMins ?? tempLog.at(-1)?.mins ?? begin, from + 60)
  const off = run.ovenShutdown === null ? before.at(-1)?.mins : run.ovenShutdown - DAY_MINUTES
  const end = Math.min(Math.max(off ?? from, from), begin)
  const heated = end - from + Math.max(0, to - begin)
  return {
    from,
    to,
    steps: [...temperatureSteps(before, from, end), ...temperatureSteps(tempLog, begin, to)],
    gap: end < begin ? { from: end, to: Math.min(begin, to) } : undefined,
    info: `Vào: ${timeIn} (hôm trước)${timeOut ? `  →  Ra: ${timeOut}` : ''}  (chịu nhiệt ${showDuration(heated)})`,
    statistics: statisticsOf([...before.filter(({ mins }) => mins <= end), ...tempLog], from, to),
  }
}
