// Live guidance: enters it along a route, follows each fix, leads back from a wrong road, and ends at the destination.
import { html, nothing } from 'lit-html'
import { drawNow, redraw, show } from '#components/screens'
import { REROUTE_COOLDOWN } from '#danduong/constants'
import { boundsOf, removeFromMap } from '#danduong/map/map'
import { page } from '#danduong/page'
import {
  guidanceZoom,
  besideCard,
  cardCovers,
  ownLngLat,
  metresToTurn,
  updateMarkerStyle,
} from '#danduong/position/marker'
import { fixListeners } from '#danduong/position/position'
import {
  lineLength,
  calculateBearing,
  metresApart,
  nearestLotEdgeCoord,
  withoutJumps,
} from '#danduong/routing/geometry'
import { appendLotEdgeTail, buildOfflineRoutes, directionsSoon } from '#danduong/routing/offline'
import type { Lot, LngLat, Route, RouteStep } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import {
  hideTurnCard,
  showTurnInstruction,
  startTurnCard,
  updateArrival,
  updateTurnInstructionInfo,
  updateTurnProgress,
} from '#danduong/turns/card'
import { isSpeaking, speak, speakArrival } from '#danduong/voice/speech'
import { thisMoment } from '#utils/dates'
import { keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { rightNow } from '#utils/server/server-clock'
import { GOOD_ACCURACY, leavesRoute, MAST_ACCURACY, onRoute } from './off-route'
import {
  metresFromLine,
  arrivalIn,
  canReach,
  guide,
  hasArrived,
  nearestOnLine,
  type Sighting,
  stepPlaces,
} from './progress'
import {
  dimLots,
  drawRouteOnMap,
  startRouteAnimation,
  stopRouteAnimation,
  trimRouteToCurrentPosition,
} from './route-layer'

const REROUTE_DELAY = 1000
const OVERLAY_MS = 8000
const TRACK_SPACING = 5
/** Who stands still looks along the road: to its first point so far away. */
const METRES_AHEAD = 30
const TOO_FAST = 60
/** Around the whole route, in pixels. */
const MARGIN_PX = 60

export const lotCentreOf = ({ center: [lat, lng] }: Lot): LngLat => [lng, lat]
/** Where guidance steers to. */
const targetOf = (lot: Lot) => lot._navTarget ?? lot._smartDest?.coord ?? lotCentreOf(lot)

/** Metres along the line: of each step, and of the person. */
let places: number[] = []
let along = 0
/** When the last fix came, in ms, and how many seconds after the one before it. */
let fixAt = 0
let wait = 0
let off = onRoute()
/** One number for each trip: what comes late for an earlier one is dropped. */
let trip = 0

// ---- entering

export interface Trip {
  steps: RouteStep[]
  coordinates: LngLat[]
  distance: number
  duration: number
}

/** A trip that has ended, at its destination or before. */
export interface Driven {
  lot: Lot
  arrived: boolean
  /** Epoch ms. */
  began: number
  /** Metres. */
  distance: number
}
/** Add here what runs at the end of each trip. */
export const tripEnds: ((trip: Driven) => void)[] = []
let driving: { lot: Lot; began: number } | undefined

/** Guides along a route of any kind to `page.selectedLot`. Says nothing: the caller has its own words. */
export function enterGuidance({ steps, coordinates, distance, duration }: Trip) {
  trip++
  off = onRoute()
  seen = doubted = undefined
  Object.assign(page, { isNavigating: true, autoFollowEnabled: true, isOverviewMode: false })
  const start = ownLngLat()
  Object.assign(page, { isRecordingRoute: true, recordedRoutePoints: start ? [start] : [] })
  driving = page.selectedLot && { lot: page.selectedLot, began: rightNow() }
  follow({ steps, coordinates, distance, duration })
  void requestWakeLock()
  updateMarkerStyle()
  drawNow() // the card has its height then
  const ahead = start && coordinates.find((at) => metresApart(at, start) > METRES_AHEAD)
  const bearing = ahead && calculateBearing(start[1], start[0], ahead[1], ahead[0])
  enable3DMode(start && { center: start, zoom: guidanceZoom(), ...(bearing !== undefined && { bearing }) })
  setTimeout(() => page.isNavigating && startRouteAnimation(), 500)
}

function follow({ steps, coordinates, distance, duration }: Trip) {
  Object.assign(page, { currentRouteSteps: steps, currentStepIndex: 0, lastAnnouncedDistance: Infinity })
  places = stepPlaces(steps, coordinates)
  along = 0
  fixAt = Date.now()
  drawRouteOnMap({ type: 'LineString', coordinates })
  if (steps[0]) showTurnInstruction(steps[0])
  updateTurnInstructionInfo(distance, duration, page.selectedLot?.name)
  redraw()
}
export const tripOf = (route: Route): Trip => ({
  steps: route.legs[0]?.steps ?? [],
  coordinates: route.geometry.coordinates,
  distance: route.distance,
  duration: route.duration,
})

// ---- each fix

/** The last position that was believed, and the one after it that was not. */
let seen: Sighting | undefined
let doubted: Sighting | undefined
/** A position too far from the last one is wrong, unless the next one is near it, too. */
function isBelieved(at: LngLat) {
  const now = { at, time: Date.now() }
  const believed = !seen || canReach(seen, now) || (!!doubted && canReach(doubted, now))
  if (believed) seen = now
  doubted = believed ? undefined : now
  return believed
}

function updateRealTimeNavigation() {
  const { currentRouteSteps: steps, currentStepIndex: index, selectedLot } = page
  const position = ownLngLat()
  if (!position || !steps[index]) return
  const speed = page.currentSpeed / 3.6
  const since = (Date.now() - fixAt) / 1000
  const before = { index, announced: page.lastAnnouncedDistance, along: along + speed * since }
  const pace = speed * Math.min(since, wait || since)
  const now = guide(before, steps, position, page.fullRouteCoords, places, pace)
  along = now.along
  fixAt = Date.now()
  wait = since
  // A turn that cannot be announced now is announced with the next fix.
  const waits = !!now.say && now.index === index && isSpeaking()
  Object.assign(page, { currentStepIndex: now.index, lastAnnouncedDistance: waits ? Infinity : now.announced })
  const arrived = !!selectedLot && hasArrived(position, targetOf(selectedLot), lotCentreOf(selectedLot))
  if (now.say && !waits && !arrived) speak(now.say)
  checkOffRoute()
  if (now.index !== index) showTurnInstruction(steps[now.index]!)
  else updateTurnProgress(now.distance)
  if (arrived) arrive(selectedLot)
}

function arrive(lot: Lot) {
  changed('arrived', lot)
  speakArrival(lot.name)
  showArrivalNotification(lot.name)
  leave(true)
}

function checkOffRoute() {
  const { currentPosition, currentRouteSteps: steps, fullRouteCoords: line } = page
  const position = ownLngLat()
  if (!currentPosition || !position || !steps.length) return
  const away =
    line.length >= 2
      ? metresFromLine(currentPosition.latitude, currentPosition.longitude, line)
      : Math.min(...steps.flatMap(({ geometry }) => geometry?.coordinates ?? []).map((at) => metresApart(position, at)))
  if (!leavesRoute(off, away, currentPosition.accuracy, Date.now())) return
  showToast('📍 Đang tính lại tuyến đường...')
  speak('Đang tính lại tuyến đường')
  const of = trip
  setTimeout(() => of === trip && void recalculateRoute(), REROUTE_DELAY)
}

/** A new route from where the person is. The answer for a trip that has ended meanwhile is dropped. */
export async function recalculateRoute() {
  const lot = page.selectedLot
  const start = ownLngLat()
  const [of, state] = [trip, off]
  if (!start || !lot) return void Object.assign(state, { enabled: true, isOff: false })
  try {
    const edge = lot._navTarget ? undefined : nearestLotEdgeCoord(lot, start)
    const target = lot._navTarget ?? edge ?? lotCentreOf(lot)
    let { routes } = await directionsSoon(start, target)
    if (of !== trip) return
    if (!routes.length) ({ routes } = await buildOfflineRoutes(start, target, []))
    const route = routes[0] && (await appendLotEdgeTail(routes[0], target))
    if (of !== trip) return
    if (route) {
      if (edge) lot._smartDest = { coord: edge, type: 'lot_edge' } // one arrives where the new route ends
      follow(tripOf(route))
      showToast('✅ Đã cập nhật tuyến đường mới')
    }
  } catch (error) {
    console.error('[Tính lại đường]', error)
    if (of === trip) showToast('Lỗi tính lại đường')
  } finally {
    setTimeout(() => Object.assign(state, { enabled: true, isOff: false, count: 0 }), REROUTE_COOLDOWN)
  }
}

/** Metres that remain: along the line from the place beside the position, and from there to the position. */
export function metresRemaining(position: LngLat, line: LngLat[]): number {
  const { away, along } = nearestOnLine(position, line)
  return Math.max(0, lineLength(line) - along) + away
}

function updateDynamicETA(distanceToDestination: number) {
  const { minutes, clock } = arrivalIn(distanceToDestination, page.currentSpeed, thisMoment())
  updateArrival(distanceToDestination, minutes, clock)
}

fixListeners.push(({ accuracy }) => {
  const position = ownLngLat()!
  const last = page.recordedRoutePoints.at(-1)
  if (page.isRecordingRoute && accuracy <= GOOD_ACCURACY && (!last || metresApart(last, position) >= TRACK_SPACING))
    page.recordedRoutePoints.push(position)
  if (!page.isNavigating) return
  if (accuracy <= MAST_ACCURACY && isBelieved(position)) updateRealTimeNavigation()
  if (!page.isNavigating) return // arrived
  trimRouteToCurrentPosition()
  updateDynamicETA(metresRemaining(position, page.fullRouteCoords))
})

// ---- leaving

/** What arrival and cancelling share. */
function leave(arrived = false) {
  trip++
  const way = withoutJumps(page.recordedRoutePoints)
  const ended = driving && { ...driving, arrived, distance: Math.round(lineLength(way)) }
  driving = undefined
  dimLots(false)
  Object.assign(page, { isNavigating: false, isOverviewMode: false, currentRouteSteps: [], currentStepIndex: 0 })
  Object.assign(page, { lastAnnouncedDistance: Infinity, isRecordingRoute: false, recordedRoutePoints: [] })
  Object.assign(page, { fullRouteCoords: [], autoFollowEnabled: true })
  releaseWakeLock()
  stopRouteAnimation()
  removeFromMap(
    ['route-outline', 'route', 'route-traveled', 'walk-path', 'saved-route'],
    ['route', 'route-traveled', 'walk-path', 'saved-route'],
  )
  hideTurnCard()
  disable3DMode()
  updateMarkerStyle()
  redraw()
  if (ended) for (const tell of tripEnds) tell(ended)
}

/** After arrival; the destination stays chosen. */
export const endNavigation = () => leave()

/** Somebody stops: the destination is given up, and no track is kept. */
export function cancelNavigation() {
  leave()
  page.selectedLot = undefined
  page.navPanelOpen = false
  page.destinationMarker?.remove()
  page.destinationMarker = undefined
  const steps = document.getElementById('navInstructions')
  if (steps) steps.hidden = true
  redraw()
}

// ---- the view of the road

/** `at`: who stands still gets no fix that would bring the map there. */
const enable3DMode = (at?: { center: LngLat; zoom: number; bearing?: number }) =>
  page.map?.easeTo({ ...at, ...(at && besideCard()), pitch: 50, duration: 500 })
const disable3DMode = () => page.map?.easeTo({ pitch: 0, bearing: 0, duration: 500 })

/** From above or along the road, as the driver likes it. */
export function toggle3D() {
  if (page.map?.getPitch()) page.map.easeTo({ pitch: 0, duration: 500 })
  else enable3DMode()
}

export function toggleRouteOverview() {
  const { map, fullRouteCoords: line } = page
  if (line.length < 2 || !map) return
  page.isOverviewMode = !page.isOverviewMode
  page.autoFollowEnabled = !page.isOverviewMode
  const position = ownLngLat()
  if (page.isOverviewMode) {
    const { top, left } = cardCovers()
    const padding = { top: MARGIN_PX + top, right: MARGIN_PX, bottom: MARGIN_PX, left: MARGIN_PX + left }
    map.fitBounds(boundsOf(position ? [...line, position] : line), { padding, duration: 500, pitch: 0 })
  } else if (position) map.flyTo({ center: position, zoom: guidanceZoom(), pitch: 50, duration: 500, ...besideCard() })
  redraw()
}

export function toggleQuickMute() {
  page.voiceEnabled = !page.voiceEnabled
  keepOnDevice('voiceEnabled', String(page.voiceEnabled))
  document.getElementById('voiceToggleSwitch')?.classList.toggle('active', page.voiceEnabled)
  redraw()
}

let wakeLock: WakeLockSentinel | undefined
async function requestWakeLock() {
  const of = trip
  try {
    const lock = await navigator.wakeLock?.request('screen')
    if (!lock) return
    if (of !== trip) return void lock.release() // the trip ended first
    wakeLock = lock
    lock.addEventListener('release', () => console.info('[Màn hình] hết giữ sáng'))
  } catch (error) {
    console.warn('[Màn hình]', error)
  }
}
function releaseWakeLock() {
  void wakeLock?.release().catch(() => {})
  wakeLock = undefined
}
// The browser lets the lock go with a hidden page.
if (typeof document !== 'undefined')
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible' && page.isNavigating) void requestWakeLock()
  })

// ---- arrival, speed

let arrivedAt = ''
let closing: ReturnType<typeof setTimeout> | undefined

function showArrivalNotification(lotName: string) {
  navigator.vibrate?.([200, 100, 200, 100, 400])
  arrivedAt = lotName
  clearTimeout(closing)
  closing = setTimeout(closeArrivalOverlay, OVERLAY_MS)
  redraw()
}
function closeArrivalOverlay() {
  arrivedAt = ''
  redraw()
}

const arrivalView = () =>
  arrivedAt
    ? html`<div class="dd-arrived" role="alertdialog" aria-labelledby="arrivalTitle">
        <span aria-hidden="true">🏁</span>
        <strong id="arrivalTitle">Đã đến nơi!</strong>
        <div id="arrivalLotName">${arrivedAt}</div>
        <button type="button" class="btn btn-primary" @click=${closeArrivalOverlay}>Đóng</button>
      </div>`
    : nothing

const speedView = () => {
  const speed = Math.max(0, page.currentSpeed)
  return page.isNavigating
    ? html`<div class=${speed > TOO_FAST ? 'dd-speed overspeed' : 'dd-speed'}>
        <b id="speedValue">${speed}</b> km/h
      </div>`
    : nothing
}

export function startGuidanceViews() {
  show('arrivalOverlay', arrivalView)
  show('speedometer', speedView)
  startTurnCard({ toggleQuickMute, toggleRouteOverview, cancelNavigation })
}

publish({ toggleQuickMute, toggleRouteOverview, cancelNavigation, endNavigation, metresToTurn })
publish({ updateRealTimeNavigation, recalculateRoute, requestWakeLock, showArrivalNotification, closeArrivalOverlay })
publish({ checkOffRoute, updateDynamicETA, enable3DMode, disable3DMode })
declare module '#utils/news' {
  interface News {
    /** A guided drive has reached its lot; `page.recordedRoutePoints` still has its track. */
    arrived: Lot
  }
}
declare module '#utils/modules' {
  interface Modules {
    cancelNavigation: typeof cancelNavigation
  }
}
