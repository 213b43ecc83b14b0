// `SanluongLoTrinhXe`: where the latex vehicles drove on a day, on the garden page's map.
import { button } from '#components/button'
import { SanluongMap } from '#sanluong/map/lot-map'
import '#sanluong/map/signs.css'
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { redraw } from '#components/screens'
import type { VehicleRoute } from '#records/vehicle-routes'
import { maySeeVehicleRoutes } from '#sanluong/rights'
import { auth } from '#utils/server/backend'
import { showDay, timeOf, today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { routeKilometres, type Playback, STEP_MS, stepPlayback } from './core/playback'
import { mapParts, mapReady } from '#sanluong/map/map-layers'

/**
 * Shown when `toggle` refuses, and also in place of a server message that speaks of permission.
 */
const REFUSED = 'Bạn chưa được cấp quyền xem lộ trình xe.'
/** They stand out from the lots below, on a satellite picture too. */
const colours = ['#2563eb', '#db2777', '#0891b2', '#7c3aed', '#ea580c', '#0f766e', '#be123c', '#4338ca']
const speeds = [10, 30, 60, 120, 300]
/**
 * On such screens, choosing a driver shrinks the panel.
 */
const narrow = () => matchMedia('(max-width:820px)').matches

/**
 * The panel's state is held in these variables, and the screen follows only at a `redraw`.
 */
let shown = false
let small = false
/**
 * Empty means today, worked out when loading.
 */
let day = ''
let loading = false
let trouble = ''
/** Undefined until a day has been loaded; then of this day. */
let routes: VehicleRoute[] | undefined
/**
 * The day last asked for. It differs from `day` once another date is picked but not yet loaded, so
 * the texts name this one.
 */
let loadedDay = ''
let chosen: VehicleRoute | undefined

/**
 * Made when first needed, then emptied and used again.
 */
let layer: Leaflet.LayerGroup | undefined
/**
 * Undefined until the chosen route is played or its slider moved; `player` tells by it which time
 * to show.
 */
let marker: Leaflet.CircleMarker | undefined
/**
 * `at` is an index into `points`.
 */
let play: Playback = { points: [], at: 0 }
/**
 * Set only while a route plays, so it also serves as the sign of playing.
 */
let timer: ReturnType<typeof setInterval> | undefined
let speed = 60

/**
 * Colours go by place in the list and start over after eight: the ninth route has the first one's
 * colour.
 */
const colourOf = (route: VehicleRoute) => colours[(routes?.indexOf(route) ?? 0) % colours.length]!
const dot = (colour: string, radius: number, weight: number) => ({
  radius,
  color: '#ffffff',
  weight,
  fillColor: colour,
  fillOpacity: 1,
})

// ---- a day

let turn = 0

async function load() {
  // Each load takes the next number, and an answer is used only if its number is still the latest.
  // When day two is asked for before day one has answered, day one's late routes are dropped.
  const mine = ++turn
  const wanted = day || today()
  loading = true
  trouble = ''
  // An empty list, not undefined: closing and reopening the panel during the load then starts no
  // second one.
  routes = []
  loadedDay = wanted
  clear()
  redraw()
  try {
    if (!auth.currentUser) throw new Error('Chưa đăng nhập')
    // An answer of null, or one without `taixe`, counts as a day without routes.
    const { taixe = [] } =
      (await callFunction<{ taixe?: VehicleRoute[] } | null>('dieuXeLoTrinh', { ngay: wanted })) ?? {}
    if (mine !== turn) return
    routes = taixe
    loading = false
    if (shown) await overview()
  } catch (error) {
    // A failure of an overtaken load must not cover the newer one's result.
    if (mine !== turn) return
    const { message } = error as Error
    trouble = `Không tải được: ${/permission|quyền/i.test(message) ? REFUSED : message}`
  } finally {
    if (mine === turn) loading = false
    redraw()
  }
}

/** Takes the drawn routes off the map. */
function clear() {
  // The timer goes first, or it would keep stepping after the route is gone.
  stop()
  layer?.clearLayers()
  marker = undefined
  chosen = undefined
  play = { points: [], at: 0 }
}

/**
 * Waits until the map is ready. The panel may be closed by then, so the layer goes on the map only
 * if it is still shown.
 */
async function layerNow() {
  const { L, map } = await mapReady
  layer ??= L.layerGroup()
  if (shown) layer.addTo(map)
  return { L, map, layer }
}

function fit(map: Leaflet.Map, bounds: Leaflet.LatLngBounds, maxZoom: number) {
  // Bounds without a point are not valid, and Leaflet throws when asked to fit them. `maxZoom`
  // keeps a very short route from being zoomed in too far.
  if (bounds.isValid()) map.fitBounds(bounds, { padding: [50, 50], maxZoom })
}

async function overview() {
  if (!routes?.length) return
  // A lone route needs no overview and is drawn in full at once.
  if (routes.length === 1) return choose(routes[0]!)
  const { L, map, layer: group } = await layerNow()
  const bounds = L.latLngBounds([])
  // One dot for each driver's last known point; a route without points gets none. Leaflet reads
  // tooltip text as HTML, hence the escaping of the name.
  for (const route of routes) {
    const last = route.diem.at(-1)
    if (!last) continue
    bounds.extend(last)
    L.circleMarker(last, { ...dot(colourOf(route), 8, 2) })
      .bindTooltip(escapeHtml(`${route.ten || 'Xe'} · ${timeOf(last.t)}`))
      .on('click', () => void choose(route))
      .addTo(group)
  }
  fit(map, bounds, 15)
}

async function choose(route: VehicleRoute) {
  // Must come before the two assignments below, as it resets both `chosen` and `play`.
  clear()
  chosen = route
  play = { points: route.diem, at: 0 }
  redraw()
  const { L, map, layer: group } = await layerNow()
  const [first, last] = [route.diem[0], route.diem.at(-1)]
  // During the wait another driver may have been chosen or the panel closed; drawing now would
  // leave a route on the map that nobody chose.
  if (!first || !last || chosen !== route) return
  const line = L.polyline(route.diem, { color: colourOf(route), weight: 5, opacity: 0.85 }).addTo(group)
  L.circleMarker(first, dot('#16a34a', 7, 2))
    .bindTooltip(`Bắt đầu ${timeOf(route.dau)}`)
    .addTo(group)
  L.circleMarker(last, dot('#dc2626', 8, 2))
    .bindTooltip(`Vị trí lúc ${timeOf(route.cuoi)}`, { permanent: true, direction: 'top', offset: [0, -8] })
    .addTo(group)
  fit(map, line.getBounds(), 16)
}

// ---- playing it again

async function moveTo(at: number) {
  // An index outside the route finds no point and moves nothing, as -1 does for an empty route.
  const point = play.points[at]
  if (!point) return
  // Set before the wait, so that the slider and the next step already count from here.
  play.at = at
  const { L, layer: group } = await layerNow()
  // Made at the first move and shifted afterwards, until `clear` drops it.
  marker ??= L.circleMarker(point, dot('#f97316', 8, 3))
    .bindTooltip('')
    .addTo(group)
  marker.setLatLng(point).setTooltipContent(timeOf(point.t)).bringToFront()
  redraw()
}

function stop() {
  clearInterval(timer)
  timer = undefined
}

function turnPlay() {
  if (timer) {
    stop()
    return redraw()
  }
  if (!play.points.length) return
  // Play at the last point starts over: with 200 points, from 199 back to 0.
  if (play.at >= play.points.length - 1) play.at = 0
  play.clock = undefined
  void moveTo(play.at)
  timer = setInterval(() => {
    // This moves `play` itself. The speed is read at each step, so a change takes effect while
    // playing, and the last position is still drawn before the timer stops.
    const goesOn = stepPlayback(play, speed)
    void moveTo(play.at)
    if (!goesOn) stop()
  }, STEP_MS)
}

function slide(event: Event) {
  play.clock = undefined // it goes on from there
  // The slider's end is at least 1, so a route of one point can give 1; the limit brings that back
  // to 0.
  void moveTo(Math.min(Number((event.target as HTMLInputElement).value), play.points.length - 1))
}

// ---- the panel

function toggle() {
  if (!maySeeVehicleRoutes()) return notify(REFUSED, 'error')
  const map = SanluongMap.getMap()
  if (!map) return notify('Bản đồ chưa sẵn sàng', 'error')
  shown = !shown
  if (shown) {
    small = false
    // Reopening asks the server again only after a failure. Otherwise the list is still there, and
    // choosing a name draws its route anew.
    if (!routes || trouble) void load()
    setTimeout(SanluongMap.invalidate, 60)
  } else {
    clear()
    layer?.remove()
  }
  redraw()
}

function summary() {
  // Comes before the empty list, since `load` empties the routes first and the day would seem to
  // have no drivers.
  if (loading) return `Đang tải lộ trình ngày ${showDay(loadedDay)}…`
  if (trouble) return html`<span class="text-danger">${trouble}</span>`
  if (!routes?.length) return `Ngày ${showDay(loadedDay)}: chưa có tài xế nào gửi lộ trình.`
  return html`<b>${routes.length}</b> tài xế có lộ trình ngày <b>${showDay(loadedDay)}</b>. Bấm một tên để xem đường đi.`
}

const drivers = () =>
  loading || trouble
    ? nothing
    : routes?.length
      ? repeat(
          routes,
          ({ uid }) => uid,
          (route) =>
            html`<button
              type="button"
              class=${route === chosen ? 'list-group-item list-group-item-action active' : 'list-group-item list-group-item-action'}
              aria-pressed=${route === chosen}
              @click=${() => {
                small = narrow()
                void choose(route)
              }}
            >
              <b><i class="sl-lt-dot" style="background:${colourOf(route)}"></i> ${route.ten || '(không tên)'}</b>
              <small class="d-block">
                ${timeOf(route.dau)} → ${timeOf(route.cuoi)} · ${showNumber(routeKilometres(route.diem), 1)} km ·
                ${route.soDiem} điểm
              </small>
            </button>`,
        )
      : html`<div class="list-group-item">
          <b>Không có dữ liệu lộ trình.</b>
          <small class="d-block">Kiểm tra tài xế đã cài APK Vận chuyển DORVAN + cấp quyền vị trí chưa.</small>
        </div>`

/**
 * Follows the chosen route, not the panel's size, so it stays usable when the panel is small.
 * Before any move it shows the route's end time, as the end is what the map marks then.
 */
function player() {
  if (!chosen) return nothing
  const { at, points, clock } = play
  const now = (timer && clock) || points[at]?.t // while the vehicle waits, the clock shows that the route still plays
  return html`<div class="sl-lt-play">
    <span>${timeOf(chosen.dau)}</span>
    <button type="button" class="btn btn-sm btn-primary" aria-label=${timer ? 'Dừng' : 'Phát lại'} @click=${turnPlay}>
      ${timer ? '⏸' : '▶'}
    </button>
    <input
      type="range"
      class="form-range"
      aria-label="Vị trí trên lộ trình"
      min="0"
      max=${Math.max(1, points.length - 1)}
      .value=${String(at)}
      @input=${slide}
    />
    <select
      class="form-select form-select-sm"
      aria-label="Tốc độ phát"
      @change=${(event: Event) => (speed = parseInt((event.target as HTMLSelectElement).value, 10) || 60)}
    >
      ${speeds.map((one) => html`<option value=${one} .selected=${one === speed}>${one}×</option>`)}
    </select>
    <b>${timeOf(marker ? now : chosen.cuoi)}</b>
  </div>`
}

// Picking a date only notes it; the button loads it. Shrinking hides date, summary and list.
mapParts.routePanel = () =>
  shown
    ? html`<section class="k-over sl-lt" aria-label="Lộ trình xe">
        <div class="d-flex align-items-center">
          <strong class="flex-fill">🚚 Lộ trình xe</strong>
          <button
            type="button"
            class="btn btn-sm btn-link p-0 px-2"
            title=${small ? 'Mở rộng' : 'Thu nhỏ'}
            aria-expanded=${!small}
            @click=${() => {
              small = !small
              redraw()
            }}
          >
            ${small ? '▢' : '—'}
          </button>
        </div>
        ${
          small
            ? nothing
            : html`<div class="d-flex gap-2 my-2">
                  ${dateField({ id: 'ltNgay', value: day || today(), change: (value) => (day = value) })}
                  ${button(loading ? '…' : 'Tải', load, { disabled: loading })}
                </div>
                <p class="mb-1" role="status">${summary()}</p>
                <div class="list-group sl-lt-list">${drivers()}</div>`
        }
        ${player()}
      </section>`
    : nothing

// Without the right there is no button; `toggle` checks again because it can also be called from
// elsewhere.
mapParts.routes = () =>
  maySeeVehicleRoutes()
    ? html`<button
        type="button"
        id="mlLoTrinhXe"
        class=${shown ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
        aria-pressed=${shown}
        title="Lộ trình GPS xe vận chuyển (điều xe) — chọn ngày, xem đường đi, phát lại"
        @click=${toggle}
      >
        🚚 Lộ trình xe
      </button>`
    : nothing

export const SanluongLoTrinhXe = {
  /** A name that others call; nothing is left to set up. */
  init: () => redraw(),
  toggle,
}

publish({ SanluongLoTrinhXe })
