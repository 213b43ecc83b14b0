// Outlines as the EU's information system takes them: closed rings without holes and crossings, six decimals, no corner
// twice, and pieces of a plot that stay apart. Whatever changes the declared land is said in a warning.
import {
  outlinesMeet,
  nearestEdge,
  type Outline,
  outlineParts,
  type Position,
  type Ring,
  ringArea,
} from '#utils/map/geo'
import { round } from '#utils/numbers'
import type { Piece } from './planar'

/** Cuts and repairs; without it outlines can only be checked and rounded. */
export type Planar = typeof import('./planar')
type Warn = (warning: string) => void

const LEAST_AREA = 1 // m²: smaller pieces are dropped
/** Smaller holes are slips of the pen: they are filled without a word. */
const HOLE_FILL_HA = 0.01
/** A hole is opened to the outside by a path of this width: the land in it stays undeclared. */
const SLIT_M = 1
const OVERSHOOT_M = 2 // m: the path has to cut both borders
const CONTACT_M = 0.01 // m: a hole so near touches the border
/** Metres between what touched before; much more than the last decimal, which is 11 cm. */
const CHAM_M = 0.3

const hectares = (ring: Ring) => ringArea(ring) / 10_000
const same = (one: Position | undefined, other: Position | undefined) =>
  !!one && !!other && one[0] === other[0] && one[1] === other[1]
const closed = (ring: Ring) => (same(ring[0], ring.at(-1)) ? ring : [...ring, [...ring[0]!]])
const withoutRepeats = (ring: Ring) => ring.filter((position, at) => !same(position, ring[at - 1]))
const polygon = (...rings: Ring[]): Outline => ({ type: 'Polygon', coordinates: rings })

/** On which side of p–q lies r? 0: on their line, as far as digitised corners can tell. */
function side(p: Position, q: Position, r: Position) {
  const turn = (q[1]! - p[1]!) * (r[0]! - q[0]!) - (q[0]! - p[0]!) * (r[1]! - q[1]!)
  return Math.abs(turn) < 1e-14 ? 0 : Math.sign(turn)
}

/** Sides that only meet at an end or lie on one line do not cross: digitised borders are full of those. */
export function sidesCross(a: Position, b: Position, c: Position, d: Position): boolean {
  const sides = [side(a, b, c), side(a, b, d), side(c, d, a), side(c, d, b)]
  return sides.every(Boolean) && sides[0] !== sides[1] && sides[2] !== sides[3]
}

export function crossesItself(ring: Ring): boolean {
  const corners = withoutRepeats(ring)
  const sides = corners.length - 1
  if (sides < 4) return false
  for (let i = 0; i < sides - 2; i++)
    for (let j = i + 2; j < sides; j++)
      if (!(i === 0 && j === sides - 1) && sidesCross(corners[i]!, corners[i + 1]!, corners[j]!, corners[j + 1]!))
        return true
  return false
}

/** Joins the first hole of a piece to the outside, where the way is shortest. */
function slit(planar: Planar, piece: Piece): Piece[] {
  const [border, hole] = piece as [Ring, Ring]
  try {
    const ways = hole
      .slice(0, -1)
      .map((from) => ({ from, ...nearestEdge(polygon(border), { lng: from[0]!, lat: from[1]! })! }))
    const { from, point, distance } = ways.reduce((best, way) => (way.distance < best.distance ? way : best))
    const cut =
      distance < CONTACT_M
        ? planar.grown(hole, CHAM_M)
        : [planar.strip(from, [point.lng, point.lat], SLIT_M, OVERSHOOT_M)]
    return planar.subtract(piece, cut)
  } catch (error) {
    console.warn('[DDS GeoJSON] xẻ rãnh lỗi:', error)
    return []
  }
}

const holesIn = (pieces: readonly Piece[]) => pieces.reduce((count, { length }) => count + length - 1, 0)

/** The borders of a piece whose holes have been opened to the outside: usually one. */
function withoutHoles(planar: Planar | undefined, [border, ...holes]: Piece, warn: Warn): Ring[] {
  const done: Ring[] = []
  const waiting = [[border!, ...holes.filter((hole) => hole.length > 3 && hectares(hole) >= HOLE_FILL_HA)]]
  while (waiting.length) {
    const piece = waiting.shift()!
    const [outer, hole, ...others] = piece as [Ring, Ring?, ...Ring[]]
    if (!hole) {
      done.push(outer)
      continue
    }
    const size = hectares(hole).toFixed(2)
    const cut = planar ? slit(planar, piece) : []
    if (cut.length && holesIn(cut) <= others.length) {
      waiting.push(...cut)
      warn(`xẻ rãnh giữ nguyên lỗ ${size} ha`)
    } else {
      waiting.push([outer, ...others])
      warn(`lấp lỗ ${size} ha (diện tích khai tăng tương ứng)`)
    }
  }
  return done
}

const isLand = (ring: Ring) => ring.length > 3 && ringArea(ring) > LEAST_AREA

/** A ring that crosses itself, as rings that do not. */
function withoutCrossings(planar: Planar | undefined, ring: Ring, warn: Warn): Ring[] {
  if (!crossesItself(ring)) return [ring]
  if (!planar) {
    warn('ranh giới tự cắt, không có thư viện để nắn — cần vẽ lại trên bản đồ')
    return [ring]
  }
  const repair = (broken: Ring) => {
    try {
      return planar
        .untangled(broken)
        .flatMap((piece) => withoutHoles(planar, piece, warn))
        .filter(isLand)
    } catch (error) {
      console.warn('[DDS GeoJSON] nắn ranh giới lỗi:', error)
      return []
    }
  }
  let broken = 0
  const found = repair(ring).flatMap((one) => {
    if (!crossesItself(one)) return [one]
    const again = repair(one).filter((part) => !crossesItself(part))
    if (!again.length) broken++
    return again
  })
  if (!found.length) {
    warn('ranh giới tự cắt, KHÔNG nắn được — cần vẽ lại trên bản đồ')
    return [ring]
  }
  if (broken) warn(`bỏ ${broken} mảnh ranh giới hỏng không nắn được — cần vẽ lại trên bản đồ`)
  warn(`ranh giới tự cắt, đã nắn thành ${found.length} mảnh hợp lệ`)
  return found
}

const rounded = (ring: Ring): Ring => ring.map(([lng = NaN, lat = NaN]) => [round(lng, 6), round(lat, 6)])

/** Takes a strip from the smaller of two pieces that touch or overlap. */
function apart(planar: Planar | undefined, rings: readonly Ring[], warn: Warn): Ring[] {
  if (!planar) return [...rings]
  const now: (Ring | undefined)[] = [...rings]
  let [pairs, inside] = [0, 0]
  for (let i = 0; i < now.length; i++)
    for (let j = i + 1; j < now.length; j++) {
      const [one, other] = [now[i], now[j]]
      // Rounding brings together what lies close by.
      if (!one || !other || !outlinesMeet(polygon(rounded(one)), polygon(rounded(other)))) continue
      const [small, smaller, larger] = ringArea(one) < ringArea(other) ? [i, one, other] : [j, other, one]
      try {
        const left = planar
          .subtract([smaller], planar.grown(larger, CHAM_M))
          .map(([border]) => border!)
          .filter(isLand)
        left.sort((a, b) => ringArea(b) - ringArea(a))
        now[small] = left.shift()
        now.push(...left)
        if (now[small]) pairs++
        else inside++
      } catch (error) {
        console.warn('[DDS GeoJSON] tách mảnh lỗi:', error)
      }
    }
  if (pairs) warn(`${pairs} cặp mảnh chạm nhau tại điểm — đã tách 0,3 m`)
  if (inside) warn(`bỏ ${inside} mảnh nằm trong mảnh khác`)
  return now.filter((ring) => !!ring)
}

/** The corners as they are stored there; those that fall together become one. */
export function sixDecimals(ring: Ring, warn: Warn): Ring {
  const all = rounded(ring)
  const corners = withoutRepeats(all)
  if (corners.length < all.length) warn(`bỏ ${all.length - corners.length} đỉnh trùng sau khi chốt 6 số lẻ`)
  const done = corners.length > 1 ? closed(corners) : corners
  if (done.length > 3 && crossesItself(done)) warn('sau khi chốt 6 số lẻ ranh giới bị tự cắt — cần kiểm lại')
  return done
}

/** Outer borders run against the clock. */
function leftTurning(ring: Ring): Ring {
  const [lng0 = 0, lat0 = 0] = ring[0]!
  const twice = ring.reduce((sum, [x = 0, y = 0], at) => {
    const [x2 = 0, y2 = 0] = ring[(at + 1) % ring.length]!
    return sum + (x - lng0) * (y2 - lat0) - (x2 - lng0) * (y - lat0)
  }, 0)
  return twice < 0 ? [...ring].reverse() : ring
}

/** One plot from all its outlines; undefined when nothing of it is left. */
export function cleanOutline(
  planar: Planar | undefined,
  outlines: readonly (Outline | null | undefined)[],
  warn: Warn,
): Outline | undefined {
  const rings = outlines
    .flatMap(outlineParts)
    .filter(([border]) => (border?.length ?? 0) > 3)
    .flatMap((piece) => withoutHoles(planar, piece.filter((ring) => ring.length).map(closed), warn))
    .map((ring) => withoutRepeats(closed(ring)))
    .filter((ring) => isLand(ring) || crossesItself(ring)) // the two halves of a crossed ring add up to nothing
    .flatMap((ring) => withoutCrossings(planar, ring, warn))
  const done = (rings.length > 1 ? apart(planar, rings, warn) : rings)
    .map((ring) => sixDecimals(ring, warn))
    .filter((ring) => ring.length > 3)
    .map(leftTurning)
  if (done.length < 2) return done[0] && polygon(done[0])
  return { type: 'MultiPolygon', coordinates: done.map((ring) => [ring]) }
}

export interface StatementFeature {
  type: 'Feature'
  properties: { ProductionPlace: string; ProducerCountry: string; Area: number }
  geometry: Outline | null
}

const decimals = (value: number) => /^-?\d+\.(\d+)$/.exec(String(value))?.[1]?.length ?? 0
const wrongPlace = ([lng = NaN, lat = NaN]: Position) =>
  !(Math.abs(lng) <= 180 && Math.abs(lat) <= 90) || decimals(lng) > 6 || decimals(lat) > 6
/** Cut off after six decimals; 0.79550399999 is 0.795504 that a computer has stored. */
const truncated = (position: Position) => position.map((value) => Math.trunc(Number((value * 1e6).toFixed(3)))).join()

function ringErrors(ring: Ring): string[] {
  if (ring.length < 4) return ['vành dưới 4 điểm']
  const wrong = ring.filter(wrongPlace).length
  const twice = ring.filter((position, at) => at && truncated(position) === truncated(ring[at - 1]!)).length
  return [
    same(ring[0], ring.at(-1)) ? '' : 'vành chưa khép kín',
    wrong ? `${wrong} tọa độ sai miền hoặc quá 6 số lẻ` : '',
    twice ? `${twice} đỉnh trùng sau khi cắt 6 số lẻ (P04)` : '',
    crossesItself(ring) ? 'ranh giới tự cắt' : '',
    ringArea(ring) < 0.01 ? 'diện tích hình bằng 0' : '',
  ].filter(Boolean)
}

/** Everything for which the EU's information system would refuse the file. */
export function fileErrors(features: readonly StatementFeature[]): string[] {
  return features.flatMap(({ properties, geometry }, at) => {
    const { ProductionPlace: place, ProducerCountry: country, Area: size } = properties
    const errors: string[] = []
    if (!place) errors.push('thiếu ProductionPlace')
    if (!/^[A-Z]{2}$/.test(country)) errors.push('ProducerCountry phải là mã ISO 2 chữ')
    if (!(size > 0)) errors.push('thiếu Area')
    const parts = outlineParts(geometry)
    if (geometry?.type !== 'Polygon' && geometry?.type !== 'MultiPolygon') errors.push('kiểu hình không hợp lệ')
    for (const rings of parts) {
      if (rings.length !== 1) errors.push('còn lỗ thủng (vành trong)')
      errors.push(...rings.flatMap(ringErrors))
    }
    for (const [i, [one]] of parts.entries())
      for (let j = i + 1; j < parts.length; j++)
        if (one && parts[j]![0] && outlinesMeet(polygon(one), polygon(parts[j]![0]!)))
          errors.push(`mảnh ${i + 1} và ${j + 1} chạm/chồng nhau`)
    return errors.map((error) => `Lô ${at + 1} ${place || '?'}: ${error}`)
  })
}
