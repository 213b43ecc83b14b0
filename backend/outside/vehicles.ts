// Where the latex vehicles drove, as the drivers' application records it; or a stand-in that invents their day.
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { dice } from '#backend/seed/dice'
import { driverNames } from '#backend/danduong/seed/drivers'
import { RECEPTION_PLACES, type ReceptionPlace } from '#records/reception-places'
import type { RoutePoint, VehicleRoute } from '#records/vehicle-routes'
import type { Backend } from '#backend/services'
import { placesOf } from '#sanluong/reception-places/core/place-rules'
import { daysBetween } from '#utils/dates'
import { metresBetween, type Point, type Position } from '#utils/map/geo'
import { round } from '#utils/numbers'
import { onlyInSample } from './stand-ins'

/**
 * The routes of a day. `TRACKS_ADDRESS` answers `?ngay=YYYY-MM-DD` with a list of { uid, ten, diem }, for the bearer of
 * `TRACKS_KEY`. Without it the stand-in sends each driver from reception point to reception point over the sample roads;
 * its names say that they are samples.
 */
export async function vehicleRoutes(backend: Backend, day: string): Promise<VehicleRoute[]> {
  const { TRACKS_ADDRESS, TRACKS_KEY = '' } = process.env
  let found: Pick<VehicleRoute, 'uid' | 'ten' | 'diem'>[]
  if (TRACKS_ADDRESS) {
    const address = new URL(TRACKS_ADDRESS)
    // `set` keeps any other query the address already has and replaces an earlier `ngay`.
    address.searchParams.set('ngay', day)
    const response = await fetch(address, {
      headers: { authorization: `Bearer ${TRACKS_KEY}` },
      signal: AbortSignal.timeout(60_000),
    })
    if (!response.ok) throw new Error(`Lộ trình xe: HTTP ${response.status}`)
    found = (await response.json()) as typeof found
    if (!Array.isArray(found)) throw new Error('Lộ trình xe: a list is expected')
  } else {
    onlyInSample('Dịch vụ lộ trình xe')
    found = sampleRoutes(backend, day, Date.now())
  }
  // Holds for both sources: a vehicle without points is dropped first, so the first and last point
  // exist below. A point without a time counts as 0.
  return found
    .filter(({ diem }) => diem?.length)
    .map(({ uid, ten, diem }) => ({
      uid,
      ten,
      dau: diem[0]!.t ?? 0,
      cuoi: diem.at(-1)!.t ?? 0,
      soDiem: diem.length,
      diem,
    }))
}

// ---- the stand-in

interface Roads {
  nodes: Position[]
  /** The neighbours of each crossing, with the bends between. */
  ways: Map<number, [to: number, between: Position[]][]>
}
/**
 * Read from disk at the first use and kept for the life of the process.
 */
let roads: Roads | undefined

function loadRoads(): Roads {
  const file = resolve(import.meta.dirname, '../../web/public/geojson/roads-graph.json')
  const { nodes, edges } = JSON.parse(readFileSync(file, 'utf8')) as {
    nodes: Position[]
    edges: [number, number, number, 0, string, string, Position[]?][]
  }
  const ways: Roads['ways'] = new Map(nodes.map((_, at) => [at, []]))
  for (const [from, to, , , , , between = []] of edges) {
    ways.get(from)!.push([to, between])
    // `reverse` turns an array in place, so a copy is turned; otherwise the bends of the forward
    // way would be reversed too.
    ways.get(to)!.push([from, [...between].reverse()])
  }
  return { nodes, ways }
}

const pointAt = ([lng = 0, lat = 0]: Position): Point => ({ lat, lng })

/** A way with few crossings. */
function drive({ nodes, ways }: Roads, from: number, to: number): Position[] {
  // Holds for each crossing reached the one it was reached from and the bends between; it also
  // tells which were visited. The start points to itself.
  const before = new Map<number, [number, Position[]]>([[from, [from, []]]])
  const line = [from]
  // The list grows while it is walked, so it serves as the queue of a breadth-first search: the
  // way has the fewest crossings, not the fewest metres.
  for (const here of line) {
    if (here === to) break
    for (const [next, between] of ways.get(here)!)
      if (!before.has(next)) {
        before.set(next, [here, between])
        line.push(next)
      }
  }
  const way: Position[] = []
  // Walks back from the goal. The way stays empty if the goal is the start or was never reached;
  // the start itself is never in it.
  for (let here = to; here !== from && before.has(here);) {
    const [last, between] = before.get(here)!
    way.unshift(...between, nodes[here]!)
    here = last
  }
  return way
}

/** Metres a second, and the minutes in which latex is loaded. */
const METRES_PER_SECOND = 7
const LOADING_MINUTES = 14
const MAX_STOPS = 4

function sampleRoutes({ documents }: Backend, day: string, now: number) {
  const stops = documents.list<ReceptionPlace>(RECEPTION_PLACES).flatMap(({ data }) =>
    placesOf(data)
      .slice(0, 1)
      .map((place) => ({ ...place, team: data.idphongban })),
  )
  // Taken from the stops themselves, so each team has at least one and `tour[0]` below exists.
  const teams = [...new Set(stops.map(({ team }) => team))]
  if (!stops.length) return []
  const map = (roads ??= loadRoads())
  const nearest = (point: Point) =>
    map.nodes.reduce((best, node, at) => (metresBetween(pointAt(node), point) < metresBetween(pointAt(map.nodes[best]!), point) ? at : best), 0) // prettier-ignore
  const seed = daysBetween('2024-01-01', day)
  return driverNames.flatMap((name, order) => {
    // The seed depends on the day and the driver's place in the list alone: with day number 10 the
    // third driver gets 10 * 31 + 2 = 312.
    const chance = dice(seed * 31 + order)
    if (chance() < 0.15) return [] // has a day off
    const own = stops.filter(({ team }) => team === teams[order % teams.length])
    const tour = own.sort(() => chance() - 0.5).slice(0, MAX_STOPS)
    // Departure lies between 06:30 and 07:10, in a fixed offset whatever the server's time zone.
    let clock = Date.parse(`${day}T06:30:00+07:00`) + Math.round(chance() * 40) * 60_000
    let here = nearest(tour[0]!)
    const points: RoutePoint[] = []
    const mark = ([lng = 0, lat = 0]: Position) => points.push({ lat: round(lat, 6), lng: round(lng, 6), t: clock })
    mark(map.nodes[here]!)
    // The tour ends where it began. With a single stop the drive is empty, leaving two marks 14
    // minutes apart at one place.
    for (const stop of [...tour.slice(1), tour[0]!]) {
      clock += LOADING_MINUTES * 60_000
      // Marks the same crossing again after loading, so that the standstill shows in the times.
      mark(map.nodes[here]!)
      const next = nearest(stop)
      for (const position of drive(map, here, next)) {
        const last = points.at(-1)!
        // 350 metres take 350 / 7 = 50 seconds, so the clock moves on by 50,000 ms.
        clock += Math.round((metresBetween(last, pointAt(position)) / METRES_PER_SECOND) * 1000)
        mark(position)
      }
      here = next
    }
    // The whole day is worked out, then cut at the present; before departure nothing is left, and
    // the caller drops the driver.
    return [{ uid: `mau-${order + 1}`, ten: `${name} (mẫu)`, diem: points.filter(({ t = 0 }) => t <= now) }]
  })
}
