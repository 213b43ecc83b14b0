// The ways to a destination on the map: the chosen one in blue, the others in grey, to be tapped; tracks and learned roads.
import type { LineLayerSpecification, MapLayerMouseEvent } from 'maplibre-gl'
import { dimLots, addRouteLayers, lineFeature, ROUND_LINE } from '#danduong/guidance/route-layer'
import { boundsOf, mapFeature, LAYERS_WITH_TAPS, removeFromMap, setSource } from '#danduong/map/map'
import { page } from '#danduong/page'
import { metresApart, nearestLotEdgeCoord } from '#danduong/routing/geometry'
import type { LearnedRoute, LngLat, Route } from '#danduong/routing/route'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'

/**
 * One slot for each grey line that may be drawn. The ids are fixed, so they can be registered for
 * taps once, before any layer exists.
 */
const SLOTS = [0, 1, 2, 3]
const WALK_METRES = 50

function addLine(id: string, source: string, paint: LineLayerSpecification['paint'], layout: object = ROUND_LINE) {
  page.map?.addLayer({ id, type: 'line', source, layout, paint })
}

const slotOf = (i: number) => `route-alt-${i}`
for (const i of SLOTS) LAYERS_WITH_TAPS.add(slotOf(i))
/** Handlers of the grey lines, so that a redraw leaves one of each. */
let listening: (() => void)[] = []

/**
 * `splice(0)` empties the list as it hands the handlers over, so each is taken off once, even if
 * this runs twice.
 */
export function removeGreyRoutes() {
  for (const stop of listening.splice(0)) stop()
  removeFromMap(SLOTS.map(slotOf))
}
/**
 * The outline and the line share the source `route`, hence three layers but two sources.
 */
const removeChosen = () => removeFromMap(['route-outline', 'route', 'walk-path'], ['route', 'walk-path'])

/**
 * Clears the former drawing, then adds the grey lines first and the chosen one last, so that it
 * lies above them.
 */
export function drawAllRoutes(routes: Route[], selectedIndex: number) {
  const { map, selectedLot } = page
  if (!map) return
  dimLots(true)
  removeGreyRoutes()
  removeChosen()
  for (const [i, { geometry }] of routes.entries()) {
    // The slot is the route's own index, and the chosen route leaves its slot empty. With index 1
    // chosen of five routes, slots 0, 2 and 3 are drawn; the route at index 4 has no slot.
    if (i === selectedIndex || i > 3) continue
    const id = slotOf(i)
    setSource(id, mapFeature(geometry, { routeIndex: i }))
    addLine(id, id, { 'line-color': '#666', 'line-width': 8, 'line-opacity': 0.6 })
    const look = (on: boolean) => () => {
      map.getCanvas().style.cursor = on ? 'pointer' : ''
      map.setPaintProperty(id, 'line-opacity', on ? 0.9 : 0.6)
      map.setPaintProperty(id, 'line-width', on ? 10 : 8)
    }
    // Held in constants because `off` must get the very functions that `on` was given.
    const [enter, leave] = [look(true), look(false)]
    const tap = (event: MapLayerMouseEvent) => {
      // Marks the click as dealt with, so that another click handler of the map can check
      // `defaultPrevented` and leave it.
      event.preventDefault()
      // Only announces the index; choosing and redrawing are left to whoever listens.
      changed('routeTapped', i)
    }
    map.on('click', id, tap)
    map.on('mouseenter', id, enter)
    map.on('mouseleave', id, leave)
    listening.push(() => {
      map.off('click', id, tap)
      map.off('mouseenter', id, enter)
      map.off('mouseleave', id, leave)
      // A line removed under the pointer may send no `mouseleave`, and the hand cursor would stay.
      map.getCanvas().style.cursor = ''
    })
  }
  const chosen = routes[selectedIndex]
  // An index outside the list leaves just the grey lines.
  if (!chosen) return
  addRouteLayers(chosen.geometry)
  const end = chosen.geometry.coordinates.at(-1)
  if (selectedLot && end) {
    // A lot's centre is stored as latitude, longitude, while the map's coordinates go the other
    // way round.
    const [lat, lng] = selectedLot.center
    // The walk leads to the lot's own target if it has one, else to the nearest point of its edge,
    // else to its centre.
    addFootPath(end, selectedLot._navTarget ?? nearestLotEdgeCoord(selectedLot, end) ?? [lng, lat])
  }
}

/** Where the road ends before the destination, one walks. */
function addFootPath(from: LngLat, to: LngLat) {
  // A gap of up to 50 m gets no dashed line.
  if (metresApart(from, to) <= WALK_METRES) return
  setSource('walk-path', lineFeature([from, to]))
  addLine('walk-path', 'walk-path', {
    'line-color': '#4285f4',
    'line-width': 4,
    'line-dasharray': [2, 2],
    'line-opacity': 0.8,
  })
}

/** One route without options. */
export function drawRoute(geometry: Route['geometry'], destinationLngLat?: LngLat) {
  removeFromMap(['route-outline', 'route', 'route-arrow', 'walk-path'], ['route', 'walk-path'])
  setSource('route', mapFeature(geometry))
  // Added first to lie beneath: 10 wide under 6 leaves a rim of 2 on either side.
  addLine('route-outline', 'route', { 'line-color': '#1557b0', 'line-width': 10 })
  addLine('route', 'route', { 'line-color': '#4285f4', 'line-width': 6 })
  const end = geometry.coordinates.at(-1)
  if (destinationLngLat && end) addFootPath(end, destinationLngLat)
}

export function removeAllRoutes() {
  removeGreyRoutes()
  removeChosen()
  removeStoredRoutes()
  dimLots(false)
}

// ---- previews

const LEARNED_LAYERS = ['learned-route-glow', 'learned-route-line', 'learned-road-glow', 'learned-road-line']
const LEARNED_SOURCES = ['learned-route-src', 'learned-road-src']

export function removeStoredRoutes() {
  // Layers go before sources, as MapLibre does not remove a source that a layer still uses. Each
  // id has its own attempt, so one failure does not keep the rest on the map.
  for (const id of ['saved-route', ...LEARNED_LAYERS]) attempt(() => removeFromMap([id], []))
  for (const id of ['saved-route', ...LEARNED_SOURCES]) attempt(() => removeFromMap([], [id]))
}
function attempt(work: () => void) {
  try {
    work()
  } catch (error) {
    console.warn('[Xem thử tuyến]', error)
  }
}

export function drawLearnedRoute(learnedRoute: LearnedRoute | undefined) {
  // Runs before the check for points, so calling with undefined just clears the old preview.
  removeFromMap(LEARNED_LAYERS, LEARNED_SOURCES)
  const { coordinates = [], isHybrid, mapboxPart = 0 } = learnedRoute ?? {}
  if (coordinates.length < 2) return
  // The numbers in `look` are, in order, the glow's width and opacity, then the line's width and
  // opacity.
  const draw = (name: 'learned-route' | 'learned-road', part: LngLat[], colour: string, ...look: number[]) => {
    const [glow = 0, opacity = 0, width = 0, strength = 0] = look
    setSource(`${name}-src`, lineFeature(part))
    addLine(`${name}-glow`, `${name}-src`, { 'line-color': colour, 'line-width': glow, 'line-opacity': opacity })
    addLine(`${name}-line`, `${name}-src`, { 'line-color': colour, 'line-width': width, 'line-opacity': strength })
  }
  if (!isHybrid || mapboxPart <= 0) return draw('learned-route', coordinates, '#f59e0b', 14, 0.35, 6, 0.9)
  // `mapboxPart` is the index where the two parts meet, and both include that point so that no gap
  // shows. With 10 points and 4, the first part takes points 0 to 4 and the second 4 to 9.
  draw('learned-route', coordinates.slice(0, mapboxPart + 1), '#f59e0b', 12, 0.3, 6, 0.8)
  const learned = coordinates.slice(mapboxPart)
  // A single point left over makes no line.
  if (learned.length >= 2) draw('learned-road', learned, '#ff6d00', 14, 0.4, 7, 1)
}

export function fitAllRoutesInView(routes: { geometry: { coordinates: LngLat[] } }[]) {
  const { map, selectedLot: lot, currentLearnedRoute: learned } = page
  const points = [...routes.flatMap(({ geometry }) => geometry.coordinates), ...(learned?.coordinates ?? [])]
  if (lot) points.push([lot.center[1], lot.center[0]])
  if (!points.length || !map) return
  // The panel covers the lower part, the search the upper one: on a small phone little is left between them.
  const panel = document.getElementById('routeOptionsPanel')?.firstElementChild?.getBoundingClientRect().height ?? 0
  const search = 8 + (document.getElementById('searchBar')?.offsetHeight ?? 0)
  // A fifth of the height left free, held between 10 and 80. A map 700 high with a panel of 300
  // and `search` at 58 leaves 342, so the margin is 68.4; with 480 and 350 it leaves 72, and the
  // margin is 14.4.
  const margin = Math.max(10, Math.min(80, (map.getContainer().clientHeight - panel - search) / 5))
  const side = Math.min(80, 2 * margin)
  // Top and bottom add the covered strips to the margin, so the routes fit into the part that can
  // be seen.
  map.fitBounds(boundsOf(points), {
    padding: { top: search + margin, right: side, left: side, bottom: panel + margin },
  })
}

publish({
  drawAllRoutes,
  drawRoute,
  _drawLearnedRouteOnMap: drawLearnedRoute,
  _boVeThuTuyen: removeStoredRoutes,
  fitAllRoutesInView,
})
declare module '#utils/news' {
  interface News {
    /** Somebody tapped the line of another route on the map, by its place in `page.routeAlternatives`. */
    routeTapped: number
  }
}
