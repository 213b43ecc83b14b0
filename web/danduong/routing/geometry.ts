// Distances, bearings, thinned tracks and the edge of a lot, as every way of finding a route uses them.
// Positions are [lng, lat]; only `calculateDistance` and `calculateBearing` take the latitude first.
import { bearing, metresBetween, outlineParts } from '#utils/map/geo'
import type { Lot, LngLat, LotFeature } from './route'

/** Metres between two points. */
export const calculateDistance = (lat1: number, lon1: number, lat2: number, lon2: number) =>
  metresBetween({ lat: lat1, lng: lon1 }, { lat: lat2, lng: lon2 })

/** Degrees from north, clockwise, 0 to below 360. */
export const calculateBearing = (lat1: number, lon1: number, lat2: number, lon2: number) =>
  bearing({ lat: lat1, lng: lon1 }, { lat: lat2, lng: lon2 })

/** Metres between two positions. */
export const metresApart = ([lng1, lat1]: LngLat, [lng2, lat2]: LngLat) => calculateDistance(lat1, lng1, lat2, lng2)

/** Metres along a line. */
export const lineLength = (coords: LngLat[]) =>
  coords.reduce((total, at, i) => total + (i ? metresApart(coords[i - 1]!, at) : 0), 0)

/** The point of a line that lies nearest: its place in the list, and how many metres away. */
export function nearestPoint(coords: LngLat[], to: LngLat): { at: number; away: number } {
  let best = { at: 0, away: Infinity }
  for (const [at, point] of coords.entries()) {
    const away = metresApart(point, to)
    if (away < best.away) best = { at, away }
  }
  return best
}

/** Leaves out points nearer than `minSpacing` metres to the last one taken; the ends stay. */
export function simplifyRoute(coords: LngLat[], minSpacing: number): LngLat[] {
  if (coords.length <= 2) return coords
  const kept = [coords[0]!]
  for (const at of coords.slice(1, -1)) if (metresApart(kept.at(-1)!, at) >= minSpacing) kept.push(at)
  return [...kept, coords.at(-1)!]
}

/** A receiver under trees may say for a moment that it is kilometres away: no road leads there and back. In metres, and positions. */
const [JUMP, AT_MOST] = [300, 3]
export function withoutJumps(track: LngLat[]): LngLat[] {
  const kept: LngLat[] = []
  for (let i = 0; i < track.length; i++) {
    const [last, at] = [kept.at(-1), track[i]!]
    const away = last ? metresApart(last, at) : 0
    const isBack = (later: LngLat) => metresApart(last!, later) < away / 2
    const back = away > JUMP ? track.slice(i + 1, i + 1 + AT_MOST).findIndex(isBack) : -1
    if (back >= 0) i += back
    else kept.push(at)
  }
  return kept
}

/** The nearest of the border's samples, five on each side: enough to drive to. */
export function nearestBorderSample(
  feature: LotFeature | null | undefined,
  lng: number,
  lat: number,
): { coord: LngLat; distance: number } | undefined {
  const geometry = feature?.geometry
  const outline = geometry?.type === 'Polygon' || geometry?.type === 'MultiPolygon' ? geometry : undefined
  const border = outlineParts(outline).flatMap(([outer = []]) => outer as LngLat[])
  if (border.length < 2) return undefined
  let best: { coord: LngLat; distance: number } | undefined
  for (const [i, [x, y]] of border.entries()) {
    const [toX, toY] = border[(i + 1) % border.length]!
    for (const part of [0, 0.2, 0.4, 0.6, 0.8]) {
      const coord: LngLat = [x + (toX - x) * part, y + (toY - y) * part]
      const away = metresApart(coord, [lng, lat])
      if (!best || away < best.distance) best = { coord, distance: away }
    }
  }
  return best
}

/** Where the lot's edge is nearest to a position. Nothing for a destination without an outline. */
export function nearestLotEdgeCoord(
  lot: Pick<Lot, '_feature' | 'feature'> | null | undefined,
  fromCoord: LngLat | null | undefined,
): LngLat | undefined {
  if (!fromCoord) return undefined
  try {
    return nearestBorderSample(lot?._feature ?? lot?.feature, ...fromCoord)?.coord
  } catch (error) {
    console.warn('[Mép lô]', error)
    return undefined
  }
}
