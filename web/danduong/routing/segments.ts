// Tracks of colleagues as a net of their own: they are linked where their ends lie together.
import { LEARNED_REACH } from '#danduong/constants'
import { lineLength, metresApart, nearestPoint } from './geometry'
import type { LngLat } from './route'

/**
 * Joins tracks into a graph and finds the cheapest way through it. buildSegmentGraph keeps tracks
 * of at least two points and links two of them wherever their ends lie within LINK_METRES.
 * findSegmentRoute then runs Dijkstra's search over segment ends, adding up the gap to the first
 * track, the tracks, the gaps between them and the gap to the destination. Links and search
 * address a segment by its place in `segments`, not by its `id`, since skipped tracks shift the
 * places.
 */
export interface Segment {
  /** Its place in the list that came in. */
  id: number
  coords: LngLat[]
  start: LngLat
  end: LngLat
  dist: number
}
type End = 'start' | 'end'
export interface SegmentLink {
  /** The other segment's place in `segments`. */
  seg: number
  /** Which end of this one meets which of the other. */
  type: `${End}-${End}`
  /** Metres between the ends. */
  dist: number
}
export interface SegmentGraph {
  segments: Segment[]
  adj: Record<number, SegmentLink[]>
}

const LINK_METRES = 50
const FAR_DEGREES = 0.001

export function buildSegmentGraph(cloudRoutes: { coordinates?: LngLat[] | null }[]): SegmentGraph {
  const segments = cloudRoutes.flatMap(({ coordinates: coords }, id): Segment[] =>
    coords && coords.length >= 2
      ? [{ id, coords, start: coords[0]!, end: coords.at(-1)!, dist: lineLength(coords) }]
      : [],
  )
  const adj: SegmentGraph['adj'] = Object.fromEntries(segments.map((_, i) => [i, []]))
  for (const [a, one] of segments.entries())
    for (let b = a + 1; b < segments.length; b++) {
      const other = segments[b]!
      for (const mine of ['end', 'start'] as const)
        for (const theirs of ['start', 'end'] as const) {
          const [from, to] = [one[mine], other[theirs]]
          // A cheap test before metresApart. 0.001 degrees of latitude is about 111 m, and of
          // longitude less away from the equator; the box must stay wider than LINK_METRES or true
          // links are lost.
          if (Math.abs(from[0] - to[0]) > FAR_DEGREES || Math.abs(from[1] - to[1]) > FAR_DEGREES) continue
          const dist = metresApart(from, to)
          if (dist > LINK_METRES) continue
          adj[a]!.push({ seg: b, type: `${mine}-${theirs}`, dist })
          // The same link seen from the other side, ends swapped: end-start for `a` is start-end
          // for `b`.
          adj[b]!.push({ seg: a, type: `${theirs}-${mine}`, dist })
        }
    }
  console.info(`[Đường đã học] ${segments.length} đoạn`)
  return { segments, adj }
}

/** Along linked segments from near the start to near the destination, the shortest way. */
export function findSegmentRoute(
  { segments, adj }: SegmentGraph,
  start: LngLat,
  end: LngLat,
): { coordinates: LngLat[] } | undefined {
  const starts = segments.map(({ coords }) => nearestPoint(coords, start))
  const ends = segments.map(({ coords }) => nearestPoint(coords, end))
  interface State {
    cost: number
    seg: number
    /** The line from the start up to this end of the segment. */
    line: LngLat[]
    at: End
  }
  const open: State[] = []
  let best: { cost: number; line: LngLat[] } | undefined
  const offer = (cost: number, line: LngLat[]) => {
    // A single point is no line and is refused; at equal cost the earlier offer stays.
    if (line.length > 1 && (!best || cost < best.cost)) best = { cost, line }
  }
  const part = (seg: number, from: number, to: number) => {
    const { coords } = segments[seg]!
    // Both ends are included. From 4 back to 1 it takes slice(1, 5) and reverses that copy: 4, 3,
    // 2, 1.
    return from <= to ? coords.slice(from, to + 1) : coords.slice(to, from + 1).reverse()
  }
  for (const [seg, { coords }] of segments.entries()) {
    const { at, away } = starts[seg]!
    if (away > LEARNED_REACH) continue
    const leave = ends[seg]!
    if (leave.away <= LEARNED_REACH) {
      const line = part(seg, at, leave.at)
      offer(away + lineLength(line) + leave.away, line)
    }
    for (const [to, name] of [
      [0, 'start'],
      [coords.length - 1, 'end'],
    ] as const) {
      const line = part(seg, at, to)
      open.push({ cost: away + lineLength(line), seg, line, at: name })
    }
  }
  const done = new Set<string>()
  while (open.length) {
    const next = open.reduce((least, state, i) => (state.cost < open[least]!.cost ? i : least), 0)
    const [{ cost, seg, line, at }] = open.splice(next, 1) as [State]
    // Costs never shrink along a way, so once the cheapest open state costs as much as `best`,
    // nothing left can beat it.
    if (best && cost >= best.cost) break
    // An end may wait in `open` several times; the first one taken out is the cheapest.
    if (done.has(`${seg}${at}`)) continue
    done.add(`${seg}${at}`)
    for (const link of adj[seg] ?? []) {
      const [mine, theirs] = link.type.split('-') as [End, End]
      if (mine !== at) continue
      const { coords } = segments[link.seg]!
      const enter = theirs === 'start' ? 0 : coords.length - 1
      const leave = ends[link.seg]!
      if (leave.away <= LEARNED_REACH) {
        const rest = part(link.seg, enter, leave.at)
        offer(cost + link.dist + lineLength(rest) + leave.away, [...line, ...rest])
      }
      // The last argument is the opposite end: with 5 points, 0 leads to 4 and 4 to 0.
      const through = part(link.seg, enter, coords.length - 1 - enter)
      const far = theirs === 'start' ? 'end' : 'start'
      open.push({ cost: cost + link.dist + lineLength(through), seg: link.seg, line: [...line, ...through], at: far })
      // Also stands at the end just reached without following the segment, so that links from this
      // same end can be taken.
      open.push({ cost: cost + link.dist, seg: link.seg, line: [...line, coords[enter]!], at: theirs })
    }
  }
  return best && { coordinates: best.line }
}
