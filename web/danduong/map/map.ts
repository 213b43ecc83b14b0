// The map of the page: made once, told what a tap on a lot means, and brought back after each change of its style.
import type { GeoJSONSource, Map as MapView, MapMouseEvent, MapTouchEvent, StyleSpecification } from 'maplibre-gl'
import { redraw } from '#components/screens'
import type { Geometry } from 'geojson'
import { default as script } from 'maplibre-gl/dist/maplibre-gl.mjs?url'
import { page } from '#danduong/page'
import type { LngLat } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import type { GardenFeature } from '#records/garden-map'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { settings } from '#utils/settings'
import { drawnLots, renderGeoJson } from './lot-layer'
import { type BaseStyle, baseStyles, mapStyle, OFFLINE_STYLE } from './styles'

type Library = typeof import('maplibre-gl')
let library: Library | undefined
/** The map library, for markers and popups; there once the map is. */
export const mapLibrary = () => library!

const LONG_PRESS = 600

/** The page reads the script of the map's worker itself: only what a page asks for comes from the device offline. */
async function workerAddress(file: string): Promise<string> {
  try {
    const response = await fetch(file)
    if (response.ok) return URL.createObjectURL(new Blob([await response.arrayBuffer()], { type: 'text/javascript' }))
  } catch (error) {
    console.warn('[Bản đồ]', error)
  }
  return file
}

export async function initMap() {
  const [found, worker] = await Promise.all([
    // As it was shipped: the browser compiles it beside the page's work. What the build puts into its own files it compiles when
    // that runs, and this would halt a phone.
    import(/* @vite-ignore */ script) as Promise<Library>,
    import('maplibre-gl/dist/maplibre-gl-worker.mjs?url'),
    import('maplibre-gl/dist/maplibre-gl.css'),
  ])
  library = found
  library.setWorkerUrl(await workerAddress(new URL(worker.default, location.href).href))
  const map = new library.Map({
    container: 'map',
    style: mapStyle(keptBase()),
    center: settings.centre,
    zoom: 12,
    maxZoom: 19,
    attributionControl: { compact: true },
    locale: { 'AttributionControl.ToggleAttribution': 'Nguồn bản đồ' },
  })
  page.map = map
  watchPictures(map)
  map.on('click', (event) => {
    if (mapTaps.take) return mapTaps.take(event.lngLat.toArray())
    if (isOverLots(map, event)) return
    const lot = lotAt(map, event)
    if (lot) changed('lotTapped', lot)
  })
  offerPoints(map)
  // Who moves the map looks somewhere else: guidance leaves it there until the position button is pressed.
  map.on('dragstart', () => {
    page.autoFollowEnabled = false
    redraw()
  })
}

/** Places and routes lie above the lots, and answer the tap themselves. */
function isOverLots(map: MapView, { point }: MapMouseEvent) {
  const layers = [...LAYERS_WITH_TAPS].filter((id) => map.getLayer(id))
  return layers.length > 0 && map.queryRenderedFeatures(point, { layers }).length > 0
}
/** Who measures gets every tap on the map, and nobody else. */
export const mapTaps: { take?: (at: [lng: number, lat: number]) => void } = {}
/** Ids of the layers with taps of their own. */
export const LAYERS_WITH_TAPS = new Set<string>()

/** The lot as the garden map has it: what the map library answers is cut at the borders of its tiles. */
function lotAt(map: MapView, { point }: MapMouseEvent | MapTouchEvent) {
  if (!map.getLayer('lots-fill')) return undefined
  const [found] = map.queryRenderedFeatures(point, { layers: ['lots-fill'] })
  return found && drawnLots()[Number(found.id)]
}

/** A long press beside the lots, or the right button, offers the point as a destination. */
function offerPoints(map: MapView) {
  let pressed: ReturnType<typeof setTimeout> | undefined
  let last = -Infinity
  const offer = (event: MapMouseEvent | MapTouchEvent) => {
    clearTimeout(pressed)
    if (mapTaps.take || performance.now() - last < 1000 || lotAt(map, event)) return // phones say it twice
    last = performance.now()
    changed('pointPressed', event.lngLat)
  }
  map.on('contextmenu', offer)
  map.on('touchstart', (event) => {
    clearTimeout(pressed)
    if (event.points.length === 1) pressed = setTimeout(() => offer(event), LONG_PRESS)
  })
  for (const end of ['touchend', 'touchcancel', 'touchmove', 'movestart'] as const)
    map.on(end, () => clearTimeout(pressed))
}

/** Without a single picture after some tries there is no network for them, whatever the device believes. */
function watchPictures(map: MapView) {
  let failures = 0
  const failed = (happened: object) => {
    const event = happened as { error?: Error; sourceId?: string }
    console.warn('[Bản đồ]', event.error?.message ?? event)
    if (event.sourceId === 'base' && ++failures === (navigator.onLine ? 8 : 2)) useOfflineStyle()
  }
  map.on('error', failed)
  map.on('sourcedata', ({ sourceId, tile }) => {
    if (sourceId === 'base' && (tile as { state?: string } | undefined)?.state === 'loaded') failures = -Infinity
  })
}

function changeStyle(style: StyleSpecification) {
  const map = page.map!
  const [center, zoom] = [map.getCenter(), map.getZoom()]
  map.setStyle(style, { diff: false })
  let done = false
  const restore = () => {
    if (done) return
    done = true
    try {
      map.jumpTo({ center, zoom })
    } catch (error) {
      console.warn('[Bản đồ]', error)
    }
    _reloadLayersAfterStyle()
  }
  void map.once('style.load', restore)
  void map.once('idle', restore)
  setTimeout(restore, 3000)
}

/** Leaves the pictures out until somebody chooses a style again. `reason`: what is said about it. */
export function useOfflineStyle(reason?: string) {
  if (page.usingOfflineStyle || !page.map) return
  page.usingOfflineStyle = true
  try {
    changeStyle(OFFLINE_STYLE)
  } catch (error) {
    console.warn('[Bản đồ]', error)
    return
  }
  showToast(reason || '📴 Không có mạng — tắt ảnh nền, vẫn hiện ranh lô và dẫn đường', 5000)
}

const BASE = 'ddKieuBanDo'
export function keptBase(): BaseStyle {
  const kept = deviceText(BASE)
  return kept && Object.hasOwn(baseStyles, kept) ? (kept as BaseStyle) : 'street'
}
/** For the choice of a map style; the device keeps it. */
export function chooseStyle(base: BaseStyle) {
  keepOnDevice(BASE, base)
  page.usingOfflineStyle = false
  changeStyle(mapStyle(base))
}

/** Lots are drawn again on the new style; so are the layers of whoever waits for `styleChanged`. */
function _reloadLayersAfterStyle() {
  if (page.geoJsonData) renderGeoJson(page.farmFilter)
  for (const draw of styleChanged) draw()
}
/** Add here what draws your layers: it runs after every change of the map's style. */
export const styleChanged: (() => void)[] = []

// ---- layers that modules draw by id

/** Draws or replaces a source; its layers are added by whoever made it, when this answers true. */
export function setSource(id: string, data: GeoJSON.GeoJSON): boolean {
  const source = page.map?.getSource(id)
  if (source) void (source as GeoJSONSource).setData(data)
  else page.map?.addSource(id, { type: 'geojson', data })
  return !source && !!page.map
}
/** Takes layers, then sources off the map, those that are there. */
export function removeFromMap(layers: string[], sources: string[] = layers) {
  const { map } = page
  for (const id of layers) if (map?.getLayer(id)) map.removeLayer(id)
  for (const id of sources) if (map?.getSource(id)) map.removeSource(id)
}
/** The part of the map that holds all these points. */
export const boundsOf = (points: LngLat[]) =>
  points.reduce((bounds, at) => bounds.extend(at), new (mapLibrary().LngLatBounds)())
export const mapFeature = (geometry: Geometry, properties: Record<string, unknown> = {}): GeoJSON.Feature => ({
  type: 'Feature',
  geometry,
  properties,
})

publish({ initMap, useOfflineStyle, _reloadLayersAfterStyle })
declare module '#utils/news' {
  interface News {
    /** Somebody tapped a lot of the map. */
    lotTapped: GardenFeature
    /** A long press beside the lots, or the right button. */
    pointPressed: { lng: number; lat: number }
  }
}
