// Where the net of driven roads leads, and the point of a lot that guidance should aim at.
import { lotCentre, lotRings, getLotId, getLotName, outlineOf } from '#danduong/map/lots'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { metresApart, nearestLotEdgeCoord } from '#danduong/routing/geometry'
import type { LearnedRoute, Lot, LngLat, SmartDestination } from '#danduong/routing/route'
import type { GardenFeature } from '#records/garden-map'
import { containsPoint } from '#utils/map/geo'
import { publish } from '#utils/modules'
import { getLearnedLotEntrance, isOnEdge, learnedSegments } from './learning'
import { routeOnOneTrack, routeOnNetwork, findNearestRoadNode, type Network, networkOf, type Track } from './network'
import { fetchAllCloudRoutesForNetwork, getCloudRoutesForLot, getLotEntrancePoint, getSavedRoutes } from './tracks'

const savedTracks = (): Track[] => Object.values(getSavedRoutes()).flat()
/**
 * The drive under way counts as a track from its second point on, since a single point makes no
 * stretch of road.
 */
const trail = (): Track[] =>
  page.isAutoLearnEnabled && page.autoLearnPoints.length >= 2 ? [{ coordinates: page.autoLearnPoints }] : []

export const buildLearnedRoadNetwork = (cloudRoutes: Track[]): Network =>
  networkOf([...savedTracks(), ...learnedSegments(), ...trail(), ...cloudRoutes])

/**
 * The joined network comes first; a single track is tried only when that gives no route. Without
 * an answer from colleagues `shared` is empty or an older list, and the device's own tracks still
 * serve.
 */
export async function findLearnedShortestRouteWithCloud(start: LngLat, end: LngLat): Promise<LearnedRoute | undefined> {
  const shared = await fetchAllCloudRoutesForNetwork()
  return (
    routeOnNetwork(buildLearnedRoadNetwork(shared), start, end) ??
    routeOnOneTrack(start, end, [...learnedSegments(), ...savedTracks(), ...shared, ...trail()])
  )
}

const NEAR_LOT = 800
const NEAR_EDGE = 500

/** The place of a known track outside the lot that comes nearest to its border. */
function findNearestBoundaryOnLearnedRoutes(
  lot: Pick<Lot, 'name' | 'lotId' | '_feature'>,
  cloudRoutes: Track[],
): { coord: LngLat; distance: number; type: 'boundary' } | undefined {
  const feature =
    (lot._feature as GardenFeature | undefined) ??
    page.geoJsonData?.features.find((one) => getLotId(one) === (lot.lotId ?? lot.name) || getLotName(one) === lot.name)
  const centre = feature && lotCentre(feature)
  if (!feature || !centre) return undefined
  const outline = outlineOf(feature)
  const border = lotRings(feature).flat()
  let best: { coord: LngLat; distance: number } | undefined
  for (const { coordinates } of [...cloudRoutes, ...learnedSegments(), ...savedTracks()])
    for (const at of coordinates) {
      // Points within the lot are left out: they can lie close to the border too, and would win
      // over the road outside.
      if (metresApart(at, centre) > NEAR_LOT || containsPoint(outline, { lng: at[0], lat: at[1] })) continue
      // Distance is taken to the border's corners, not to the edges between them. A point 10 m off
      // the middle of a straight 400 m edge counts as about 200 m away.
      for (const corner of border) {
        const distance = metresApart(at, corner)
        if (!best || distance < best.distance) best = { coord: at, distance }
      }
    }
  return best && best.distance <= NEAR_EDGE ? { ...best, type: 'boundary' } : undefined
}

async function attempt<Value>(find: () => Promise<Value>): Promise<Value | undefined> {
  try {
    // `await` is needed here: a promise returned bare would reject outside this `try`, and the
    // caller would fail instead of going on to its next choice.
    return await find()
  } catch (error) {
    console.warn('[Điểm vào lô]', error)
    return undefined
  }
}

/** Always answers, at worst with the middle of the lot. */
export async function getSmartDestination(lot: Lot): Promise<SmartDestination> {
  const key = lot.lotId ?? lot.name
  // `lot.center` holds the latitude first, a position the longitude.
  const centre: LngLat = [lot.center[1], lot.center[0]]
  const entrance = await attempt(() => getLotEntrancePoint(key, centre, (from) => nearestLotEdgeCoord(lot, from)))
  if (entrance?.count) return { coord: entrance.coord, type: 'entrance', count: entrance.count }
  const learned = getLearnedLotEntrance(key)
  const outline = lot._feature as GardenFeature | undefined
  // A learned entrance has to pass `isOnEdge` when the lot carries an outline; without one it is
  // taken as it is.
  if (learned?.coord && (!outline || isOnEdge(outline, learned)))
    return { coord: learned.coord, type: 'learned_entrance' }
  const beside = await attempt(async () =>
    findNearestBoundaryOnLearnedRoutes(lot, await fetchAllCloudRoutesForNetwork()),
  )
  if (beside) return { coord: beside.coord, type: 'boundary' }
  // The driver's own position decides which side of the lot is nearest; while it is unknown, the
  // edge nearest to the centre is taken. A destination without an outline gets the centre itself.
  const edge = nearestLotEdgeCoord(lot, ownLngLat() ?? centre)
  return edge ? { coord: edge, type: 'lot_edge' } : { coord: centre, type: 'centroid' }
}

publish({
  getSmartDestination,
  findLearnedShortestRouteWithCloud,
  buildLearnedRoadNetwork,
  findNearestRoadNode,
  fetchAllCloudRoutesForNetwork,
  getCloudRoutesForLot,
})
