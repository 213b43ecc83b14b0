// The route on the map while it is followed: what lies ahead in blue, what was driven in grey; the lots step back.
import type { ExpressionSpecification } from 'maplibre-gl'
import { LOT_PAINT } from '#danduong/map/lot-layer'
import { mapFeature, removeFromMap, setSource, styleChanged } from '#danduong/map/map'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { nearestPoint } from '#danduong/routing/geometry'
import type { LngLat, Route } from '#danduong/routing/route'
import { publish } from '#utils/modules'

/**
 * Pixels at zoom 10, 14 and 17, linear in between: 4, 7, 10 gives 5.5 at zoom 12. It needs three
 * numbers.
 */
const width = (...steps: number[]): ExpressionSpecification => [
  'interpolate',
  ['linear'],
  ['zoom'],
  10,
  steps[0]!,
  14,
  steps[1]!,
  17,
  steps[2]!,
]
export const ROUND_LINE = { 'line-join': 'round', 'line-cap': 'round' } as const
export const lineFeature = (coordinates: LngLat[]) => mapFeature({ type: 'LineString', coordinates })

export function dimLots(on: boolean) {
  const { map } = page
  try {
    if (map?.getLayer('lots-outline')) {
      map.setPaintProperty('lots-outline', 'line-opacity', on ? 0.6 : 1)
      map.setPaintProperty('lots-outline', 'line-width', on ? 1.5 : LOT_PAINT.outlineWidth)
    }
    if (map?.getLayer('lots-fill')) map.setPaintProperty('lots-fill', 'fill-opacity', on ? 0.05 : LOT_PAINT.fillOpacity)
  } catch (error) {
    // A failure here is only logged, so that the route is still drawn.
    console.warn('[Lô]', error)
  }
}

/** The blue line of the chosen or followed route. */
export function addRouteLayers(geometry: Route['geometry']) {
  setSource('route', mapFeature(geometry))
  const layer = (id: string, colour: string, ...widths: number[]) =>
    page.map?.addLayer({
      id,
      type: 'line',
      source: 'route',
      layout: ROUND_LINE,
      paint: { 'line-color': colour, 'line-width': width(...widths) },
    })
  // The white line goes on first and lies beneath: at zoom 14, 11 pixels under 7 leave 2 showing
  // on either side.
  layer('route-outline', '#fff', 7, 11, 15)
  layer('route', '#1a73e8', 4, 7, 10)
}

/** Draws the line that guidance follows from now on. */
export function drawRouteOnMap(geometry: Route['geometry']) {
  dimLots(true)
  // An empty geometry leaves the followed line as it was. The copy keeps later changes to the
  // caller's array out of it.
  if (geometry.coordinates.length) page.fullRouteCoords = [...geometry.coordinates]
  removeFromMap(['route', 'route-outline', 'route-traveled'], ['route', 'route-traveled'])
  addRouteLayers(geometry)
  // Empty until the first trim fills it.
  setSource('route-traveled', lineFeature([]))
  page.map?.addLayer({
    id: 'route-traveled',
    type: 'line',
    source: 'route-traveled',
    layout: ROUND_LINE,
    paint: { 'line-color': '#9e9e9e', 'line-width': 5, 'line-opacity': 0.5 },
  })
}

/** Splits the drawn line at the position; the followed one stays whole. */
export function trimRouteToCurrentPosition() {
  const position = ownLngLat()
  const { fullRouteCoords: coords, map } = page
  if (!position || coords.length < 2 || !map?.getSource('route')) return
  // Both parts are cut afresh from the whole line, so a fix farther back turns grey into blue
  // again. With `at` 4, points 0 to 4 become grey, and blue runs from the position through point 5
  // onwards. At the very end `ahead` holds the position alone, which makes no line, so the blue
  // one stays as last drawn.
  const passed = nearestPoint(coords, position).at + 1
  const ahead = [position, ...coords.slice(passed)]
  const travelled = coords.slice(0, passed)
  if (ahead.length >= 2) setSource('route', lineFeature(ahead))
  if (travelled.length >= 2 && map.getSource('route-traveled')) setSource('route-traveled', lineFeature(travelled))
}

// ---- at the start a light runs along the route, once

const LIGHT_MS = 2500
let running = 0

export function startRouteAnimation() {
  // A second start would otherwise leave two loops running and add a layer whose id is taken.
  stopRouteAnimation()
  const coords = page.fullRouteCoords
  const { map } = page
  if (!map || coords.length < 2 || !setSource('route-animated-source', lineFeature([]))) return
  map.addLayer({
    id: 'route-animated',
    type: 'line',
    source: 'route-animated-source',
    layout: ROUND_LINE,
    paint: { 'line-color': '#fff', 'line-width': 4, 'line-opacity': 0.9 },
  })
  const start = performance.now()
  const step = (now: number) => {
    // The light moves by points, not metres, so it runs faster where they lie far apart. With 80
    // points, after 1250 ms `at` is 40 and points 30 to 41 are lit: a tail of an eighth of the
    // line. The `+ 2` gives even the first frame two points.
    const at = Math.floor(((now - start) / LIGHT_MS) * coords.length)
    if (at >= coords.length) return stopRouteAnimation()
    setSource(
      'route-animated-source',
      lineFeature(coords.slice(Math.max(0, at - Math.ceil(coords.length / 8)), at + 2)),
    )
    // Each frame has a new handle; the latest must be kept, or stopping would cancel a frame that
    // has already run.
    running = requestAnimationFrame(step)
  }
  running = requestAnimationFrame(step)
}

export function stopRouteAnimation() {
  cancelAnimationFrame(running)
  removeFromMap(['route-animated'], ['route-animated-source'])
}

// It lies below what others draw.
styleChanged.unshift(() => {
  const chosen = page.routeAlternatives[page.selectedRouteIndex]
  // The chosen alternative only helps to decide whether to draw. What is drawn is the followed
  // line, since a new route on the way replaces that one and not the alternatives. It comes back
  // whole, and the next trim splits it again.
  if (page.isNavigating && (chosen || page.fullRouteCoords.length))
    drawRouteOnMap({ type: 'LineString', coordinates: page.fullRouteCoords })
})

publish({
  drawRouteOnMap,
  trimRouteToCurrentPosition,
  _lotsNhuongTuyen: dimLots,
  startRouteAnimation,
  stopRouteAnimation,
})
