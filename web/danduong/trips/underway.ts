// A drive that a reload cuts off, or a phone that closes the page while somebody calls: the ways there are offered again.
import { tripEnds } from '#danduong/guidance/guidance'
import { page } from '#danduong/page'
import { fixListeners } from '#danduong/position/position'
import { isMapReady, waitUntil } from '#danduong/search/links'
import { showToast } from '#danduong/toast'
import { keepInTab, tabValue } from '#utils/device-store'
import { onChanged } from '#utils/news'
import { goToPlace } from './history'
import { type Place, placeOf } from './log'
import { takeStopsAgain } from './stops'

/** Of this tab alone: who opens the page anew wants to go somewhere else. */
const KEY = 'ddDangDi'

const keep = () => keepInTab(KEY, page.isNavigating && page.selectedLot ? placeOf(page.selectedLot) : undefined)

async function goOn() {
  const place = tabValue<Place>(KEY)
  keepInTab(KEY, undefined)
  if (!place || /[?&](lo|truso)=/.test(location.search)) return
  await waitUntil(isMapReady)
  if (page.selectedLot) return // somebody was quicker
  goToPlace(place)
  showToast(`Chuyến đi đến ${place.name} bị ngắt — bấm "Bắt đầu dẫn đường" để đi tiếp`, 5000)
}

/** A page that runs out of memory in front tells nobody that it ends. */
let keptFor: typeof page.selectedLot
function keepNew() {
  const lot = page.isNavigating ? page.selectedLot : undefined
  if (lot === keptFor) return
  keptFor = lot
  keep()
}

export function watchUnderway() {
  fixListeners.push(keepNew)
  tripEnds.push(keepNew)
  addEventListener('pagehide', keep)
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && keep())
  const stop = onChanged('lotsKnown', () => {
    stop()
    takeStopsAgain()
    void goOn()
  })
}
