// The ways to the chosen destination: computed, offered as cards with recorded and learned ones, and started from there.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw, show } from '#components/screens'
import { lotCentreOf, endNavigation, enterGuidance, tripOf } from '#danduong/guidance/guidance'
import { styleChanged } from '#danduong/map/map'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { drawSavedRouteOnMap, useLearnedRoute, useSavedRoute } from '#danduong/roads/recorded'
import { getSmartDestination } from '#danduong/roads/smart'
import {
  fetchAllCloudRoutesForNetwork,
  getCloudRoutesForLot,
  getSavedRoutesForLot,
  leadsTo,
} from '#danduong/roads/tracks'
import { fetchMapboxDirections } from '#danduong/routing/directions'
import { metresApart, nearestLotEdgeCoord } from '#danduong/routing/geometry'
import { appendLotEdgeTail, buildOfflineRoutes, ownRoads, DIRECTIONS_WAIT } from '#danduong/routing/offline'
import type { Lot, LngLat, Route, SavedRoute, SmartDestination } from '#danduong/routing/route'
import { showLotDetails } from '#danduong/search/lot-line'
import { showToast } from '#danduong/toast'
import { formatDistance, formatDuration, USUAL_SPEED } from '#danduong/turns/words'
import { speakStartNavigation } from '#danduong/voice/speech'
import { showDay } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import {
  removeStoredRoutes,
  drawLearnedRoute,
  drawAllRoutes,
  fitAllRoutesInView,
  removeAllRoutes,
  removeGreyRoutes,
} from './draw'
import { learnedWay } from './learned'

const MOST_ROUTES = 4
/**
 * Metres between the position and a chosen start up to which the previewed route can still be
 * driven.
 */
const NEAR_START = 500
/** A way counts as shorter or longer than the first one from this part on. */
const NOTABLE_SHARE = 0.05

/**
 * The index points into `page.routeAlternatives` for 'route' and into
 * `page.allSavedRoutesForPanel` for 'saved'. There is one learned way at most, so it needs none.
 */
type Choice = { kind: 'route' | 'saved'; index: number } | { kind: 'learned' }
let chosen: Choice | undefined
/**
 * True until the computed routes are in or the search has failed. The panel shows its waiting line
 * by it, and the timer in `startNavigation` may offer the device's own roads only while it holds.
 */
let finding = false
/** The destination to which the offered ways lead. */
let offered: Lot | undefined
/** Answers for an earlier search are dropped. */
let search = 0

const isChosen = (kind: Choice['kind'], index = 0) =>
  chosen?.kind === kind && (chosen.kind === 'learned' || chosen.index === index)

/** The route's start: the chosen place, else the position. */
const startOf = (): LngLat | undefined =>
  page.chosenStart ? [page.chosenStart.lng, page.chosenStart.lat] : ownLngLat()

/** The point of its edge that lies nearest, if it has one: known at once. */
function edgeOf(lot: Lot, start: LngLat): SmartDestination | undefined {
  // A lot without a usable edge gives undefined, and `endAt` then falls back to the centre.
  const coord = nearestLotEdgeCoord(lot, start)
  return coord && { coord, type: 'lot_edge' }
}
/** Where a lot is entered. Tapped places have no entrance that colleagues could know: they share one key. */
async function entranceOf(lot: Lot, start: LngLat): Promise<SmartDestination | undefined> {
  if (isPlace(lot)) return undefined
  try {
    // The `await` is needed: a bare `return` of the promise would let a rejection pass by this
    // `catch`, and the nearest edge would never be used instead.
    return await getSmartDestination(lot)
  } catch (error) {
    console.warn('[Điểm vào lô]', error)
  }
  return edgeOf(lot, start)
}
const isPlace = (lot: Lot) => !!lot._navTarget || lot.lotId === 'custom'
/** Where the road should end. */
const endAt = (lot: Lot, entrance: SmartDestination | undefined) =>
  lot._navTarget ?? entrance?.coord ?? lotCentreOf(lot)

/** In the list and on the map, the best one chosen; `entrance` is where guidance steers to then. */
function offer(lot: Lot, entrance: SmartDestination | undefined, routes: Route[], isOld: () => boolean) {
  // Without an entrance the lot keeps the `_smartDest` it had.
  if (entrance) lot._smartDest = entrance
  page.routeAlternatives = routes
  page.selectedRouteIndex = 0
  chosen = routes.length ? { kind: 'route', index: 0 } : undefined
  redraw()
  drawAllRoutes(page.routeAlternatives, 0)
  // The frame comes later than this call. If the panel was closed or another search begun by then,
  // `isOld` keeps the camera where it is.
  requestAnimationFrame(() => isOld() || fitAllRoutesInView(page.routeAlternatives)) // the panel has its height then
}

/** Computes the ways to `page.selectedLot` and offers them. */
export async function startNavigation() {
  // Lot and start are read once and kept through all the waiting below, since `page.selectedLot`
  // and the position may change meanwhile.
  const lot = page.selectedLot
  if (!lot) return showToast('Chọn lô hoặc điểm đến trước')
  const start = startOf()
  if (!start) {
    showToast('Chưa có vị trí của bạn — bật định vị hoặc chọn điểm đi', 4000)
    page.navPanelOpen = true // from there it is one press again
    page.map?.flyTo({ center: lotCentreOf(lot), zoom: 15 })
    return redraw()
  }
  if (page.isNavigating) endNavigation()
  // Each search takes the next number. If this one is 3 and closing the panel, starting guidance
  // or searching again raises `search` to 4, `isOld()` turns true and its later answers are
  // dropped. Every wait that is followed by a change to the page therefore needs this check after
  // it.
  const mine = ++search
  const isOld = () => mine !== search
  removeAllRoutes()
  page.currentPopup?.remove()
  Object.assign(page, { routeAlternatives: [], selectedRouteIndex: 0, allSavedRoutesForPanel: [] })
  Object.assign(page, { currentLearnedRoute: undefined, optionsOpen: true, navPanelOpen: false })
  finding = true
  chosen = undefined
  // `startSelectedRoute` compares this with the lot selected at that moment, so that routes to an
  // earlier destination are not started.
  offered = lot
  // Not awaited, so slow reports do not hold up the routes; where no module has published the
  // loader, nothing happens.
  void modules.loadRoadReports?.() // a road may have been closed since the page was opened
  redraw()
  // If the answer takes longer than `DIRECTIONS_WAIT`, a route over the device's own roads is
  // offered meanwhile. It uses the lot's edge, which is known without waiting. `finding` and
  // `isOld` are asked after the `await`, because the real answer may have come during it and must
  // not be replaced by this one.
  const waiting = setTimeout(async () => {
    const edge = isPlace(lot) ? undefined : edgeOf(lot, start)
    const own = await ownRoads(start, endAt(lot, edge))
    if (own && finding && !isOld()) offer(lot, edge, [own], isOld)
  }, DIRECTIONS_WAIT)
  try {
    const entrance = await entranceOf(lot, start)
    const end = endAt(lot, entrance)
    let { routes } = await fetchMapboxDirections(String(start), String(end))
    if (isOld()) return
    // An empty answer is not a failure yet: routes are then built offline, with the recorded
    // tracks as a further source.
    if (!routes.length) {
      const tracks = await fetchAllCloudRoutesForNetwork()
      if (isOld()) return
      ;({ routes } = await buildOfflineRoutes(start, end, tracks))
    }
    // Cut before the tails are added, so no work goes into routes that will not be shown.
    routes = routes.slice(0, MOST_ROUTES)
    for (const route of routes) await appendLotEdgeTail(route, end) // compared to the same place
    if (isOld()) return
    // Must come before `offer`, which redraws: the waiting line goes with the same redraw, and a
    // timer callback that is still waiting for `ownRoads` sees that it is too late.
    finding = false
    offer(lot, entrance, routes, isOld)
    void showLotDetails(lot)
    await offerDriven(lot, start, end, isOld)
  } catch (error) {
    console.error('[Tìm đường]', error)
    if (!isOld()) showToast('Chưa tìm được đường. Thử lại.')
  } finally {
    // Stops a timer that has not fired yet. One that is already running is held back by its own
    // checks.
    clearTimeout(waiting)
    // An old search leaves `finding` alone, as it may belong to a newer search by now.
    if (!isOld()) {
      finding = false
      redraw()
    }
  }
}

/** Tracks and learned roads come behind the computed routes: their search may take its time. */
async function offerDriven(lot: Lot, start: LngLat, end: LngLat, isOld: () => boolean) {
  const key = lot.lotId ?? lot.name
  // All tapped places share the key 'custom', so tracks kept under it could not be told apart by
  // destination. For them only the learned way is looked for.
  if (key !== 'custom') {
    const mine = getSavedRoutesForLot(key)
    // Replaces the whole list instead of adding to it. It serves both as the callback of
    // `getCloudRoutesForLot` and for its final result, and a second call must not show the tracks
    // twice.
    const add = (others: SavedRoute[]) => {
      if (isOld() || !page.optionsOpen) return
      page.allSavedRoutesForPanel = [...mine, ...others].filter((track) => leadsTo(lot, track))
      redraw()
    }
    add(await getCloudRoutesForLot(key, add))
    if (isOld() || !page.optionsOpen) return
  }
  // The first computed route lets `learnedWay` lead up to roads that begin later. Without one,
  // only a learned way from the start itself can be found.
  const learned = await learnedWay(start, end, page.routeAlternatives[0])
  if (isOld() || !page.optionsOpen || !learned) return
  page.currentLearnedRoute = learned
  drawLearnedRoute(learned)
  redraw()
}

// ---- choosing

function selectRoute(index: number) {
  const route = page.routeAlternatives[index]
  // The index may come from a tap on the map or from another module, so one outside the list is
  // ignored.
  if (!route) return
  page.selectedRouteIndex = index
  chosen = { kind: 'route', index }
  removeStoredRoutes()
  drawAllRoutes(page.routeAlternatives, index)
  // Durations are in seconds: 754 are announced as 13 minutes.
  showToast(`Đã chọn tuyến ${Math.round(route.duration / 60)} phút`)
  redraw()
}

// A tap on a drawn route does the same as a press on its card.
onChanged('routeTapped', selectRoute)

function chonTuyenDaLuu(idx: number) {
  const saved = page.allSavedRoutesForPanel[idx]
  if (!saved || saved.coordinates.length < 2) return
  removeStoredRoutes()
  drawSavedRouteOnMap(saved.coordinates)
  chosen = { kind: 'saved', index: idx }
  // Moving the camera is a mere help: if it fails, the track stays chosen, and the toast and the
  // redraw still follow.
  try {
    // A track keeps its line in `coordinates`, just as a route's geometry does, so it can be
    // passed as one.
    fitAllRoutesInView([{ geometry: saved }])
  } catch (error) {
    console.warn('[Xem tuyến]', error)
  }
  showToast('Đã chọn tuyến đã lưu — bấm "Bắt đầu" để đi')
  redraw()
}

function chooseLearned() {
  removeStoredRoutes()
  drawLearnedRoute(page.currentLearnedRoute)
  chosen = { kind: 'learned' }
  redraw()
}

export function closeRouteOptions() {
  if (!page.optionsOpen) return
  // Makes a running search old, so that its answer cannot draw routes for a closed panel.
  search++
  removeAllRoutes()
  Object.assign(page, { optionsOpen: false, routeAlternatives: [] })
  redraw()
}

// ---- starting

function startSelectedRoute() {
  // Compares the objects themselves, so even the same lot in a new object leads to a fresh search.
  if (page.selectedLot !== offered) return void startNavigation() // another one was chosen since
  // A route from a chosen start is only a preview until the position is known. At 320 metres from
  // that start the route is kept and driven; at 800 metres a toast explains it and a new search
  // begins at the position.
  const from = page.chosenStart
  if (from) {
    const position = ownLngLat()
    if (!position) return showToast(`Đây là tuyến xem trước từ ${from.ten}. Bật định vị để được dẫn đường`, 4500)
    const away = metresApart(position, [from.lng, from.lat])
    if (away > NEAR_START)
      showToast(`Bạn đang cách điểm đi ${formatDistance(away)} — app dẫn từ VỊ TRÍ GPS của bạn tới đích`, 5000)
    void import('#danduong/search/destination').then(({ boDiemDi }) => boDiemDi(true))
    // Cleared here without waiting for the import above: `startOf` prefers the chosen start, so
    // the new search would otherwise begin there again.
    page.chosenStart = undefined
    if (away > NEAR_START) return void startNavigation()
  }
  if (chosen?.kind === 'learned' && page.currentLearnedRoute && page.selectedLot) return useLearnedRouteFromPanel()
  if (chosen?.kind === 'saved') {
    removeStoredRoutes()
    return useSavedRouteByIndex(chosen.index)
  }
  // Reached when a computed route is chosen. `selectRoute` and `offer` keep `selectedRouteIndex`
  // in step with `chosen`.
  const route = page.routeAlternatives[page.selectedRouteIndex]
  if (!route) return
  // The panel is left first, so the other routes are off the map before guidance begins.
  leavePanel()
  enterGuidance(tripOf(route))
  speakStartNavigation(page.selectedLot?.name ?? '')
}

/** Guidance takes over the map. */
function leavePanel() {
  // Tracks or learned roads still being looked for must not be drawn into the guidance.
  search++
  Object.assign(page, { optionsOpen: false, navPanelOpen: false })
  removeGreyRoutes()
  removeStoredRoutes()
  redraw()
}

function useLearnedRouteFromPanel() {
  const { currentLearnedRoute, selectedLot } = page
  if (!currentLearnedRoute || !selectedLot) return
  leavePanel()
  useLearnedRoute(currentLearnedRoute, selectedLot)
}
/**
 * Also published, so it checks the index and the destination itself instead of relying on the
 * panel.
 */
function useSavedRouteByIndex(index: number) {
  const saved = page.allSavedRoutesForPanel[index]
  if (!saved || !page.selectedLot) return
  leavePanel()
  useSavedRoute(saved, page.selectedLot)
}

// ---- the panel

const kinds = {
  osm: 'Theo bản đồ đường trong máy',
  learned: 'Theo đường đã học',
  straight: 'Đường thẳng — chưa có đường trong bản đồ',
}

/**
 * One button for all three sorts of way. `data` sets `data-index` or `data-saved`, and `nothing`
 * leaves an attribute out altogether; `??` keeps the index 0, which `||` would drop. Reported
 * troubles are looked up along `way` at each redraw, so reports that arrive later show up with the
 * next one.
 */
const card = (
  look: string,
  selected: boolean,
  choose: () => void,
  content: unknown,
  way: LngLat[],
  data: object = {},
) =>
  html`<button
    type="button"
    class=${selected ? `route-option ${look} selected` : `route-option ${look}`}
    aria-pressed=${selected}
    data-index=${(data as { index?: number }).index ?? nothing}
    data-saved=${(data as { saved?: number }).saved ?? nothing}
    @click=${choose}
  >
    ${content} ${modules.troublesOn?.(way).map((trouble) => html`<small class="dd-trouble">${trouble}</small>`)}
  </button>`

function routeCard(route: Route, index: number) {
  const routes = page.routeAlternatives
  // On equal durations the earlier route stays the fastest, so exactly one card carries that
  // badge.
  const fastest = routes.reduce((best, one) => (one.duration < best.duration ? one : best))
  const difference = route.distance - fastest.distance
  // Lengths are compared with the fastest route. If that one has 10 km, a route of 10.3 km gets no
  // badge, one of 10.8 km is marked as 800 metres longer and one of 9.2 km as 800 metres shorter.
  // A single route gets none, having nothing to be compared with.
  const badge =
    routes.length < 2
      ? nothing
      : route === fastest
        ? html`<span class="badge fastest">Nhanh nhất</span>`
        : Math.abs(difference) < fastest.distance * NOTABLE_SHARE
          ? nothing
          : difference < 0
            ? html`<span class="badge shorter">Ngắn hơn ${formatDistance(-difference)}</span>`
            : html`<span class="badge longer">Dài hơn ${formatDistance(difference)}</span>`
  // Parts that do not apply are filtered out below; if none is left, the card shows its number,
  // counted from 1.
  const about = [
    route.offlineKind && kinds[route.offlineKind],
    route.lotEdgeTail && `${page.selectedLot?.kind ? 'đoạn cuối' : 'vào lô'} ${formatDistance(route.lotEdgeTail)}`,
  ]
  const content = html`<b>${formatDuration(route.duration)}</b> <span>${formatDistance(route.distance)}</span> ${badge}
    <small>${about.filter(Boolean).join(' · ') || `Tuyến ${index + 1}`}</small>`
  const look = route === fastest ? 'fastest' : ''
  const way = route.geometry.coordinates
  return card(look, isChosen('route', index), () => selectRoute(index), content, way, { index })
}

function savedCard(saved: SavedRoute, index: number) {
  const from = saved.isCloud ? `${saved.savedByName || 'Đồng nghiệp'} chia sẻ` : 'Bạn đã đi'
  // The time shown is an estimate from the length at the usual speed, not the time the drive took.
  const content = html`<b>${formatDuration(saved.distance / USUAL_SPEED)}</b>
    <span>${formatDistance(saved.distance)}</span>
    <span class=${saved.isCloud ? 'badge cloud' : 'badge saved'}>${saved.isCloud ? '☁️ Chia sẻ' : '💾 Đã lưu'}</span>
    <small>${from}${saved.savedAt ? ` · ${showDay(saved.savedAt)}` : ''}</small>`
  const look = saved.isCloud ? 'saved-route cloud-route' : 'saved-route'
  return card(look, isChosen('saved', index), () => chonTuyenDaLuu(index), content, saved.coordinates, {
    saved: index,
  })
}

function panelView() {
  if (!page.optionsOpen) return nothing
  const { routeAlternatives, allSavedRoutesForPanel, currentLearnedRoute: learned, selectedLot, chosenStart } = page
  // Says that nothing was found only once the search is over, so the message does not flash up
  // while answers are awaited.
  const none = !finding && !routeAlternatives.length && !allSavedRoutesForPanel.length
  return html`<section class="dd-sheet show" aria-label="Chọn tuyến đường">
    <header class="d-flex align-items-center">
      <h2 class="h5 m-0 flex-fill">Chọn tuyến đường</h2>
      <button type="button" class="btn-close" aria-label="Đóng" @click=${closeRouteOptions}></button>
    </header>
    <div class="dd-to">${chosenStart ? html`Từ <b>${chosenStart.ten}</b> đến` : 'Đến'} <b>${selectedLot?.name}</b></div>
    <div id="routeLotInfo"></div>
    <div id="routeOptionsList">
      ${
        finding
          ? html`<p class="m-0" role="status">
              ${routeAlternatives.length ? 'Đi được ngay; đang hỏi thêm đường qua mạng…' : 'Đang tìm đường…'}
            </p>`
          : nothing
      }
      ${none ? html`<p class="m-0">Chưa tìm được đường tới đây.</p>` : nothing} ${routeAlternatives.map(routeCard)}
      ${allSavedRoutesForPanel.map(savedCard)}
      ${
        learned &&
        card(
          'learned-route',
          isChosen('learned'),
          chooseLearned,
          html`<b>${formatDuration(learned.distance / USUAL_SPEED)}</b> <span>${formatDistance(learned.distance)}</span>
            <span class="badge learned">🧠 Đã học</span> <small>Theo những đường mọi người đã đi</small>`,
          learned.coordinates,
        )
      }
    </div>
    ${button('Bắt đầu dẫn đường', startSelectedRoute, {
      look: 'btn btn-primary w-100',
      id: 'routeStartBtn',
      disabled: !chosen,
    })}
  </section>`
}

export function startOptionsPanel() {
  show('routeOptionsPanel', panelView)
  // A new map style drops the lines drawn on the old one, so the routes are drawn again while the
  // panel is open.
  styleChanged.push(() => {
    if (page.optionsOpen) drawAllRoutes(page.routeAlternatives, page.selectedRouteIndex)
  })
}

publish({ closeRouteOptions, startNavigation, selectRoute })
publish({ chonTuyenDaLuu, startSelectedRoute, useLearnedRouteFromPanel, useSavedRouteByIndex })
/**
 * Adds the type to the shared `Modules` interface, so that other modules can call
 * `modules.closeRouteOptions` with type checking and without importing this one.
 */
declare module '#utils/modules' {
  interface Modules {
    closeRouteOptions: typeof closeRouteOptions
  }
}
