// The list of computers with its search, its filters and the menu of a row.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { type MenuItem, openMenu } from '#components/page/menu'
import { redraw } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import { itamCan, itamGuard } from '#itam/access'
import { configInfo, osNameOf } from '#itam/core/hardware'
import { deptOptions, type Filters, NO_FILTERS, shownDevices, statuses } from '#itam/core/filters'
import { hasIssue, isOnline, issues, offlineDays } from '#itam/core/state'
import {
  type Device,
  deviceLabel,
  deviceName,
  deptName,
  devDeptLabel,
  isTwin,
  page,
  subscribeDevices,
  isListed,
} from '#itam/page'
import { showDayTime, today } from '#utils/dates'
import { later, publish } from '#utils/modules'
import { round } from '#utils/numbers'
import {
  actBadge,
  avText,
  configLabel,
  crackBadge,
  deptCell,
  diskPct,
  officeBadge,
  osEolBadge,
  ownBadge,
  ownLabel,
  patchBadge,
  swBadge,
  threatBadge,
  typeIcon,
  typeLabel,
  watchBadge,
} from './cells'

/**
 * An object around the filters, so that the executive panel, which imports it, reads the current
 * ones through list.filters. A plain exported constant could not be replaced.
 */
export const list = { filters: NO_FILTERS }
/**
 * Made once for the module, not inside body(), so successive draws of the table go through the
 * same function.
 */
const more = unroll()

export const render = redraw
/**
 * Filters page.devices anew on each call and keeps no copy. The table and the Excel export both go
 * through here, which is what keeps the sheet equal to the list.
 */
export const rows = () => shownDevices(page.devices, list.filters, { volume: page.volume, label: devDeptLabel })

/** After each change of the devices: a choice that no device has any more falls back to all. */
export function fillDeptFilter() {
  const { dept } = list.filters
  // If the last device of the chosen department moves away, the filter would stay on a value that
  // the select no longer offers. The empty string stands for all departments.
  if (!deptOptions(page.devices, deptName).some(({ value }) => value === dept)) choose({ dept: '' })
  redraw()
}

/**
 * Merges the given keys into a new object: choosing a dept leaves the search text, status and age
 * as they were. NO_FILTERS, the starting value, is not written to.
 */
export function choose(some: Partial<Filters>) {
  list.filters = { ...list.filters, ...some }
  redraw()
}
/**
 * Age and configuration are cleared with null, unlike dept, which is cleared with an empty string,
 * because they hold an object with a label.
 */
const clearAgeFilter = () => choose({ age: null })
const clearCfgFilter = () => choose({ cfg: null })

/** The list with these filters comes into sight. */
export function showList(filters: Filters) {
  // The filters are set before scrolling. On a page without the table the filters still change and
  // the scroll is skipped.
  choose(filters)
  document.getElementById('devices')?.scrollIntoView({ behavior: 'smooth' })
}

// ---- the menu of a row

const { openDetail } = later(() => import('#itam/detail/detail'), 'openDetail')
/**
 * The import is wrapped in a function, so this line does not load the edit module itself. The
 * names that follow are the functions taken from it and must match its exports.
 */
const { openEdit, delDevice } = later(() => import('#itam/detail/edit'), 'openEdit', 'delDevice')

function openRowMenu(event: Event, id: string) {
  // Keeps the click from reaching handlers on the row or further up the page.
  event.stopPropagation()
  // A missing permission puts false in place of the item, so openMenu has to be given a list that
  // may contain false. Details need no permission here.
  const items: (MenuItem | false)[] = [
    { label: '🔍 Chi tiết', run: () => openDetail(id) },
    itamCan('device:edit') && { label: '✏️ Sửa', run: () => openEdit(id) },
    itamCan('device:delete') && { label: '🗑️ Xóa', danger: true, run: () => delDevice(id) },
  ]
  openMenu(event, items, { width: 176, gap: 4 })
}

// ---- the view

const chip = (label: string, clear: () => void) =>
  html`<button type="button" class="btn btn-outline-secondary" title="Bỏ lọc" @click=${clear}>${label} ✕</button>`
/**
 * Age and configuration have no select in the filter bar, so their chips are what tells the user
 * that such a filter is on and what removes it there.
 */
const renderAgeChip = () => (list.filters.age ? chip(`Tuổi máy: ${list.filters.age.label}`, clearAgeFilter) : nothing)
const renderCfgChip = () => (list.filters.cfg ? chip(`Cấu hình: ${list.filters.cfg.label}`, clearCfgFilter) : nothing)

const own = [
  { value: 'company', label: 'Công ty' },
  { value: 'personal', label: 'Cá nhân' },
]
/**
 * The id names the field and the key names the filter it sets. The key is limited to three filters
 * that hold plain text, since the value of a select goes into choose() unchanged.
 */
const select = (id: string, key: 'dept' | 'status' | 'own', label: string, options: unknown) =>
  filterSelect(id, label, options, (value) => choose({ [key]: value }))

export const filterBar = () => {
  // Renamed to owner because own is already the list of options for that select.
  const { q, dept, status, own: owner } = list.filters
  return html`<div class="k-bar" role="search">
    ${filterSearch(
      'q',
      'Tìm máy, đơn vị, người dùng',
      '🔍 Tìm máy, đơn vị, người dùng…',
      q,
      (value) => choose({ q: value }),
      'flex-fill',
    )}
    ${select('fDept', 'dept', 'Đơn vị', choices(deptOptions(page.devices, deptName), dept))}
    ${select(
      'fStatus',
      'status',
      'Trạng thái',
      choices(
        Object.entries(statuses).map(([value, { label }]) => ({ value, label })),
        status,
        'Mọi trạng thái',
      ),
    )}
    ${select('fOwn', 'own', 'Sở hữu', choices(own, owner, 'Mọi sở hữu'))} ${renderAgeChip()} ${renderCfgChip()}
  </div>`
}

/**
 * Counts over the computers that pass the filters, not over all. With 12 of 40 shown, the first
 * tile says 12 with the note trên 40 máy; when all are shown the note is empty.
 */
export const statusTiles = (shown: readonly Device[]) => {
  const count = (test: (device: Device) => boolean) => shown.filter(test).length
  return tiles(
    [
      {
        label: 'Máy trong danh sách',
        value: shown.length,
        note: shown.length < page.devices.length ? `trên ${page.devices.length} máy` : '',
      },
      { label: 'Đang online', value: count(isOnline) },
      { label: 'Cần chú ý', value: count((device) => hasIssue(device, page.volume)) },
      { label: 'Chưa gán đơn vị', value: count(({ departmentId }) => !departmentId) },
    ],
    'Số liệu',
    { read: isListed() },
  )
}

/**
 * One entry for each cell of line(), in the same order. The length also sets the width of the
 * message row and the column count given to more(), so a new column means changing both places.
 * The empty last entry is the menu column, which deviceTable labels for screen readers.
 */
const heads = ['Máy', 'Đơn vị', 'Trạng thái', 'Cấu hình', 'Windows', 'Bản quyền', 'Chống virus', 'Đĩa', 'Phần mềm', '']

function seen(device: Device) {
  const { lastSeenAt } = device
  // A device that has not reported has no time to show and is kept apart from one that is offline.
  if (!lastSeenAt) return html`<span class="k-st">Chưa báo cáo</span>`
  // Zero days falls back to plain Offline, and 3 gives Offline 3 ngày. The number is ignored while
  // the device counts as online.
  const days = offlineDays(device)
  return html`<span class=${isOnline(device) ? 'k-st ok' : 'k-st'} title=${showDayTime(lastSeenAt)}
    >${isOnline(device) ? 'Online' : days ? `Offline ${days} ngày` : 'Offline'}</span
  >`
}

/**
 * The small line under the name leaves out empty parts, adding the id for twins so that they can
 * be told apart. The system name is shortened for the column: Microsoft Windows 11 Pro becomes Win
 * 11 Pro.
 */
const line = (device: Device) => {
  const { id, windowsHostname, displayName, location, summary } = device
  // Undefined when the disk size is unknown; the cell then stays blank and loses its data-label
  // too, so no label stands without a value.
  const disk = diskPct(device)
  const { note } = configInfo(device)
  return html`<tr data-id=${id}>
    <td class="k-name">
      <span title=${typeLabel(device)}>${typeIcon(device)}</span> <strong>${deviceName(device) || id}</strong>
      <small class="d-block text-secondary"
        >${[displayName && windowsHostname, isTwin(device) && id, location].filter(Boolean).join(' · ')}
        ${ownBadge(device)}</small
      >
    </td>
    <td class="text-wrap">${deptCell(device)}</td>
    <td>${seen(device)}</td>
    <td data-label="Cấu hình">
      ${configLabel(device)}${note === '—' ? nothing : html`<small class="d-block text-secondary text-wrap">${note}</small>`}
    </td>
    <td class="text-wrap">
      ${osNameOf(summary).replace(/^Microsoft (?:Windows)?/, 'Win') || '—'}
      <div>${osEolBadge(device)} ${patchBadge(device)}</div>
    </td>
    <td class="text-wrap">
      ${actBadge(device)} ${officeBadge(device)}
      <div>${crackBadge(summary)}</div>
    </td>
    <td>
      ${avText(device)}
      <div>${threatBadge(device)}</div>
    </td>
    <td class="k-num" data-label=${disk === undefined ? nothing : 'Đĩa'}>${disk === undefined ? '' : `${disk}%`}</td>
    <td>
      ${swBadge(device)}
      <div>${watchBadge(device)}</div>
    </td>
    <td class="k-end">
      <button
        type="button"
        class="btn btn-link"
        aria-haspopup="menu"
        aria-label="Việc với máy ${deviceLabel(device)}"
        @click=${(event: Event) => openRowMenu(event, id)}
      >
        ⋯
      </button>
    </td>
  </tr>`
}

/**
 * A message in place of the rows, in one cell across all columns, which keeps the table valid.
 */
const whole = (text: unknown) =>
  html`<tr>
    <td colspan=${heads.length}>${text}</td>
  </tr>`

function body(shown: readonly Device[]) {
  // Tested first, so a failure is reported even when devices from an earlier load are still held.
  if (page.state === 'failed')
    return whole(
      html`<span class="text-danger" role="alert">Lỗi: ${page.problem}</span>
        <button type="button" class="btn btn-outline-danger ms-2" data-again @click=${() => subscribeDevices()}>
          ↻ Thử lại
        </button>`,
    )
  // While devices are already held, a new load leaves the rows in sight instead of swapping them
  // for the message.
  if (page.state === 'loading' && !page.devices.length) return whole('Đang tải danh sách máy…')
  // Two kinds of empty are told apart: filters that match nothing, and no computer having reported
  // at all.
  if (!shown.length) return whole(page.devices.length ? 'Không có máy nào khớp bộ lọc.' : 'Chưa có máy nào báo cáo về.')
  return more(shown, heads.length, line, 'máy')
}

export function deviceTable() {
  // Worked out once per draw and shared by the tiles and the table, so their numbers cannot
  // disagree.
  const shown = rows()
  return html`<section id="devices" class="d-grid gap-2">
    ${statusTiles(shown)} ${filterBar()}
    <div class="card">
      <div class="k-scroll">
        <table class="table table-hover k-table k-stack">
          <thead>
            <tr>
              ${heads.map((head, at) =>
                at === heads.length - 1
                  ? html`<th class="k-end"><span class="visually-hidden">Việc</span></th>`
                  : html`<th class=${at ? nothing : 'k-name'}>${head}</th>`,
              )}
            </tr>
          </thead>
          <tbody id="rows">
            ${body(shown)}
          </tbody>
        </table>
      </div>
    </div>
  </section>`
}

/** The computers that are shown, as a sheet. */
export async function exportExcel() {
  if (!itamGuard('report:export')) return
  // Columns hold plain text and numbers instead of the badges of the list. Memory is divided by 2
  // ** 30, so 17179869184 bytes give 16, and an unknown size stays undefined.
  const sheet = rows().map((device) => {
    const { summary = {}, windowsHostname, location } = device
    return {
      Máy: deviceLabel(device),
      'Tên Windows': windowsHostname,
      'Đơn vị': devDeptLabel(device),
      'Vị trí': location,
      'Loại máy': typeLabel(device),
      'Sở hữu': ownLabel(device),
      CPU: summary.cpu,
      'RAM (GB)': summary.ramBytes && round(summary.ramBytes / 2 ** 30, 1),
      'Cấu hình': configInfo(device).label,
      'Hệ điều hành': osNameOf(summary),
      'Vấn đề': issues(device, page.volume).join('; '),
      'Báo cáo gần nhất': showDayTime(device.lastSeenAt),
    }
  })
  if (!sheet.length) return showToast('Không có máy nào để xuất.', 'warning')
  // Imported after the checks, so a refused or empty export does not ask for the Excel module.
  const { saveSheets } = await import('#utils/papers/excel')
  await saveSheets([{ name: 'Thiet bi', rows: sheet }], `ITAM_ThietBi_${today()}.xlsx`)
}

// Three of the names, deptCell, swBadge and crackBadge, come from the cells module and are
// published here along with the list's own.
publish({
  exportExcel,
  render,
  fillDeptFilter,
  deptCell,
  swBadge,
  crackBadge,
  openRowMenu,
  renderAgeChip,
  renderCfgChip,
  clearAgeFilter,
  clearCfgFilter,
})
