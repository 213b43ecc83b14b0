// The map of the GPS tab, for everybody who draws on it.
import type * as Leaflet from 'leaflet'
import type { MapBase, LotLayer, MapHolder } from '#components/pictures/map'
import type { GardenFeature } from '#records/garden-map'
import type { Outline } from '#utils/map/geo'

export interface MapFeature {
  feature: GardenFeature
  geometry: Outline | null
}

export const gps = {
  L: undefined as typeof Leaflet | undefined,
  /** Made at the first opening of the tab, and kept. */
  map: undefined as Leaflet.Map | undefined,
  holder: undefined as MapHolder | undefined,
  base: 'satellite' as MapBase,
  lots: undefined as LotLayer<MapFeature> | undefined,
}

/** For who has pressed something below it. */
export const scrollToMap = () =>
  document.getElementById('gpsMapWrapper')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
