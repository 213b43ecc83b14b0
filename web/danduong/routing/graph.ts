// The road graph and the shortest way on it: joining points to roads, and the search. Plain functions, also for the server.
import { METRES_PER_LNG, METRES_PER_LAT } from '#danduong/constants'
import { metresApart } from './geometry'
import type { LngLat } from './route'

/** From node, to node, metres, one-way (from → to), kind, name, points between. */
export type RoadEdge = [
  from: number,
  to: number,
  length: number,
  oneWay: unknown,
  kind?: unknown,
  name?: unknown,
  between?: LngLat[],
]
export interface RoadFile {
  nodes: LngLat[]
  edges: RoadEdge[]
}
export interface RoadGraph extends RoadFile {
  /** By node: where its edges lead, at what cost in metres. Against a one-way road the cost is fourfold. */
  _adj: { to: number; w: number; e: number }[][]
  /** Node numbers by cell. */
  _grid: Map<string, number[]>
  /** Degrees. */
  _cell: number
  /** The piece of the graph to which each node belongs, the largest piece, and the state they were reckoned for. */
  _cum?: Int32Array
  _cumLon?: number
  _cumKhoa?: string
  lotEdges?: boolean
}

/** Where a point joins the graph: costs and lines to both ends of the edge. */
export interface Snap {
  /** -1: joined to a node. */
  ei: number
  p: LngLat
  dist: number
  nA: number
  tA: number
  hinhA: LngLat[]
  nB: number
  tB: number
  hinhB: LngLat[]
}
export interface Path {
  coordinates: LngLat[]
  distance: number
}
export interface SnappedPath extends Path {
  /** Metres from the two points to the graph. */
  snapStart: number
  snapEnd: number
}
/** A node where a search begins or ends, the cost from the point itself, and the line between. */
export interface Joint {
  n: number
  d: number
  hinh: LngLat[]
}
type Allowed = (node: number) => boolean

const CELL_DEGREES = 0.005
const AGAINST_ONE_WAY = 4
const SNAP_RINGS = 6
const NODE_RINGS = 120
const MOST_STEPS = 400_000

const cellOf = (degrees: number) => Math.floor(degrees / CELL_DEGREES)

/** Builds what the search needs, also again after nodes or edges were added. */
export function withIndex<File extends RoadFile>(file: File): File & RoadGraph {
  const _adj: RoadGraph['_adj'] = file.nodes.map(() => [])
  for (const [e, [from, to, length, oneWay]] of file.edges.entries()) {
    _adj[from]?.push({ to, w: length, e })
    _adj[to]?.push({ to: from, w: oneWay ? length * AGAINST_ONE_WAY : length, e })
  }
  const _grid: RoadGraph['_grid'] = new Map()
  for (const [node, [lng, lat]] of file.nodes.entries()) {
    const key = `${cellOf(lng)}|${cellOf(lat)}`
    const cell = _grid.get(key)
    if (cell) cell.push(node)
    else _grid.set(key, [node])
  }
  return Object.assign(file, { _adj, _grid, _cell: CELL_DEGREES })
}

/** Finds the connected pieces, if the graph changed: no route may begin or end on a fragment. */
function _ganCumDuong(g: RoadGraph) {
  const key = `${g.nodes.length}|${g.edges.length}|${!!g.lotEdges}`
  if (g._cumKhoa === key) return
  const piece = new Int32Array(g.nodes.length).fill(-1)
  let [largest, most] = [0, 0]
  for (let first = 0, label = 0; first < piece.length; first++) {
    if (piece[first] !== -1) continue
    const open = [first]
    piece[first] = label
    let size = 0
    for (let node = open.pop(); node !== undefined; node = open.pop()) {
      size++
      for (const { to } of g._adj[node]!)
        if (piece[to] === -1) {
          piece[to] = label
          open.push(to)
        }
    }
    if (size > most) [largest, most] = [label, size]
    label++
  }
  Object.assign(g, { _cum: piece, _cumLon: largest, _cumKhoa: key })
}

/** The line of an edge, ends included. */
export const edgeLine = (g: RoadFile, [from, to, , , , , between]: RoadEdge): LngLat[] => [
  g.nodes[from]!,
  ...(between ?? []),
  g.nodes[to]!,
]

/** Where a line is nearest to a point, on a plane in metres: which piece, how far along, how far away. */
export function projectOnLine(shape: LngLat[], [lng, lat]: LngLat) {
  const [x, y] = [lng * METRES_PER_LNG, lat * METRES_PER_LAT]
  let along = 0
  let best = { dist: Infinity, piece: 0, s: 0, p: shape[0]! }
  for (let piece = 0; piece < shape.length - 1; piece++) {
    const [from, to] = [shape[piece]!, shape[piece + 1]!]
    const [ax, ay] = [from[0] * METRES_PER_LNG, from[1] * METRES_PER_LAT]
    const [dx, dy] = [to[0] * METRES_PER_LNG - ax, to[1] * METRES_PER_LAT - ay]
    const square = dx * dx + dy * dy
    const t = square ? Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / square)) : 0
    const dist = Math.hypot(ax + t * dx - x, ay + t * dy - y)
    const length = Math.sqrt(square)
    if (dist < best.dist)
      best = {
        dist,
        piece,
        s: along + t * length,
        p: [from[0] + t * (to[0] - from[0]), from[1] + t * (to[1] - from[1])],
      }
    along += length
  }
  return { ...best, length: along }
}

function* ring(g: RoadGraph, lon: number, lat: number, r: number) {
  const [column, row] = [cellOf(lon), cellOf(lat)]
  for (let x = -r; x <= r; x++)
    for (let y = -r; y <= r; y += Math.abs(x) === r ? 1 : 2 * r || 1)
      yield* g._grid.get(`${column + x}|${row + y}`) ?? []
}

/** Joins a point to the nearest edge. Nothing: no road within some three kilometres. */
export function snapToEdge(g: RoadGraph, lon: number, lat: number, ok: Allowed): Snap | undefined {
  const seen = new Set<number>()
  let best: (ReturnType<typeof projectOnLine> & { ei: number }) | undefined
  for (let r = 0; r <= SNAP_RINGS; r++) {
    for (const node of ring(g, lon, lat, r)) {
      if (!ok(node)) continue
      for (const { e: ei } of g._adj[node]!) {
        if (seen.has(ei)) continue
        seen.add(ei)
        const found = projectOnLine(edgeLine(g, g.edges[ei]!), [lon, lat])
        if (!best || found.dist < best.dist) best = { ...found, ei }
      }
    }
    if (best && r >= 2 && best.dist < r * CELL_DEGREES * METRES_PER_LAT - 600) break
  }
  if (!best) return undefined
  const { ei, p, dist, piece, s, length } = best
  const edge = g.edges[ei]!
  const shape = edgeLine(g, edge)
  const factor = length ? edge[2] / length : 1
  return {
    ei,
    p,
    dist,
    nA: edge[0],
    tA: s * factor,
    hinhA: [p, ...shape.slice(0, piece + 1).reverse()],
    nB: edge[1],
    tB: (length - s) * factor,
    hinhB: [p, ...shape.slice(piece + 1)],
  }
}

/** Joins a point to the nearest node, however far away. */
function _ganVaoNutQuet(g: RoadGraph, lon: number, lat: number, ok: Allowed): Snap | undefined {
  const north = 111_320
  const east = north * Math.cos((lat * Math.PI) / 180)
  let [nearest, dist] = [-1, Infinity]
  for (const [node, [x, y]] of g.nodes.entries()) {
    if (!ok(node)) continue
    const away = Math.hypot((x - lon) * east, (y - lat) * north)
    if (away < dist) [nearest, dist] = [node, away]
  }
  if (nearest < 0) return undefined
  const p = g.nodes[nearest]!
  return { ei: -1, p, dist, nA: nearest, tA: 0, hinhA: [p], nB: nearest, tB: 0, hinhB: [p] }
}

function _nearestRoadNode(
  g: RoadGraph,
  lon: number,
  lat: number,
  ok: Allowed = () => true,
): { node: number; dist: number } | undefined {
  let best: { node: number; dist: number } | undefined
  for (let r = 0; r <= NODE_RINGS; r++) {
    for (const node of ring(g, lon, lat, r)) {
      if (!ok(node)) continue
      const dist = metresApart(g.nodes[node]!, [lon, lat])
      if (!best || dist < best.dist) best = { node, dist }
    }
    if (best && r >= 1) break
  }
  return best
}

/** The nearest way between two points, each joined to the edge beside it. */
function _tuyenGanCanh(g: RoadGraph, startCoord: LngLat, endCoord: LngLat, ok: Allowed): SnappedPath | undefined {
  const [start, end] = [startCoord, endCoord].map(
    ([lng, lat]) => snapToEdge(g, lng, lat, ok) ?? _ganVaoNutQuet(g, lng, lat, ok),
  )
  if (!start || !end) return undefined
  const path =
    start.ei === end.ei && start.ei !== -1
      ? alongOneEdge(start, end)
      : _astarNhieu(
          g,
          [
            { n: start.nA, d: start.tA, hinh: start.hinhA },
            { n: start.nB, d: start.tB, hinh: start.hinhB },
          ],
          [
            { n: end.nA, d: end.tA, hinh: [...end.hinhA].reverse() },
            { n: end.nB, d: end.tB, hinh: [...end.hinhB].reverse() },
          ],
          end.p,
        )
  return path && path.coordinates.length >= 2 ? withEnds(path, startCoord, endCoord, start.dist, end.dist) : undefined
}

function withEnds(path: Path, start: LngLat, end: LngLat, fromStart: number, fromEnd: number): SnappedPath {
  return {
    coordinates: [start, ...path.coordinates, end],
    distance: path.distance + Math.round(fromStart + fromEnd),
    snapStart: Math.round(fromStart),
    snapEnd: Math.round(fromEnd),
  }
}

function alongOneEdge(start: Snap, end: Snap): Path {
  const backwards = end.tA < start.tA
  const [first, last] = backwards ? [end, start] : [start, end]
  const before = new Set(last.hinhA.slice(1).map(String))
  const between = first.hinhB.slice(1).filter((at) => before.has(String(at)))
  const coordinates = [first.p, ...between, last.p]
  if (backwards) coordinates.reverse()
  return { coordinates, distance: Math.round(Math.abs(end.tA - start.tA)) }
}

/** The shortest way from any of the sources to any of the targets. `dichPt`: where the search heads for. */
function _astarNhieu(g: RoadGraph, source: Joint[], dich: Joint[], dichPt: LngLat): Path | undefined {
  const size = g.nodes.length
  const cost = new Float64Array(size).fill(Infinity)
  const before = new Int32Array(size).fill(-1)
  const beforeEdge = new Int32Array(size).fill(-1)
  const settled = new Uint8Array(size)
  const targets = new Map<number, Joint>()
  for (const target of dich)
    if (!(targets.get(target.n)! && targets.get(target.n)!.d <= target.d)) targets.set(target.n, target)

  const open: [estimate: number, node: number][] = []
  const push = (node: number) => {
    const entry: (typeof open)[number] = [cost[node]! + metresApart(g.nodes[node]!, dichPt), node]
    let at = open.push(entry) - 1
    for (let up = (at - 1) >> 1; at && open[up]![0] > entry[0]; up = (at - 1) >> 1) {
      open[at] = open[up]!
      at = up
    }
    open[at] = entry
  }
  const pull = () => {
    const [first, last] = [open[0]!, open.pop()!]
    if (!open.length) return first
    let at = 0
    for (let down = 1; down < open.length; down = 2 * at + 1) {
      if (down + 1 < open.length && open[down + 1]![0] < open[down]![0]) down++
      if (open[down]![0] >= last[0]) break
      open[at] = open[down]!
      at = down
    }
    open[at] = last
    return first
  }

  for (const { n, d } of source)
    if (d < cost[n]!) {
      cost[n] = d
      push(n)
    }
  let best = { total: Infinity, node: -1 }
  for (let steps = 1; open.length && steps <= MOST_STEPS; steps++) {
    const [estimate, node] = pull()
    if (estimate >= best.total) break
    if (settled[node]) continue
    settled[node] = 1
    const total = cost[node]! + (targets.get(node)?.d ?? Infinity)
    if (total < best.total) best = { total, node }
    for (const { to, w, e } of g._adj[node]!)
      if (cost[node]! + w < cost[to]!) {
        cost[to] = cost[node]! + w
        before[to] = node
        beforeEdge[to] = e
        push(to)
      }
  }
  if (best.node < 0) return undefined

  const chain = [best.node]
  while (before[chain[0]!] !== -1) chain.unshift(before[chain[0]!]!)
  const coordinates = [...(source.find(({ n }) => n === chain[0])?.hinh ?? [g.nodes[chain[0]!]!])]
  for (const [i, node] of chain.entries()) {
    if (!i) continue
    const [from, , , , , , between = []] = g.edges[beforeEdge[node]!]!
    coordinates.push(...(from === chain[i - 1] ? between : [...between].reverse()), g.nodes[node]!)
  }
  coordinates.push(...targets.get(best.node)!.hinh)
  return { coordinates, distance: Math.round(best.total) }
}

/** The shortest way from node to node. */
const _astarRoad = (g: RoadGraph, from: number, to: number) =>
  _astarNhieu(g, [{ n: from, d: 0, hinh: [g.nodes[from]!] }], [{ n: to, d: 0, hinh: [] }], g.nodes[to]!)

/** The way between two points: by the edges beside them, else from node to node. */
export function routeOnGraph(g: RoadGraph, startCoord: LngLat, endCoord: LngLat): SnappedPath | undefined {
  _ganCumDuong(g)
  const ok: Allowed = (node) => g._cum![node] === g._cumLon
  try {
    const path = _tuyenGanCanh(g, startCoord, endCoord, ok)
    if (path) return path
  } catch (error) {
    console.warn('[Mạng đường]', error)
  }
  const [start, end] = [startCoord, endCoord].map((at) => _nearestRoadNode(g, ...at, ok))
  if (!start || !end || start.node === end.node) return undefined
  const path = _astarRoad(g, start.node, end.node)
  return path && path.coordinates.length >= 2 ? withEnds(path, startCoord, endCoord, start.dist, end.dist) : undefined
}
