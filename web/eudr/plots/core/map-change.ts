// What another garden map would change, in numbers, before it replaces the one that all pages read.
import type { GardenFeature, GardenMap } from '#records/garden-map'
import { EudrCompliance } from '#eudr/compliance'
import { boundingBox, metresBetween, hectares, type Outline } from '#utils/map/geo'
import { showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'

/** Metres: surveys of the same lot differ by less, the datums of VN-2000 and WGS 84 by more, a wrong zone by many km. */
const MOVED_METRES = 100
/** Metres and part of the area: what programs round when they store an outline again. */
const [ROUNDED, ROUNDED_AREA] = [2, 0.005]

/** As a survey office has to call them. */
const MAP_FIELDS = 'Malo, Tenlo, Nongtruong, To, Dientich, Namtrong'

interface Place {
  code: string
  outlines: Outline[]
}

/** The lots that lie on the map; one may have several pieces. */
function lotsOn({ features }: GardenMap): Map<string, Place> {
  const lots = new Map<string, Place>()
  // Programs leave empty places in the list.
  for (const [at, feature] of (features as (GardenFeature | null)[]).entries()) {
    if (!feature?.geometry) continue
    const code = String(EudrCompliance.readLotProps(feature.properties).lotId || `#${at}`) // none: its place
    const lot = lots.get(normCode(code)) ?? { code, outlines: [] }
    lots.set(normCode(code), lot)
    lot.outlines.push(feature.geometry as Outline)
  }
  return lots
}

function extentOf({ outlines }: Place) {
  const [west, south, east, north] = boundingBox(...outlines) ?? [0, 0, 0, 0]
  const area = outlines.reduce((total, outline) => total + hectares(outline), 0)
  return { area, from: { lat: south, lng: west }, to: { lat: north, lng: east } }
}
function difference(one: Place, other: Place) {
  const [a, b] = [extentOf(one), extentOf(other)]
  const ways = [metresBetween(a.from, b.from), metresBetween(a.to, b.to)]
  return {
    /** A lot that grew on one side has not moved. */
    metres: Math.min(...ways),
    isRedrawn: Math.max(...ways) > ROUNDED || Math.abs(a.area - b.area) > a.area * ROUNDED_AREA,
  }
}

/** "1.002 lô → 1.001 lô, 1 lô mất tọa độ, 2 lô vẽ lại ranh (VA-1.1-2014, SV-2.3-2010), 1 lô dời chỗ, xa nhất 54,6 km" */
export function mapChange(before: GardenMap, after: GardenMap): string {
  const [old, next] = [lotsOn(before), lotsOn(after)]
  const count = ({ length }: readonly unknown[]) => showNumber(length)
  const lost = [...old.keys()].filter((key) => !next.has(key))
  const both = [...old].flatMap(([key, lot]) => {
    const now = next.get(key)
    return now ? [{ code: lot.code, ...difference(lot, now) }] : []
  })
  const moved = both.filter(({ metres }) => metres > MOVED_METRES)
  // Among them may be one that somebody else has drawn since this file was taken from the map.
  const redrawn = both.filter(({ isRedrawn }) => isRedrawn).map(({ code }) => code)
  const named = `${redrawn.slice(0, 5).join(', ')}${redrawn.length > 5 ? '…' : ''}`
  const farthest = Math.max(...moved.map(({ metres }) => metres)) / 1000
  const uncoded = [...next.values()].filter(({ code }) => code.startsWith('#'))
  return [
    `${showNumber(old.size)} lô → ${showNumber(next.size)} lô`,
    uncoded.length && `${count(uncoded)} lô không có mã (trường trong file phải tên ${MAP_FIELDS})`,
    lost.length && `${count(lost)} lô mất tọa độ`,
    redrawn.length && `${count(redrawn)} lô vẽ lại ranh (${named})`,
    moved.length && `${count(moved)} lô dời chỗ, xa nhất ${showNumber(farthest, 1)} km`,
  ]
    .filter(Boolean)
    .join(', ')
}
