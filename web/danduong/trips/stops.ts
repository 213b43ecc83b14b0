// A trip over several places: the "+" beside the search field collects them, and guidance goes on from one to the next.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw, typed } from '#components/screens'
import { startNavigation } from '#danduong/guide'
import type { Driven } from '#danduong/guidance/guidance'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import type { Lot, LngLat } from '#danduong/routing/route'
import { putPin } from '#danduong/search/destination'
import { hideResults, writeSearch } from '#danduong/search/found'
import { showToast } from '#danduong/toast'
import { keepInTab, tabValue } from '#utils/device-store'
import { publish } from '#utils/modules'
import { placeKey, lotOfPlace, type Place, placeOf as recordOf } from './log'
import { nearestFirst, stopPosition } from './stop-order'

const MAX_STOPS = 8
const PAUSE_MS = 3000
let stops: Lot[] = []
/** The trip over all of them is under way. */
let onTour = false

/** Of this tab: a phone that runs out of memory opens the page anew in the middle of a tour. */
const KEY = 'ddDiemDung'
function set(next: Lot[], tour = onTour) {
  stops = next
  onTour = tour && stops.length > 0
  redraw()
  keepInTab(KEY, stops.length ? { onTour, places: stops.map(recordOf) } : undefined)
}
/** Once the map has its lots. */
export function takeStopsAgain() {
  if (stops.length) return
  const kept = tabValue<{ onTour: boolean; places: Place[] }>(KEY)
  if (kept) set(kept.places.map(lotOfPlace), kept.onTour)
}

function addStop() {
  const lot = page.selectedLot
  if (!lot || !typed('searchInput')) return showToast('Tìm và chọn một nơi trước, rồi bấm + để thêm điểm dừng', 4000)
  if (stops.some((one) => placeKey(one) === placeKey(lot))) return showToast(`${lot.name} đã có trong chuyến đi`)
  if (stops.length >= MAX_STOPS) return showToast(`Một chuyến đi có nhiều nhất ${MAX_STOPS} điểm dừng`)
  set([...stops, lot])
  page.navPanelOpen = false
  writeSearch('')
  hideResults()
  showToast(`Đã thêm điểm dừng ${stops.length}: ${lot.name}. Tìm nơi tiếp theo, hoặc bấm ▶ Đi`, 4000)
}
function removeStop(at: number) {
  set(stops.filter((_, i) => i !== at))
}

function sortStops() {
  const start: LngLat | undefined = page.chosenStart ? [page.chosenStart.lng, page.chosenStart.lat] : ownLngLat()
  if (!start) return showToast('Chưa có vị trí của bạn')
  set(nearestFirst(stops, start))
}

function goOn() {
  const [next] = stops
  if (!next) return
  set(stops, true)
  page.selectedLot = next
  putPin(stopPosition(next))
  void startNavigation()
}

/** The next place follows an arrival; who gives up a trip keeps the places that are left. */
export function tourGoesOn({ lot, arrived }: Driven) {
  if (!onTour) return
  if (!arrived || !stops[0] || placeKey(stops[0]) !== placeKey(lot)) return set(stops, false)
  set(stops.slice(1))
  const [next] = stops
  if (!next) return
  setTimeout(() => {
    if (!onTour || page.isNavigating) return
    showToast(`Điểm tiếp theo: ${next.name}`, 4000)
    goOn()
  }, PAUSE_MS)
}

/** Beside the field once there is something to add. */
export const stopButton = () => (!page.navPanelOpen ? nothing : button('+', addStop, { title: 'Thêm điểm dừng' }))

export const stopChips = () =>
  stops.length
    ? html`<div class="k-over dd-stops" aria-label="Điểm dừng">
        ${stops.map(
          ({ name }, at) =>
            html`<button
              type="button"
              class="btn btn-sm btn-outline-secondary"
              aria-label="Bỏ điểm dừng ${name}"
              @click=${() => removeStop(at)}
            >
              ${at + 1}. ${name} ✕
            </button>`,
        )}
        ${stops.length > 2 ? button('⇅ Gần trước', sortStops, { look: 'btn btn-sm btn-outline-secondary' }) : nothing}
        ${button('▶ Đi', goOn, { look: 'btn btn-sm btn-primary' })}
      </div>`
    : nothing

publish({ addStop })
