// Geometry on the ground. Points are { lat, lng }; outlines are GeoJSON, whose positions are [lng, lat].
import { settings } from '#utils/settings'

export interface Point {
  lat: number
  lng: number
}
export type Position = number[]
export type Ring = Position[]
export interface Polygon {
  type: 'Polygon'
  coordinates: Ring[]
}
export interface MultiPolygon {
  type: 'MultiPolygon'
  coordinates: Ring[][]
}
export type Outline = Polygon | MultiPolygon

const EARTH_RADIUS = 6_371_008.8 // mean radius in metres
const rad = (degrees: number) => (degrees * Math.PI) / 180
const pointAt = ([lng = NaN, lat = NaN]: Position): Point => ({ lat, lng })

/** The parts of an outline: each a list of rings, the first the border, the others holes. Nothing for other shapes. */
export const outlineParts = (outline: Outline | null | undefined): Ring[][] =>
  outline?.type === 'Polygon' ? [outline.coordinates] : outline?.type === 'MultiPolygon' ? outline.coordinates : []

/** Metres between two points. */
export function metresBetween(a: Point, b: Point): number {
  const lat = Math.sin(rad(b.lat - a.lat) / 2)
  const lng = Math.sin(rad(b.lng - a.lng) / 2)
  const half = lat * lat + Math.cos(rad(a.lat)) * Math.cos(rad(b.lat)) * lng * lng
  return 2 * EARTH_RADIUS * Math.asin(Math.min(1, Math.sqrt(half)))
}

/** Degrees from north, clockwise, 0 to below 360. */
export function bearing(from: Point, to: Point): number {
  const [a, b, turn] = [rad(from.lat), rad(to.lat), rad(to.lng - from.lng)]
  const angle = Math.atan2(
    Math.sin(turn) * Math.cos(b),
    Math.cos(a) * Math.sin(b) - Math.sin(a) * Math.cos(b) * Math.cos(turn),
  )
  return ((angle * 180) / Math.PI + 360) % 360
}

function inRing(ring: Ring, { lat, lng }: Point) {
  let inside = false
  for (let i = 0, before = ring.length - 1; i < ring.length; before = i++) {
    const [a, b] = [pointAt(ring[i]!), pointAt(ring[before]!)]
    if (a.lat > lat !== b.lat > lat && lng < ((b.lng - a.lng) * (lat - a.lat)) / (b.lat - a.lat) + a.lng)
      inside = !inside
  }
  return inside
}

/** Does the point lie in one of the parts, and in none of its holes? */
export const containsPoint = (outline: Outline | null | undefined, point: Point): boolean =>
  outlineParts(outline).some(([border, ...holes]) => {
    return !!border && inRing(border, point) && !holes.some((hole) => inRing(hole, point))
  })

/** Do two outlines share at least one point? Touching counts. */
export function outlinesMeet(one: Outline | null | undefined, other: Outline | null | undefined): boolean {
  const edges = (outline: typeof one) =>
    outlineParts(outline).flatMap((rings) =>
      rings.flatMap((ring) => ring.map((position, i) => [position, ring[(i + 1) % ring.length]!] as const)),
    )
  const [mine, theirs] = [edges(one), edges(other)]
  const starts = (outline: typeof one) => outlineParts(outline).flatMap(([border]) => border?.slice(0, 1) ?? [])
  return (
    mine.some((edge) => theirs.some((otherEdge) => edgesMeet(edge, otherEdge))) ||
    starts(one).some((position) => containsPoint(other, pointAt(position))) ||
    starts(other).some((position) => containsPoint(one, pointAt(position)))
  )
}

type Edge = readonly [Position, Position]
function edgesMeet([a, b]: Edge, [c, d]: Edge) {
  for (const axis of [0, 1]) {
    if (Math.max(a[axis]!, b[axis]!) < Math.min(c[axis]!, d[axis]!)) return false
    if (Math.max(c[axis]!, d[axis]!) < Math.min(a[axis]!, b[axis]!)) return false
  }
  const side = (from: Position, to: Position, at: Position) =>
    Math.sign((to[0]! - from[0]!) * (at[1]! - from[1]!) - (to[1]! - from[1]!) * (at[0]! - from[0]!))
  return side(a, b, c) * side(a, b, d) <= 0 && side(c, d, a) * side(c, d, b) <= 0
}

/** The nearest place on any border or hole, with its distance in metres. */
export function nearestEdge(
  outline: Outline | null | undefined,
  point: Point,
): { distance: number; point: Point } | undefined {
  // On a plane around the point, in metres: exact enough over the few kilometres of a plantation.
  const north = rad(1) * EARTH_RADIUS
  const east = north * Math.cos(rad(point.lat))
  let best: { distance: number; point: Point } | undefined
  for (const ring of outlineParts(outline).flat())
    for (let i = 0; i < ring.length; i++) {
      const [a, b] = [pointAt(ring[i]!), pointAt(ring[(i + 1) % ring.length]!)]
      const [ax, ay] = [(a.lng - point.lng) * east, (a.lat - point.lat) * north]
      const [dx, dy] = [(b.lng - a.lng) * east, (b.lat - a.lat) * north]
      const along = Math.max(0, Math.min(1, -(ax * dx + ay * dy) / (dx * dx + dy * dy || 1)))
      const away = Math.hypot(ax + along * dx, ay + along * dy)
      if (!best || away < best.distance)
        best = {
          distance: away,
          point: { lat: a.lat + along * (b.lat - a.lat), lng: a.lng + along * (b.lng - a.lng) },
        }
    }
  return best
}

/** Square metres inside a ring, whichever way round it runs. */
export function ringArea(ring: Ring): number {
  let total = 0
  for (let i = 0; i < ring.length; i++) {
    const [a, b, c] = [ring[i]!, ring[(i + 1) % ring.length]!, ring[(i + 2) % ring.length]!].map(pointAt)
    total += (rad(c!.lng) - rad(a!.lng)) * Math.sin(rad(b!.lat))
  }
  return Math.abs((total * EARTH_RADIUS * EARTH_RADIUS) / 2)
}

/** Square metres of an outline, its holes left out. */
export const outlineArea = (outline: Outline | null | undefined): number =>
  outlineParts(outline).reduce(
    (total, [border, ...holes]) =>
      total + (border ? ringArea(border) : 0) - holes.reduce((sum, hole) => sum + ringArea(hole), 0),
    0,
  )
export const hectares = (outline: Outline | null | undefined) => outlineArea(outline) / 10_000

/** The centre of gravity; undefined for an empty outline. */
export function centroid(outline: Outline | null | undefined): Point | undefined {
  const start = outlineParts(outline)[0]?.[0]?.[0]
  if (!start) return undefined
  const origin = pointAt(start) // near the outline: far from 0/0 the products lose their last figures
  let [weight, lat, lng] = [0, 0, 0]
  for (const rings of outlineParts(outline))
    for (const [index, ring] of rings.entries()) {
      let [ringWeight, ringLat, ringLng] = [0, 0, 0]
      for (let i = 0; i < ring.length; i++) {
        const [a, b] = [pointAt(ring[i]!), pointAt(ring[(i + 1) % ring.length]!)]
        const [ax, ay, bx, by] = [a.lng - origin.lng, a.lat - origin.lat, b.lng - origin.lng, b.lat - origin.lat]
        const cross = ax * by - bx * ay
        ringWeight += cross
        ringLng += (ax + bx) * cross
        ringLat += (ay + by) * cross
      }
      const sign = Math.sign(ringWeight) * (index ? -1 : 1) // borders add, holes take away, whichever way they run
      weight += ringWeight * sign
      lat += ringLat * sign
      lng += ringLng * sign
    }
  if (!weight) return origin
  return { lat: origin.lat + lat / (3 * weight), lng: origin.lng + lng / (3 * weight) }
}

/** [west, south, east, north]; undefined without any position. */
export function boundingBox(...outlines: (Outline | null | undefined)[]): [number, number, number, number] | undefined {
  let box: [number, number, number, number] | undefined
  for (const position of outlines.flatMap(outlineParts).flat(2)) {
    const { lat, lng } = pointAt(position)
    box = box
      ? [Math.min(box[0], lng), Math.min(box[1], lat), Math.max(box[2], lng), Math.max(box[3], lat)]
      : [lng, lat, lng, lat]
  }
  return box
}

/**
 * Why a map file that was drawn cannot be used: its positions are metres (VN-2000, UTM), or latitude comes first. One
 * outline that went wrong does not speak for the others. '' for a sound file.
 */
export function positionsFault(outlines: readonly (Outline | null | undefined)[]): string {
  const boxes = outlines.flatMap((outline) => {
    const box = boundingBox(outline)
    return box ? [box] : []
  })
  const isOff = ([west, south, east, north]: (typeof boxes)[number]) =>
    west < -180 || south < -90 || east > 180 || north > 90
  return boxes.length && boxes.every(isOff)
    ? 'tọa độ trong tệp không phải kinh độ, vĩ độ (WGS 84). Hãy xuất lại bản đồ theo WGS 84'
    : ''
}

// ---- typed coordinates

/** What a typed or pasted text says about a place. `outside` carries the numbers as they were read. */
export type ReadCoordinates =
  | (Point & { problem?: undefined })
  | (Point & { problem: 'outside' })
  | { problem: 'empty' | 'shortened' | 'unreadable' }

const NUMBER = String.raw`(-?\d+(?:\.\d+)?)`
const DMS = (letters: string) =>
  String.raw`(\d+)\s*°\s*(\d+)\s*['′’]\s*(\d+(?:\.\d+)?)\s*(?:"|″|”|''|′′)\s*([${letters}])`
const forms: [RegExp, (found: string[]) => number[]][] = [
  // The pin of a map link comes before the centre of its view.
  [new RegExp(`!3d${NUMBER}!4d${NUMBER}`), (found) => found.map(Number)],
  [
    new RegExp(String.raw`[?&](?:q|query|destination|ll)=${NUMBER}(?:,|%2C)(?:\s|%20|\+)*${NUMBER}`, 'i'),
    (found) => found.map(Number),
  ],
  [new RegExp(`@${NUMBER},${NUMBER}`), (found) => found.map(Number)],
  [
    new RegExp(String.raw`${DMS('NS')}[\s,]*${DMS('EW')}`, 'i'),
    (found) =>
      [found.slice(0, 4), found.slice(4)].map(
        ([degrees, minutes, seconds, side]) =>
          (+degrees! + +minutes! / 60 + +seconds! / 3600) * (/[sw]/i.test(side!) ? -1 : 1),
      ),
  ],
  [/(?:^|[^\d.-])(-?\d{1,3}\.\d+)\s*[,;\s]\s*(-?\d{1,3}\.\d+)/, (found) => found.map(Number)],
  // As a Vietnamese spreadsheet writes them: "11,123456; 106,123456".
  [
    /(?:^|[^\d,-])(-?\d{1,3},\d{3,})\s*[;\s]\s*(-?\d{1,3},\d{3,})/,
    (found) => found.map((number) => Number(number.replace(',', '.'))),
  ],
]

export const inRegion = ({ lat, lng }: Point) => {
  const { south, north, west, east } = settings.region
  return lat >= south && lat <= north && lng >= west && lng <= east
}

/** Reads a map link, degrees-minutes-seconds, a "lat, lng" pair or a pair copied from a spreadsheet. */
export function readCoordinates(typed: string | null | undefined): ReadCoordinates {
  const text = (typed ?? '').replace(/""/g, '"').trim() // a spreadsheet doubles the quotes of a cell with line breaks
  if (!text) return { problem: 'empty' }
  if (/\b(goo\.gl|maps\.app\.goo\.gl|g\.co)\//i.test(text)) return { problem: 'shortened' }
  for (const [form, numbers] of forms) {
    const found = form.exec(text)
    if (!found) continue
    const [lat = NaN, lng = NaN] = numbers(found.slice(1))
    const point = [
      { lat, lng },
      { lat: lng, lng: lat }, // pasted the wrong way round
    ].find(inRegion)
    const seven = (degrees: number) => Math.round(degrees * 1e7) / 1e7
    return point ? { lat: seven(point.lat), lng: seven(point.lng) } : { lat, lng, problem: 'outside' }
  }
  return { problem: 'unreadable' }
}
