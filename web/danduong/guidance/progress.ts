// Where somebody is on their route: what to say, when a turn lies behind them, whether they left the road or arrived.
import { metres } from '#danduong/routing/geometry'
import type { LngLat, RouteStep } from '#danduong/routing/route'
import { clockIn, getShortInstruction } from '#danduong/turns/words'

const TURN_REACHED = 30
const ANNOUNCED_AT = 100
const ARRIVED = 50
const ON_ROAD = 40

export interface Progress {
  /** The step whose manoeuvre lies ahead. */
  index: number
  /** Infinity until it was announced. */
  announced: number
}
export interface Guided extends Progress {
  /** From the position to the manoeuvre that was ahead. */
  distance: number
  say?: string
}

/** The nearest place on a line: metres away, and along it from its start. On a plane around the point. */
export function onLine([lng, lat]: LngLat, coords: LngLat[]): { away: number; along: number } {
  const [kx, ky] = [111_320 * Math.cos((lat * Math.PI) / 180), 110_540]
  let best = { away: Infinity, along: 0 }
  let behind = 0
  for (let i = 1; i < coords.length; i++) {
    const [from, to] = [coords[i - 1]!, coords[i]!]
    const [ax, ay] = [(from[0] - lng) * kx, (from[1] - lat) * ky]
    const [dx, dy] = [(to[0] - from[0]) * kx, (to[1] - from[1]) * ky]
    const length = Math.hypot(dx, dy)
    const t = length ? Math.max(0, Math.min(1, -(ax * dx + ay * dy) / (length * length))) : 0
    const away = Math.hypot(ax + t * dx, ay + t * dy)
    if (away < best.away) best = { away, along: behind + t * length }
    behind += length
  }
  return best
}
export const _distToPolylineM = (lat: number, lng: number, coords: LngLat[]) => onLine([lng, lat], coords).away

/** Which point of the line each manoeuvre stands on, one after the other. */
export function stepPlaces(steps: RouteStep[], line: LngLat[]): number[] {
  let from = 0
  return steps.map(({ maneuver }) => {
    let best = { at: from, away: Infinity }
    for (let at = from; at < line.length && best.away > 1; at++) {
      const away = metres(line[at]!, maneuver.location)
      if (away < best.away) best = { at, away }
    }
    return (from = best.at)
  })
}

/** Does the manoeuvre lie behind, although no fix fell beside it? Then the position is on the road that follows it. */
function isPassed(position: LngLat, index: number, line: LngLat[], places: number[]) {
  const [at, next] = [places[index], places[index + 1]]
  if (at === undefined || next === undefined || next <= at) return false
  const after = onLine(position, line.slice(at, next + 1))
  const before = onLine(position, line.slice(places[index - 1] ?? 0, at + 1))
  return after.away <= ON_ROAD && after.along > TURN_REACHED && after.away < before.away
}

const isAnnounced = ({ maneuver: { type, modifier } }: RouteStep) =>
  type !== 'depart' && !(type === 'continue' && !modifier)

/** One fix: announces the turn ahead once, and moves on when it is reached or passed; never beyond the last step. */
export function guide(
  { index, announced }: Progress,
  steps: RouteStep[],
  position: LngLat,
  line: LngLat[] = [],
  places: number[] = [],
): Guided {
  const last = steps.length - 1
  let passed = index
  while (passed < last && isPassed(position, passed, line, places)) passed++
  if (passed > index) [index, announced] = [passed, Infinity]
  const step = steps[index]!
  const distance = metres(position, step.maneuver.location)
  const due = distance <= ANNOUNCED_AT && announced > ANNOUNCED_AT && isAnnounced(step)
  const say = due ? `Còn 100 mét, ${getShortInstruction(step.maneuver.type, step.maneuver.modifier)}` : undefined
  if (distance < TURN_REACHED && index < last) return { index: index + 1, announced: Infinity, distance, say }
  return { index, announced: due ? ANNOUNCED_AT : announced, distance, say }
}

/** At the point that guidance steers to, or in the middle of the lot. */
export const hasArrived = (position: LngLat, target: LngLat, centre: LngLat) =>
  metres(position, target) < ARRIVED || metres(position, centre) < ARRIVED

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
