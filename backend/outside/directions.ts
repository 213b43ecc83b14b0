// Stands in for the directions service of the navigation page, in its form: routes on the sample roads.
// The page asks a real one as soon as its address is named in `danduong/constants`.
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { sendJson, senderOf } from '#backend/http'
import { Pace } from '#backend/pace'
import type { Service } from '#backend/services'
import { myTurn } from '#backend/turns'
import { lineLength } from '#danduong/routing/geometry'
import { withIndex, type RoadFile, type RoadGraph, routeOnGraph } from '#danduong/routing/graph'
import { routeAlong } from '#danduong/routing/from-line'
import type { LngLat, Route } from '#danduong/routing/route'
import { inRegion } from '#utils/map/geo'

const PATH = '/directions/v5/mapbox/driving/'
const METRES_PER_SECOND = 35 / 3.6
/** Roads of the first route cost so much more when a second one is looked for … */
const AVOIDED_FACTOR = 3
/** … which is offered when it is not longer than this. */
const MAX_DETOUR = 1.7

let roads: RoadGraph | undefined
const readRoads = () =>
  withIndex(
    JSON.parse(
      readFileSync(resolve(import.meta.dirname, '../../web/public/geojson/roads-graph.json'), 'utf8'),
    ) as RoadFile,
  )

function routeOf(coordinates: LngLat[]): Route {
  const { offlineKind: _, ...route } = routeAlong(coordinates, 'osm')
  const duration = (metres: number) => Math.round(metres / METRES_PER_SECOND)
  const steps = route.legs[0]!.steps.map((step) => ({ ...step, duration: duration(step.distance) }))
  return { ...route, duration: duration(route.distance), legs: [{ steps }] }
}

/** The nearest way, and another one where there is one. */
export function sampleRoutes(from: LngLat, to: LngLat): Route[] {
  roads ??= readRoads()
  const first = routeOnGraph(roads, from, to)
  if (!first) return []
  // A driver starts on the road, not in the field beside it.
  const line = (coordinates: LngLat[]) => coordinates.slice(1, -1)
  const driven = new Set(first.coordinates.map(String))
  const isDriven = (node: number) => driven.has(String(roads!.nodes[node]))
  const _adj = roads._adj.map((ways, node) =>
    ways.map((way) => (isDriven(node) && isDriven(way.to) ? { ...way, w: way.w * AVOIDED_FACTOR } : way)),
  )
  const second = routeOnGraph({ ...roads, _adj }, from, to)
  const other =
    second &&
    String(second.coordinates) !== String(first.coordinates) &&
    lineLength(second.coordinates) < first.distance * MAX_DETOUR
  return [first, ...(other ? [second] : [])].map(({ coordinates }) => routeOf(line(coordinates)))
}

/** A page asks without a token. All drivers of a factory stand behind one address; beyond this they find the way themselves. */
const bySender = new Pace(120, 500)

export const directionsService: Service = {
  async handle(request, response, { pathname }) {
    if (request.method !== 'GET' || !pathname.startsWith(PATH)) return false
    const points = decodeURIComponent(pathname.slice(PATH.length))
      .split(';')
      .map((point) => point.split(',').map(Number))
    if (points.length !== 2 || !points.every(([lng = NaN, lat = NaN]) => inRegion({ lng, lat }))) {
      sendJson(response, 422, { code: 'InvalidInput', message: 'Two points "lng,lat" are expected.' })
      return true
    }
    if (!bySender.take(senderOf(request))) {
      sendJson(response, 429, { code: 'TooManyRequests', message: 'Try again in a minute.' })
      return true
    }
    await myTurn()
    const routes = sampleRoutes(points[0] as LngLat, points[1] as LngLat)
    sendJson(response, 200, { code: routes.length ? 'Ok' : 'NoRoute', routes })
    return true
  },
}
