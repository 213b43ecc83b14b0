// The one form of a route that every way of finding one answers, and guidance follows; and the destination it leads to.
import type { Feature, Geometry } from 'geojson'

export type LngLat = [lng: number, lat: number]
export type LotFeature = Feature<Geometry | null, Record<string, unknown> | null>

/** A destination: a lot, a company site, a reception point or a tapped place. */
export interface Lot {
  name: string
  /** Shown under the name. */
  farm?: string
  /** Latitude first, unlike every other position of the page. */
  center: [lat: number, lng: number]
  /** Missing: the name is the key. */
  lotId?: string
  /** "truso": a company site, "diemgiao": a reception point; none for lots and tapped places. */
  kind?: 'truso' | 'diemgiao'
  _feature?: LotFeature | null
  feature?: LotFeature | null
  /** The exact point to steer to, of sites and reception points. */
  _navTarget?: LngLat
  /** Where the lot is entered, found when its route was started. */
  _smartDest?: SmartDestination
}

export interface SmartDestination {
  coord: LngLat
  /** Which source knew the place. */
  type: 'entrance' | 'learned_entrance' | 'boundary' | 'lot_edge' | 'centroid'
  /** So many arrivals were averaged. */
  count?: number
}

export interface Maneuver {
  /** "depart", "turn", "arrive" and the other kinds of the directions service. */
  type?: string
  /** "left", "slight right", "uturn" … */
  modifier?: string
  location: LngLat
  /** In Vietnamese. */
  instruction?: string
}
export interface RouteStep {
  maneuver: Maneuver
  /** Metres to the next step. */
  distance: number
  /** Seconds. */
  duration: number
  name?: string
  geometry?: { type: 'LineString'; coordinates: LngLat[] }
}
export interface Route {
  geometry: { type: 'LineString'; coordinates: LngLat[] }
  /** Metres. */
  distance: number
  /** Seconds. */
  duration: number
  /** The page uses the first one. */
  legs: { steps: RouteStep[]; [more: string]: unknown }[]
  /** "osm": the road graph of the device, "learned": tracks of colleagues, "straight": no road is known. */
  offlineKind?: OfflineKind
  /** Metres that were added from the road's end to the lot's edge, and the route before that. */
  lotEdgeTail?: number
  _roadCoords?: LngLat[]
  _roadDist?: number
}
export type OfflineKind = 'osm' | 'learned' | 'straight'

/** Best first; without routes none is to be had. */
export interface DirectionsAnswer {
  routes: Route[]
}

/** A track that somebody recorded on the way to the destination. */
export interface SavedRoute {
  coordinates: LngLat[]
  /** Metres. */
  distance: number
  savedAt?: string
  savedByName?: string
  pointCount?: number
  /** Shared by a colleague; else it was recorded on this device. */
  isCloud?: boolean
}
/** A way along roads that people have driven. */
export interface LearnedRoute {
  coordinates: LngLat[]
  distance: number
  pointCount?: number
  /** A computed route first; from the point `mapboxPart` on, learned roads. */
  isHybrid?: boolean
  mapboxPart?: number
}
