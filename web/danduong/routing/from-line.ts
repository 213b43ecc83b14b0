// A route with its turns from a line alone. The server draws its sample routes so, too.
import { getShortInstruction } from '#danduong/turns/words'
import { lineLength, calculateBearing, metresApart, simplifyRoute } from './geometry'
import type { LngLat, Maneuver, OfflineKind, Route } from './route'

const METRES_PER_SECOND = 20 / 3.6 // metres per second

const bearingOf = ([lng1, lat1]: LngLat, [lng2, lat2]: LngLat) => calculateBearing(lat1, lng1, lat2, lng2)

/** The turn at a bend, from the bearings before and after it. */
export function turnAt(before: number, after: number): string | undefined {
  // Brings the difference into -180 to below 180, right being positive; 540 is 360 + 180 and keeps
  // the remainder from going negative. From 350 to 10: 200 - 180 = 20, too slight for a turn. From
  // 10 to 280: 810 leaves 90, minus 180 is -90, a left.
  const turn = ((after - before + 540) % 360) - 180
  const sharp = Math.abs(turn)
  if (sharp < 30) return undefined
  const side = turn > 0 ? 'right' : 'left'
  if (sharp > 160) return 'uturn'
  if (sharp > 120) return `sharp ${side}`
  return sharp < 55 ? `slight ${side}` : side
}

/**
 * Needs at least one position. Length and drawn line come from all points, turns from the thinned
 * ones, so that jitter within 20 m makes no bends.
 */
export function routeAlong(coords: LngLat[], kind: OfflineKind): Route {
  const distance = lineLength(coords)
  const line = simplifyRoute(coords, 20)
  const marks: Maneuver[] = [
    { type: 'depart', modifier: '', location: line[0]!, instruction: 'Đi theo tuyến trên bản đồ' },
  ]
  for (let i = 1; i < line.length - 1; i++) {
    const location = line[i]!
    const modifier = turnAt(bearingOf(line[i - 1]!, location), bearingOf(location, line[i + 1]!))
    if (!modifier) continue
    const words = getShortInstruction('turn', modifier)
    marks.push({ type: 'turn', modifier, location, instruction: words[0]!.toUpperCase() + words.slice(1) })
  }
  marks.push({ type: 'arrive', modifier: '', location: line.at(-1)!, instruction: 'Đã tới lô' })
  const steps = marks.map((maneuver, i) => {
    const next = marks[i + 1]
    // Straight from mark to mark, so on a winding road the steps add up to less than the route's
    // `distance`. The arrival has no next mark and gets 0.
    const length = next ? metresApart(maneuver.location, next.location) : 0
    return { maneuver, distance: length, duration: length / METRES_PER_SECOND, name: '' }
  })
  return {
    geometry: { type: 'LineString', coordinates: coords },
    distance: Math.round(distance),
    duration: Math.round(distance / METRES_PER_SECOND),
    legs: [{ steps }],
    offlineKind: kind,
  }
}
