// Without a network there is still a route: by the device's roads, by tracks of colleagues, or straight ahead.
import { showToast } from '#danduong/toast'
import { formatDistance } from '#danduong/turns/words'
import { publish } from '#utils/modules'
import { routeAlong, turnAt } from './from-line'
import { fetchMapboxDirections } from './directions'
import { lineLength, metresApart } from './geometry'
import { routeOnRoadGraph } from './road-graph'
import type { DirectionsAnswer, LngLat, Route } from './route'
import { buildSegmentGraph, findSegmentRoute } from './segments'

export { routeAlong, turnAt }

const TAIL_SPEED = 5 // metres per second
/** A phone among the trees shows bars where nothing passes: so long the service has before the device's roads answer, ms. */
export const DIRECTIONS_WAIT = 1500
/** Further from a road than this, metres, the device's roads are only a way out. */
const BESIDE_ROAD = 300

/** The way by the device's roads, where they lead all of it. */
export async function ownRoads(start: LngLat, end: LngLat): Promise<Route | undefined> {
  const path = await routeOnRoadGraph(start, end).catch(() => undefined)
  const leads = path && path.coordinates.length > 2 && Math.max(path.snapStart, path.snapEnd) <= BESIDE_ROAD
  return leads ? routeAlong(path.coordinates, 'osm') : undefined
}

/** For who is driving: nobody goes on along a wrong road until a silent service is given up. */
export async function directionsSoon(start: LngLat, end: LngLat): Promise<DirectionsAnswer> {
  const asked = fetchMapboxDirections(String(start), String(end))
  const late = new Promise((done) => setTimeout(done, DIRECTIONS_WAIT)).then(() => ownRoads(start, end))
  const own = await Promise.race([asked.then(() => undefined), late])
  return own ? { routes: [own] } : asked
}

/** Leads a route on from its end, over the device's roads, to the point at the lot's edge. Changes the route itself. */
export async function appendLotEdgeTail(route: Route, destCoord: LngLat | null | undefined): Promise<Route> {
  try {
    const road = route.geometry.coordinates
    const last = road.at(-1)
    if (road.length < 2 || !last || !destCoord) return route
    const gap = metresApart(last, destCoord)
    if (gap < 60) return route
    const tail = await routeOnRoadGraph(last, destCoord)
    if (!tail || tail.coordinates.length < 3 || tail.distance > gap * 3.5 + 300) return route
    const before = route.distance || lineLength(road)
    Object.assign(route, {
      _roadCoords: road,
      _roadDist: before,
      geometry: { type: 'LineString', coordinates: [...road.slice(0, -1), ...tail.coordinates] },
      distance: Math.round(before + tail.distance),
      duration: Math.round((route.duration || 0) + tail.distance / TAIL_SPEED),
      lotEdgeTail: Math.round(tail.distance),
    } satisfies Partial<Route>)
  } catch (error) {
    console.warn('[Đường vào lô]', error)
  }
  return route
}

/** One route, or none when a point is missing. `allCloudRoutes`: shared tracks, an empty list while guiding. */
export async function buildOfflineRoutes(
  startCoord: LngLat | null | undefined,
  centroid: LngLat | null | undefined,
  allCloudRoutes: { coordinates?: LngLat[] | null }[] = [],
): Promise<DirectionsAnswer> {
  if (!startCoord || !centroid) return { routes: [] }
  let why = 'không tìm được tuyến trong mạng đường'
  try {
    const path = await routeOnRoadGraph(startCoord, centroid)
    if (path && path.coordinates.length > 2) {
      showToast(graphMessage(path.snapStart, path.snapEnd), 6000)
      return { routes: [routeAlong(path.coordinates, 'osm')] }
    }
  } catch (error) {
    why = (error as Error | undefined)?.message || 'lỗi không rõ'
  }
  publish({ __lastOfflineWhy: why })
  try {
    const path = allCloudRoutes.length && findSegmentRoute(buildSegmentGraph(allCloudRoutes), startCoord, centroid)
    if (path && path.coordinates.length > 1) {
      showToast('🛤️ Mất sóng — dẫn theo đường đã học')
      return { routes: [routeAlong(path.coordinates, 'learned')] }
    }
  } catch (error) {
    console.warn('[Đường đã học]', error)
  }
  showToast(`🧭 Đi thẳng tới lô — không dùng được mạng đường: ${why}`, 6000)
  return { routes: [routeAlong([startCoord, centroid], 'straight')] }
}

function graphMessage(snapStart: number, snapEnd: number) {
  if (snapStart > 3000)
    return `🛣️ Mất sóng — chỗ bạn chưa có đường trong bản đồ máy: đoạn đầu ${formatDistance(snapStart)} chỉ là hướng, sau đó dẫn theo đường và mép lô`
  if (snapEnd > 300) return `🛣️ Mất sóng — dẫn tới đường gần lô nhất, còn ${formatDistance(snapEnd)} vào lô`
  return '🛣️ Mất sóng — dẫn theo bản đồ đường trong máy'
}
