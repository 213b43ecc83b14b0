// Where the plots of a partner's map lie: slips in their coordinates, and land that belongs to the company.
import type { GardenFeature } from '#records/garden-map'
import {
  outlineArea,
  boundingBox,
  centroid,
  containsPoint,
  type Outline,
  outlineParts,
  type Point,
} from '#utils/map/geo'
import { codeOf, type PartnerFeature } from './partner-plots'

interface Place {
  code: string
  outline: Outline
}
const placesOf = (features: readonly PartnerFeature[], prefix: string): Place[] =>
  features.flatMap((feature, at) => {
    const outline = feature.geometry as Outline | null
    return outlineParts(outline).length ? { code: codeOf(feature, at, prefix), outline: outline! } : []
  })

/** Plots whose outline the stored map does not have: what stood there was looked at, or is older than this. */
export function newPlaces(features: readonly PartnerFeature[], stored: readonly PartnerFeature[], prefix: string) {
  const known = new Set(stored.map(({ geometry }) => JSON.stringify(geometry)))
  return placesOf(features, prefix).filter(({ outline }) => !known.has(JSON.stringify(outline)))
}

/** Degrees, some 55 km: no field is as wide. */
const MAX_DEGREES = 0.5
/** The first plot of which a corner was mistyped, or that has latitude before longitude. '' for none. */
export function placeFault(places: readonly Place[]): string {
  const isOff = (border: Outline) => {
    const [west, south, east, north] = boundingBox(border)!
    return (
      west < -180 || south < -90 || east > 180 || north > 90 || east - west > MAX_DEGREES || north - south > MAX_DEGREES
    )
  }
  const off = places.find(({ outline }) =>
    outlineParts(outline).some(([border]) => !!border?.length && isOff({ type: 'Polygon', coordinates: [border] })),
  )
  return off ? `Lô ${off.code} có đỉnh nằm cách xa các đỉnh khác, hoặc ngoài trái đất. Xem lại tọa độ.` : ''
}

const MOST_CORNERS = 12
/** Each is held against the whole border, which may have tens of thousands of corners. */
const MOST_TIPS = 200
/** Some points all over a field of one piece. */
function pointsIn(field: Outline): Point[] {
  const corners = outlineParts(field)[0]?.[0] ?? []
  const middle = centroid(field)
  if (!middle) return []
  const step = Math.ceil(corners.length / MOST_CORNERS)
  const halfway = corners
    .filter((_, at) => at % step === 0)
    .map(([lng = 0, lat = 0]) => ({ lng: (lng + middle.lng) / 2, lat: (lat + middle.lat) / 2 }))
  const inside = [middle, ...halfway].filter((point) => containsPoint(field, point))
  if (inside.length) return inside
  // One that is bent around its middle has tips.
  const apart = Math.ceil(corners.length / MOST_TIPS)
  const tips = corners.slice(2).flatMap((_, at) => {
    if (at % apart) return []
    const tip = centroid({ type: 'Polygon', coordinates: [corners.slice(at, at + 3)] })
    return tip && containsPoint(field, tip) ? tip : []
  })
  return tips
}

/** Square metres: a smaller piece of a plot is a splinter of its drawing. */
const LEAST_AREA = 500
/** Plots of which a piece lies for the most part in lots of the company. Neighbours' borders may cross a little. */
export function onCompanyLand(places: readonly Place[], garden: readonly GardenFeature[]) {
  const lots = placesOf(garden, '').map((lot) => ({ ...lot, box: boundingBox(lot.outline)! }))
  const lotAt = ({ lng, lat }: Point) =>
    lots.find(
      ({ outline, box: [west, south, east, north] }) =>
        lng >= west && lng <= east && lat >= south && lat <= north && containsPoint(outline, { lng, lat }),
    )
  return places.flatMap(({ code, outline }) => {
    const parts = outlineParts(outline).map((coordinates): Outline => ({ type: 'Polygon', coordinates }))
    for (const part of parts.length > 1 ? parts.filter((one) => outlineArea(one) >= LEAST_AREA) : parts) {
      const points = pointsIn(part)
      const found = points.flatMap((point) => lotAt(point)?.code ?? [])
      if (found.length * 2 > points.length) return { code, lot: found[0]! }
    }
    return []
  })
}
