// The register of measuring equipment as people see it: counters, search, filters and the table.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { inParts } from '#components/tables/behind'
import { hasBeenRead } from '#components/tables/server-list'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { failure, redraw, skeleton } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import type { DeviceStatus, LabDevice } from '#records/laboratory-devices'
import {
  deviceConformity,
  sortWithParts,
  deviceStatuses,
  getEquipStatusText,
  hasBasis,
  indicatorsOfDevice,
  declaredFigure,
} from '#chatluong/equipment/core/devices'
import { me } from '#utils/me'
import { QlclCalibImport } from './certificate-import'
import { deleteEquipment, devices, forms, loadEquipment } from './equipment'
import { formNote } from '#chatluong/frame/form-templates'
import { equipment } from '#chatluong/frame/page'
import { showDay } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'
import { compareText, matchesQuery } from '#utils/text'
import { exportEquipment } from './equipment-export'

/** Searching and filtering each start from the whole register: one of them clears the other. */
const shown = { words: '', status: '', place: '' }
/**
 * A change without words clears the words; one with words, even the empty text of an emptied
 * search box, clears status and place. Status and place do combine: with place 'Kho' set,
 * narrowBy({ status: 'broken' }) keeps the place and empties the words.
 */
function narrowBy(change: Partial<typeof shown>) {
  if (change.words === undefined) shown.words = ''
  else Object.assign(shown, { status: '', place: '' })
  Object.assign(shown, change)
  redraw()
}

/**
 * An empty status or place lets any device through. A device without a status counts as active, as
 * it does in counters; otherwise a tile's number and the rows behind it would differ. Places are
 * compared trimmed because places offers them trimmed.
 */
export function shownDevices() {
  const { words, status, place } = shown
  return equipment.filter(
    (device) =>
      matchesQuery(words, device.code, device.name, device.brand) &&
      (!status || (device.status ?? 'active') === status) &&
      (!place || device.location?.trim() === place),
  )
}

/**
 * Taken from the whole register, so a filter in force does not shorten its own choices. Trimming
 * comes before the Set, which makes 'Kho' and 'Kho ' one choice; blank places are dropped.
 */
const places = () =>
  [...new Set(equipment.map(({ location = '' }) => location.trim()).filter(Boolean))].sort(compareText)

const DAY = 86_400_000
/** Days until the due day begins, for the last thirty. */
export function daysLeft(due: string | undefined, now = rightNow()) {
  // Part of a day counts as a whole one: 36 hours before the due day begins is 1.5 days and gives
  // 2. Without a due day the result is 0.
  const days = due ? Math.ceil((Date.parse(due) - now) / DAY) : 0
  // With 0 the row shows no note: the day has begun or passed, or is more than thirty days off, as
  // 30.2 rounds up to 31. An unreadable date gives NaN, which fails both comparisons and also ends
  // as 0.
  return days >= 1 && days <= 30 ? days : 0
}

// ---- the cells

function uncertaintyLine(device: LabDevice) {
  if (!hasBasis(device)) return nothing
  const conformity = deviceConformity(device)
  const { uValue, reqValue, unit } = device
  return html`<div class=${conformity === 'KPH' ? 'small text-danger' : 'small text-success'}>
    U ${declaredFigure(uValue)} / yc ${declaredFigure(reqValue)} ${unit} · ${conformity || '—'}
  </div>`
}

function indicatorBadges(device: LabDevice) {
  const names = indicatorsOfDevice(device).map(({ ten }) => ten)
  if (!names.length) return html`<span class="text-secondary">chưa gán</span>`
  // Five names give three badges and '+2'; three or fewer give no such badge. The title of the
  // span holds the full list, since it is joined before the cut.
  const more = names.length - 3
  return html`<span title=${names.join(', ')}>
    ${names.slice(0, 3).map((name) => html`<span class="badge text-bg-light border fw-normal" style="font-size:.875rem">${name}</span> `)}
    ${more > 0 ? html`<span class="badge text-bg-light border fw-normal" style="font-size:.875rem;border-style:dashed!important">+${more}</span>` : nothing}
  </span>`
}

/**
 * An empty value gives no element, so no blank line is left in the cell. The row relies on this
 * with its serial: a device without one gets no bare 'S/N'.
 */
const soft = (text: unknown) => (text ? html`<div class="small text-secondary">${text}</div>` : nothing)

/** Phones show each device as a card with what people need beside it; the rest is in its dossier. */
const atDesk = 'k-off'

/**
 * con marks a device listed as a part of another: its name is indented behind an arrow. The ten
 * cells stand in the order of heads.
 */
function row({ e: device, con }: { e: LabDevice; con: boolean }) {
  const { id, code, name, location, serial, brand, model, range, resolution, status = 'active' } = device
  const { cycleMonths, calibDate, nextCalibDate } = device
  const left = daysLeft(nextCalibDate)
  const write = me.writes
  return html`<tr>
    <td><b>${code}</b>${soft(serial && `S/N ${serial}`)}</td>
    <td class="k-wrap" style=${con ? 'min-width:11rem;padding-left:1.75rem' : 'min-width:11rem'}>
      ${con ? '↳ ' : nothing}${name}${soft(location)}
    </td>
    <td class="${atDesk} k-wrap" style="min-width:6.5rem">${brand}${soft(model)}</td>
    <td class="${atDesk} k-wrap" style="min-width:12rem">
      ${range || '—'}${soft(resolution)}${uncertaintyLine(device)}
    </td>
    <td class="${atDesk} k-wrap" style="min-width:8rem">${indicatorBadges(device)}</td>
    <td class=${atDesk}>${cycleMonths ? `${cycleMonths} tháng` : '—'}</td>
    <td class=${atDesk}>${showDay(calibDate) || '—'}</td>
    <td data-label="Hạn kế tiếp">
      ${showDay(nextCalibDate) || '—'}
      ${left ? html`<div class="small" style="color:var(--k-warn)">(còn ${left} ngày)</div>` : nothing}
    </td>
    <td class="k-wrap" style="min-width:8.5rem">
      <span class=${deviceStatuses[status]?.look ?? 'k-st'}>${getEquipStatusText(status)}</span>
    </td>
    <td class="text-nowrap k-end k-acts">
      ${button('📁 Hồ sơ', () => forms.moHoSoThietBi(id), {
        look: 'btn btn-link',
        title: 'Hiệu chuẩn · Kiểm tra · Bảo trì · Sự cố',
      })}${
        write
          ? html`<button
                type="button"
                class="btn btn-link"
                title="Sửa"
                aria-label="Sửa ${code}"
                @click=${() => forms.openEquipmentModal(id)}
              >
                ✏️</button
              ><button
                type="button"
                class="btn btn-link"
                title="Xóa"
                aria-label="Xóa ${code}"
                @click=${() => deleteEquipment(id)}
              >
                🗑
              </button>`
          : nothing
      }
    </td>
  </tr>`
}

// ---- the card

const ADD = '+ Thêm Thiết Bị'
/**
 * Named once, since emptyRow quotes the button's words and the two have to match.
 */
const READ = '🤖 Đọc giấy hiệu chuẩn'

/**
 * An empty table has two causes: filters that match nothing, where the size of the register shows
 * that devices exist, or an empty register, where the text names the buttons to start with.
 */
function emptyRow() {
  if (equipment.length)
    return `Không có thiết bị nào khớp bộ lọc — có ${equipment.length} thiết bị, bỏ bớt điều kiện lọc để xem.`
  return `⚠ Chưa khai thiết bị nào — Danh mục thiết bị (TT-QLCL-03 PL2) là đầu vào của lịch hiệu chuẩn, lý lịch máy và cảnh báo hết hạn. Bấm "${ADD}" hoặc "${READ}".`
}

/** Each row has ten cells of several lines. */
const BATCH_SIZE = 12
/**
 * The text ends in a bar, so split yields a tenth, empty heading for the column of buttons; being
 * empty also selects its class. The length serves as the colspan of the empty row.
 */
const heads = 'Mã TB|Tên thiết bị|Hãng · Model|Phạm vi đo|Chỉ tiêu|Chu kỳ|Hiệu chuẩn|Hạn kế tiếp|Trạng thái|'.split('|')

function table() {
  // Comes before the skeleton, or a first load that failed could look as if it were still running.
  // Both ask for an empty register: once devices are at hand, a failed reload leaves the table
  // standing.
  if (!equipment.length && devices.problem)
    return failure('Không tải được danh mục thiết bị.', 'Kiểm tra mạng rồi thử lại.', () => void loadEquipment())
  if (!equipment.length && !devices.fresh) return skeleton()
  const list = sortWithParts(shownDevices())
  return html`<div class="k-scroll" style="max-height:70vh">
    <table class="table table-hover k-table k-stack k-tight mb-0">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${head ? nothing : 'k-end k-acts'}>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${
          list.length
            ? inParts(list, (some) => repeat(some, ({ e }) => e.id, row), BATCH_SIZE)
            : html`<tr>
                <td colspan=${heads.length} class="k-wrap p-3">${emptyRow()}</td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`
}

function counters() {
  // Counted over the whole register, whatever filter is on, because a click on the tile shows its
  // devices from the whole register too.
  const count = (status: DeviceStatus) => equipment.filter((one) => (one.status ?? 'active') === status).length
  const undated = equipment.filter(({ status, nextCalibDate }) => status !== 'broken' && !nextCalibDate).length
  const tile = (status: DeviceStatus) => ({
    label: deviceStatuses[status].label,
    value: count(status),
    title: `Xem các thiết bị ${deviceStatuses[status].label.toLowerCase()}`,
    // The place has to be emptied by name: for a change of status narrowBy clears the words but
    // keeps the place, and the rows could then be fewer than the number on the tile.
    onClick: () => narrowBy({ status, place: '' }),
  })
  // The total resets the filters through empty words: narrowBy then clears status and place and
  // sets the words to ''.
  return html`${tiles(
    [
      {
        label: 'Tổng số thiết bị',
        value: equipment.length,
        title: 'Xem tất cả',
        onClick: () => narrowBy({ words: '' }),
      },
      tile('active'),
      tile('calibration-due'),
      tile('broken'),
    ],
    'Thiết bị đo',
    { read: hasBeenRead(devices) },
  )}
  ${undated ? html`<p class="my-2">⚠️ ${undated} thiết bị chưa khai hạn — chưa đánh giá được</p>` : nothing}`
}

export function equipmentView() {
  const write = me.writes
  const quiet = { look: 'btn btn-outline-secondary' }
  // Each filter hands narrowBy just its own key, which lets status and place combine while the
  // search stands alone. Adding and reading certificates are offered to those who may write;
  // export and print are there for readers too.
  return html`${counters()}
    <section class="card my-3">
      <div class="card-header">
        <div class="k-bar align-items-center">
          <h2 class="h5 m-0">⚖️ Danh mục thiết bị đo</h2>
          <div class="k-push d-flex flex-wrap gap-2">
            ${busyButton('📥 Xuất Excel', exportEquipment, { ...quiet, busy: 'Đang xuất…' })}
            ${busyButton('🖨 In danh mục', forms.inDanhMucThietBi, { ...quiet, busy: 'Đang lập…' })}
            ${write ? button(READ, () => QlclCalibImport.open()) : nothing}
            ${
              write
                ? button(ADD, () => forms.openEquipmentModal(), { look: 'btn btn-primary', id: 'equipAdd' })
                : nothing
            }
          </div>
        </div>
        <div class="mt-2">${formNote('TB-DM')}</div>
      </div>
      <div class="k-bar p-2">
        ${filterSearch('equipSearch', 'Tìm thiết bị', 'Tìm mã, tên, hãng…', shown.words, (value) =>
          narrowBy({ words: value }),
        )}
        ${filterSelect(
          '',
          'Trạng thái',
          choices(
            Object.entries(deviceStatuses).map(([value, { label }]) => ({ value, label })),
            shown.status,
            'Mọi trạng thái',
          ),
          (value) => narrowBy({ status: value }),
        )}
        ${filterSelect('', 'Nơi sử dụng', choices(places(), shown.place, 'Mọi nơi sử dụng'), (value) =>
          narrowBy({ place: value }),
        )}
      </div>
      ${table()}
    </section>`
}
