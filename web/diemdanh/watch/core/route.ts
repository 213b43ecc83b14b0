// The way of one person on one day: stretches, stops, times along it, its length, and how it is played back.
import { metresBetween, type Point } from '#utils/map/geo'
import { JUMP, LOST_SIGNAL, STANDSTILL } from '#diemdanh/watch/constants'

export interface RoutePoint extends Point {
  /** Milliseconds. */
  time: number
  /** Metres. */
  accuracy: number
  /** Kept on the device without a network, and sent later. */
  synced: boolean
}

const HALF_HOUR = 1_800_000

/** Who stands still reports nothing: only who is far away after a silence had lost the signal. */
export function segmentsOf(points: readonly RoutePoint[]): RoutePoint[][] {
  const segments: RoutePoint[][] = []
  let before: RoutePoint | undefined
  for (const point of points) {
    const lost =
      before && point.time - before.time > LOST_SIGNAL.ms && metresBetween(before, point) > LOST_SIGNAL.metres
    if (!before || lost) segments.push([])
    segments.at(-1)!.push(point)
    before = point
  }
  return segments
}

export interface Gap {
  from: RoutePoint
  to: RoutePoint
  minutes: number
}

export interface Drawing {
  lines: RoutePoint[][]
  gaps: Gap[]
  start?: { at: RoutePoint; count: number }
  end?: RoutePoint
}

/** What is drawn of the stretches: one point alone is no line, and nothing leads into it. */
export function drawingOf(segments: readonly RoutePoint[][]): Drawing {
  const drawing: Drawing = { lines: [], gaps: [] }
  segments.forEach((segment, at) => {
    if (segment.length < 2) return
    const [first, last, from] = [segment[0]!, segment.at(-1)!, segments[at - 1]?.at(-1)]
    if (from) drawing.gaps.push({ from, to: first, minutes: Math.round((first.time - from.time) / 60_000) })
    drawing.lines.push(segment)
    if (!at) drawing.start = { at: first, count: segment.length }
    if (at === segments.length - 1) drawing.end = last
  })
  return drawing
}

/** Places where the person stayed near the first point of a run. */
export function stopsOf(points: readonly RoutePoint[]) {
  const stops: { at: RoutePoint; until: RoutePoint; minutes: number }[] = []
  for (let first = 0; first < points.length;) {
    const anchor = points[first]!
    let last = first
    while (last + 1 < points.length && metresBetween(anchor, points[last + 1]!) <= STANDSTILL.metres) last++
    const until = points[last]!
    const lasted = until.time - anchor.time
    if (lasted >= STANDSTILL.ms) {
      stops.push({ at: anchor, until, minutes: Math.round(lasted / 60_000) })
      first = last + 1
    } else first++
  }
  return stops
}

/** The points that carry their time: one every half hour, never the first or the last. */
export function halfHours(points: readonly RoutePoint[]) {
  let last = points[0]?.time ?? 0
  return points.slice(1, -1).filter(({ time }) => {
    if (time - last < HALF_HOUR) return false
    last = time
    return true
  })
}

export interface RouteSummary {
  /** Points; 0 for no way at all. */
  diem: number
  tu?: number
  den?: number
  km: number
  /** How often the signal was lost. */
  mat: number
}

/**
 * Tells of each place of a way how many metres it adds. None while it may be the same one: a telephone that lies still
 * reports places all around itself.
 */
export function pacer() {
  let last: (Point & { accuracy?: number }) | undefined
  return (next: Point & { accuracy?: number }) => {
    const [sure, unsure] = [last?.accuracy ?? 0, next.accuracy ?? 0]
    const metres = last ? metresBetween(last, next) : 0
    const isAway = metres > Math.max(sure, unsure)
    if (!last || isAway || unsure < sure) last = next
    return isAway ? metres : 0
  }
}

export function summaryOf(points: readonly RoutePoint[], { lines, gaps }: Drawing): RouteSummary {
  let metres = 0
  for (const line of lines) {
    const pace = pacer()
    for (const point of line) metres += pace(point)
  }
  return { diem: points.length, tu: points[0]?.time, den: points.at(-1)?.time, km: metres / 1000, mat: gaps.length }
}

/** What a live point is to the one before it. */
export function stepTo(last: (Point & { time: number }) | undefined, next: Point & { time: number }) {
  if (!last) return 'first'
  if (next.time <= last.time) return 'old'
  return next.time - last.time > JUMP.ms || metresBetween(last, next) > JUMP.metres ? 'jump' : 'next'
}

// ---- playing back

export const TICK = 100
const MAX_POINTS = 1500

/** The point reached after one tick at this many times the real speed; a gap is crossed at once. */
export function nextPlayed(points: readonly RoutePoint[], at: number, speed: number) {
  const target = (points[at]?.time ?? 0) + speed * TICK
  let next = at
  while (next + 1 < points.length && points[next + 1]!.time <= target) next++
  return next === at ? Math.min(at + 1, points.length - 1) : next
}

/** The way up to a point, thinned out where it is long. */
export function trailTo(points: readonly RoutePoint[], at: number) {
  const step = Math.max(1, Math.ceil((at + 1) / MAX_POINTS))
  const trail = points.slice(0, at + 1).filter((_, one) => one % step === 0)
  if (at % step) trail.push(points[at]!)
  return trail
}
