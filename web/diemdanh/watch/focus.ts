// Follows one guard: the card at the foot of the map, his way on a day, and its playback.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'
import { failure, redraw } from '#components/screens'
import { timeOf, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { nextPlayed, type RouteSummary, TICK, trailTo } from './core/route'
import { gps, scrollToMap } from './map-state'
import { updateMapMarkers } from './markers'
import { followedRoute, liveTrackLast, loadSecurityMovementHistory, removeLabels, removeRoute } from './routes'
import { focus, trackedBy } from './state'

/**
 * These fill the speed list of the player. The starting speed in gpsPlay should be one of them, or
 * no option is marked as selected.
 */
const speeds = [30, 60, 120, 300]
const ORANGE = '#f97316'

/** Null: it could not be read. */
let summary: RouteSummary | 'loading' | null = 'loading'
/**
 * A timer exists only while it plays. The trail and the dot (mk) are made at the first step and
 * stay through a pause; a dot therefore also tells that a moment has been picked, and player()
 * then shows seconds.
 */
const gpsPlay = {
  idx: 0,
  speed: 60,
  timer: undefined as ReturnType<typeof setInterval> | undefined,
  trail: undefined as Leaflet.Polyline | undefined,
  mk: undefined as Leaflet.CircleMarker | undefined,
}

followedRoute.summary = (read) => {
  summary = read
  // A way that is read again while it plays goes on where it was.
  const last = followedRoute.points.length - 1
  // Before anything was played the slider stands at the end: 50 points give 49. With a dot at 30,
  // a way that grows to 60 points leaves it at 30, while one cut to 20 moves it to 19. An empty
  // way gives 0, not -1.
  if (!gpsPlay.mk || gpsPlay.idx > last) gpsPlay.idx = Math.max(0, last)
  redraw()
}

/**
 * Also serves for another day of the same guard and for trying again after a failure: everything
 * of the former way is cleared each time, then it is read afresh.
 */
export async function focusGuard(id: string, date = today()) {
  if (!gps.map || !id) return
  _phatXoa()
  if (focus.id) removeRoute(focus.id)
  // Points and summary are reset before the redraw, so that the card shows "loading" and no player
  // instead of the former guard's way.
  followedRoute.points = []
  summary = 'loading'
  Object.assign(focus, { id, date })
  removeLabels()
  // Emptied key by key, because the object belongs to the routes module and is shared: an imported
  // binding cannot be given a new object.
  for (const one of Object.keys(liveTrackLast)) delete liveTrackLast[one]
  updateMapMarkers()
  redraw()
  scrollToMap()
  const place = trackedBy(id)?.location
  // Comes closer when needed but never zooms out: 13 becomes 16, while 18 stays 18.
  if (place) gps.map.setView([place.latitude, place.longitude], Math.max(gps.map.getZoom(), 16), { animate: false })
  await loadSecurityMovementHistory(id, date, '', '', { silent: true, fit: true })
}

/** Back to the view of everybody. */
export function closeGuardFocus() {
  _phatXoa()
  // Must come before focus is cleared, since it needs the id of the guard whose way is taken away.
  removeRoute(focus.id)
  Object.assign(focus, { id: '', date: '' })
  followedRoute.points = []
  updateMapMarkers()
  redraw()
}

// ---- playback

function _phatDat(index: number) {
  // Every move of the playback passes here, from the timer, the play button and the slider. It
  // sets idx, draws trail and dot, and moves the map if needed.
  const { points } = followedRoute
  const { L, map } = gps
  if (!points.length || !L || !map) return
  // Keeps the index inside the way: with 10 points, 12 becomes 9 and -3 becomes 0. What is not a
  // number becomes 0 too.
  gpsPlay.idx = Math.max(0, Math.min(points.length - 1, Math.round(index) || 0))
  const point = points[gpsPlay.idx]!
  gpsPlay.trail ??= L.polyline([], { color: ORANGE, weight: 6, opacity: 0.85, renderer: moving() }).addTo(map)
  gpsPlay.mk ??= L.circleMarker(point, {
    radius: 9,
    color: '#fff',
    weight: 3,
    fillColor: ORANGE,
    fillOpacity: 1,
    renderer: moving(),
  }).addTo(map)
  gpsPlay.trail.setLatLngs(trailTo(points, gpsPlay.idx))
  gpsPlay.mk.setLatLng(point).bringToFront()
  // A negative pad shrinks the visible area by a tenth on each side, so the map follows shortly
  // before the dot reaches the edge and stands still otherwise.
  if (!map.getBounds().pad(-0.1).contains(point)) map.panTo(point)
  redraw()
}

let renderer: Leaflet.Renderer | undefined
/**
 * Trail and dot share one renderer, made at the first use. The L is certain here because _phatDat
 * calls this only after it has checked it.
 */
const moving = () => (renderer ??= gps.L!.svg({ padding: 0.5 }))

function _phatChay() {
  const { points } = followedRoute
  // The one button both plays and pauses: a running timer means pause.
  if (gpsPlay.timer) return _phatDung()
  if (points.length < 2) return
  // Played to the end, it starts again from 0; otherwise it goes on where it stands. With 10
  // points, 9 leads to 0 and 4 stays 4. The dot is drawn at once, without waiting for the first
  // tick.
  _phatDat(gpsPlay.idx === points.length - 1 ? 0 : gpsPlay.idx)
  gpsPlay.timer = setInterval(() => {
    // Reads followedRoute.points anew at every tick, because the way can be replaced by a newer
    // reading while it plays.
    _phatDat(nextPlayed(followedRoute.points, gpsPlay.idx, gpsPlay.speed))
    if (gpsPlay.idx >= followedRoute.points.length - 1) _phatDung()
  }, TICK)
}

/**
 * Only the timer ends. The index, trail and dot stay, so the next press goes on from the same
 * point.
 */
function _phatDung() {
  clearInterval(gpsPlay.timer)
  gpsPlay.timer = undefined
  redraw()
}

/**
 * Stops the timer before taking the drawings away, or its next tick would create them again.
 */
function _phatXoa() {
  _phatDung()
  gpsPlay.trail?.remove()
  gpsPlay.mk?.remove()
  Object.assign(gpsPlay, { trail: undefined, mk: undefined, idx: 0 })
}

// ---- the card

const routeLine = () => {
  // The order matters: 'loading' is a string and would pass the test for null below it. The retry
  // uses the guard and day in focus at the moment of the press.
  if (summary === 'loading') return 'Đang tải lộ trình…'
  if (!summary)
    return failure(
      'Không tải được lộ trình.',
      'Kiểm tra mạng rồi thử lại.',
      () => void focusGuard(focus.id, focus.date),
    )
  const { diem, tu, den, km, mat } = summary
  if (!diem) return html`<span class="text-danger">Không có lộ trình trong ngày này</span>`
  return html`🛤️ ${timeOf(tu)} → ${timeOf(den)} · <strong>${showNumber(km, 1)} km</strong>${
      mat ? html` · <span class="text-secondary">${mat} lần mất tín hiệu (nét đứt xám)</span>` : nothing
    }`
}

/**
 * The time zone is fixed, so a device set to another zone shows the same hour.
 */
const withSeconds = (time: number) =>
  new Date(time).toLocaleTimeString('vi-VN', { hour12: false, timeZone: 'Asia/Ho_Chi_Minh' })

function player() {
  const { points } = followedRoute
  if (!points.length || !summary || summary === 'loading' || !summary.diem) return nothing
  const { idx, speed, timer, mk } = gpsPlay
  // The index is limited again here because a redraw can fall between new, fewer points and the
  // call that corrects idx.
  const time = points[Math.min(idx, points.length - 1)]!.time
  return html`${button(timer ? '⏸' : '▶', _phatChay, { id: 'gfcPlayBtn', title: 'Phát lại lộ trình' })}
    <input
      type="range"
      class="form-range flex-fill"
      id="gfcSlider"
      aria-label="Thời điểm"
      min="0"
      max=${points.length - 1}
      .value=${live(String(idx))}
      @input=${({ target }: Event) => {
        _phatDung()
        _phatDat(Number((target as HTMLInputElement).value))
      }}
    />
    <span id="gfcTime">${mk ? withSeconds(time) : timeOf(time)}</span>
    <select
      class="form-select w-auto"
      id="gfcSpeed"
      title="Tốc độ phát"
      aria-label="Tốc độ phát"
      @change=${({ target }: Event) => (gpsPlay.speed = Number((target as HTMLSelectElement).value))}
    >
      ${speeds.map((one) => html`<option value=${one} ?selected=${one === speed}>×${one}</option>`)}
    </select>`
}

export function focusCard() {
  const entry = trackedBy(focus.id)
  if (!focus.id) return nothing
  const { name = focus.id, phone = '', guardSignal: signal, gpsStatusData } = entry ?? {}
  // Leaves only digits and plus signs for the tel link: "12 34-56" becomes "123456". If nothing
  // remains, the call button is left out.
  const number = phone.replace(/[^\d+]/g, '')
  const started = gpsStatusData?.shiftStartedAt
  return html`<div id="gpsFocusCard" class="dd-follow">
    <div class="d-flex flex-wrap flex-sm-nowrap align-items-center gap-2">
      <span class="dd-key round flex-shrink-0 m-0" style="background:${signal?.color ?? '#94a3b8'}"></span>
      <strong class="text-truncate flex-fill" style="width:0">${name}</strong>
      ${dateField({
        id: 'gfcDate',
        label: 'Ngày xem',
        value: focus.date || today(),
        max: today(),
        change: (day) => void focusGuard(focus.id, day || today()),
      })}
      ${number ? html`<a class="btn btn-outline-secondary" href="tel:${number}" title="Gọi" aria-label="Gọi">📞</a>` : nothing}
      ${button('✕', closeGuardFocus, { title: 'Đóng — về bản đồ giám sát' })}
    </div>
    <div style="color:${signal?.color ?? '#64748b'}">
      ${signal ? `${signal.icon} ${signal.label}` : 'Chưa có tín hiệu app ca trực'}
      ${started ? html`<span class="text-secondary">· vào ca ${timeOf(started)}</span>` : nothing}
      ${signal?.battery == null ? nothing : html`<span class="text-secondary">· 🔋${signal.battery}%</span>`}
    </div>
    <div id="gfcRoute">${routeLine()}</div>
    <div id="gfcPlay" class="d-flex align-items-center gap-2">${player()}</div>
  </div>`
}

publish({ focusGuard, closeGuardFocus })
