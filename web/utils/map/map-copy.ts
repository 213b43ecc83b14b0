// The device's copy of the garden map, which all pages share. Apart from `garden-map`, so that it opens without the
// documents' SDK.
import { type GardenFeature, type GardenMap, MAP_COPY } from '#records/garden-map'
import { keepOnDevice } from '#utils/device-store'
import { rightNow } from '#utils/server/server-clock'

/** Programs leave empty places in the list, and outlines without positions: one such lot must not cost all others. */
const usable = (lot: GardenFeature | null): GardenFeature[] => {
  const geometry = lot?.geometry as { coordinates?: unknown } | null | undefined
  return lot ? [geometry && !Array.isArray(geometry.coordinates) ? { ...lot, geometry: null } : lot] : []
}

export function parsedMap(text: string | null | undefined): GardenMap | undefined {
  try {
    const map = JSON.parse(text ?? '') as GardenMap | null
    if (map?.type !== 'FeatureCollection' || !Array.isArray(map.features)) return undefined
    return { ...map, features: map.features.flatMap(usable) }
  } catch {
    return undefined
  }
}

/** One letter beyond Latin-1 doubles what the browser stores, and a phone stands still for it: as JSON it can do without. */
const narrow = (json: string) =>
  json.replace(/[\u0100-\uffff]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`)

/** All keys or none: half a copy would pass for another version. False: the device is full. */
export function keepMapCopy(data: string, stamp: string): boolean {
  const kept =
    keepOnDevice(MAP_COPY.stamp, stamp) &&
    keepOnDevice(MAP_COPY.at, String(rightNow())) &&
    keepOnDevice(MAP_COPY.data, narrow(data))
  if (!kept) for (const key of Object.values(MAP_COPY)) keepOnDevice(key, undefined)
  return kept
}
