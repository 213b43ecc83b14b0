// The lines of a chart of readings: thinned, on one time axis, with the limits where they can be told apart.
import { PARAM_KEYS, type ParamKey } from '#records/environment'
import { decimateSeries } from '#moitruong/core/analytics'
import { type Judge, PARAMS, plausible, type Reading } from '#moitruong/core/limits'

export interface Series {
  label: string
  color: string
  /** One parameter has one colour: its stations differ by their strokes. */
  dash?: number[]
  points: { x: string; y: number }[]
  /** The same value over the whole chart. */
  limit?: number
}

const MAX_POINTS = 600
const DASHES = [[], [8, 3], [2, 3], [12, 3, 2, 3]]

export function chartSeries(
  byTag: ReadonlyMap<string, readonly Reading[]>,
  ticked: ReadonlySet<ParamKey>,
  { THRESHOLDS }: Judge,
  nameOf: (tag: string) => string,
  most = MAX_POINTS,
): Series[] {
  const stations = [...byTag].filter(([, list]) => list.length).sort(([a], [b]) => (a < b ? -1 : 1))
  const shown = PARAM_KEYS.filter((p) => ticked.has(p))
  const lines = stations.flatMap(([tag, list], at) =>
    shown.flatMap((p): Series[] => {
      const { label, color } = PARAMS[p]
      const points = list.flatMap(({ ts, [p]: y }) => (y !== null && plausible(p, y) ? [{ x: ts, y }] : []))
      if (!points.length) return []
      const name = stations.length > 1 ? `${nameOf(tag)} · ${label}` : label
      return [{ label: name, color, dash: DASHES[at % DASHES.length], points: decimateSeries(points, most) }]
    }),
  )
  if (stations.length !== 1 || shown.length > 2) return lines
  const limits = shown.flatMap((p): Series[] => {
    const max = THRESHOLDS[p]?.max ?? null
    const { label, color } = PARAMS[p]
    return max === null ? [] : [{ label: `${label} — ngưỡng`, color, points: [], limit: max }]
  })
  return [...lines, ...limits]
}

/** One value of each series per time of the axis; null where it has none. */
export function rebuildCategoryAxis(series: readonly Series[]) {
  const times = [...new Set(series.flatMap(({ points }) => points.map(({ x }) => x)))].sort((a, b) => (a < b ? -1 : 1))
  const at = new Map(times.map((ts, index) => [ts, index]))
  const values = series.map(({ points, limit }) => {
    const line = Array<number | null>(times.length).fill(limit ?? null)
    for (const { x, y } of points) line[at.get(x)!] = y
    return line
  })
  return { labels: times.map((ts) => `${ts.slice(11)} ${ts.slice(5, 10)}`), values }
}
