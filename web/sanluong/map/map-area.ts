// An area that somebody draws to choose the lots in it.
import type * as Leaflet from 'leaflet'
import type { Plot } from '#records/plots'
import { outlineArea, boundingBox, outlinesMeet, type Polygon, type Position } from '#utils/map/geo'
import { notify } from '#utils/notify'
import { round } from '#utils/numbers'
import { drawnLots, placeMarking, putAbove, takeOff, theMap } from './map-lots'

/**
 * Not interactive, so that clicks on the sketch reach the map and can set further corners.
 */
const line = { color: '#2563eb', weight: 2.5, dashArray: '6 4', interactive: false }

/** The codes of the lots that share at least a point with the area, each once. */
export function lotsIn(drawnArea: Polygon, plots: readonly Plot[]): string[] {
  const codes = new Set<string>()
  const [west = 0, south = 0, east = 0, north = 0] = boundingBox(drawnArea) ?? []
  for (const { geometry, loCode, code } of plots) {
    const name = loCode || code
    const box = boundingBox(geometry)
    // Pieces of one lot share a code: once one of them meets the area the rest are passed over,
    // but a piece that misses doesn't rule out the next.
    if (!name || codes.has(name) || !box) continue
    // Comparing boxes is cheap and spares most far-off lots the exact test. Boxes that just touch
    // go on to it.
    if (box[0] > east || box[2] < west || box[1] > north || box[3] < south) continue
    if (outlinesMeet(drawnArea, geometry)) codes.add(name)
  }
  return [...codes]
}

/**
 * `points` and `sketch` belong to the marking under way; `closed` is the finished area, which
 * stays on the map until clearDraw.
 */
let points: Leaflet.LatLng[] = []
let sketch: Leaflet.FeatureGroup | undefined
let closed: Leaflet.FeatureGroup | undefined
let done: ((codes: string[], hectares: number) => void) | undefined

export function startDraw(callback: (codes: string[], hectares: number) => void) {
  const here = theMap()
  if (!here) return false
  // Has to come before marking is switched on, because it ends a marking and would switch it off
  // again.
  clearDraw()
  done = callback
  placeMarking.on = true
  here.map.closePopup()
  here.map.getContainer().classList.add('sl-marking')
  // A double click closes the area here, so it must not zoom as well.
  here.map.doubleClickZoom.disable()
  here.map.on('click', addPoint).on('dblclick', close)
  return true
}

export function clearDraw() {
  stop()
  takeOff(closed)
  closed = undefined
}

function stop() {
  const map = theMap()?.map
  if (!map || !placeMarking.on) return
  placeMarking.on = false
  map.off('click', addPoint).off('dblclick', close)
  map.getContainer().classList.remove('sl-marking')
  map.doubleClickZoom.enable()
  takeOff(sketch)
  sketch = undefined
  // A new array instead of emptying the old one, which close() still holds as its corners.
  points = []
}

function addPoint({ latlng }: Leaflet.LeafletMouseEvent) {
  const { L, map } = theMap()!
  const last = points.at(-1)
  // The two clicks of a double click are one corner.
  if (last && map.latLngToContainerPoint(last).distanceTo(map.latLngToContainerPoint(latlng)) < 6) return
  points.push(latlng)
  takeOff(sketch)
  sketch = L.featureGroup()
  // Two corners make a single line; from the third on the line returns to the first corner.
  if (points.length > 1) L.polyline(points.length > 2 ? [...points, points[0]!] : points, line).addTo(sketch)
  const look = { radius: 5, color: '#ffffff', weight: 2, fillColor: line.color, fillOpacity: 1, interactive: false }
  for (const point of points) L.circleMarker(point, look).addTo(sketch)
  putAbove(sketch)
}

function close() {
  const { L } = theMap()!
  // Marking goes on after either message, so further corners can still be added.
  if (points.length < 3) return notify('Cần ít nhất 3 điểm để khép vùng.', 'warning')
  // GeoJSON wants longitude first and the first corner repeated at the end.
  const ring = [...points, points[0]!].map(({ lng, lat }): Position => [lng, lat])
  const drawnArea: Polygon = { type: 'Polygon', coordinates: [ring] }
  // From square metres to hectares. A sliver of 40 m² rounds to 0 and is refused like an area of
  // nothing.
  const hectares = round(outlineArea(drawnArea) / 10_000, 2)
  if (!hectares) return notify('Vùng vẽ không hợp lệ.', 'error')
  // Taken before stop(), which takes the sketch off and resets `points`.
  const corners = points
  stop()
  closed = L.featureGroup([L.polygon(corners, { ...line, fillColor: line.color, fillOpacity: 0.12 })])
  putAbove(closed)
  done?.(lotsIn(drawnArea, drawnLots()), hectares)
}
