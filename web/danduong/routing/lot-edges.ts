// The edges of the lots as further ways of the road graph: where a road runs beside a lot, the road is the way.
import { METRES_PER_LNG, METRES_PER_LAT, LOT_EDGES } from '#danduong/constants'
import { type Outline, outlineParts } from '#utils/map/geo'
import { slicePause } from '#utils/page/slices'
import { metresApart } from './geometry'
import { withIndex, projectOnLine, type RoadEdge, type RoadGraph, edgeLine } from './graph'
import type { LngLat } from './route'

/**
 * A corner that already has a node. The lot's number keeps corners of one lot from being taken for
 * neighbours.
 */
interface Corner {
  at: LngLat
  lot: number
  node: number
}

/** A grid of small cells, in metres. */
function cells<Thing>(size: number) {
  // A lookup reads a single cell, so a thing must be added with a margin at least as wide as the
  // distance asked about later. Callers still measure, since a cell also holds things farther off.
  const found = new Map<string, Thing[]>()
  const cell = (metre: number) => Math.floor(metre / size)
  return {
    /** Adds to all cells that a box touches. */
    add(thing: Thing, points: LngLat[], around: number) {
      const [x, y] = [points.map(([lng]) => lng * METRES_PER_LNG), points.map(([, lat]) => lat * METRES_PER_LAT)]
      for (let column = cell(Math.min(...x) - around); column <= cell(Math.max(...x) + around); column++)
        for (let row = cell(Math.min(...y) - around); row <= cell(Math.max(...y) + around); row++) {
          const key = `${column}|${row}`
          const things = found.get(key)
          if (things) things.push(thing)
          else found.set(key, [thing])
        }
    },
    at: ([lng, lat]: LngLat) => found.get(`${cell(lng * METRES_PER_LNG)}|${cell(lat * METRES_PER_LAT)}`) ?? [],
  }
}

/** In slices: a garden of a thousand lots has ten thousand edges. */
export async function mergeLotEdges(g: RoadGraph, outlines: Outline[]): Promise<RoadGraph> {
  const pause = slicePause()
  const { besideRoad, betweenLots, shortestRoadPiece } = LOT_EDGES
  const roads = cells<{ e: number; piece: LngLat[] }>(60)
  for (const [e, edge] of g.edges.entries()) {
    const shape = edgeLine(g, edge)
    for (let i = 1; i < shape.length; i++)
      roads.add({ e, piece: [shape[i - 1]!, shape[i]!] }, [shape[i - 1]!, shape[i]!], besideRoad)
    await pause()
  }
  const roadBeside = (at: LngLat) => {
    // Starting from the limit, the answer stays -1 unless a piece lies strictly nearer than
    // besideRoad.
    let best = { e: -1, dist: besideRoad as number }
    for (const { e, piece } of roads.at(at)) {
      const { dist } = projectOnLine(piece, at)
      if (dist < best.dist) best = { e, dist }
    }
    return best.e
  }

  // Additions gather in a copy while g keeps its old nodes and edges through the pauses, so a
  // search in between sees a whole graph. New nodes are only appended, so old numbers stay valid.
  const nodes = [...g.nodes]
  const ways: RoadEdge[] = []
  const join = (from: number, to: number) =>
    ways.push([from, to, Math.round(metresApart(nodes[from]!, nodes[to]!)), 0, 'lot-edge'])
  const corners = cells<Corner>(betweenLots * 2)
  /** Corners to be joined to the road beside them, by road. */
  const cuts = new Map<number, { node: number; s: number; p: LngLat; length: number }[]>()

  for (const [lot, outline] of outlines.entries())
    for (const [outer = []] of outlineParts(outline)) {
      const ring = (outer as LngLat[]).slice(0, -1)
      const beside = ring.map(roadBeside)
      const numbers = new Map<number, number>()
      // Makes the node when a side first needs it; a corner whose two sides both follow a road
      // gets none. Neighbours are looked up before the corner is added, so the later corner of a
      // pair makes the one link.
      const nodeOf = (i: number) => {
        const known = numbers.get(i)
        if (known !== undefined) return known
        const at = ring[i]!
        const node = nodes.push(at) - 1
        numbers.set(i, node)
        for (const other of corners.at(at))
          if (other.lot !== lot && metresApart(other.at, at) <= betweenLots) join(other.node, node)
        corners.add({ at, lot, node }, [at], betweenLots)
        const road = beside[i]!
        if (road >= 0) {
          const { s, p, length } = projectOnLine(edgeLine(g, g.edges[road]!), at)
          cuts.set(road, [...(cuts.get(road) ?? []), { node, s, p, length }])
        }
        return node
      }
      for (let i = 0; i < ring.length; i++) {
        const next = (i + 1) % ring.length
        const [a, b] = [ring[i]!, ring[next]!]
        // The middle counts too: a side can have each end beside a different road and still cross
        // open ground.
        const alongRoad =
          beside[i]! >= 0 && beside[next]! >= 0 && roadBeside([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]) >= 0
        if (!alongRoad) join(nodeOf(i), nodeOf(next))
      }
      await pause()
    }

  const edges = g.edges.flatMap((edge, e) => {
    const places = cuts.get(e)?.sort((one, other) => one.s - other.s)
    if (!places) return [edge]
    const [from, to, metresLong, oneWay, kind, name] = edge
    const shape = edgeLine(g, edge)
    const { length } = places[0]!
    // Stored and drawn length may differ: 120 stored over 100 drawn gives 1.2, and the pieces
    // together still cost 120.
    const factor = length ? metresLong / length : 1
    const pieces: RoadEdge[] = []
    let [last, lastAt] = [from, 0]
    // Takes the road from the last cut up to `until`, in drawn metres from its start, then moves
    // the last cut there. This needs the places sorted by s.
    const piece = (node: number, until: number) => {
      let along = 0
      const between = shape.filter((at, i) => {
        if (i)
          along += Math.hypot((at[0] - shape[i - 1]![0]) * METRES_PER_LNG, (at[1] - shape[i - 1]![1]) * METRES_PER_LAT)
        return i && i < shape.length - 1 && along > lastAt && along < until
      })
      pieces.push([last, node, (until - lastAt) * factor, oneWay, kind, name, between])
      ;[last, lastAt] = [node, until]
    }
    for (const { node, s, p } of places) {
      // No piece between cuts gets shorter than shortestRoadPiece. Were that 10 on a road of 100,
      // places at 4, 30, 33 and 95 would give one cut, at 30: 4 joins the start, 33 the cut at 30,
      // and 95 the end.
      if (length - s < shortestRoadPiece) {
        join(node, to)
        continue
      }
      if (s - lastAt >= shortestRoadPiece) piece(nodes.push(p) - 1, s)
      join(node, last)
    }
    piece(to, length)
    return pieces
  })
  // Edge numbers have shifted, so the index must be rebuilt in the same step. The flag also
  // changes the key by which the connected pieces are reckoned anew.
  return withIndex(Object.assign(g, { nodes, edges: [...edges, ...ways], lotEdges: true }))
}
