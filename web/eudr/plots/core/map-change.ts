// What another garden map would change, in numbers, before it replaces the one that all pages read.
import type { GardenFeature, GardenMap } from '#records/garden-map'
import { EudrCompliance } from '#eudr/compliance'
import { showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'

/** Lots that lie on the map; one may have several pieces. */
const lotsOn = ({ features }: GardenMap) =>
  new Set(
    // Programs leave empty places in the list.
    features.flatMap((feature: GardenFeature | null, at) =>
      feature?.geometry ? normCode(String(EudrCompliance.readLotProps(feature.properties).lotId || `#${at}`)) : [],
    ),
  )

/** "1.002 lô → 2 lô, 1.000 lô mất tọa độ" */
export function mapChange(before: GardenMap, after: GardenMap): string {
  const [old, next] = [lotsOn(before), lotsOn(after)]
  const lost = [...old].filter((code) => !next.has(code)).length
  return `${showNumber(old.size)} lô → ${showNumber(next.size)} lô${lost ? `, ${showNumber(lost)} lô mất tọa độ` : ''}`
}
