// What all modules of the navigation page share: `page`, one object whose fields have one writer each.
import type { Map as MapView, Marker, Popup } from 'maplibre-gl'
import type { GardenMap } from '#records/garden-map'
import { deviceText } from '#utils/device-store'
import type { LearnedRoute, Lot, LngLat, Route, RouteStep, SavedRoute } from './routing/route'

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
  /** Removed at every redraw of the lots. */
  lotMarkers: [] as Marker[],
  allFarms: new Set<string>(),
  usingOfflineStyle: false,
  /** What the farm filter says; empty: all. */
  farmFilter: '',

  // ---- the destination (search/)
  selectedLot: undefined as Lot | undefined,
  pendingLotData: undefined as Lot | undefined,
  /** The start point chosen instead of the position. */
  chosenStart: undefined as { ten: string; lat: number; lng: number } | undefined,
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
  /** The computed routes of the destination, at most four. */
  routeAlternatives: [] as Route[],
  selectedRouteIndex: 0,
  /** Tracks that people recorded for the destination, and the way by learned roads. */
  allSavedRoutesForPanel: [] as SavedRoute[],
  currentLearnedRoute: undefined as LearnedRoute | undefined,
  /** The panel with the ways to the destination is shown. */
  optionsOpen: false,

  // ---- guidance (guidance/)
  isNavigating: false,
  isOverviewMode: false,
  currentRouteSteps: [] as RouteStep[],
  /** The step whose manoeuvre lies ahead. */
  currentStepIndex: 0,
  /** Infinity until the turn ahead was announced. */
  lastAnnouncedDistance: Infinity,
  /** The line that is being followed, whole. */
  fullRouteCoords: [] as LngLat[],
  /** Spoken prompts are on; kept on the device. */
  voiceEnabled: deviceText('voiceEnabled') !== 'false',

  // ---- recorded tracks (roads/)
  isRecordingRoute: false,
  recordedRoutePoints: [] as LngLat[],
  isAutoLearnEnabled: true,
  autoLearnPoints: [] as LngLat[],
}
