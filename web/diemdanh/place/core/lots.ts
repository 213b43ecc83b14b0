// Which lot a position belongs to, how far two are apart, and whether a farm of the garden map and a department are the
// same unit.
import type { GardenFeature } from '#records/garden-map'
import { containsPoint, metresBetween, outlineParts, type Point, type Ring } from '#utils/map/geo'
import { unaccented } from '#utils/text'
import { FARM_NAMES, UNIT_WORDS } from '#diemdanh/place/constants'

export interface FoundLot {
  name: string
  malo: string
  nongTruong: string
  /** Metres to the lot's centre. */
  distance: number
  centroid: Point
  isInside: boolean
}

/** A lot of the map as it is searched. */
export interface SearchedLot {
  feature: GardenFeature
  name: string
  code: string
  farm: string
  /** Its border; further parts and holes do not count. */
  ring: Ring
  centre: Point
}

interface Fix {
  latitude: number
  longitude: number
}
export const metresApart = (one: Fix, other: Fix) =>
  metresBetween({ lat: one.latitude, lng: one.longitude }, { lat: other.latitude, lng: other.longitude })

const first = (values: Record<string, unknown>, names: readonly string[]) =>
  String(names.map((name) => values[name]).find(Boolean) ?? '')

const codes = ['Malo', 'malo', 'MALO', 'MaLo', 'ma_lo', 'id', 'ID', 'lotId']
const titles = ['name', 'Name', 'NAME', 'ten', 'Ten', 'TEN', 'tenlo', 'TenLo']
const farms = ['Nongtruong', 'nongtruong', 'NONGTRUONG', 'NongTruong', 'nong_truong']

/** The middle of the corners as they are stored: a closed ring has its first one twice. */
function middleOf(ring: Ring): Point {
  let [lat, lng] = [0, 0]
  for (const [east = 0, north = 0] of ring) {
    lat += north
    lng += east
  }
  return { lat: lat / ring.length, lng: lng / ring.length }
}

export const searchable = (features: readonly GardenFeature[]): SearchedLot[] =>
  features.flatMap((feature) => {
    const shape = feature?.geometry
    const outline = shape?.type === 'Polygon' || shape?.type === 'MultiPolygon' ? shape : null
    const ring = outlineParts(outline)[0]?.[0]
    if (!ring?.length) return []
    const values = feature.properties ?? {}
    const of = { code: first(values, codes), name: first(values, titles), farm: first(values, farms) }
    return [{ feature, ring, centre: middleOf(ring), ...of }]
  })

/** "Đội sản xuất Veloa" is "veloa". */
export function extractKeyName(name: string | null | undefined) {
  const lower = (name ?? '').toLowerCase()
  const prefix = UNIT_WORDS.find((word) => lower.startsWith(word))
  return prefix ? lower.slice(prefix.length).trim() : lower
}

export function matchNongTruong(farm: string | null | undefined, department: string | null | undefined) {
  if (!farm || !department) return false
  const [land, unit, key] = [unaccented(farm), unaccented(department), unaccented(extractKeyName(department))]
  if (land === unit || land === key) return true
  const names = FARM_NAMES[farm.trim().toUpperCase()] ?? []
  // A department named by its kind alone ("Phòng") has no key, and belongs to no farm.
  return names.some((name) => unit.includes(name)) || unit.includes(land) || (!!key && land.includes(key))
}

/** The department's lots; the farms are few, the lots many. */
export function lotsOf(lots: readonly SearchedLot[], department: string) {
  const own = new Map<string, boolean>()
  return lots.filter(({ farm }) => {
    if (!own.has(farm)) own.set(farm, matchNongTruong(farm, department))
    return own.get(farm)
  })
}

export const isPointInPolygon = (lat: number, lng: number, ring: Ring) =>
  ring.length > 2 && containsPoint({ type: 'Polygon', coordinates: [ring] }, { lat, lng })

/** The lot around the position, else the one whose centre is nearest; among those of the department, where it has any. */
export function nearestLot(lots: readonly SearchedLot[], place: Point, department?: string | null): FoundLot | null {
  if (!place.lat || !place.lng) return null
  const own = department ? lotsOf(lots, department) : []
  let best: { lot: SearchedLot; away: number; isInside: boolean } | undefined
  for (const lot of own.length ? own : lots) {
    const isInside = isPointInPolygon(place.lat, place.lng, lot.ring)
    const away = metresBetween(place, lot.centre)
    if (isInside || !best || away < best.away) best = { lot, away, isInside }
    if (isInside) break
  }
  if (!best) return null
  const { lot, away, isInside } = best
  return {
    name: lot.name || lot.code || 'Lô',
    malo: lot.code,
    nongTruong: lot.farm,
    distance: Math.round(away),
    centroid: lot.centre,
    isInside,
  }
}

/** Metres to the nearest centre of the department's lots; null where it has none. */
export function distanceToFarm(lots: readonly SearchedLot[], place: Point, department: string | null | undefined) {
  if (!place.lat || !place.lng || !department) return null
  const own = lotsOf(lots, department)
  return own.length ? Math.round(Math.min(...own.map(({ centre }) => metresBetween(place, centre)))) : null
}
