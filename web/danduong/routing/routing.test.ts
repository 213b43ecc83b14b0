/*
 * Checks the routing functions on small graphs and tracks laid out in metres around one crossing,
 * so that expected lengths can be added up by hand. The last test instead reads the shipped road
 * and lot files and goes through loading, merging and searching together. That test depends on its
 * own order, because the road graph is held in one shared promise: first a failed load, then the
 * return of the network, then real routes. Globals are replaced per test and put back after each.
 */
import { readFileSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { METRES_PER_LNG, METRES_PER_LAT } from '#danduong/constants'
import { page } from '#danduong/page'
import type { GardenMap } from '#records/garden-map'
import { fetchMapboxDirections } from './directions'
import {
  lineLength,
  calculateDistance,
  metresApart,
  nearestLotEdgeCoord,
  simplifyRoute,
  withoutJumps,
} from './geometry'
import { snapToEdge, withIndex, type RoadEdge, type RoadFile, routeOnGraph } from './graph'
import { routeAlong, appendLotEdgeTail, buildOfflineRoutes, turnAt } from './offline'
import { mergeLotEdges } from './lot-edges'
import { loadRoadGraph, routeOnRoadGraph } from './road-graph'
import type { LngLat, Route } from './route'
import { buildSegmentGraph, findSegmentRoute } from './segments'

/** Metres east and north of a crossing of the plantation. */
const at = (east: number, north = 0): LngLat => [106.78 + east / METRES_PER_LNG, 11.21 + north / METRES_PER_LAT]
/**
 * The search reads the index and not just nodes and edges, so even a tiny graph must pass through
 * withIndex.
 */
const graph = (nodes: LngLat[], ...edges: RoadEdge[]) => withIndex({ nodes, edges })

// This puts back stubbed globals only; tests that spy on the console restore that themselves.
afterEach(() => vi.unstubAllGlobals())

test('distances, thinned tracks, the edge of a lot', () => {
  // One degree of latitude on a sphere of 6,371 km radius is about 111,195 m; the latitude comes
  // first here.
  expect(calculateDistance(11, 106, 12, 106)).toBeCloseTo(111_195, -1)
  const [a, b, c] = [at(0), at(10), at(35)]
  expect(simplifyRoute([a, b, c], 30)).toEqual([a, c])
  // The last point stays although it is only 1 m from the one before.
  expect(simplifyRoute([a, c, at(36)], 30)).toEqual([a, c, at(36)])
  const ring = [at(0), at(100), at(100, 100), at(0, 100), at(0)]
  const _feature = {
    type: 'Feature' as const,
    properties: null,
    geometry: { type: 'Polygon' as const, coordinates: [ring] },
  }
  // From 40 m south of the lot, the answer is a point 10 m from the nearest place on the border,
  // not on the border itself.
  expect(metresApart(nearestLotEdgeCoord({ _feature }, at(50, -40))!, at(50))).toBeCloseTo(10, 0)
  expect(nearestLotEdgeCoord({}, at(0))).toBeUndefined()
})

test('a receiver that is kilometres off for a moment draws no road there; a gap in the signal stays', () => {
  // The 860 m gap between 40 and 900 must survive, while the two points over 3 km away must go, as
  // the track resumes where it had left off.
  const road = [at(0), at(20), at(40), at(900), at(920)]
  const off = [at(3000, 2000), at(3010, 2000)]
  expect(withoutJumps([...road.slice(0, 2), ...off, ...road.slice(2)])).toEqual(road)
})

test('a point joins the edge beside it, at its stored length; roads run backwards at four times the cost', () => {
  const g = graph([at(0), at(100), at(400)], [0, 1, 120, 0], [1, 2, 300, 1])
  // The edge is drawn 100 m long but stored as 120, so 25 m along it costs 25 × 1.2 = 30, and 90
  // remain to the other end.
  const snap = snapToEdge(g, ...at(25, 8), () => true)!
  expect([snap.ei, snap.tA, snap.tB, snap.dist].map(Math.round)).toEqual([0, 30, 90, 8])
  expect(routeOnGraph(g, at(0), at(400))?.distance).toBe(420)
  const oneWay = graph([at(0), at(100), at(200), at(300)], [0, 1, 100, 0], [1, 2, 100, 1], [2, 3, 100, 0])
  // Forwards 50 + 100 + 50 = 200; backwards the middle road counts 400, which makes 500.
  expect(routeOnGraph(oneWay, at(50), at(250))?.distance).toBe(200)
  expect(routeOnGraph(oneWay, at(250), at(50))?.distance).toBe(500)
})

test('both ends on one edge; a fragment is never joined; a far start says how far', () => {
  const bent: RoadEdge = [0, 1, 200, 1, '', '', [at(50), at(150)]]
  const g = graph([at(0), at(200), at(400), at(0, 40), at(30, 40)], bent, [1, 2, 200, 0], [3, 4, 30, 0])
  const back = routeOnGraph(g, at(170), at(20))!
  expect(back.distance).toBe(150)
  // Each end appears twice: the point itself, then its place on the road, here the same spot. The
  // bends between come in reversed order.
  expect(back.coordinates.map(([lng]) => Math.round((lng - 106.78) * METRES_PER_LNG))).toEqual([
    170, 170, 150, 50, 20, 20,
  ])
  // The fragment is 1 m away but has two nodes against three, so the point joins the main road 41
  // m off.
  expect(routeOnGraph(g, at(10, 41), at(390))?.snapStart).toBe(41)
  // Too far for the search by cells around the point, so the scan over all nodes has to find the
  // join.
  expect(routeOnGraph(g, at(0, 5000), at(390))?.snapStart).toBeCloseTo(5000, -2)
})

test('where no road runs, the edges of the lots lead on', async () => {
  const square = (east: number, north: number) => {
    const ring = [at(east, north), at(east + 200, north), at(east + 200, north + 200), at(east, north + 200)]
    return { type: 'Polygon' as const, coordinates: [[...ring, ring[0]!]] }
  }
  // Built anew for each use, because merging changes the graph it is given.
  const road = () => graph([at(0), at(600)], [0, 1, 600, 0])
  const far = at(310, 420)
  expect(routeOnGraph(road(), at(0), far)?.snapEnd).toBe(420)
  const path = routeOnGraph(await mergeLotEdges(road(), [square(100, 10), square(100, 220)]), at(0), far)!
  expect(path.snapEnd).toBeLessThan(15)
  // 300 along the road, 10 to the first lot, 200 beside it, 10 across the gap, 200 beside the
  // second and 10 to the point: about 730.
  expect(path.distance).toBeGreaterThan(700)
  expect(path.distance).toBeLessThan(760)
})

test('bends become turns', () => {
  const cases: [number, string | undefined][] = [
    [29, undefined],
    [30, 'slight right'],
    [55, 'right'],
    [-120, 'left'],
    [121, 'sharp right'],
    [-161, 'uturn'],
  ]
  // Starting from heading 350 makes right turns pass north, so the wrap at 360 is tested as well.
  for (const [turn, modifier] of cases) expect(turnAt(350, (350 + turn) % 360), String(turn)).toBe(modifier)
  const { legs, distance } = routeAlong([at(0), at(200), at(200, 300)], 'osm')
  expect(distance).toBe(500)
  expect(legs[0]!.steps.map(({ maneuver }) => maneuver.instruction)).toEqual([
    'Đi theo tuyến trên bản đồ',
    'Rẽ trái',
    'Đã tới lô',
  ])
})

test('learned tracks are linked within 50 metres, and lead to a destination', () => {
  // The second track was recorded towards the first, so their ends meet 49 m apart. The third
  // begins 51 m from the second's start and stays unlinked.
  const tracks = [
    [at(0), at(500)],
    [at(1000), at(549)],
    [at(1051), at(1500)],
  ].map((coordinates) => ({ coordinates }))
  const net = buildSegmentGraph(tracks)
  expect(net.adj[0]).toMatchObject([{ seg: 1, type: 'end-end' }])
  expect(net.adj[2]).toEqual([])
  const found = findSegmentRoute(net, at(-20), at(1000))!
  // The second track is run backwards: 500 + 49 + 451 = 1000. The 20 m before the first track are
  // not part of the line.
  expect(lineLength(found.coordinates)).toBeCloseTo(1000, 0)
})

test('every failure of the directions service is an answer without routes', async () => {
  const fetch = vi.fn()
  vi.stubGlobal('fetch', fetch)
  vi.stubGlobal('navigator', { onLine: false })
  expect(await fetchMapboxDirections('1,2', '3,4')).toEqual({ routes: [] })
  expect(fetch).not.toHaveBeenCalled()
  vi.stubGlobal('navigator', { onLine: true })
  vi.spyOn(console, 'warn').mockReturnValue()
  // A refused request, a body that is not JSON, and JSON that holds no object.
  for (const answer of [new Response('{}', { status: 422 }), new Response('<html>'), new Response('null')]) {
    fetch.mockResolvedValueOnce(answer)
    expect(await fetchMapboxDirections('1,2', '3,4')).toEqual({ routes: [] })
  }
  fetch.mockRejectedValueOnce(new Error('no network'))
  expect(await fetchMapboxDirections('1,2', '3,4')).toEqual({ routes: [] })
  vi.restoreAllMocks()
})

test('without roads straight ahead; with the shipped roads and lots to every lot of the plantation', async () => {
  const read = (name: string) => readFileSync(`web/public/geojson/${name}`, 'utf8')
  vi.spyOn(console, 'info').mockReturnValue()
  // Stands in for the global event source, so the test can announce the network's return. It must
  // be in place before the first load fails.
  const network = new EventTarget()
  vi.stubGlobal('addEventListener', network.addEventListener.bind(network))
  vi.stubGlobal('fetch', () => Promise.resolve(new Response('', { status: 404 })))
  const straight = await buildOfflineRoutes(at(0), at(3000), [])
  expect(straight.routes[0]).toMatchObject({ offlineKind: 'straight', distance: 3000 })
  vi.stubGlobal('fetch', () => Promise.resolve(new Response(read('roads-graph.json'))))
  // The service answers now, yet the failed promise is still held until the online event clears
  // it.
  await expect(loadRoadGraph()).rejects.toThrow('không đọc được mạng đường')
  network.dispatchEvent(new Event('online'))

  // The lots must be set before the next route is asked for, or only the roads would be searched.
  page.geoJsonData = JSON.parse(read('dorvan_lots.geojson')) as GardenMap
  const { nodes } = JSON.parse(read('roads-graph.json')) as RoadFile
  for (const [i, _feature] of page.geoJsonData.features.entries()) {
    // Takes every 97th lot, beginning with the first, to limit the number of searches.
    if (i % 97) continue
    const edge = nearestLotEdgeCoord({ _feature }, nodes[0])!
    const path = (await routeOnRoadGraph(nodes[0]!, edge))!
    expect(path.snapEnd, String(_feature.properties?.MALO)).toBeLessThan(30)
    expect(path.distance).toBeLessThan(metresApart(nodes[0]!, edge) * 2.5 + 300)
  }

  const road = { ...routeAlong(nodes.slice(0, 2), 'osm'), duration: 60 }
  const end = nodes[1]!
  const near: LngLat = [end[0] + 50 / METRES_PER_LNG, end[1]]
  // A gap of 50 m is below the 60 from which a tail is added. The clone keeps `road` unchanged for
  // the next case, as the function alters its route.
  expect((await appendLotEdgeTail(structuredClone(road) as Route, near)).lotEdgeTail).toBeUndefined()
  const longer = await appendLotEdgeTail(structuredClone(road) as Route, nodes[6])
  expect(longer).toMatchObject({ _roadDist: road.distance, distance: road.distance + longer.lotEdgeTail! })
  // The tail is reckoned at 5 metres per second, so 100 m would add 20 seconds to the 60.
  expect(longer.duration).toBe(Math.round(60 + longer.lotEdgeTail! / 5))
  page.geoJsonData = undefined
  vi.restoreAllMocks()
})
