// The lots on the map, coloured by team; the filter by farm, the legend, and the lots with open alerts.
import type { ExpressionSpecification, GeoJSONSource, Map as MapView } from 'maplibre-gl'
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { page } from '#danduong/page'
import { showToast } from '#danduong/toast'
import type { GardenFeature } from '#records/garden-map'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { breathe } from '#utils/page/slices'
import { alertTypesOf } from './alerts'
import {
  lotCentre,
  teamLetters,
  colourOfTeam,
  DOI_TEN,
  lettersOfTeam,
  farmsOf,
  getFarmFullName,
  getLotName,
  lotNumber,
  passesFarm,
} from './lots'

const byZoom = (...steps: number[]): ExpressionSpecification => ['interpolate', ['linear'], ['zoom'], ...steps]
/** How lots look while no route lies over them. */
export const LOT_PAINT = {
  outlineWidth: byZoom(10, 1, 14, 2, 17, 3),
  fillOpacity: byZoom(10, 0.28, 13, 0.16, 16, 0.08),
}

let drawn: GardenFeature[] = []
/** The lots of the layer, in the order of their ids there. */
export const drawnLots = () => drawn
let teamsDrawn: string[] = []

export function renderGeoJson(farm = '') {
  const { map, geoJsonData } = page
  if (!geoJsonData) return
  for (const marker of page.lotMarkers.splice(0)) marker.remove()
  const alertsOnly = page.showAlertsOnly && Object.keys(page.lotAlerts).length > 0
  const kept = geoJsonData.features.filter(
    (feature) => passesFarm(feature, farm) && (!alertsOnly || alertTypesOf(feature).length),
  )
  if (!map) return
  // A style counts as loaded only with all its pictures: the lots do not wait for those.
  if (map.getStyle()?.layers?.length) void renderGeoJsonLayers(kept)
  else void map.once('style.load', () => renderGeoJsonLayers(kept))
}

let address = ''
/** The map's worker reads the outlines by itself: to hand them over point by point takes a phone a tenth of a second. */
function addressOf(data: GeoJSON.FeatureCollection) {
  URL.revokeObjectURL(address)
  return (address = URL.createObjectURL(new Blob([JSON.stringify(data)], { type: 'application/geo+json' })))
}

const NONE: GeoJSON.FeatureCollection = { type: 'FeatureCollection', features: [] }

/** The layers at once, in their order below routes and places; what they show in steps, between which a phone answers. */
async function renderGeoJsonLayers(features: GardenFeature[]) {
  const map = page.map!
  drawn = features
  if (!map.getSource('lots')) addLayers(map)
  const steps = [
    () => setLots(map, features),
    () => setNames(map, features),
    () => updateAlertLotsLayer(page.geoJsonData?.features ?? []),
    () => _veChuThichDoi(features),
  ]
  for (const step of steps) {
    await breathe()
    if (drawn !== features || !map.getSource('lots')) return // meanwhile others are drawn, or the map's style is changing
    step()
  }
}

function addLayers(map: MapView) {
  map.addSource('lots', { type: 'geojson', data: NONE, generateId: true })
  map.addSource('lot-names', { type: 'geojson', data: NONE })
  map.addLayer({
    id: 'lots-fill',
    type: 'fill',
    source: 'lots',
    paint: { 'fill-color': ['get', 'colour'], 'fill-opacity': LOT_PAINT.fillOpacity },
  })
  map.addLayer({
    id: 'lots-outline',
    type: 'line',
    source: 'lots',
    paint: { 'line-color': ['get', 'colour'], 'line-width': LOT_PAINT.outlineWidth, 'line-opacity': 1 },
  })
  map.addLayer({
    id: 'lot-names',
    type: 'symbol',
    source: 'lot-names',
    minzoom: 13.5,
    layout: { 'text-field': ['get', 'name'], 'text-size': byZoom(13.5, 12, 16, 16), 'text-font': ['Arial'] },
    paint: { 'text-color': '#16211a', 'text-halo-color': '#fff', 'text-halo-width': 2 },
  })
}

function setLots(map: MapView, features: GardenFeature[]) {
  const data: GeoJSON.FeatureCollection = {
    type: 'FeatureCollection',
    features: features.map((lot) => ({
      type: 'Feature',
      geometry: lot.geometry!,
      properties: { colour: colourOfTeam(lettersOfTeam(lot)) },
    })),
  }
  void map.getSource<GeoJSONSource>('lots')?.setData(addressOf(data))
}

function setNames(map: MapView, features: GardenFeature[]) {
  const names = features.flatMap((lot): GeoJSON.Feature[] => {
    const centre = lotCentre(lot)
    const properties = { name: lotNumber(lot) || getLotName(lot) }
    return centre ? [{ type: 'Feature', geometry: { type: 'Point', coordinates: centre }, properties }] : []
  })
  void map.getSource<GeoJSONSource>('lot-names')?.setData({ type: 'FeatureCollection', features: names })
}

/** Lots with open alerts in red, above everything else. */
export function updateAlertLotsLayer(features: GardenFeature[]) {
  const map = page.map!
  for (const id of ['lots-alert-fill', 'lots-alert-outline']) if (map.getLayer(id)) map.removeLayer(id)
  if (map.getSource('lots-alert')) map.removeSource('lots-alert')
  const concerned = Object.keys(page.lotAlerts).length ? features.filter((lot) => alertTypesOf(lot).length) : []
  if (!concerned.length) return
  const data = { type: 'FeatureCollection', features: concerned } as GeoJSON.FeatureCollection
  map.addSource('lots-alert', { type: 'geojson', data })
  map.addLayer({
    id: 'lots-alert-fill',
    type: 'fill',
    source: 'lots-alert',
    paint: { 'fill-color': '#dc2626', 'fill-opacity': 0.4 },
  })
  map.addLayer({
    id: 'lots-alert-outline',
    type: 'line',
    source: 'lots-alert',
    paint: { 'line-color': '#991b1b', 'line-width': 3 },
  })
}
/** A phone takes long to draw all lots again: that is needed only where those without alerts are left out. */
onChanged('lotAlerts', () => {
  if (page.showAlertsOnly) drawChosenLots()
  else if (page.map?.getSource('lots')) updateAlertLotsLayer(page.geoJsonData?.features ?? [])
})

// ---- the legend

function _veChuThichDoi(features: GardenFeature[]) {
  const present = new Set(features.map(lettersOfTeam))
  teamsDrawn = teamLetters.filter((team) => present.has(team))
  redraw()
}

export function legendView() {
  const hidden = !teamsDrawn.length || page.isNavigating || page.optionsOpen || page.navPanelOpen
  return hidden
    ? nothing
    : html`<div class="k-over dd-legend">
        ${teamsDrawn.map(
          (team) =>
            html`<div>
              <span class="k-key" style="background:${colourOfTeam(team)}"></span>${DOI_TEN[team] ?? team}
            </div>`,
        )}
      </div>`
}

// ---- the filter by farm

export function populateFarmFilter() {
  for (const name of farmsOf(page.geoJsonData?.features ?? [])) page.allFarms.add(name)
  redraw()
}

function filterByFarm() {
  page.farmFilter = (document.getElementById('farmFilter') as HTMLSelectElement | null)?.value ?? ''
  renderGeoJson(page.farmFilter)
}

export function farmFilterView() {
  // A team's letters bring the same lots as its name.
  const farms = [...page.allFarms]
    .map((farm) => ({ farm, full: getFarmFullName(farm) }))
    .filter(({ farm, full }) => full === farm || !page.allFarms.has(full))
  farms.sort((a, b) => a.full.localeCompare(b.full, 'vi') || a.farm.localeCompare(b.farm, 'vi'))
  return html`<select class="form-select" id="farmFilter" aria-label="Nông trường" @change=${filterByFarm}>
    <option value="">Tất cả nông trường</option>
    ${farms.map(
      ({ farm, full }) =>
        html`<option value=${farm} ?selected=${farm === page.farmFilter}>
          ${full === farm ? farm : `${full} (${farm})`}
        </option>`,
    )}
  </select>`
}

/** Unless one of them is in sight. */
function leadTo(lots: readonly GardenFeature[]) {
  const { map } = page
  const centres = lots.flatMap((lot) => {
    const centre = lotCentre(lot)
    return centre ? [centre] : []
  })
  if (!map || !centres.length || centres.some((centre) => map.getBounds().contains(centre))) return
  const [lngs, lats] = [centres.map(([lng]) => lng), centres.map(([, lat]) => lat)]
  const [west, south, east, north] = [Math.min(...lngs), Math.min(...lats), Math.max(...lngs), Math.max(...lats)]
  map.fitBounds([west, south, east, north], { padding: 60, maxZoom: 15 })
}

/** Those with alerts may lie out of sight. */
function drawChosenLots() {
  renderGeoJson(page.farmFilter)
  if (page.showAlertsOnly) leadTo(drawn)
}

export function toggleAlertsOnly() {
  page.showAlertsOnly = !page.showAlertsOnly
  drawChosenLots()
  redraw()
  showToast(page.showAlertsOnly ? '🔔 Hiển thị lô có cảnh báo' : '📍 Hiển thị tất cả lô')
}

publish({ renderGeoJson, updateAlertLotsLayer, _veChuThichDoi, populateFarmFilter, filterByFarm, toggleAlertsOnly })
