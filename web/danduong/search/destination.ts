// The chosen destination with its pin and its sheet, and a start point other than the position.
import { cancelNavigation } from '#danduong/guidance/guidance'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { closeRouteOptions, startNavigation } from '#danduong/guide'
import { getLotId, getLotName, outlineOf } from '#danduong/map/lots'
import { mapLibrary } from '#danduong/map/map'
import { page } from '#danduong/page'
import { calculateDistance } from '#danduong/routing/geometry'
import type { Lot, LngLat } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import { formatDistance, formatTime } from '#danduong/turns/words'
import type { GardenFeature } from '#records/garden-map'
import { containsPoint } from '#utils/map/geo'
import { publish } from '#utils/modules'

/**
 * Keeps the chosen destination in `page` and draws it as a pin and a sheet, and handles a start
 * point that stands in for the GPS position. showNavigationPanel stores the lot, places the pin
 * and asks for a redraw; navPanelView then builds the sheet from `page` and the module's own
 * state, measuring from routeStart. Lot centres hold latitude first while markers take longitude
 * first, and toLngLat swaps a pair from either order to the other.
 */
export const toLngLat = ([a, b]: readonly [number, number]): LngLat => [b, a]

/**
 * `centre` comes in longitude first and is stored latitude first, as Lot.center is read everywhere
 * here.
 */
export const lotFromFeature = (feature: GardenFeature, centre: LngLat, farm: string): Lot => ({
  name: getLotName(feature),
  farm,
  center: toLngLat(centre),
  lotId: getLotId(feature),
  _feature: feature,
})

// ---- the pin

const PIN = 'M14 39C12 31 1 23 1 13.500a13 13 0 0 1 26 0C27 23 16 31 14 39z'
/**
 * Puts the marker on the map at once, so page.map must exist. The anchor says which part of the
 * element sits on the point: the tip of the pin is at its bottom, the other marks are centred.
 */
function mark(content: string, at: LngLat, anchor: 'bottom' | 'center') {
  const element = document.createElement('div')
  element.innerHTML = content
  return new (mapLibrary().Marker)({ element, anchor }).setLngLat(at).addTo(page.map!)
}
/** One pin at a time: red for lots, green for sites. */
export function putPin(at: LngLat, colour: '#EA4335' | '#14532d' = '#EA4335') {
  // The old pin goes even when there is no map to put a new one on.
  page.destinationMarker?.remove()
  if (page.map)
    page.destinationMarker = mark(
      `<svg width="28" height="40" viewBox="0 0 28 40"><path d="${PIN}" fill="${colour}" stroke="#fff"/><circle cx="14" cy="13.500" r="4.500" fill="#fff"/></svg>`,
      at,
      'bottom',
    )
}
/**
 * Has its own slot in `page`, so the point can stand beside the pin of putPin; a new call replaces
 * only the former point.
 */
export function putPoint(at: LngLat) {
  page.customDestMarker?.remove()
  page.customDestMarker = mark('<span style="font-size:32px;line-height:1">📍</span>', at, 'center')
}

// ---- the sheet

let minimised = false
/** A result of the search is shown under its label. */
let labelled: { lot?: Lot; label: string } = { label: '' }

export function showNavigationPanel(
  name: string,
  farm: string | undefined,
  center: Lot['center'],
  feature?: GardenFeature | null,
  shownAs = name,
) {
  closeRouteOptions() // those ways lead to the destination before this one
  page.currentPopup?.remove()
  // Without a feature, lotId and _feature are left out altogether.
  page.selectedLot = { name, farm, center, ...(feature && { lotId: getLotId(feature), _feature: feature }) }
  // Holds the very object now in page.selectedLot. navPanelView compares the two by identity, so
  // the label lapses as soon as another lot object is put there.
  labelled = { lot: page.selectedLot, label: shownAs }
  minimised = false
  putPin(toLngLat(center))
  page.navPanelOpen = true
  redraw()
}
export function toggleNavPanel() {
  minimised = !minimised
  redraw()
}

/** Where routes begin: the chosen start, else the position. */
export const routeStart = () =>
  page.chosenStart ? { latitude: page.chosenStart.lat, longitude: page.chosenStart.lng } : page.currentPosition

export function navPanelView() {
  const lot = page.selectedLot
  if (!page.navPanelOpen || !lot) return nothing
  const from = routeStart()
  // Measured between the two points, not along a route. Without a start it is undefined and the
  // sheet shows `--`, while a distance of 0 is still formatted.
  const away = from && calculateDistance(from.latitude, from.longitude, ...lot.center)
  const [distance, time] = away === undefined ? ['--', '--'] : [formatDistance(away), formatTime(away)]
  const name = labelled.lot === lot ? labelled.label : lot.name
  if (minimised)
    return html`<section class="dd-sheet dd-mini" aria-label="Điểm đến">
      <button type="button" class="dd-mini-line" aria-expanded="false" @click=${toggleNavPanel}>
        <b id="navMiniName">${name}</b> <span id="navMiniDist">${distance}</span> <span id="navMiniTime">${time}</span>
        <span aria-hidden="true">▲</span>
      </button>
    </section>`
  return html`<section class="dd-sheet" aria-label="Điểm đến">
    <header class="d-flex align-items-center gap-2">
      <span class="fs-3" aria-hidden="true">🌿</span>
      <div class="flex-fill">
        <h2 class="h5 m-0" id="navDestName">${name}</h2>
        <div class="text-secondary" id="navDestInfo">${lot.farm || 'Lô cao su'}</div>
      </div>
      <button
        type="button"
        class="btn"
        title="Thu gọn"
        aria-label="Thu gọn"
        aria-expanded="true"
        @click=${toggleNavPanel}
      >
        ▼
      </button>
    </header>
    <div class="dd-figures">
      <div>Khoảng cách<b id="navDistance">${distance}</b></div>
      <div>Thời gian<b id="navTime">${time}</b></div>
    </div>
    <div class="d-flex gap-2">
      ${button('Hủy', () => cancelNavigation())}
      ${button('🚗 Dẫn đường', () => void startNavigation(), { look: 'btn btn-primary flex-fill' })}
    </div>
    <div id="navInstructions" hidden></div>
  </section>`
}

/** The lot under a destination. */
export function lotAtDestination({ lotId }: Pick<Lot, 'lotId'>, [lng, lat]: LngLat): GardenFeature | null {
  const lots = page.geoJsonData?.features ?? []
  const named = lotId && lots.find((lot) => getLotId(lot) === lotId)
  // A matching id decides. Otherwise the first lot whose outline holds the point is taken, and
  // null is the answer when there is none or the map's lots are not loaded.
  return named || lots.find((lot) => containsPoint(outlineOf(lot), { lat, lng })) || null
}

// ---- the start point

let startMarker: ReturnType<typeof mark> | undefined

export function setStart({ ten, lat, lng }: { ten?: string; lat: number | string; lng: number | string }) {
  // Coordinates may come as text and are stored as numbers; a missing or empty name becomes "Điểm
  // đi".
  const start = { ten: ten || 'Điểm đi', lat: Number(lat), lng: Number(lng) }
  closeRouteOptions()
  page.chosenStart = start
  startMarker?.remove()
  // Without a map the start still counts for routeStart, only its mark is not drawn.
  if (page.map) startMarker = mark('<span class="dd-start">A</span>', [start.lng, start.lat], 'center')
  redraw()
}
/**
 * With `silent` the start is only cleared and the page redrawn. Otherwise a toast tells of it, and
 * route options that are open for a lot are computed again.
 */
export function boDiemDi(silent = false) {
  // Cleared before startNavigation is called below, so that routeStart already answers the GPS
  // position by then.
  page.chosenStart = undefined
  startMarker?.remove()
  startMarker = undefined
  redraw()
  if (silent) return
  showToast('Tuyến tính lại từ vị trí GPS của bạn')
  if (page.selectedLot && page.optionsOpen) void startNavigation()
}
/** A place as the start: the person then chooses where to. */
export function diTuDay(lat: number, lng: number, ten: string) {
  page.currentPopup?.remove()
  setStart({ ten, lat, lng })
}

/**
 * Shown only while a start is chosen. Its button calls boDiemDi through an arrow without
 * arguments, since an event handed on as the first one would count as `silent`.
 */
export const startChip = () =>
  page.chosenStart
    ? html`<div class="k-over dd-chip" id="diemDiChip">
        <span><b>Từ:</b> ${page.chosenStart.ten} — chọn hoặc gõ điểm đến</span>
        ${button('✕ Từ GPS', () => boDiemDi(), {
          look: 'btn btn-sm btn-outline-secondary',
          title: 'Bỏ điểm đi, tính từ vị trí GPS',
        })}
      </div>`
    : nothing

publish({ showNavigationPanel, _datDiemDi: setStart, boDiemDi })
publish({ toggleNavPanel, _timRanhLo: lotAtDestination, diTuDay, _gocTuyen: routeStart })
