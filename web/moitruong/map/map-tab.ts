// The stations on a satellite map, coloured by how they stand.
import type { CircleMarker } from 'leaflet'
import { html } from 'lit-html'
import { currentTab } from '#components/page/frame'
import { elementOf, type MapHolder, openMap } from '#components/pictures/map'
import { mount } from '#components/page/mount'
import { failure, redraw } from '#components/screens'
import { OVERLAYS } from '#moitruong/constants'
import type { StationStatus } from '#moitruong/core/analytics'
import { statusOf, statusWords } from '#moitruong/dashboard/dashboard'
import { page, stCoord, stName } from '#moitruong/page'
import { showDayTime } from '#utils/dates'
import { onChanged } from '#utils/news'
import { breathe, slicePause } from '#utils/page/slices'

const colours: Record<StationStatus, string> = { ok: '#16a34a', danger: '#dc2626', off: '#6b7280' }
const markers = new Map<string, CircleMarker>()
let holder: MapHolder | undefined
let failed = false
let box: HTMLElement | undefined

async function createMap(place: HTMLElement) {
  box = place
  try {
    holder = await openMap(place)
    failed = false
  } catch (error) {
    console.error('[map]', error)
    failed = true
    return redraw()
  }
  const { L, map, showBase } = holder
  await showMap() // before it has all its layers: each would ask for the pictures of two places
  await breathe()
  const names = L.layerGroup(OVERLAYS.map((address) => L.tileLayer(address, { maxZoom: 19, zIndex: 2 }))).addTo(map)
  const street = L.layerGroup()
  L.control.layers({ 'Vệ tinh + nhãn': names, 'Bản đồ đường': street }, {}, { position: 'topright' }).addTo(map)
  map.on('baselayerchange', ({ layer }) => showBase(layer === street ? 'osm' : 'satellite'))
}

/** Markers stay where they are while the page lives. */
export async function refreshMapMarkers() {
  if (!holder) return
  const { L, map } = holder
  const pause = slicePause()
  for (const { tag } of page.STATIONS) {
    await pause()
    const place = stCoord(tag)
    if (!place) continue
    const status = statusOf(tag)
    const last = page.lastByTag[tag]
    const popup = elementOf(
      html`<b>${stName(tag)}</b><br />${statusWords[status]}<br /><small class="text-secondary"
          >${last ? showDayTime(last.ts) : 'Chưa có số liệu'}</small
        >`,
    )
    const look = { color: colours[status], fillColor: colours[status] }
    const marker = markers.get(tag)
    if (marker) {
      marker
        .setLatLng(place)
        .setStyle(look)
        .setPopupContent(popup)
        .setTooltipContent(elementOf(stName(tag)))
      continue
    }
    const made = L.circleMarker(place, { ...look, radius: 11, weight: 2, fillOpacity: 0.75 })
    made.bindPopup(popup).bindTooltip(elementOf(stName(tag)), { permanent: true, direction: 'right', offset: [10, 0] })
    markers.set(tag, made.addTo(map))
  }
}

/** Pictures, names and markers together hold a weak phone up for three tenths of a second. */
async function showMap() {
  if (!holder) return
  const { map, measure } = holder
  measure()
  await breathe()
  const places = page.STATIONS.map(({ tag }) => stCoord(tag)).filter((place): place is [number, number] => !!place)
  if (places.length) {
    // The names stand to the right of the markers.
    map.fitBounds(places, { paddingTopLeft: [40, 60], paddingBottomRight: [210, 60], maxZoom: 15, animate: false })
    await breathe() // markers are placed once, where the map has come to rest
  }
  await refreshMapMarkers()
}

onChanged('waterReadings', () => currentTab() === 'map' && void showMap()) // a link opens the map before they have come

/** Opens the map, or brings it up to date. */
export const loadMap = () => showMap()
export { loadMap as open }

export const view = () =>
  html`<div class="k-map" id="envMap" ${mount((place) => void createMap(place))}></div>
    ${
      failed
        ? html`<div class="k-over" style="top:1rem;left:1rem;right:1rem">
            ${failure('Không mở được bản đồ.', 'Kiểm tra mạng rồi thử lại.', () => void createMap(box!))}
          </div>`
        : ''
    }`
