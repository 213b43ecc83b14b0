// The trips of this device, and the destinations that its driver wants to find again.
import type { Driven } from '#danduong/guidance/guidance'
import { lotCentre, getLotId, getLotName } from '#danduong/map/lots'
import { keysOfLot } from '#danduong/map/alerts'
import { page } from '#danduong/page'
import type { Lot } from '#danduong/routing/route'
import { placeNow } from '#danduong/search/place-store'
import { addDays, dayOf } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { rightNow } from '#utils/server/server-clock'

/** A destination without its outline: that is found again on the map. */
export type Place = Pick<Lot, 'name' | 'farm' | 'center' | 'lotId' | 'kind' | '_navTarget'>
export interface TripRecord {
  place: Place
  /** Epoch ms. */
  at: number
  minutes: number
  metres: number
  arrived: boolean
}

const TRIPS = 'ddChuyenDi'
const FAVOURITES = 'ddYeuThich'
const MAX_TRIPS = 500

const listOf = <Row>(key: string) => {
  const kept = deviceValue<Row[]>(key)
  return Array.isArray(kept) ? kept : []
}
export const trips = () => listOf<TripRecord>(TRIPS)
export const favourites = () => listOf<Place>(FAVOURITES)

export const placeOf = ({ name, farm, center, lotId, kind, _navTarget }: Lot): Place => ({
  name,
  farm,
  center,
  lotId,
  kind,
  _navTarget,
})
/** Tapped places share one id: their coordinates tell them apart. */
export const placeKey = ({ lotId, name }: Place) => (lotId && lotId !== 'custom' ? lotId : name)

/** As it lies on the map now, a lot with its outline: it may have been moved, drawn anew or got another code since. */
export function lotOfPlace(place: Place): Lot {
  if (place.kind) return placeNow(place) ?? { ...place }
  const keys = place.lotId ? keysOfLot(place.lotId) : []
  const lot = page.geoJsonData?.features.find((one) => keys.includes(getLotId(one)))
  const centre = lot && lotCentre(lot)
  return centre ? { ...place, name: getLotName(lot), center: [centre[1], centre[0]], _feature: lot } : { ...place }
}

/** It was on the map when it was kept, and the map of today does not have it any more. */
export const isGoneFromMap = (place: Place) =>
  place.kind
    ? placeNow(place) === null
    : !!page.geoJsonData && !!place.lotId && place.lotId !== 'custom' && !lotOfPlace(place)._feature

const LEAST_METRES = 50
export function noteTrip({ lot, arrived, began, distance }: Driven) {
  if (!arrived && distance < LEAST_METRES) return // looked at, not driven
  const minutes = Math.round((rightNow() - began) / 60_000)
  keepOnDevice(
    TRIPS,
    [{ place: placeOf(lot), at: began, minutes, metres: distance, arrived }, ...trips()].slice(0, MAX_TRIPS),
  )
}
export const forgetTrips = () => keepOnDevice(TRIPS, undefined)

export const isFavourite = (place: Place) => favourites().some((one) => placeKey(one) === placeKey(place))
export function toggleFavourite(place: Place) {
  const others = favourites().filter((one) => placeKey(one) !== placeKey(place))
  keepOnDevice(FAVOURITES, isFavourite(place) ? others : [place, ...others])
}

/** Each destination once, the latest first. */
export function latestPlaces(records: TripRecord[]): TripRecord[] {
  const seen = new Set<string>()
  return records.filter(({ place }) => !seen.has(placeKey(place)) && seen.add(placeKey(place)))
}

export interface Sums {
  count: number
  metres: number
  minutes: number
}
export const sumsOf = (records: TripRecord[]): Sums =>
  records.reduce(
    (sum, { metres, minutes }) => ({
      count: sum.count + 1,
      metres: sum.metres + metres,
      minutes: sum.minutes + minutes,
    }),
    { count: 0, metres: 0, minutes: 0 },
  )

export const DAYS_SHOWN = 7
/** The last seven days, each with its metres. */
export function metresByDay(records: TripRecord[], last: string) {
  return Array.from({ length: DAYS_SHOWN }, (_, i) => {
    const day = addDays(last, i - DAYS_SHOWN + 1)
    return { day, metres: sumsOf(records.filter(({ at }) => dayOf(at) === day)).metres }
  })
}
