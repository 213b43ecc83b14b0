// What another garden map would change, in numbers, before it replaces the one that all pages read.
import type { GardenFeature, GardenMap } from '#records/garden-map'
import { EudrCompliance } from '#eudr/compliance'
import { boundingBox, distance, type Outline, type Point } from '#utils/geo'
import { showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'

/** Metres: surveys of the same lot differ by less, the datums of VN-2000 and WGS 84 by more, a wrong zone by many km. */
const MOVED = 100

/** Where the lots of the map lie; one may have several pieces. */
function lotsOn({ features }: GardenMap): Map<string, Point> {
  const outlines = new Map<string, Outline[]>()
  // Programs leave empty places in the list.
  for (const [at, feature] of (features as (GardenFeature | null)[]).entries()) {
    if (!feature?.geometry) continue
    const code = normCode(String(EudrCompliance.readLotProps(feature.properties).lotId || `#${at}`))
    outlines.set(code, [...(outlines.get(code) ?? []), feature.geometry as Outline])
  }
  return new Map(
    [...outlines].map(([code, pieces]) => {
      const [west, south, east, north] = boundingBox(...pieces) ?? [0, 0, 0, 0]
      return [code, { lat: (south + north) / 2, lng: (west + east) / 2 }]
    }),
  )
}

/** "1.002 lô → 2 lô, 1.000 lô mất tọa độ, 2 lô dời chỗ, xa nhất 54,5 km" */
export function mapChange(before: GardenMap, after: GardenMap): string {
  const [old, next] = [lotsOn(before), lotsOn(after)]
  const lost = [...old.keys()].filter((code) => !next.has(code)).length
  const ways = [...old].map(([code, place]) => (next.has(code) ? distance(place, next.get(code)!) : 0))
  const moved = ways.filter((way) => way > MOVED)
  return [
    `${showNumber(old.size)} lô → ${showNumber(next.size)} lô`,
    ...(lost ? [`${showNumber(lost)} lô mất tọa độ`] : []),
    ...(moved.length
      ? [`${showNumber(moved.length)} lô dời chỗ, xa nhất ${showNumber(Math.max(...moved) / 1000, 1)} km`]
      : []),
  ].join(', ')
}
