// What happened to the guards' positions in a range of days: figures, offenders, and the log.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { empty, redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import { isManager } from '#diemdanh/page'
import { isSeenBy } from '#diemdanh/watch/core/entries'
import { trackedBy, viewer } from '#diemdanh/watch/state'
import { GUARD_EVENTS } from '#records/guards'
import { addDays, showShortDay, timeOf, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { readRows } from '#utils/lists/whole-collection'
import {
  type GuardStats,
  type LoadedEvent,
  offenders,
  processGpsEventsStats,
  timeOfEvent,
  whoOf,
} from './core/event-stats'

/**
 * A type that is missing here is drawn as a dot in the log.
 */
const icons: Record<string, string> = {
  denied: '🚫',
  enabled: '✅',
  signal_lost: '📴',
  signal_restored: '📶',
  service_restarted: '🔄',
  battery_restricted: '🔋',
  battery_low: '🪫',
  battery_ok: '🔋',
  tracking_started: '▶️',
  tracking_stopped: '⏹️',
  mock_location: '⚠️',
  permission_lost: '🔒',
}
/**
 * The value is an event type, or several joined by "|", which log() splits again. The empty value
 * lets every type through.
 */
const kinds: readonly [value: string, text: string][] = [
  ['', 'Mọi sự kiện'],
  ['denied', '🚫 Tắt GPS'],
  ['enabled', '✅ Bật lại GPS'],
  ['signal_lost', '📴 Mất tín hiệu'],
  ['service_restarted', '🔄 App bị đóng'],
  ['battery_restricted', '🔋 Giới hạn pin'],
  ['tracking_started|tracking_stopped', '▶️⏹️ Vào/kết thúc ca'],
]

/** Latest days first, when a range holds more. */
const MAX_EVENTS = 1500

/**
 * Holds only what was picked. Until then both ends are worked out at each call and move on with
 * the day: from seven days ago up to today, both included. An emptied field is not replaced by the
 * default, so the check before loading can catch it.
 */
const range: { from?: string; to?: string } = {}
const from = () => range.from ?? addDays(today(), -7)
const to = () => range.to ?? today()
/**
 * Null means that nothing was loaded yet, an empty array that nothing was found; the card words
 * the two differently.
 */
let _gpsEvAll: LoadedEvent[] | null = null
/**
 * How many rows of the log are drawn. The figures and the table of offenders do not depend on it.
 */
let _gpsEvMax = 100
const chosen = { guard: '', kind: '' }

/** Of the viewer's own guards, as on the map; also of those who have left since. */
function isOfMine(event: LoadedEvent) {
  // A guard who is still tracked passes at once. For one who is not, a guard is put together from
  // the department written in the event, and isSeenBy judges that.
  const { departmentName = '', departmentId: department = '' } = event
  const guard = { department, departmentName, positionName: '', isSecurity: true }
  return !!trackedBy(whoOf(event)) || isSeenBy(viewer(), guard)
}

/**
 * Reads the range, keeps what the viewer may see and replaces the shown events in one go. If the
 * read fails, the earlier events stay on the screen.
 */
async function loadGpsEventsStatistics() {
  // Taken once at the start, so a date changed during the read does not mix two ranges.
  const [first, last] = [from(), to()]
  if (!first || !last) return showToast('Vui lòng chọn ngày bắt đầu và kết thúc', 'warning')
  showToast('Đang tải thống kê...', 'info')
  try {
    // A manager's query is narrowed by date, anybody else's by his own id alone. That is why the
    // dates are compared once more below: for the second kind it is the only limit in time.
    const all = isManager()
    const found = await readRows<LoadedEvent>(
      collection(db, GUARD_EVENTS),
      all
        ? [
            ['date', '>=', first],
            ['date', '<=', last],
          ]
        : [['odoo_id', '==', me.id ?? '-']],
    )
    // The order of the steps matters: sorting comes before the cut at 1500, so the oldest events
    // are the ones that fall away. Dates are compared as text. The name known from tracking
    // replaces the one in the event wherever there is one.
    _gpsEvAll = found
      .filter((event) => event.date >= first && event.date <= last && (!all || isOfMine(event)))
      .map((event) => ({ ...event, odoo_name: trackedBy(whoOf(event))?.name || event.odoo_name })) // he wrote it himself
      .sort((a, b) => timeOfEvent(b) - timeOfEvent(a))
      .slice(0, MAX_EVENTS)
    // A new range starts again with the first 100 rows, however far the last one was unfolded.
    _gpsEvMax = 100
    // A guard chosen earlier may be missing from the new range. Without this the log would stay
    // empty under a choice that the list no longer offers.
    if (!_gpsEvAll.some((event) => whoOf(event) === chosen.guard)) chosen.guard = ''
    showToast(`Đã tải ${_gpsEvAll.length} sự kiện GPS`, 'success')
    redraw()
  } catch (error) {
    console.error('[gps]', error)
    showToast(`Lỗi tải thống kê GPS: ${reasonOf(error)}`, 'error')
  }
}

/** Draws the log anew; with `more` it shows 200 rows more. */
function locSuKienGps(more = false) {
  // From 100 the limit goes to 300, then 500. A changed filter calls this without `more` and keeps
  // the limit.
  if (more) _gpsEvMax += 200
  redraw()
}

/**
 * Tells apart three cases: nothing loaded yet, loaded without a single refusal, and a table of
 * those who refused, in the order given by offenders().
 */
function offendersTable(events: readonly LoadedEvent[] | null, guilty: readonly GuardStats[]) {
  if (!events) return empty('Chọn ngày và nhấn "Xem thống kê"', nothing, '📊')
  if (!guilty.length) return empty('Không có bảo vệ nào từ chối GPS trong khoảng thời gian này', nothing, '✅')
  return table({
    columns: [
      {
        label: 'Bảo vệ',
        show: ({ name, department }) =>
          html`<strong>${name}</strong><br /><small class="text-secondary">${department}</small>`,
      },
      {
        label: '🚫 Tắt GPS',
        show: ({ denied }) => html`<span class="badge text-bg-danger">${denied}</span>`,
        number: true,
        phone: 'first',
      },
      {
        label: '✅ Bật lại',
        show: ({ enabled }) => html`<span class="badge text-bg-success">${enabled}</span>`,
        number: true,
      },
      {
        label: 'Ngày vi phạm',
        // At most five days are written out; with seven the cell ends in "+2".
        show: ({ deniedDates }) =>
          html`${deniedDates.slice(0, 5).map(showShortDay).join(', ')}${deniedDates.length > 5 ? ` +${deniedDates.length - 5}` : ''}`,
        long: true,
      },
    ],
    rows: guilty,
  })
}

const logRow = (event: LoadedEvent) =>
  html`<li class="list-group-item d-flex gap-2">
    <span title=${event.eventType}>${icons[event.eventType] ?? '•'}</span>
    <span class="flex-fill"><strong>${event.odoo_name || 'Unknown'}</strong> ${event.description}</span>
    <small class="text-end text-nowrap">${showShortDay(event.date)}<br />${timeOf(timeOfEvent(event))}</small>
  </li>`

function log(events: readonly LoadedEvent[] | null) {
  if (!events) return html`<p class="text-secondary m-0">Chưa có dữ liệu</p>`
  // One choice may stand for two types: the one for beginning and ending a shift matches either of
  // them.
  const types = chosen.kind.split('|')
  // Both filters must hold, and an empty one lets everything through.
  const found = events.filter(
    (event) => (!chosen.guard || whoOf(event) === chosen.guard) && (!chosen.kind || types.includes(event.eventType)),
  )
  if (!found.length) return html`<p class="text-secondary m-0">Không có sự kiện nào trong khoảng thời gian này</p>`
  // Measured after filtering, so the link for more rows appears only when the chosen guard and
  // kind have them.
  const more = found.length > _gpsEvMax
  return html`<ul class="list-group list-group-flush dd-people">
      ${found.slice(0, _gpsEvMax).map(logRow)}
    </ul>
    <p class="text-secondary m-0 mt-2">
      ${
        more
          ? html`Đang hiện ${_gpsEvMax}/${found.length} sự kiện ·
              <button type="button" class="btn btn-link p-0" @click=${() => locSuKienGps(true)}>Xem thêm</button>`
          : `${found.length} sự kiện`
      }
    </p>`
}

/**
 * Writes the choice into `chosen` under its key and redraws; nothing is read again. The selected
 * option is set from the state, so the box follows when a load resets the guard.
 */
const choice = (id: string, label: string, key: keyof typeof chosen, options: readonly (readonly [string, string])[]) =>
  html`<select
    class="form-select"
    id=${id}
    aria-label=${label}
    @change=${({ target }: Event) => {
      chosen[key] = (target as HTMLSelectElement).value
      locSuKienGps()
    }}
  >
    ${options.map(([value, text]) => html`<option value=${value} ?selected=${value === chosen[key]}>${text}</option>`)}
  </select>`

/**
 * Everything is worked out from the loaded events at each draw. Figures and offenders cover the
 * whole range; the two filters touch only the log.
 */
export function eventsCard() {
  if (!isManager()) return nothing
  // While this is null the figures get null and not 0, so that nothing looks counted before the
  // first load.
  const events = _gpsEvAll
  const stats = processGpsEventsStats(events ?? [])
  const guilty = offenders(stats)
  // The events run from the latest back, so a guard is listed under the name in his latest one.
  // Without a name his id is shown.
  const names = new Map<string, string>()
  for (const event of events ?? [])
    if (!names.has(whoOf(event))) names.set(whoOf(event), event.odoo_name || whoOf(event))
  // Picking a day only stores it. The figures keep to the old range until the button loads the new
  // one.
  const day = (id: string, label: string, key: keyof typeof range, value: string) =>
    html`<div>
      <label class="form-label" for=${id}>${label}</label>
      ${dateField({ id, value, max: today(), change: (typed) => (range[key] = typed) })}
    </div>`
  return html`<div class="card">
    <div class="card-header">
      <h2 class="h6 m-0">📊 Lịch sử & Thống kê GPS <span class="k-st info">Quản lý</span></h2>
    </div>
    <div class="card-body d-grid gap-3">
      <div class="k-bar">
        ${day('gpsEventsFromDate', 'Từ:', 'from', from())} ${day('gpsEventsToDate', 'Đến:', 'to', to())}
        ${busyButton('📊 Xem thống kê', loadGpsEventsStatistics, { busy: 'Đang tải…' })}
      </div>
      ${tiles([
        { label: '🚫 Lần tắt GPS', id: 'totalDeniedCount', value: events && stats.totalDenied, colour: 'var(--k-bad)' },
        { label: '✅ Lần bật lại GPS', id: 'totalEnabledCount', value: events && stats.totalEnabled },
        {
          label: '👤 Bảo vệ có tắt GPS',
          id: 'uniqueViolatorsCount',
          value: events && guilty.length,
          colour: 'var(--k-warn)',
        },
      ])}
      <div>
        <h3 class="h6">Chi tiết theo bảo vệ:</h3>
        <div id="gpsEventsTable">${offendersTable(events, guilty)}</div>
      </div>
      <div>
        <h3 class="h6">Lịch sử sự kiện GPS:</h3>
        <div class="k-bar mb-2">
          <div>
            ${choice('gpsEvNguoi', 'Bảo vệ', 'guard', [['', 'Tất cả bảo vệ'], ...[...names].sort(byText(([, name]) => name))])}
          </div>
          <div>${choice('gpsEvLoai', 'Loại sự kiện', 'kind', kinds)}</div>
        </div>
        <div id="gpsEventsHistory">${log(events)}</div>
      </div>
    </div>
  </div>`
}

publish({ loadGpsEventsStatistics, locSuKienGps })
