// The lots of the garden map that lies on the device, as the attendance page searches them.
import { MAP_COPY } from '#records/garden-map'
import type { StoredDate } from '#utils/dates'
import { deviceText } from '#utils/device-store'
import { parsedMap } from '#utils/map/map-copy'
import { publish } from '#utils/modules'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { formatTimeAgo, getShortName, getTimeAgo, isOlder } from './core/ages'
import {
  distanceToFarm,
  extractKeyName,
  isPointInPolygon,
  matchNongTruong,
  nearestLot,
  searchable,
  type SearchedLot,
} from './core/lots'

export { extractKeyName, matchNongTruong, type SearchedLot } from './core/lots'
export { formatTimeAgo, getShortName, getTimeAgo } from './core/ages'

/**
 * The stored text from which the lots were last made. The two change together, and while the
 * stored text is null as well nothing is parsed.
 */
let text: string | null = null
let lots: readonly SearchedLot[] = []

/** Empty without a map. Read anew only when somebody has replaced the copy. */
export function gardenLots() {
  const stored = deviceText(MAP_COPY.data)
  // Comparing the text spares parsing the map on every search. Until it differs, callers get the
  // same array, so they must not change it.
  if (stored !== text) {
    text = stored
    // A text that yields no map empties the list, so lots of an earlier copy do not linger.
    lots = searchable(parsedMap(stored)?.features ?? [])
  }
  return lots
}

export const findNearestLot = (lat: number, lng: number, department?: string | null) =>
  nearestLot(gardenLots(), { lat, lng }, department)
/**
 * Gives null for a department that belongs to no farm, whereas the search above then looks through
 * all lots.
 */
export const getDistanceToDeptBoundary = (lat: number, lng: number, department: string | null | undefined) =>
  distanceToFarm(gardenLots(), { lat, lng }, department)
/**
 * The threshold is in minutes.
 */
export const isLocationOffline = (time: StoredDate, isBackground = false) =>
  isOlder(time, GPS_SETTINGS.offlineThreshold, isBackground)

publish({ findNearestLot, getDistanceToDeptBoundary, isLocationOffline, isPointInPolygon, matchNongTruong })
publish({ extractKeyName, formatTimeAgo, getTimeAgo, getShortName })
