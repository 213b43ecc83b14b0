// The net of all roads that people have driven: tracks in, the shortest way on them out.
import { lineLength, metresApart, nearestPoint } from '#danduong/routing/geometry'
import type { LearnedRoute, LngLat } from '#danduong/routing/route'

/** Nodes by "latitude,longitude" of a fixed grid, each with the metres to its neighbours. */
export type Network = Map<string, Map<string, number>>
/**
 * The node found for a place, and the metres between the two.
 */
export interface Snap {
  node: string
  distance: number
}
export interface Track {
  coordinates: LngLat[]
}

const GRID_DEGREES = 0.0002 // some 22 m
/**
 * Two points of a track that are further apart are not linked: the road between them is unknown.
 */
const LONGEST_LINK_METRES = 150
const BRIDGE_METRES = 120
/**
 * A rough box, tested before the exact distance: 0.001 degrees are some 111 m of latitude.
 */
const BRIDGE_DEGREES = 0.001
const MAX_ROAD_SNAP_DISTANCE = 300
const WIDE_START_METRES = 1000
const WIDE_END_METRES = 2000
const TRACK_REACH_METRES = 2000

/**
 * Points of one cell get one name, and so separate tracks come to share nodes: longitude 106.70013
 * and latitude 11.20047 become "11.2004,106.7002". Four decimals hold each multiple of the grid
 * and cut off the rounding noise, so equal cells give equal text. Latitude goes first here, unlike
 * in LngLat.
 */
export const snapToRoadGrid = ([lng, lat]: LngLat) =>
  [lat, lng].map((value) => (Math.round(value / GRID_DEGREES) * GRID_DEGREES).toFixed(4)).join(',')
const pointOf = (node: string): LngLat => {
  const comma = node.indexOf(',')
  return [Number(node.slice(comma + 1)), Number(node.slice(0, comma))]
}

const places = new WeakMap<Network, [node: string, at: LngLat][]>()
/** All nodes with their places, read once for each state of the net. */
function placesOf(network: Network) {
  let list = places.get(network)
  // This module adds nodes and never removes one, so the same size means the same list; new links
  // between old nodes leave it valid.
  if (!list || list.length !== network.size) {
    list = [...network.keys()].map((node) => [node, pointOf(node)])
    places.set(network, list)
  }
  return list
}

const linksOf = (network: Network, node: string) => {
  let links = network.get(node)
  if (!links) network.set(node, (links = new Map()))
  return links
}
/**
 * Each link is kept in both directions, so a road can be followed either way, and of several
 * lengths for one link the shortest stands.
 */
function join(network: Network, a: string, b: string, distance: number) {
  for (const [from, to] of [
    [a, b],
    [b, a],
  ] as const) {
    const links = linksOf(network, from)
    if (distance < (links.get(to) ?? Infinity)) links.set(to, distance)
  }
}

function addRouteToNetwork(network: Network, coords: LngLat[]) {
  for (let i = 1; i < coords.length; i++) {
    const [from, to] = [coords[i - 1]!, coords[i]!]
    const [a, b] = [snapToRoadGrid(from), snapToRoadGrid(to)]
    // Two points in one cell would link a node to itself: Infinity makes the next test drop them.
    // Otherwise the length is that between the real points, not between the nodes.
    const distance = a === b ? Infinity : metresApart(from, to)
    if (distance <= LONGEST_LINK_METRES) join(network, a, b, distance)
  }
}

export function networkOf(tracks: Track[]): Network {
  const network: Network = new Map()
  for (const { coordinates } of tracks) addRouteToNetwork(network, coordinates)
  // Comes after all tracks are in, since a later track may pass by the end of an earlier one.
  bridge(network)
  return network
}

/** Ends of tracks are joined to the nearest other road: a pause of the receiver leaves such gaps. */
function bridge(network: Network) {
  const nodes = placesOf(network)
  // An end is a node with a single link. Joining adds links but no nodes, so the list holds during
  // the walk. Once two facing ends are joined from one side, the other has two links and is passed
  // over.
  for (const [node, at] of nodes) {
    const links = network.get(node)!
    if (links.size > 1) continue
    let best: { other: string; away: number } | undefined
    for (const [other, there] of nodes) {
      if (Math.abs(there[0] - at[0]) > BRIDGE_DEGREES || Math.abs(there[1] - at[1]) > BRIDGE_DEGREES) continue
      if (other === node || links.has(other)) continue
      const away = metresApart(at, there)
      if (!best || away < best.away) best = { other, away }
    }
    if (best && best.away <= BRIDGE_METRES) join(network, node, best.other, best.away)
  }
}

/**
 * Looks at all nodes and applies the limit only to the nearest. An empty net gives undefined; a
 * limit of 0 or none means 300 m.
 */
export function findNearestRoadNode(network: Network, coord: LngLat, maxDist?: number): Snap | undefined {
  let best: Snap | undefined
  for (const [node, at] of placesOf(network)) {
    const distance = metresApart(at, coord)
    if (!best || distance < best.distance) best = { node, distance }
  }
  return best && best.distance <= (maxDist || MAX_ROAD_SNAP_DISTANCE) ? best : undefined
}

interface Open {
  node: string
  distance: number
  /** Of equal distances the earlier one goes first. */
  order: number
}
const before = (a: Open, b: Open) => a.distance - b.distance || a.order - b.order
function push(heap: Open[], entry: Open) {
  // The entry starts at the last place, and larger parents slide down until its own place is
  // found: from index 4 the parent is at 1, then at 0.
  let at = heap.push(entry) - 1
  while (at) {
    const parent = (at - 1) >> 1
    if (before(heap[parent]!, entry) <= 0) break
    heap[at] = heap[parent]!
    at = parent
  }
  heap[at] = entry
}
function pop(heap: Open[]): Open | undefined {
  const [first] = heap
  const last = heap.pop()
  // With a single entry the heap is empty by now and that entry is the answer; with none the
  // answer is undefined.
  if (!first || !last || !heap.length) return first
  let at = 0
  for (;;) {
    // The last entry has to fill the gap at the top: the smaller child moves up until neither
    // child goes before it.
    let child = 2 * at + 1
    if (child >= heap.length) break
    if (child + 1 < heap.length && before(heap[child + 1]!, heap[child]!) < 0) child++
    if (before(last, heap[child]!) <= 0) break
    heap[at] = heap[child]!
    at = child
  }
  heap[at] = last
  return first
}

/**
 * Dijkstra's search: the nearest open node is settled and its neighbours take a shorter distance
 * through it, until the end is settled. A settled distance is final only because no length is
 * negative.
 */
function dijkstraShortestPath(network: Network, startNode: string, endNode: string): LearnedRoute | undefined {
  if (startNode === endNode) return { coordinates: [], distance: 0 }
  const known = new Map([[startNode, 0]])
  const cameFrom = new Map<string, string>()
  const settled = new Set<string>()
  const open: Open[] = [{ node: startNode, distance: 0, order: 0 }]
  let order = 0
  for (let next = pop(open); next; next = pop(open)) {
    const { node } = next
    // A shorter distance is pushed as a new entry and the old one stays in the heap, so outdated
    // entries turn up later and are dropped here.
    if (settled.has(node)) continue
    settled.add(node)
    if (node === endNode) break
    for (const [other, length] of network.get(node) ?? []) {
      const distance = known.get(node)! + length
      if (settled.has(other) || distance >= (known.get(other) ?? Infinity)) continue
      known.set(other, distance)
      cameFrom.set(other, node)
      push(open, { node: other, distance, order: ++order })
    }
  }
  if (!settled.has(endNode)) return undefined
  const path = [endNode]
  while (path[0] !== startNode) path.unshift(cameFrom.get(path[0]!)!)
  return { coordinates: path.map(pointOf), distance: Math.round(known.get(endNode)!), pointCount: path.length }
}

/**
 * The way goes straight from the start to its node, along the net, and straight to the end: 40 m
 * and 25 m beside 1300 m on the net make 1365 m. When both places fall on one node the path is
 * empty, and the answer is undefined.
 */
export function routeOnNetwork(network: Network, start: LngLat, end: LngLat): LearnedRoute | undefined {
  if (network.size < 2) return undefined
  const from = findNearestRoadNode(network, start, WIDE_START_METRES)
  const to = from && findNearestRoadNode(network, end, WIDE_END_METRES)
  const path = to && dijkstraShortestPath(network, from.node, to.node)
  if (!path || path.coordinates.length < 2) return undefined
  const coordinates = [start, ...path.coordinates, end]
  const distance = path.distance + Math.round(from.distance + to.distance)
  return { coordinates, distance, pointCount: coordinates.length }
}

/** The part of one track that passes both places. */
export function routeOnOneTrack(start: LngLat, end: LngLat, tracks: Track[]): LearnedRoute | undefined {
  let least = Infinity
  let answer: LearnedRoute | undefined
  for (const { coordinates: coords } of tracks) {
    if (coords.length < 2) continue
    const [from, to] = [nearestPoint(coords, start), nearestPoint(coords, end)]
    // A track must reach both places and beat the smallest sum of the two distances so far.
    if (from.away > TRACK_REACH_METRES || to.away > TRACK_REACH_METRES || from.away + to.away >= least) continue
    least = from.away + to.away
    // The slice leaves its end out, hence the + 1: from index 9 to 1 it takes the points 1 to 9,
    // turned round below. It is a copy, so the track itself keeps its order.
    const part = coords.slice(Math.min(from.at, to.at), Math.max(from.at, to.at) + 1)
    if (part.length < 2) continue
    if (from.at > to.at) part.reverse()
    answer = { coordinates: part, distance: Math.round(lineLength(part) + least), pointCount: part.length }
  }
  return answer
}
