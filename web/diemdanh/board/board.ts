// The guard device board: one row for each guard, the most urgent first, with what his telephone last said.
import { html, nothing } from 'lit-html'
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { longList } from '#components/tables/unroll'
import { isAuditor, isManager } from '#diemdanh/page'
import { focusGuard } from '#diemdanh/watch/focus'
import { gps } from '#diemdanh/watch/map-state'
import { updateMapMarkers } from '#diemdanh/watch/markers'
import {
  teamsWithGuards,
  isOfShownTeam,
  employeeLocations,
  keepTeam,
  shownTeam,
  type Tracked,
} from '#diemdanh/watch/state'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { compareText } from '#utils/text'
import {
  appInfo,
  signalKind,
  fmtDur,
  clockTime,
  type SignalKind,
  distanceText,
  dayText,
  SEV,
  signalWords,
} from './core/devices'
import { installedApps, signalLosses, refreshDevices } from './devices'

/** Managers, and supervisors who only look. */
const mayWatch = () => isManager() || isAuditor()

interface Row {
  entry: Tracked
  kind: SignalKind
}

const isOutdated = ({ entry }: Row) => appInfo(entry, installedApps.devices[entry.id], installedApps.latest).k !== 'new'
const chips: Record<string, readonly [text: string, of: (row: Row) => boolean]> = {
  lost: ['🔴 Mất tín hiệu', ({ kind }) => kind === 'lost'],
  gps: ['🚫 Tắt GPS', ({ kind }) => kind === 'gps_off' || kind === 'no_permission'],
  mock: ['⚠️ GPS giả lập', ({ kind }) => kind === 'mock'],
  battery: ['🪫 Pin yếu', ({ kind }) => kind === 'battery'],
  searching: ['🟡 Tìm GPS', ({ kind }) => kind === 'searching'],
  online: ['🟢 Đang trực', ({ kind }) => kind === 'online'],
  offduty: ['⚪ Hết ca', ({ kind }) => kind === 'offduty'],
  legacy: ['📵 Chưa vào ca, app cũ', ({ kind }) => kind === 'legacy'],
  app: ['📲 Cần cài, cập nhật app', isOutdated],
}
const sections: readonly [id: string, title: string, of: (kind: SignalKind) => boolean][] = [
  ['hot', 'Cần chú ý', (kind) => SEV[kind][0] < SEV.online[0]],
  ['on', 'Đang trực', (kind) => kind === 'online'],
  ['off', 'Hết ca', (kind) => kind === 'offduty'],
  ['legacy', 'Chưa vào ca hoặc dùng app cũ', (kind) => kind === 'legacy'],
]
let filter = 'all'
const closed = new Set(['off', 'legacy'])

const getGuards = () => employeeLocations.filter((one) => one.isSecurity && isOfShownTeam(one))

/** Chooses whose guards board and map show, and brings them into view. */
export function showTeam(name = '') {
  keepTeam(name)
  updateMapMarkers()
  redraw()
  const places = name
    ? getGuards().flatMap(({ location }) =>
        location ? [[location.latitude, location.longitude] as [number, number]] : [],
      )
    : []
  if (!gps.map || !places.length) return
  if (places.length === 1) gps.map.setView(places[0]!, Math.max(gps.map.getZoom(), 15))
  else gps.map.fitBounds(gps.L!.latLngBounds(places).pad(0.25), { maxZoom: 16 })
}

function factsOf({ entry, kind }: Row, reason: string) {
  const { id, guardSignal: signal, gpsStatusData, nearestLot } = entry
  const { shiftStartedAt, shiftDistanceM } = gpsStatusData ?? {}
  const { lost = 0, gpsOff = 0 } = signalLosses.counts[id] ?? {}
  const app = appInfo(entry, installedApps.devices[id], installedApps.latest)
  const battery = signal?.battery
  return [
    html`<span class=${app.k === 'new' ? 'k-st' : 'k-st warn'}>${app.label}</span>`,
    lost && html`<span class="text-danger">📴 ${lost} lần mất tín hiệu</span>`,
    gpsOff && html`<span class="text-danger">🚫 ${gpsOff} lần tắt GPS</span>`,
    ...(kind === 'offduty' && reason
      ? [reason]
      : [
          shiftStartedAt && signal && `từ ${clockTime(shiftStartedAt)}`,
          typeof shiftDistanceM === 'number' && distanceText(shiftDistanceM),
          battery != null && kind !== 'battery' && `🔋${battery}%${signal!.charging ? '⚡' : ''}`,
          nearestLot && kind !== 'lost' && kind !== 'legacy' && `📍${nearestLot.name}`,
        ]),
  ].filter(Boolean)
}

function tooltip({ entry }: Row, reason: string) {
  const { id, guardSignal: signal, gpsStatusData } = entry
  const app = appInfo(entry, installedApps.devices[id], installedApps.latest)
  const on = signal && signal.state !== 'offduty'
  const minutes = Math.floor((rightNow() - (signal?.lastHeartbeatAt ?? 0)) / 60_000)
  const started = gpsStatusData?.shiftStartedAt
  return [
    reason,
    app.text + (app.device && ` · ${app.device}`) + (app.at ? ` · thấy lần cuối ${dayText(app.at)}` : ''),
    on && signal.state !== 'lost' && signal.lastHeartbeatAt
      ? minutes < 1
        ? 'Vừa cập nhật'
        : `Cập nhật ${minutes} phút trước`
      : '',
    started && on ? `Trực ${fmtDur(rightNow() - started)}` : '',
  ]
    .filter(Boolean)
    .join('\n')
}

function card(row: Row) {
  const { entry, kind } = row
  const [rank, colour, ground] = SEV[kind]
  const { label, reason } = signalWords(entry, kind)
  const facts = factsOf(row, reason)
  const number = entry.phone.replace(/[^\d+]/g, '')
  const hot = rank < SEV.online[0] && reason
  return html`<div
    class="dd-board-row"
    style="border-left-color:${colour};background:${ground}"
    title=${tooltip(row, reason)}
  >
    <div class="flex-fill">
      <div class="d-flex flex-wrap justify-content-between column-gap-2">
        <strong>${entry.name || 'N/A'}</strong><strong style="color:${rank < 4 ? colour : 'inherit'}">${label}</strong>
      </div>
      <small
        >${hot ? html`<span class="text-danger">${reason}</span> · ` : nothing}${facts.map((fact, at) => [at ? ' · ' : '', fact])}</small
      >
    </div>
    <button
      type="button"
      class="btn btn-sm btn-outline-secondary"
      data-gcroute=${entry.id}
      title="Xem lộ trình"
      aria-label="Xem lộ trình của ${entry.name}"
      @click=${() => focusGuard(entry.id)}
    >
      🗺
    </button>
    ${
      number
        ? html`<a
            class="btn btn-sm btn-outline-secondary"
            href="tel:${number}"
            title="Gọi ${entry.phone}"
            aria-label="Gọi ${entry.name}"
            >📞</a
          >`
        : nothing
    }
  </div>`
}

function section(rows: readonly Row[], [id, title, of]: (typeof sections)[number]) {
  const own = rows.filter(({ kind }) => of(kind))
  if (!own.length) return nothing
  const open = filter !== 'all' || !closed.has(id) // a chosen chip shows what it counts
  return html`<button
      type="button"
      class="dd-board-head"
      data-gcsec=${id}
      aria-expanded=${open}
      @click=${() => {
        if (!closed.delete(id)) closed.add(id)
        redraw()
      }}
    >
      ${open ? '▾' : '▸'} ${title} (${own.length})
    </button>
    ${open ? longList(own, 0, card, ({ entry }) => entry.id) : nothing}`
}

function teams() {
  const all = teamsWithGuards()
  if (all.length < 2) return nothing
  return html`<label class="d-flex align-items-center gap-2"
    >Đội:
    <select
      class="form-select"
      aria-label="Chọn đội"
      data-gcdoi
      @change=${({ target }: Event) => {
        const list = target as HTMLSelectElement
        list.blur()
        showTeam(list.value)
      }}
    >
      <option value="">Tất cả đội (${all.reduce((sum, { n }) => sum + n, 0)} bảo vệ)</option>
      ${all.map(({ name, n }) => html`<option value=${name} ?selected=${name === shownTeam.name}>${name} (${n})</option>`)}
    </select></label
  >`
}

async function xuatExcel() {
  const rows = getGuards()
    .map((entry) => ({ ...entry, app: appInfo(entry, installedApps.devices[entry.id], installedApps.latest) }))
    .filter(({ app }) => app.k !== 'new')
    .sort((a, b) => compareText(a.departmentName, b.departmentName) || compareText(a.name, b.name))
  if (!rows.length) return showAlert('Tất cả bảo vệ đã cài app mới.')
  try {
    const { saveReminders } = await import('./reminders')
    return await saveReminders(rows, installedApps.latest)
  } catch (error) {
    console.error('[guard-control]', error)
    return showAlert('Không tải được thư viện Excel')
  }
}

export function boardView() {
  if (!mayWatch()) return nothing
  const rows = getGuards()
    .map((entry) => ({ entry, kind: signalKind(entry) }))
    .sort((a, b) => SEV[a.kind][0] - SEV[b.kind][0] || compareText(a.entry.name, b.entry.name))
  if (!rows.length) return nothing
  const counted = Object.entries(chips).map(([key, [text, of]]) => [key, text, rows.filter(of)] as const)
  const shown = filter === 'all' ? rows : (counted.find(([key]) => key === filter)?.[2] ?? rows)
  return html`<div class="card">
    <div class="card-header">
      <div class="d-flex align-items-center gap-2 mb-2">
        <h2 class="h6 m-0 me-auto">🛡️ Thiết bị bảo vệ</h2>
        <button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          data-gcxls
          title="Danh sách bảo vệ cần cài, cập nhật app"
          @click=${xuatExcel}
        >
          ⬇ Excel
        </button>
      </div>
      ${teams()}
      <div class="d-flex flex-wrap gap-1 mt-2">
        ${counted.map(([key, text, { length }]) =>
          length || key === filter
            ? html`<button
                type="button"
                class=${key === filter ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
                data-gcf=${key}
                aria-pressed=${key === filter}
                @click=${() => {
                  filter = key === filter ? 'all' : key
                  redraw()
                }}
              >
                ${text} ${length}
              </button>`
            : nothing,
        )}
      </div>
    </div>
    <div class="dd-board">${sections.map((one) => section(shown, one))}</div>
  </div>`
}

/** Reads devices and events where that is due, and draws the board. */
export function renderGuardControl() {
  if (!mayWatch()) return
  void refreshDevices()
  redraw()
}

publish({ renderGuardControl, _chonDoi: showTeam })
