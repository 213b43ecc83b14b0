// The land of the sample company: outlines of the lots between their roads, in an invented place. The same every time.
import type { TeamPrefix } from '#records/teams'
import { centroid, hectares, type Polygon, type Position } from '#utils/map/geo'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'
import { factoryPlaces, teamPlaces } from '#backend/seed/organisation'

export interface Ground {
  team: TeamPrefix
  outline: Polygon
  centre: { lat: number; lng: number }
  hectares: number
}
/** Nodes are positions; an edge has its two nodes, its length in metres, whether it is one-way, and the points between. */
export interface RoadGraph {
  nodes: Position[]
  edges: [from: number, to: number, metres: number, oneWay: 0, kind: string, name: string, between: Position[]][]
}

const CELL_METRES = 270 // metres from road to road, on average
const VERGE = 0.022 // half a road, as a part of a cell

/** Where the corner (u, v) of the road net lies: metres east and north of the centre. The roads bend with the land. */
function ground(u: number, v: number): [east: number, north: number] {
  const [a, b] = [u + 0.22 * Math.sin(u * 2.1), v + 0.2 * Math.sin(v * 1.7 + 1)]
  const x = (a + 0.23 * Math.sin(v * 0.55 + 1) + 0.14 * Math.sin(u * 0.9 + v * 0.3)) * CELL_METRES
  const y = (b + 0.21 * Math.sin(u * 0.5) + 0.13 * Math.sin(v * 0.8 - u * 0.35)) * CELL_METRES
  return [x * 0.97 - y * 0.24, x * 0.24 + y * 0.97]
}
const position = (u: number, v: number): Position => {
  const [east, north] = ground(u, v)
  return [round(settings.centre.lng + east / 109_100, 6), round(settings.centre.lat + north / 111_200, 6)]
}

/** So many lots for each team, the nearest to its office, and the roads between them. */
export function makeLand(lotsOfTeam: number) {
  const offices = Object.entries(teamPlaces) as [TeamPrefix, readonly [number, number]][]
  const built = [[0, 0], ...Object.values(factoryPlaces), ...Object.values(teamPlaces)] as [number, number][]
  const reach = Math.ceil(Math.sqrt(lotsOfTeam * offices.length)) + 8
  const cells: { u: number; v: number; team: TeamPrefix; far: number }[] = []
  for (let u = -reach; u < reach; u++) {
    for (let v = -reach; v < reach; v++) {
      if (Math.abs(v - 5 * Math.sin(u * 0.21) + 1) < 0.6) continue // the valley of a stream
      const [east, north] = ground(u + 0.5, v + 0.5)
      const away = ([n, e]: readonly [number, number]) => Math.hypot(north - n * 1000, east - e * 1000)
      if (built.some((site) => away(site) < CELL_METRES * 0.6)) continue // houses and factories
      const [team, far] = offices
        .map(([prefix, office]) => [prefix, away(office)] as const)
        .reduce((best, one) => (one[1] < best[1] ? one : best))
      cells.push({ u, v, team, far })
    }
  }
  const used = offices.flatMap(([team]) =>
    cells
      .filter((cell) => cell.team === team)
      .sort((one, other) => one.far - other.far)
      .slice(0, lotsOfTeam)
      .sort((one, other) => other.v - one.v || one.u - other.u),
  )

  const lots = used.map(({ u, v, team }): Ground => {
    const [west, east, south, north] = [u + VERGE, u + 1 - VERGE, v + VERGE, v + 1 - VERGE]
    const corners = [
      [west, south],
      [u + 0.5, south],
      [east, south],
      [east, v + 0.5],
      [east, north],
      [u + 0.5, north],
      [west, north],
      [west, v + 0.5],
      [west, south],
    ] as const
    const outline: Polygon = { type: 'Polygon', coordinates: [corners.map(([x, y]) => position(x, y))] }
    return { team, outline, centre: centroid(outline)!, hectares: round(hectares(outline), 2) }
  })

  const roads: RoadGraph = { nodes: [], edges: [] }
  const numbers = new Map<string, number>()
  const node = (u: number, v: number) => {
    const key = `${u} ${v}`
    const known = numbers.get(key)
    if (known !== undefined) return known
    numbers.set(key, roads.nodes.length)
    return roads.nodes.push(position(u, v)) - 1
  }
  const laid = new Set<string>()
  function lay(u: number, v: number, alongU: 0 | 1) {
    const key = `${u} ${v} ${alongU}`
    if (laid.has(key)) return
    laid.add(key)
    const alongV = 1 - alongU
    const [start, middle, end] = [0, 0.5, 1].map((part) => ground(u + part * alongU, v + part * alongV))
    const metres = Math.hypot(middle![0] - start![0], middle![1] - start![1])
    const rest = Math.hypot(end![0] - middle![0], end![1] - middle![1])
    const between = [position(u + alongU / 2, v + alongV / 2)]
    roads.edges.push([node(u, v), node(u + alongU, v + alongV), round(metres + rest), 0, 'lot', '', between])
  }
  for (const { u, v } of used) {
    lay(u, v, 1)
    lay(u, v + 1, 1)
    lay(u, v, 0)
    lay(u + 1, v, 0)
  }
  return { lots, roads }
}
