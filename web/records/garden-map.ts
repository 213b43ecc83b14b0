// The garden map: one document of `app_settings` with the outline of every lot of the company's own gardens, as text,
// and beside it a small one that tells phones whether there is a newer map.
import type { Feature, FeatureCollection, Geometry, MultiPolygon, Polygon } from 'geojson'

export const APP_SETTINGS = 'app_settings'
/** Documents of `app_settings`. */
export const GARDEN_MAP = 'gardenGeoJson'
export const GARDEN_MAP_VERSION = 'gardenGeoJsonMeta'
/** The map that was replaced last; the server writes it. */
export const GARDEN_MAP_BEFORE = 'gardenGeoJsonBefore'

export interface GardenMapDocument {
  /** The whole FeatureCollection as compact JSON. */
  data: string
  /** ISO text; the version of the map, compared as text. */
  updatedAt: string
  featureCount: number
}
export type GardenMapVersion = Omit<GardenMapDocument, 'data'>

/** Keys of the copy that all pages share on a device. */
export const MAP_COPY = {
  /** The map's text. */
  data: 'rubberLotGeoJson',
  /** `updatedAt` of that map; "bundled": it came with the page. */
  stamp: 'rubberLotGeoJsonStamp',
  /** When the copy was made, in ms. */
  at: 'rubberLotGeoJsonAt',
} as const

/** Properties under the keys that files use, upper-case ones and older mixed ones: read them through `readLotProps`. */
export type GardenFeature = Feature<Geometry | null, Record<string, unknown> | null>
export type GardenMap = FeatureCollection<Geometry | null, Record<string, unknown> | null>

/** What the map tells about a lot. */
export interface MapLot {
  /** Lot code with hyphens: "SV-99-2010". */
  code: string
  /** The lot's number within its team: "99". */
  name: string
  /** Code of the team in the map; its first two letters are the farm: "VA-5HK-". */
  team: string
  /** Name of the farm. */
  farm: string
  /** Reception point. */
  to?: string
  /** Hectares. */
  area: number
  year: number
  /** First year of tapping; none: not tapped yet. */
  tappedSince?: number
  variety?: string
  landClass?: string
  outline: Polygon | MultiPolygon
}

/** A feature under all the keys that the pages, the navigation and the weather map look for. */
export function mapFeature({ code, name, team, farm, to = '', area, year, ...lot }: MapLot): GardenFeature {
  const { tappedSince = 0, variety = '', landClass = '', outline } = lot
  const upper = { MALO: code, TENLO: name, DOI: team, TO: to, DIENTICH: area, NAMTRONG: year, NAMCAO: tappedSince }
  const mixed = { Malo: code, Tenlo: name, Nongtruong: farm, To: to, Dientich: area, Giong: variety, Namtrong: year }
  const rest = { GIONG: variety, HANGDAT: landClass, Hientrangvuoncay: tappedSince ? 'KD' : 'KTCB' }
  return { type: 'Feature', geometry: outline, properties: { ...upper, ...mixed, ...rest } }
}

/** The two documents of a map, the same for an upload and for sample data. */
export function mapDocuments(map: GardenMap, now: Date) {
  const version: GardenMapVersion = { updatedAt: now.toISOString(), featureCount: map.features.length }
  const document: GardenMapDocument = { data: JSON.stringify(map), ...version }
  return { document, version }
}
