// The cards about guards as a whole: counters, who needs a look, alerts, and how positions are judged.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { dateField } from '#components/fields/date-field'
import { numberField } from '#components/fields/number-field'
import { empty, redraw, typed } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { longList } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { isManager } from '#diemdanh/page'
import { formatTimeAgo } from '#diemdanh/place/lots'
import { xemBaoCaoCa } from '#diemdanh/shifts/report-card'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { readNumber } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'
import { alertsOf, getSecurityWarningStatus, guardCounts } from './core/alerts'
import { showEmployeeGpsDetail } from './detail'
import { startGpsTracking } from './live'
import { positionsLoad } from './people'
import { employeeLocations } from './state'

/**
 * The day picked in the date field. While none is picked, the field and the report both ask
 * today() afresh, so a page left open past midnight moves on with the date.
 */
let reportDay = ''

/** Shows the shifts of the day in their card. */
async function generatePatrolReport(date = reportDay || today()) {
  // Scrolls before loading, so the manager is already at the card while the shifts arrive; without
  // that card on the page the scroll is skipped.
  document.getElementById('baoCaoCaCard')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  await xemBaoCaoCa(date)
}

/**
 * Offers a button for each guard whose status is something other than success. People without a
 * status drop out, and so do those who rest: off duty, or offline with no guardSignal. Someone
 * offline who still has a guardSignal stays in the list.
 */
const quickStatus = () => {
  const warned = employeeLocations.flatMap((entry) => {
    const status = getSecurityWarningStatus(entry)
    const resting = entry.isOffDuty || (entry.isOffline && !entry.guardSignal)
    return status && status.type !== 'success' && !resting ? [{ entry, status }] : []
  })
  // Must come before the check for an empty list: until the positions have loaded that list says
  // nothing, and the card would report that nobody needs attention.
  if (!positionsLoad.done) return 'Đang tải...'
  if (!warned.length) return html`<span class="k-st ok">Không có bảo vệ nào cần chú ý</span>`
  return warned.map(({ entry, status }) =>
    button(`${status.icon} ${entry.name} · ${status.message}`, () => showEmployeeGpsDetail(entry.id), {
      look: 'btn btn-outline-secondary btn-sm',
    }),
  )
}

export function dashboardCard() {
  if (!isManager()) return nothing
  // Null rather than 0 until the positions are there, so that a counter not yet known differs from
  // a real zero.
  const { online, offline, warning, denied } = positionsLoad.done
    ? guardCounts(employeeLocations)
    : { online: null, offline: null, warning: null, denied: null }
  // Picking a date just stores it; the report waits for its button. The button's arrow function
  // passes no argument, which lets the default of generatePatrolReport choose the day at the
  // moment of the click.
  return html`<div class="card">
    <div class="card-header k-bar">
      <h2 class="h6 m-0 align-self-center me-auto">🛡️ Dashboard Bảo vệ</h2>
      ${dateField({
        id: 'patrolReportDate',
        label: 'Ngày báo cáo',
        value: reportDay || today(),
        max: today(),
        change: (date) => (reportDay = date),
      })}
      ${busyButton('📊 Báo cáo', () => generatePatrolReport(), { busy: 'Đang tải…' })}
    </div>
    <div class="card-body d-grid gap-3">
      ${tiles(
        [
          { label: '🟢 Online', id: 'secOnlineCount', value: online },
          { label: '⚫ Offline', id: 'secOfflineCount', value: offline, colour: 'var(--k-idle)' },
          { label: '⚠️ Cảnh báo', id: 'secWarningCount', value: warning, colour: 'var(--k-warn)' },
          { label: '🚫 Từ chối GPS', id: 'secDeniedCount', value: denied, colour: 'var(--k-bad)' },
        ],
        'Bảo vệ',
      )}
      <div id="securityQuickStatus" class="d-flex flex-wrap gap-2">${quickStatus()}</div>
    </div>
  </div>`
}

/**
 * Backgrounds by severity; one that is missing here gets the grey written in alertsCard.
 */
const grounds: Record<string, string> = { critical: 'rgba(220,38,38,0.15)', warning: 'rgba(245,158,11,0.15)' }

export function alertsCard() {
  // Worked out anew at each drawing from the shared list and the current setting, so a changed
  // warning distance shows with the next redraw. The badge and the list use this one result and
  // cannot disagree.
  const alerts = alertsOf(employeeLocations, GPS_SETTINGS.warningDistance)
  return html`<div class="card">
    <div class="card-header d-flex justify-content-between">
      <h2 class="h6 m-0">🚨 Cảnh báo GPS</h2>
      <span id="gpsAlertCount" class="badge" style="background:${alerts.length ? '#ef4444' : '#22c55e'}"
        >${alerts.length}</span
      >
    </div>
    <div id="gpsAlertsList" class="dd-people">
      ${
        alerts.length
          ? longList(
              alerts,
              0,
              ({ severity, color, icon, employee, message, detail, timestamp }) =>
                html`<button
                  type="button"
                  class="dd-alert"
                  style="border-left-color:${color};background:${grounds[severity] ?? 'rgba(107,114,128,0.1)'}"
                  @click=${() => showEmployeeGpsDetail(employee.id)}
                >
                  <span aria-hidden="true">${icon}</span>
                  <span class="flex-fill"
                    ><strong>${employee.name}</strong> <span style="color:${color}">${message}</span><br /><small
                      >${detail}</small
                    ></span
                  >
                  <small class="text-nowrap">${formatTimeAgo(timestamp ?? rightNow())}</small>
                </button>`,
            )
          : empty('Không có cảnh báo nào', nothing, '✅')
      }
    </div>
  </div>`
}

// ---- settings

const fields = [
  [
    'gpsWarningDistance',
    'warningDistance',
    'Khoảng cách cảnh báo (mét)',
    'Khoảng cách tối đa từ khu vực làm việc',
    500,
  ],
  ['gpsUpdateInterval', 'updateInterval', 'Tần suất cập nhật (giây)', 'Thời gian giữa các lần cập nhật vị trí', 30],
  [
    'gpsOfflineThreshold',
    'offlineThreshold',
    'Thời gian xem là offline (phút)',
    'Sau bao lâu không cập nhật thì xem là offline',
    1,
  ],
] as const
/**
 * Lowest and highest value, both allowed, in metres, seconds and minutes. The keys must match
 * those in fields, and the defaults there have to lie within these ranges, since they pass the
 * same check.
 */
const limits = { warningDistance: [50, 5000], updateInterval: [10, 300], offlineThreshold: [1, 60] } as const

/** For as long as the page is open; an empty field gives its default. */
async function saveGpsSettings() {
  // Reads the inputs by the ids that settingsCard gave them. Fractions are cut off before the
  // default steps in: 45.9 becomes 45, while 0.5 becomes 0 and so turns into the default, just as
  // a typed 0 does.
  const read = fields.map(([id, key, , , instead]) => [key, Math.trunc(readNumber(typed(id)) ?? 0) || instead] as const)
  const wrong = read.find(([key, value]) => value < limits[key][0] || value > limits[key][1])
  // The first value out of range stops the saving of all three, so the settings never end up half
  // changed. An update interval of 5 is answered with its label and "từ 10 đến 300".
  if (wrong) {
    const [low, high] = limits[wrong[0]]
    return showToast(`${fields.find(([, key]) => key === wrong[0])![2]}: từ ${low} đến ${high}`, 'warning')
  }
  // Changes the shared object in place, because other code holds the same one; a new object would
  // not reach it. Tracking is started afterwards, when the new values are already there to be
  // read.
  Object.assign(GPS_SETTINGS, Object.fromEntries(read))
  startGpsTracking()
  showToast('Đã lưu cài đặt GPS', 'success')
  redraw()
}

/**
 * A function, so that the right to see it and the values shown are asked for at each drawing.
 * After a save, the redraw puts the accepted numbers into the fields, defaults included.
 */
export const settingsCard = () =>
  isManager()
    ? html`<div class="card" id="gpsAdminSettings">
        <div class="card-header">
          <h2 class="h6 m-0">⚙️ Cài đặt GPS Tracking <span class="k-st info">Quản lý</span></h2>
        </div>
        <div class="card-body dd-settings">
          ${fields.map(
            ([id, key, label, note]) =>
              html`<div>
                <label class="form-label" for=${id}>${label}</label>
                ${numberField({ id, value: GPS_SETTINGS[key], decimals: 0 })}
                <div class="form-text">${note}</div>
              </div>`,
          )}
          ${busyButton('💾 Lưu cài đặt', saveGpsSettings)}
        </div>
      </div>`
    : nothing

publish({ saveGpsSettings, generatePatrolReport, getSecurityWarningStatus })
