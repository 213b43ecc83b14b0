// What a tap on the map opens: a lot with its facts and alerts, or a free point, each as destination or start.
import { button } from '#components/button'
import { centerOnMyLocation } from '#danduong/position/marker'
import type { MapMouseEvent, PopupOptions } from 'maplibre-gl'
import { html, nothing, render } from 'lit-html'
import { startNavigation } from '#danduong/guide'
import { alertTypesOf } from '#danduong/map/alerts'
import {
  lotCentre,
  getAlertEmoji,
  getFarmFullName,
  getLotArea,
  getLotFarm,
  getLotLandType,
  getLotName,
  getLotStatus,
  getLotTeam,
  getLotVariety,
  getLotYear,
} from '#danduong/map/lots'
import { mapLibrary } from '#danduong/map/map'
import { page } from '#danduong/page'
import type { LngLat } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import type { GardenFeature } from '#records/garden-map'
import { alertKind } from '#sanluong/alerts/core/alert-rules'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { routeStart, diTuDay, toLngLat, lotFromFeature, putPin, putPoint, showNavigationPanel } from './destination'
import { pointName } from './places'

/** One popup at a time. */
export function openPopup(at: LngLat, content: unknown, options: PopupOptions = {}) {
  // The old popup goes first, which also fires its `close` event and lets its listeners clean up.
  page.currentPopup?.remove()
  // lit-html renders into a detached element that the popup then takes over, so the buttons keep
  // their handlers.
  const box = document.createElement('div')
  render(content, box)
  const popup = new (mapLibrary().Popup)({ maxWidth: '320px', ...options })
  page.currentPopup = popup.setLngLat(at).setDOMContent(box).addTo(page.map!)
  // Must follow `addTo`: the popup has a measurable size only once it is in the page.
  intoView(popup.getElement())
  return popup
}

/** Moves the map so far that the popup stands whole between the search field with its filter and the bars at the foot. */
function intoView(popup: HTMLElement) {
  const inside = page.map!.getContainer().getBoundingClientRect()
  const { left, right, top, bottom } = popup.getBoundingClientRect()
  const height = (bar: string) => document.querySelector<HTMLElement>(bar)?.offsetHeight ?? 0
  // The free band between the bars, with 8 pixels to spare at either end. A bar that is not in the
  // page counts as height 0.
  const least = inside.top + 8 + height('.dd-top')
  const most = inside.bottom - 8 - height('.dd-foot')
  // With a band from 100 to 600, a popup from 60 to 300 gives -40 and one from 300 to 650 gives
  // 50. One from 150 to 750 is taller than the band and also gives 50, not 150: its top edge stops
  // at 100, so the heading stays readable.
  const y = top < least ? top - least : Math.min(Math.max(0, bottom - most), top - least)
  // The left edge has precedence in the same way. A popup that sticks out 20 pixels on the right
  // moves the map by 28.
  const x = left < inside.left ? left - inside.left - 8 : Math.max(0, right - inside.right + 8)
  if (x || y) page.map!.panBy([x, y], { duration: 300 })
}

function showLotPopup(feature: GardenFeature) {
  const centre = lotCentre(feature)
  if (!centre || !page.map) return
  const farm = getLotFarm(feature)
  const name = getLotName(feature)
  // The popup's buttons get no lot passed to them; they read this field when pressed. It therefore
  // has to be set together with each lot popup.
  page.pendingLotData = lotFromFeature(feature, centre, farm)
  const types = alertTypesOf(feature)
  const hectares = getLotArea(feature)
  // Facts with an empty value get no row below, which is why a missing area becomes an empty text
  // instead of "0 ha".
  const facts: [icon: string, name: string, value: string][] = [
    ['👥', 'Điểm tiếp nhận:', pointName(getLotTeam(feature))],
    ['📐', 'Diện tích:', hectares ? `${showNumber(hectares, 2)} ha` : ''],
    ['🌱', 'Giống:', getLotVariety(feature)],
    ['🏞️', 'Loại đất:', getLotLandType(feature)],
    ['📊', 'Trạng thái:', getLotStatus(feature)],
    ['📅', 'Năm trồng:', getLotYear(feature)],
  ]
  // `closeOnClick` is off, so a tap on the map does not by itself close this popup.
  openPopup(
    centre,
    html`<div class="dd-lot">
      <h2 class=${types.length ? 'h5 alerts' : 'h5'}>${name}${types.length ? ' ⚠️' : nothing}</h2>
      <div>🌿 Nông trường: ${getFarmFullName(farm) || farm || '--'}</div>
      ${types.map((type) => html`<span class="k-st bad">${getAlertEmoji(type)} ${alertKind(type).n}</span> `)}
      <dl>
        ${facts.map(([icon, what, value]) =>
          value
            ? html`<div>
                <dt><span aria-hidden="true">${icon}</span> ${what}</dt>
                <dd>${value}</dd>
              </div>`
            : nothing,
        )}
      </dl>
      <div class="dd-two">
        ${button('🗺️ Đường đi', showRoutePreview)}
        ${button('🚗 Bắt đầu', startDirectNavigation, { look: 'btn btn-primary' })}
      </div>
      ${button('📍 Đi từ lô này (đến điểm khác)', diTuLoDangChon, { look: 'btn btn-outline-secondary w-100' })}
    </div>`,
    { closeOnClick: false },
  )
}

/** The ways from the chosen start or the position; without either the lot's sheet. */
function showRoutePreview() {
  const lot = page.pendingLotData
  if (!lot) return
  page.currentPopup?.remove()
  showNavigationPanel(lot.name, lot.farm, lot.center, lot._feature as GardenFeature)
  if (routeStart()) void startNavigation()
}

/**
 * The position is looked for every half second, for about ten seconds at most.
 */
const CHECK_MS = 500
const TIMEOUT_MS = 10_000
/**
 * Starts at once if the position is known. Otherwise it asks for the position and waits for it,
 * while the pin and the destination are already set.
 */
function startDirectNavigation() {
  if (!page.pendingLotData) return
  page.currentPopup?.remove()
  const lot = page.pendingLotData
  // The object itself marks this request: as soon as another destination is put into
  // `page.selectedLot`, the comparison below fails and the waiting ends.
  page.selectedLot = lot
  putPin(toLngLat(lot.center))
  if (page.currentPosition) return void startNavigation()
  showToast('Đang xác định vị trí của bạn...')
  centerOnMyLocation()
  const until = Date.now() + TIMEOUT_MS
  const timer = setInterval(() => {
    // Clearing the timer does not leave the callback, so the next line still runs in the same
    // round and starts navigation if the position has come. After the time limit without a
    // position, nothing starts.
    if (page.currentPosition || Date.now() >= until || page.selectedLot !== lot) clearInterval(timer)
    if (page.currentPosition && page.selectedLot === lot) void startNavigation()
  }, CHECK_MS)
}

function diTuLoDangChon() {
  const lot = page.pendingLotData
  // `center` is latitude, then longitude, just the order in which `diTuDay` takes its first two
  // arguments.
  if (lot) diTuDay(...lot.center, `Lô ${lot.name}`)
}

/** A lot as the destination, for voice and links. Routing starts once in two seconds; the pin always moves. */
export function goToRouteSelection(feature: GardenFeature) {
  const centre = lotCentre(feature)
  if (!centre) return
  // Both fields get the same object, so the lot is the destination and also what the popup's
  // buttons would act on.
  page.selectedLot = page.pendingLotData = lotFromFeature(feature, centre, getLotFarm(feature))
  putPin(centre)
  // Stands after the pin and the destination have been set: a second call within two seconds
  // changes both but does not start the routing again.
  if (modules._navDebounce) return
  publish({ _navDebounce: true })
  setTimeout(() => publish({ _navDebounce: false }), 2000)
  void startNavigation()
}

// ---- a free point

/** Pixels that a pressing finger strays. */
const STRAY_PX = 30
function showCustomDestinationPopup({ lng, lat }: { lng: number; lat: number }) {
  const { map } = page
  if (!map) return
  putPoint([lng, lat])
  // The offset lifts the popup off the pressed point. Closing by tap is left to the handler below,
  // since the map's own would also react to the finger being lifted.
  const popup = openPopup(
    [lng, lat],
    html`<div class="dd-lot">
      <p>${lat.toFixed(5)}, ${lng.toFixed(5)}</p>
      ${button('🧭 Dẫn đường đến đây', () => navigateToCustomPoint(lat, lng), { look: 'btn btn-primary w-100' })}
    </div>`,
    { offset: 25, closeOnClick: false },
  )
  // A tap elsewhere closes it. The finger that pressed is still down: when it is lifted, that is a tap, too.
  const leave = ({ point }: MapMouseEvent) => map.project([lng, lat]).dist(point) > STRAY_PX && popup.remove()
  map.on('click', leave)
  // Takes the handler away however the popup is closed; otherwise one more would stay on the map
  // after every press.
  popup.on('close', () => map.off('click', leave))
}
function navigateToCustomPoint(lat: number, lng: number) {
  page.currentPopup?.remove()
  const name = `${lat.toFixed(4)}, ${lng.toFixed(4)}`
  // All free points share the `lotId` "custom", so they are told apart by name and `center`, not
  // by id.
  page.selectedLot = { name, farm: 'Điểm tùy chọn', center: [lat, lng], lotId: 'custom' }
  putPin([lng, lat])
  page.customDestMarker?.remove()
  // The marker of the pressed point gives way to the destination pin, and the field is emptied so
  // that nothing refers to a removed marker.
  page.customDestMarker = undefined
  void startNavigation()
}

// The map's taps and long presses arrive here as news, so the map code need not import the popups.
onChanged('lotTapped', showLotPopup)
onChanged('pointPressed', showCustomDestinationPopup)

publish({ showLotPopup, showCustomDestinationPopup, goToRouteSelection })
publish({ startDirectNavigation, navigateToCustomPoint, showRoutePreview, diTuLoDangChon })
declare module '#utils/modules' {
  // Adds the flag of `goToRouteSelection` to the shared type, so that `modules` and `publish`
  // accept it.
  interface Modules {
    _navDebounce: boolean
  }
}
