// The daily DRC of the field latex that the factories accepted from each unit, and what stands out in it.
import { round } from '#utils/numbers'
import { average, standardDeviation, type DrcDays } from './company-report'

/** A field that taps and collects well stays above it. */
const LOW_DRC = 25
/** Percentage points between the halves of a period. */
const LEAST_TREND = 0.5

export interface DrcSeries {
  label: string
  /** By day; null without field latex. */
  values: (number | null)[]
}

export function drcSeries(drc: DrcDays, days: readonly string[], unit: string, label: string): DrcSeries {
  return {
    label,
    values: days.map((day) => {
      const sums = drc[day]?.[unit]
      return sums?.mn ? round((sums.qk / sums.mn) * 100, 2) : null
    }),
  }
}

export interface UnitDrc {
  label: string
  avg: number
  max: number
  min: number
  sd: number
  /** Mean of the later half of the values minus that of the earlier half. */
  trend: number
}

function statistics({ label, values }: DrcSeries): UnitDrc[] {
  const known = values.filter((value) => value !== null)
  if (!known.length) return []
  const half = Math.floor(known.length / 2)
  const trend = half ? average(known.slice(half)) - average(known.slice(0, half)) : 0
  return [
    {
      label,
      trend,
      avg: average(known),
      max: Math.max(...known),
      min: Math.min(...known),
      sd: standardDeviation(known),
    },
  ]
}

/** Nothing when no unit has a value. Of equal ones the first counts. */
export function judgeDrc(series: readonly DrcSeries[], days: readonly string[]) {
  const units = series.flatMap(statistics)
  if (!units.length) return undefined
  const most = (of: (unit: UnitDrc) => number) => units.reduce((best, unit) => (of(unit) > of(best) ? unit : best))
  return {
    average: average(units.map(({ avg }) => avg)),
    best: most(({ avg }) => avg),
    weakest: most(({ avg }) => -avg),
    steadiest: most(({ sd }) => -sd),
    mostVolatile: most(({ sd }) => sd),
    rising: units.filter(({ trend }) => trend > LEAST_TREND),
    falling: units.filter(({ trend }) => trend < -LEAST_TREND),
    low: days.flatMap((day, at) =>
      series.flatMap(({ label, values }) => {
        const drc = values[at] ?? 0
        return drc > 0 && drc < LOW_DRC ? [{ label, day, drc }] : []
      }),
    ),
  }
}
