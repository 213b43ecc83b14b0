// Work zones: where the people on the GPS tab are expected to be. Each lot of the viewer's farm is one.
import { lotsOf, type SearchedLot } from '#diemdanh/place/core/lots'
import { metresBetween, type Point } from '#utils/map/geo'
import { ZONE_RADIUS } from '#diemdanh/watch/constants'

export interface WorkZone {
  id: string
  name: string
  nongTruong: string
  latitude: number
  longitude: number
  /** Metres. */
  radius: number
  /** Hectares; 0 where nobody wrote them. */
  area: number
  /** A lot of the map, or a place that somebody added. */
  type: 'geojson' | 'added'
  lot?: SearchedLot
}

export interface ZoneStatus {
  inZone: boolean
  zoneName: string
  /** Metres to the middle of the nearest zone. */
  distance?: number
  zone?: WorkZone
  /** The position lies in a lot itself. */
  isGeoJsonLot?: boolean
}

export interface Viewer {
  departmentName?: string
  /** Its id. */
  department?: string
  /** Ids of the departments that a role reaches. */
  others?: readonly string[]
  /** Sees the lots, or the people, of all farms. */
  seesAll: boolean
}

const values = ({ feature }: SearchedLot, ...names: string[]) =>
  names.map((name) => feature.properties?.[name]).find(Boolean)

export function lotZones(lots: readonly SearchedLot[], { departmentName, seesAll }: Viewer): WorkZone[] {
  const own = seesAll ? lots : departmentName ? lotsOf(lots, departmentName) : []
  return own.map((lot, at) => ({
    id: `geojson_${at}`,
    name: String(values(lot, 'name', 'malo', 'NAME', 'MALO') ?? `Lô ${at + 1}`),
    nongTruong: lot.farm,
    latitude: lot.centre.lat,
    longitude: lot.centre.lng,
    radius: ZONE_RADIUS,
    area: Number(values(lot, 'area', 'dientich', 'AREA', 'DIENTICH')) || 0,
    type: 'geojson',
    lot,
  }))
}

/** In the nearest zone, or how far from it; the border belongs to it. Zones are near by their borders: their sizes differ. */
export function zoneAt(zones: readonly WorkZone[], place: Point): ZoneStatus {
  if (!place.lat || !place.lng || !zones.length) return { inZone: false, zoneName: 'Không xác định' }
  let [nearest, away, outside] = [zones[0]!, Infinity, Infinity]
  for (const zone of zones) {
    const metres = metresBetween(place, { lat: zone.latitude, lng: zone.longitude })
    if (metres - zone.radius < outside) [nearest, away, outside] = [zone, metres, metres - zone.radius]
  }
  return { inZone: outside <= 0, zoneName: nearest.name, distance: Math.round(away), zone: nearest }
}
