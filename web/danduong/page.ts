// What all modules of the navigation page share: `page`, one object whose fields have one writer each.
import type { Map as MapView, Marker, Popup } from 'maplibre-gl'
import type { GardenMap } from '#records/garden-map'
import type { Lot, LngLat, Route, RouteStep } from './routing/route'

export interface SignedInUser {
  id: string
  name?: string
  email?: string
  photoUrl?: string
  [field: string]: unknown
}
export interface DevicePosition {
  latitude: number
  longitude: number
  /** Metres. */
  accuracy: number
  /** Degrees; none while standing. */
  heading: number | null
}
export interface LotAlerts {
  alertTypes: string[]
  docIds: string[]
  lotName: string
}

export const page = {
  // ---- start-up (src/danduong)
  currentUser: null as SignedInUser | null,

  // ---- the map (map/)
  map: undefined as MapView | undefined,
  geoJsonData: undefined as GardenMap | undefined,
  /** By lot id. */
  lotAlerts: {} as Record<string, LotAlerts>,
  showAlertsOnly: false,
  /** The lot layers stand on the map's present style. */
  lotsLayerInitialized: false,
  /** Removed at every redraw of the lots. */
  lotMarkers: [] as Marker[],
  allFarms: new Set<string>(),
  usingOfflineStyle: false,
  /** What the farm filter says; empty: all. */
  farmFilter: '',

  // ---- the destination (search/)
  selectedLot: undefined as Lot | undefined,
  pendingLotData: undefined as Lot | undefined,
  currentPopup: undefined as Popup | undefined,
  destinationMarker: undefined as Marker | undefined,
  customDestMarker: undefined as Marker | undefined,

  /** The sheet with the chosen destination is shown. */
  navPanelOpen: false,

  // ---- the position (position/)
  currentPosition: undefined as DevicePosition | undefined,
  /** km/h. */
  currentSpeed: 0,
  /** The map keeps the position in view. */
  autoFollowEnabled: true,

  // ---- route options (options/)
  routeAlternatives: [] as Route[],
  selectedRouteIndex: 0,
  /** The panel with the ways to the destination is shown. */
  optionsOpen: false,

  // ---- guidance (guidance/)
  isNavigating: false,
  isOverviewMode: false,
  navigationSteps: [] as RouteStep[],
  currentStepIndex: 0,
  /** The line that is being followed, whole. */
  fullRouteCoords: [] as LngLat[],

  // ---- recorded tracks (roads/)
  isRecordingRoute: false,
  recordedRoutePoints: [] as LngLat[],
  isAutoLearnEnabled: true,
  autoLearnPoints: [] as LngLat[],
}
