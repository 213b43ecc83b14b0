// One person in the field: where he is now, and his positions of today.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { timeField } from '#components/fields/time-cell'
import { showToast } from '#components/toast'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { formatDistance } from '#diemdanh/page'
import { findNearestLot } from '#diemdanh/place/lots'
import { type GuardPoint, OWN_POINTS } from '#records/guards'
import { showDayTime, timeOf, today } from '#utils/dates'
import { answered, collection, db, getDocs, limit, orderBy, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { fixAt } from './core/entries'
import { focusGuard } from './focus'
import { gps, scrollToMap } from './map-state'
import { gpsMarkers } from './markers'
import { loadSecurityMovementHistory } from './routes'
import { type Tracked, trackedBy } from './state'

/** The person whose positions of today are shown; null rows could not be read. */
const shown = { id: '', rows: [] as readonly GuardPoint[] | null }

/**
 * Stores the id in the shared record before it reads, so that answers arriving out of order can be
 * told apart. A failed read is caught here, so a caller who waits for this goes on in either case.
 */
async function loadEmployeeGpsHistory(id: string) {
  shown.id = id
  let rows: GuardPoint[] | null
  try {
    // Newest first and then cut at 20, so a longer day loses its earliest points, not its latest.
    const newest = query(
      collection(db, OWN_POINTS),
      where('employeeId', '==', id),
      where('date', '==', today()),
      orderBy('timestamp', 'desc'),
      limit(20),
    )
    // A point for which fixAt gives nothing is dropped by the empty array. For the others the
    // values of the fix are spread last and win over fields of the same name in the document.
    rows = answered(await getDocs(newest)).docs.flatMap((one) => {
      const point = one.data() as GuardPoint
      const fix = fixAt(point, point.timestamp)
      return fix ? [{ ...point, ...fix }] : []
    })
  } catch (error) {
    // Null keeps a failed read apart from an empty day: history() shows an error for null and "no
    // data" for an empty list.
    console.error('[gps]', error)
    rows = null
  }
  // If A is asked for and then B before A is answered, shown.id is already B and A's late answer
  // is thrown away. Without this, A's rows would stand under B's name.
  if (shown.id !== id) return
  shown.rows = rows
  redraw()
}

/**
 * Works only for rows of the person in shown, because the department is looked up by shown.id. The
 * department of the tracked entry goes first; the one written in the point serves when that is
 * absent or empty.
 */
function placeOf({ latitude, longitude, departmentName }: GuardPoint) {
  const lot = findNearestLot(latitude, longitude, trackedBy(shown.id)?.departmentName || departmentName)
  if (!lot) return `📍 ${latitude.toFixed(5)}, ${longitude.toFixed(5)}`
  // The farm is added only when it says something new: a lot whose farm has the same name as
  // itself is written once.
  const farm = lot.nongTruong && lot.nongTruong !== lot.name ? ` - ${lot.nongTruong}` : ''
  return `📍 ${lot.name}${farm} (${formatDistance(lot.distance)})`
}

/**
 * Used by both the card and the dialog, so the two show the same rows. Null has to be tested
 * before the length, which null does not have.
 */
function history() {
  if (!shown.rows) return html`<p class="text-danger m-0">Lỗi tải dữ liệu</p>`
  if (!shown.rows.length) return html`<p class="text-secondary m-0">Không có dữ liệu di chuyển hôm nay</p>`
  return shown.rows.map(
    (row) =>
      html`<div class="d-flex justify-content-between border-bottom py-1">
        <span
          >${placeOf(row)}${row.accuracy ? html`<br /><small class="text-secondary">±${Math.round(row.accuracy)}m</small>` : nothing}</span
        >
        <span>${timeOf(row.timestamp)}</span>
      </div>`,
  )
}

/**
 * An empty shown.id means that nobody was chosen yet and gives the hint instead of a list. The
 * count of points appears only when there is at least one row, so neither an error nor an empty
 * day shows a number.
 */
export const historyCard = () =>
  html`<div class="card">
    <div class="card-header"><h2 class="h6 m-0">📋 Lịch sử di chuyển hôm nay</h2></div>
    <div id="gpsHistoryList" class="card-body">
      ${
        shown.id
          ? html`<div class="d-flex justify-content-between">
                <strong>👤 ${trackedBy(shown.id)?.name || 'Nhân viên'}</strong>${
                  shown.rows?.length ? html`<span>${shown.rows.length} điểm</span>` : nothing
                }
              </div>
              ${history()}`
          : 'Chọn nhân viên để xem lịch sử di chuyển'
      }
    </div>
  </div>`

// ---- the dialog

let dialog: Dialog | undefined
/**
 * Has two uses: whom the dialog is about, and which opening is the latest. Closing the dialog does
 * not clear it, and drawEmployeeRoute relies on that when it reads the id after closing.
 */
let selectedEmployeeForGps: Tracked | undefined
/**
 * What is typed in the dialog is written straight into this object, so it outlives the closing of
 * the dialog. Empty times are allowed; an empty date is refused by drawEmployeeRoute.
 */
const route = { date: '', from: '', to: '' }

/**
 * Gives the state as text and colour, and five values in the order of rowNames. Somebody offline
 * or without a location gets dashes in all five, even if an old distance is still known.
 */
function facts({ isOffline, zoneStatus, distance, location }: Tracked) {
  if (isOffline || !location) return { state: ['⚫ Offline', '#6b7280'], rows: ['--', '--', '--', '--', '--'] } as const
  // Being in a zone wins over any distance. Outside, only a distance above warningDistance is red;
  // one exactly equal to it, or an unknown one that counts as 0, stays yellow.
  const state = zoneStatus?.inZone
    ? (['🟢 Trong khu vực', '#22c55e'] as const)
    : (distance ?? 0) > GPS_SETTINGS.warningDistance
      ? (['🔴 Cảnh báo', '#ef4444'] as const)
      : (['🟡 Ngoài khu vực', '#f59e0b'] as const)
  const { latitude, longitude, timestamp, accuracy } = location
  return {
    state,
    rows: [
      `${latitude.toFixed(6)}, ${longitude.toFixed(6)}`,
      zoneStatus?.zoneName || '--',
      distance ? formatDistance(distance) : '--',
      showDayTime(timestamp || rightNow()),
      accuracy ? `±${Math.round(accuracy)}m` : '--',
    ],
  } as const
}

/**
 * Matched with the rows of facts() by position alone: the third pair here names the third value
 * there. Whoever adds or moves one must do the same in both branches of facts().
 */
const rowNames = [
  ['gpsDetailLocation', 'Vi tri'],
  ['gpsDetailZone', 'Khu vuc'],
  ['gpsDetailDistance', 'Khoang cach'],
  ['gpsDetailTime', 'Cap nhat'],
  ['gpsDetailAccuracy', 'Do chinh xac'],
] as const

/**
 * Looks the person up again at every call, so that it shows the newest entry; the one stored at
 * opening serves when he is no longer tracked. Needs selectedEmployeeForGps, which is set before
 * the dialog opens.
 */
function body() {
  const entry = trackedBy(selectedEmployeeForGps!.id) ?? selectedEmployeeForGps!
  const { state, rows } = facts(entry)
  const time = (id: string, label: string, key: 'from' | 'to') =>
    html`<div class="col">
      <label class="form-label" for=${id}>${label}</label>
      ${timeField({ id, value: route[key], change: (typed: string) => (route[key] = typed) })}
    </div>`
  return html`<p>
      👤 <strong id="gpsDetailName">${entry.name || 'N/A'}</strong> ·
      <span id="gpsDetailDept">${entry.departmentName || '--'}</span>
    </p>
    <dl class="k-facts mb-3">
      <dt>Trang thai</dt>
      <dd id="gpsDetailStatus" style="color:${state[1]}">${state[0]}</dd>
      ${rowNames.map(
        ([id, name], at) =>
          html`<dt>${name}</dt>
            <dd id=${id}>${rows[at]}</dd>`,
      )}
    </dl>
    <h3 class="h6">Duong di chuyen</h3>
    <div class="row g-2 align-items-end">
      <div class="col-12 col-sm-5">
        <label class="form-label" for="gpsRouteDate">Ngày</label>
        ${dateField({ id: 'gpsRouteDate', value: route.date, max: today(), change: (date) => (route.date = date) })}
      </div>
      ${time('gpsRouteTimeFrom', 'Từ', 'from')} ${time('gpsRouteTimeTo', 'Đến', 'to')}
    </div>
    <button type="button" class="btn btn-outline-secondary my-3" @click=${drawEmployeeRoute}>Vẽ đường đi</button>
    <h3 class="h6">Di chuyen gan day</h3>
    <div id="gpsDetailHistory">${history()}</div>`
}

/**
 * Forgetting the handle makes a second call do nothing, so it may be called when no dialog is
 * open.
 */
function closeEmployeeGpsDetailModal() {
  dialog?.close()
  dialog = undefined
}

/** Guards are followed on the map; everybody else opens in a dialog. */
export async function showEmployeeGpsDetail(id: string) {
  // Guards and unknown ids leave before anything is changed, so the selection and the typed route
  // of an earlier dialog stay as they are.
  const entry = trackedBy(id)
  if (entry?.isSecurity) return focusGuard(id)
  if (!entry) return
  selectedEmployeeForGps = entry
  Object.assign(route, { date: today(), from: '', to: '' })
  // The dialog opens only after the read has ended, with the rows or with the error text in it.
  await loadEmployeeGpsHistory(id)
  // Compares the entries themselves: if somebody else was chosen during the wait, that later call
  // opens its own dialog and this one ends.
  if (selectedEmployeeForGps !== entry) return
  dialog = openDialog({ id: 'employeeGpsDetailModal', title: 'Vị trí nhân viên', guard: false, body })
  const { location, isOffline } = entry
  // The map moves only for a person who is online and has a location. For the others the dialog is
  // all that happens.
  if (!gps.map || !location || isOffline) return
  gps.map.setView([location.latitude, location.longitude], 17, { animate: false })
  gpsMarkers[id]?.openPopup()
}

/**
 * The date is checked before closing, so that the dialog stays open for the person to choose one.
 * It is closed before scrolling, since the way is drawn on the map that lies behind it.
 */
async function drawEmployeeRoute() {
  if (!selectedEmployeeForGps) return
  if (!route.date) return showToast('Vui lòng chọn ngày', 'error')
  closeEmployeeGpsDetailModal()
  scrollToMap()
  await loadSecurityMovementHistory(selectedEmployeeForGps.id, route.date, route.from, route.to)
}

publish({ showEmployeeGpsDetail, closeEmployeeGpsDetailModal, drawEmployeeRoute, loadEmployeeGpsHistory })
