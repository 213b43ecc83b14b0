// In the dossier of a device: the checks that were made before it was taken back into use.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw, valueOf } from '#components/screens'
import { showToast } from '#components/toast'
import type { LabDevice, ReturnCheck } from '#records/laboratory-devices'
import { devices } from './equipment'
import { mergedRows } from '#utils/together/merged-members'
import { showDay, today } from '#utils/dates'
import { changeDevice } from './equipment-records'

/**
 * `value` is what the check stores, `label` what is shown.
 */
const reasons = [
  { value: 'sauhc', label: 'Sau hiệu chuẩn' },
  { value: 'sausua', label: 'Sau sửa chữa' },
  { value: 'saubaotri', label: 'Sau bảo trì' },
  { value: 'saudichuyen', label: 'Sau di chuyển, cho mượn' },
  { value: 'khac', label: 'Lý do khác' },
]
const results = [
  { value: 'dat', label: 'Đạt' },
  { value: 'khongdat', label: 'Không đạt' },
]

/**
 * State of one dossier's list, shared by the view and its handlers, which change it in place.
 */
export interface ReturnChecks {
  device: LabDevice
  /** As they were read. */
  before: ReturnCheck[]
  /**
   * The copies being edited; `mergedChecks` compares them with `before`.
   */
  rows: ReturnCheck[]
  /**
   * Brings up the save button; a successful save sets it back.
   */
  changed: boolean
}

/**
 * Each row is copied, as the fields write straight into the row objects. Shared objects would
 * change `before` along with them, and the merge would find no difference. A device without checks
 * starts with an empty list.
 */
export function returnChecks(device: LabDevice): ReturnChecks {
  const before = device.kiemTraTroLai ?? []
  return { device, before, rows: before.map((row) => ({ ...row })), changed: false }
}

/** What others have added, changed and removed meanwhile holds as well. */
export const mergedChecks = ({ before, rows }: Pick<ReturnChecks, 'before' | 'rows'>, stored: readonly ReturnCheck[]) =>
  mergedRows(before, rows, stored)

/**
 * Starts with today, the first reason, a passed result and the current user as the one who
 * checked. Content and the person who allows the use stay empty, and saving counts such a row as
 * incomplete.
 */
function tbThemTroLai(checks: ReturnChecks) {
  checks.rows.push({
    ngay: today(),
    lyDo: 'sauhc',
    noiDung: '',
    ketQua: 'dat',
    nguoiKiemTra: me.name,
    nguoiChoPhep: '',
  })
  checks.changed = true
  redraw()
}

async function tbLuuTroLai(checks: ReturnChecks) {
  // `rows` is taken out before the save replaces `checks.rows`, so the count further down concerns
  // the rows as entered here, without those merged in from others.
  const { device, rows } = checks
  try {
    // The merge runs inside the callback, on the list that `changeDevice` hands over, and not on
    // the one read when the dossier was opened.
    const store = () =>
      changeDevice(device.id, ({ kiemTraTroLai = [] }) => ({ kiemTraTroLai: mergedChecks(checks, kiemTraTroLai) }))
    // What is stored takes the place of the rows: nobody types into them meanwhile.
    const stored = await withProgress('Đang lưu…', store)
    devices.put(device.id, stored)
    // Fills the same object, because the view and its handlers hold on to it. The stored list
    // becomes the new `before`, and `changed` is false again.
    Object.assign(checks, returnChecks({ ...device, ...stored }))
  } catch (error) {
    // If storing fails, the rows and `changed` stay as they were, so the save can be repeated.
    return showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
  // Incomplete rows are saved all the same and lead to a warning. Text of nothing but spaces
  // counts as empty.
  const lacking = rows.filter(({ noiDung, nguoiChoPhep }) => !noiDung.trim() || !nguoiChoPhep.trim()).length
  if (lacking) showToast(`Đã lưu — còn ${lacking} dòng thiếu nội dung kiểm tra hoặc người cho phép dùng lại`, 'warning')
  else showToast('Đã lưu hồ sơ kiểm tra trở lại sử dụng', 'success')
}

/**
 * A value that is not in the list is shown as it is stored.
 */
const labelOf = (items: typeof reasons, value: string) => items.find((one) => one.value === value)?.label ?? value
/**
 * The last cell spans two columns, as the heading has a seventh one for the button that removes a
 * row.
 */
const readOnlyRow = ({ ngay, lyDo, noiDung, ketQua, nguoiKiemTra, nguoiChoPhep }: ReturnCheck) =>
  html`<tr>
    <td>${showDay(ngay)}</td>
    <td>${labelOf(reasons, lyDo)}</td>
    <td class="k-wrap">${noiDung}</td>
    <td>${labelOf(results, ketQua)}</td>
    <td>${nguoiKiemTra}</td>
    <td colspan="2">${nguoiChoPhep}</td>
  </tr>`

/**
 * `at` is the position at this drawing. Removing a row redraws, which gives the handlers of the
 * rows behind it their new positions.
 */
function row(checks: ReturnChecks, check: ReturnCheck, at: number) {
  // Called first with the field, then with the new value; text, selects and date all go through
  // here, so each edit marks the list as changed.
  const change = (field: keyof ReturnCheck) => (value: string) => {
    check[field] = value
    checks.changed = true
    redraw()
  }
  // `live` compares with what the input really holds and not with the last drawn value, so the
  // field follows the row even after typing.
  const text = (field: keyof ReturnCheck, label: string) =>
    html`<input
      class="form-control form-control-sm"
      aria-label=${label}
      .value=${live(check[field])}
      @input=${(event: Event) => change(field)(valueOf(event))}
    />`
  const select = (field: keyof ReturnCheck, label: string, items: typeof reasons) =>
    html`<select
      class="form-select form-select-sm"
      aria-label=${label}
      @change=${(event: Event) => change(field)(valueOf(event))}
    >
      ${choices(items, check[field])}
    </select>`
  // Keyed by the row object: when a row above is removed, the next one gets a date field of its
  // own instead of taking over the one left at that position. After a save the rows are new
  // objects, so their date fields are built anew.
  return html`<tr>
    <td>${keyed(check, dateField({ label: 'Ngày', value: check.ngay, change: change('ngay') }))}</td>
    <td style="min-width:12rem">${select('lyDo', 'Lý do', reasons)}</td>
    <td style="width:30%">${text('noiDung', 'Nội dung kiểm tra')}</td>
    <td>${select('ketQua', 'Kết quả', results)}</td>
    <td>${text('nguoiKiemTra', 'Người kiểm tra')}</td>
    <td>${text('nguoiChoPhep', 'Người cho phép dùng lại')}</td>
    <td>
      ${button(
        '✕',
        () => {
          checks.rows.splice(at, 1)
          checks.changed = true
          redraw()
        },
        { look: 'btn btn-link', title: 'Bỏ dòng này' },
      )}
    </td>
  </tr>`
}

/**
 * Without `me.writes` the rows are plain text and the bar with the buttons is left out.
 */
export function returnChecksView(checks: ReturnChecks) {
  const mayWrite = me.writes
  const heads = ['Ngày', 'Lý do', 'Nội dung kiểm tra', 'Kết quả', 'Người kiểm tra', 'Người cho phép dùng lại', '']
  // The bar stands apart from the table, so after the last row is removed the save button is still
  // there to store the empty list.
  return html`${
    checks.rows.length
      ? html`<div class="k-scroll">
          <table class="table k-table k-edit mb-2" style="min-width:60rem">
            <thead>
              <tr>
                ${heads.map((head) => html`<th>${head}</th>`)}
              </tr>
            </thead>
            <tbody>
              ${checks.rows.map((check, at) => (mayWrite ? row(checks, check, at) : readOnlyRow(check)))}
            </tbody>
          </table>
        </div>`
      : html`<p class="text-secondary">Chưa có lần kiểm tra nào trước khi dùng lại.</p>`
  }
  ${
    mayWrite
      ? html`<div class="k-bar">
          ${button('+ Thêm lần kiểm tra', () => tbThemTroLai(checks), { look: 'btn btn-outline-secondary btn-sm' })}
          ${
            checks.changed
              ? busyButton('💾 Lưu các lần kiểm tra', () => tbLuuTroLai(checks), { look: 'btn btn-primary btn-sm' })
              : nothing
          }
        </div>`
      : nothing
  }`
}
