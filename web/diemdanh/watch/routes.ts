// The ways of people on the map: read from the points of a day, and drawn on while the person walks.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { elementOf } from '#components/pictures/map'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { GUARD_POINTS, type GuardPoint, type LiveGuard } from '#records/guards'
import { showDayTime, timeOf, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { readRows } from '#utils/lists/whole-collection'
import { REREAD_MS, RELOAD_MS } from './constants'
import { fixAt, fixOf, msOf } from './core/entries'
import {
  drawingOf,
  halfHours,
  type RoutePoint,
  type RouteSummary,
  segmentsOf,
  stepTo,
  stopsOf,
  summaryOf,
} from './core/route'
import { gps } from './map-state'
import { focus, forgetColours, getSecurityColor, securityNameMap, trackedBy } from './state'

/** The lines of each person's way. */
const securityPolylines: Record<string, Leaflet.Polyline[] | undefined> = {}
/** All labels along the ways, with whose they are. */
let routeTimeMarkers: { id: string; marker: Leaflet.Marker }[] = []
export const liveTrackLast: Record<string, { lat: number; lng: number; time: number } | undefined> = {}
let showPolylines = true

/** The newest request for each person: an earlier answer that comes late is dropped. */
const asked: Record<string, number | undefined> = {}

/** The viewer card of the guard who is followed. */
export const followedRoute = { points: [] as readonly RoutePoint[], summary: (_summary: RouteSummary | null) => {} }

/** Each person's way has the colour that the legend names; that of the first one is blue. */
const styleOf = (id: string) => ({
  color: getSecurityColor(id, nameOf(id)),
  weight: 4,
  opacity: 0.9,
  className: 'security-movement-line',
})
const lossStyle = { color: '#94a3b8', weight: 3, opacity: 0.9, dashArray: '4 8' }

/** Pixels that the viewer card covers. */
const CARD_PX = 190

/** Lines move while others stand still: a renderer of their own spares the thousand lots. */
let renderer: Leaflet.Renderer | undefined
function line(points: readonly { lat: number; lng: number }[], look: Leaflet.PolylineOptions) {
  renderer ??= gps.L!.svg({ padding: 0.5 })
  const made = gps.L!.polyline([...points], { ...look, renderer })
  return showPolylines ? made.addTo(gps.map!) : made
}

const nameOf = (id: string) => trackedBy(id)?.name ?? securityNameMap[id] ?? id
const clock = (time: number) => timeOf(time)

interface Label {
  id: string
  at: RoutePoint
  text: string
  /** Fill, letters, edge. */
  look: readonly [ground: string, ink: string, edge?: string]
  more: unknown
}
function addLabel({ id, at, text, look: [ground, ink, edge = ground], more }: Label) {
  const sign = document.createElement('span')
  sign.textContent = text
  sign.style.cssText = `background:${ground};color:${ink};border-color:${edge}`
  const icon = gps.L!.divIcon({ html: sign, className: 'dd-time', iconSize: [0, 0] })
  const marker = gps.L!.marker(at, { icon, zIndexOffset: 500 })
  marker.bindPopup(() => elementOf(html`<strong>${nameOf(id)}</strong>${more}`))
  routeTimeMarkers.push({ id, marker: marker.addTo(gps.map!) })
}

/** Takes the labels off the map, all or those of one person. */
export function removeLabels(id?: string) {
  const gone = routeTimeMarkers.filter((one) => !id || one.id === id)
  for (const { marker } of gone) marker.remove()
  routeTimeMarkers = routeTimeMarkers.filter((one) => !gone.includes(one))
}

/** Also what is still being read. */
export function removeRoute(id: string) {
  asked[id] = (asked[id] ?? 0) + 1
  takeOff(id)
}
function takeOff(id: string) {
  for (const one of securityPolylines[id] ?? []) one.remove()
  delete securityPolylines[id]
  removeLabels(id)
  redraw()
}

export const hasRoutes = () => Object.keys(securityPolylines).length > 0

// ---- reading a day

async function readPoints(id: string, day: string, from = '', to = ''): Promise<RoutePoint[]> {
  const at = (time: string) => new Date(`${day}T${time}+07:00`)
  const found = await readRows<GuardPoint & { id: string }>(collection(db, GUARD_POINTS), [
    ['employeeId', '==', id],
    ['timestamp', '>=', at(`${from || '00:00'}:00`)],
    ['timestamp', '<=', at(`${to || '23:59'}:59.999`)],
  ])
  return found
    .flatMap((point) => {
      const fix = fixAt(point, point.timestamp)
      if (!fix) return []
      const { latitude: lat, longitude: lng, accuracy, timestamp } = fix
      return [{ lat, lng, accuracy, time: msOf(timestamp), synced: !!point.syncedFromOffline }]
    })
    .sort((a, b) => a.time - b.time)
}

let readAt = 0

export async function loadSecurityMovementHistory(
  id: string,
  day: string,
  from = '',
  to = '',
  { silent = false, fit = false } = {},
) {
  if (!gps.map) return
  readAt = Date.now()
  const turn = (asked[id] = (asked[id] ?? 0) + 1)
  const isFollowed = () => focus.id === id && focus.date === day
  try {
    const points = await readPoints(id, day, from, to)
    if (asked[id] !== turn) return
    const drawing = drawRoute(id, points)
    if (fit && drawing.lines.length)
      gps.map.fitBounds(gps.L!.latLngBounds(drawing.lines.flat()), {
        paddingTopLeft: [50, 50],
        paddingBottomRight: [60, isFollowed() ? CARD_PX : 50],
        maxZoom: 17,
      })
    if (isFollowed()) {
      followedRoute.points = points
      followedRoute.summary(summaryOf(points, drawing))
    }
    if (silent) return
    if (points.length) showToast(`Đã vẽ đường đi của ${nameOf(id)}: ${points.length} điểm`, 'success')
    else showToast('Không có lộ trình trong ngày này', 'info')
  } catch (error) {
    console.error('[gps]', error)
    if (asked[id] !== turn) return
    if (isFollowed()) followedRoute.summary(null)
    if (!silent) showToast('Không tải được lộ trình. Kiểm tra mạng rồi thử lại.', 'error')
  }
}

function drawRoute(id: string, points: readonly RoutePoint[]) {
  takeOff(id)
  const drawing = drawingOf(segmentsOf(points))
  const losses = drawing.gaps.map(({ from, to, minutes }) =>
    line([from, to], lossStyle).bindPopup(
      elementOf(html`Mất tín hiệu ${minutes} phút<br />${clock(from.time)} → ${clock(to.time)}`),
    ),
  )
  const lines = drawing.lines.map((segment) => line(segment, styleOf(id)))
  if (lines.length) securityPolylines[id] = [...losses, ...lines]
  const { start, end } = drawing
  if (start)
    addLabel({
      id,
      at: start.at,
      text: `🟢 ${clock(start.at.time)}`,
      look: ['#22c55e', '#fff'],
      more: html`<br />Bắt đầu: ${showDayTime(start.at.time)}<br />${start.count} điểm`,
    })
  if (end)
    addLabel({
      id,
      at: end,
      text: `🔴 ${clock(end.time)}`,
      look: ['#ef4444', '#fff'],
      more: html`<br />Kết thúc: ${showDayTime(end.time)}`,
    })
  for (const { at, until, minutes } of stopsOf(points))
    addLabel({
      id,
      at,
      text: `⏸ ${minutes}'`,
      look: ['#fff', '#92400e', '#f59e0b'],
      more: html`<br />Dừng ${minutes} phút<br />${clock(at.time)} → ${clock(until.time)}`,
    })
  for (const at of drawing.lines.length ? halfHours(points) : [])
    addLabel({
      id,
      at,
      text: clock(at.time),
      look: ['rgba(0,0,0,.7)', '#fff', at.synced ? '#f59e0b' : undefined],
      more: html`<br />${showDayTime(at.time)}<br />±${Math.round(at.accuracy)}m${
          at.synced ? html`<br /><span style="color:#f59e0b">📡 Offline sync</span>` : nothing
        }`,
    })
  redraw()
  return drawing
}

// ---- the way goes on

let reload: ReturnType<typeof setTimeout> | undefined
/** Reads the way of the guard who is followed anew, once for all requests of a moment. */
export function scheduleHistoryReload(id: string) {
  if (id !== focus.id) return
  clearTimeout(reload)
  reload = setTimeout(() => {
    if (id === focus.id) void loadSecurityMovementHistory(id, focus.date, '', '', { silent: true })
  }, RELOAD_MS)
}

export function updateSecurityPolyline(id: string, record: LiveGuard) {
  const fix = fixOf(record)
  if (!gps.map || !fix || !showPolylines || id !== focus.id) return
  if (focus.date !== today()) {
    if (!liveTrackLast[id]) return
    // Who is followed live walks on after midnight: his way is that of the new day.
    delete liveTrackLast[id]
    focus.date = today()
    return scheduleHistoryReload(id)
  }
  const point = { lat: fix.latitude, lng: fix.longitude, time: Number(fix.timestamp) || rightNow() }
  const step = stepTo(liveTrackLast[id], point)
  if (step === 'old') return
  liveTrackLast[id] = point
  if (step === 'jump' || Date.now() - readAt > REREAD_MS) return scheduleHistoryReload(id)
  const lines = (securityPolylines[id] ??= [])
  if (step === 'first' || !lines.length) lines.push(line([], styleOf(id)))
  lines.at(-1)!.addLatLng(point)
  redraw()
}

// ---- all ways

export function clearSecurityPolylines() {
  for (const lines of Object.values(securityPolylines)) for (const one of lines ?? []) one.remove()
  for (const id of Object.keys(securityPolylines)) delete securityPolylines[id]
  removeLabels()
  forgetColours()
  redraw()
}

function togglePolylines() {
  showPolylines = !showPolylines
  for (const one of Object.values(securityPolylines).flatMap((lines) => lines ?? []))
    if (showPolylines) one.addTo(gps.map!)
    else one.remove()
  showToast(showPolylines ? '📍 Hiện đường di chuyển' : '📍 Ẩn đường di chuyển', 'info')
  redraw()
}

function focusSecurityPath(id: string) {
  const lines = securityPolylines[id]
  if (!gps.map || !lines?.length) return
  const bounds = gps.L!.latLngBounds([])
  for (const one of lines) bounds.extend(one.getBounds())
  if (!bounds.isValid()) return
  gps.map.fitBounds(bounds, { padding: [50, 50], maxZoom: 17 })
  for (const one of lines) one.setStyle({ weight: 8 })
  setTimeout(() => lines.forEach((one) => one.setStyle({ weight: 4 })), 500)
  showToast(`📍 Đường đi của ${nameOf(id)}`, 'info')
}

/** Whose ways are drawn, in their colours; the viewer card alone tells of the guard who is followed. */
export const routeLegend = () =>
  html`<div
    id="polyline-legend"
    class=${focus.id ? 'k-over dd-legend dd-up' : 'k-over dd-legend'}
    ?hidden=${!Object.keys(securityPolylines).some((id) => id !== focus.id)}
  >
    ${Object.keys(securityPolylines).map(
      (id) =>
        html`<button type="button" class="btn btn-sm btn-link" @click=${() => focusSecurityPath(id)}>
          <span class="dd-key" style="background:${getSecurityColor(id)}"></span>${nameOf(id)}
        </button>`,
    )}
    ${button(showPolylines ? 'Ẩn đường' : 'Hiện đường', togglePolylines, { look: 'btn btn-sm btn-link' })}
  </div>`

publish({ loadSecurityMovementHistory, clearSecurityPolylines, togglePolylines, focusSecurityPath })
