// Where somebody is on their route: what to say, when a turn lies behind them, whether they left the road or arrived.
import { metresApart } from '#danduong/routing/geometry'
import type { LngLat, RouteStep } from '#danduong/routing/route'
import { clockIn, getShortInstruction } from '#danduong/turns/words'

const TURN_REACHED = 30
const ANNOUNCED_AT = 100
const ARRIVED_METRES = 50
const ON_ROAD_METRES = 40
const ASIDE_METRES = 100
/** Metres per second. */
const MAX_METRES_PER_SECOND = 30
/**
 * So many metres beside the line each metre counts that lies ahead of where somebody should be, or behind it: nobody
 * drives backwards. Up to so many in all.
 */
const [AHEAD, BEHIND, AT_MOST] = [0.05, 0.25, 30]

export interface Sighting {
  at: LngLat
  /** In ms. */
  time: number
}
/** Could somebody have driven there? Trees throw a signal some way aside. */
export const canReach = (from: Sighting, to: Sighting) =>
  metresApart(from.at, to.at) <= ASIDE_METRES + (MAX_METRES_PER_SECOND * (to.time - from.time)) / 1000

export interface Progress {
  /** The step whose manoeuvre lies ahead. */
  index: number
  /** Infinity until it was announced. */
  announced: number
  /** Metres along the line: where somebody is, and with a new fix, where they should be by now. */
  along: number
}
export interface Guided extends Progress {
  /** From the position to the manoeuvre that was ahead. */
  distance: number
  say?: string
}

/**
 * The nearest place on a line: metres away, and along it from its start. On a plane around the point.
 * Where the line comes by twice, the place counts that was `expected`, in metres along it.
 */
export function nearestOnLine(
  [lng, lat]: LngLat,
  coords: LngLat[],
  expected?: number,
): { away: number; along: number } {
  const [kx, ky] = [111_320 * Math.cos((lat * Math.PI) / 180), 110_540]
  let best = { away: Infinity, along: 0, cost: Infinity }
  let behind = 0
  for (let i = 1; i < coords.length; i++) {
    const [from, to] = [coords[i - 1]!, coords[i]!]
    const [ax, ay] = [(from[0] - lng) * kx, (from[1] - lat) * ky]
    const [dx, dy] = [(to[0] - from[0]) * kx, (to[1] - from[1]) * ky]
    const length = Math.hypot(dx, dy)
    const t = length ? Math.max(0, Math.min(1, -(ax * dx + ay * dy) / (length * length))) : 0
    const away = Math.hypot(ax + t * dx, ay + t * dy)
    const piece = metresApart(from, to)
    const along = behind + t * piece
    const astray = along - (expected ?? along)
    const cost = away + Math.min(AT_MOST, astray * (astray > 0 ? AHEAD : -BEHIND))
    if (cost < best.cost) best = { away, along, cost }
    behind += piece
  }
  return { away: best.away, along: best.along }
}
export const metresFromLine = (lat: number, lng: number, coords: LngLat[]) => nearestOnLine([lng, lat], coords).away

/** How many metres along the line each manoeuvre stands, one after the other. */
export function stepPlaces(steps: RouteStep[], line: LngLat[]): number[] {
  const along = [0]
  for (const [i, at] of line.slice(1).entries()) along.push(along[i]! + metresApart(line[i]!, at))
  let from = 0
  return steps.map(({ maneuver }) => {
    let best = { at: from, away: Infinity }
    for (let at = from; at < line.length && best.away > 1; at++) {
      const away = metresApart(line[at]!, maneuver.location)
      if (away < best.away) best = { at, away }
    }
    return along[(from = best.at)]!
  })
}

const isAnnounced = ({ maneuver: { type, modifier } }: RouteStep) =>
  type !== 'depart' && !(type === 'continue' && !modifier)

/**
 * One fix: announces the turn ahead once, and moves on when it is reached or passed; never beyond the last step. A wrong
 * fix beyond a turn is taken back by the next one. `pace`: metres to the next fix. Where that one would be too late, a
 * turn is announced from farther away.
 */
export function guide(
  { index, announced, along }: Progress,
  steps: RouteStep[],
  position: LngLat,
  line: LngLat[] = [],
  places: number[] = [],
  pace = 0,
): Guided {
  const last = steps.length - 1
  const road = nearestOnLine(position, line, along)
  const onRoad = road.away <= ON_ROAD_METRES
  if (onRoad) {
    along = road.along
    const was = index
    while (index < last && along > places[index]! + TURN_REACHED) index++
    while (index > 1 && along < places[index - 1]! - ANNOUNCED_AT) index--
    if (index !== was) announced = Infinity
  }
  const { maneuver } = steps[index]!
  const distance = metresApart(position, maneuver.location)
  // The road may come by a turn long before it gets there.
  const ahead = onRoad ? Math.max(distance, places[index]! - along) : distance
  const due =
    ahead <= Math.max(ANNOUNCED_AT, pace + TURN_REACHED) && announced > ANNOUNCED_AT && isAnnounced(steps[index]!)
  const away = Math.max(ANNOUNCED_AT, Math.round(ahead / 50) * 50)
  const say = due ? `Còn ${away} mét, ${getShortInstruction(maneuver.type, maneuver.modifier)}` : undefined
  if (ahead < TURN_REACHED && index < last) return { index: index + 1, announced: Infinity, along, distance, say }
  return { index, announced: due ? ANNOUNCED_AT : announced, along, distance, say }
}

/** At the point that guidance steers to, or in the middle of the lot. */
export const hasArrived = (position: LngLat, target: LngLat, centre: LngLat) =>
  metresApart(position, target) < ARRIVED_METRES || metresApart(position, centre) < ARRIVED_METRES

export interface Arrival {
  minutes: number
  /** The device's clock then, "HH:MM". */
  clock: string
}
/** When somebody is there, at the speed they have, or some 30 km/h while they stand. */
export function arrivalIn(distance: number, speed: number, now: Date): Arrival {
  const minutes = Math.round((distance / 1000 / (speed > 5 ? speed : 30)) * 60)
  return { minutes, clock: clockIn(minutes, now) }
}
