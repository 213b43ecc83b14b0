// What the page's other subjects offer by name. Whoever builds one declares it there and takes its line out of here.
import type {} from '#utils/modules'
import type { LearnedRoute, Lot, LngLat, SavedRoute, SmartDestination } from './routing/route'

declare module '#utils/modules' {
  interface Modules {
    // ---- recorded and learned roads
    getSmartDestination: (lot: Lot) => Promise<SmartDestination>
    fetchAllCloudRoutesForNetwork: () => Promise<{ coordinates: LngLat[]; distance: number; lotKey?: string }[]>
    saveRecordedRoute: (lot: Lot) => void
    /** Tracks of a destination, by its key: on this device, and shared by others. */
    getSavedRoutesForLot: (lotKey: string) => SavedRoute[]
    getCloudRoutesForLot: (lotKey: string) => Promise<SavedRoute[]>
    findLearnedShortestRouteWithCloud: (startCoord: LngLat, endCoord: LngLat) => Promise<LearnedRoute | undefined>
    /** The net of all driven roads, and its node nearest to a point. */
    buildLearnedRoadNetwork: (tracks: { coordinates: LngLat[] }[]) => Map<string, Map<string, number>>
    findNearestRoadNode: (
      network: Map<string, Map<string, number>>,
      coord: LngLat,
      maxDist?: number,
    ) => { node: string; distance: number } | undefined
    /** Show a recorded track; start guidance along one. */
    drawSavedRouteOnMap: (coordinates: LngLat[]) => void
    useSavedRoute: (savedRoute: SavedRoute, lot: Lot) => void
    useLearnedRoute: (learnedRoute: LearnedRoute, lot: Lot) => void
  }
}
