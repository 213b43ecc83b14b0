// The areas whose temperature and humidity are watched, with their limits and instruments.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, askOnce, openDialog } from '#components/dialog'

import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type EnvArea, ENV_AREAS_FIELDS } from '#records/laboratory-registers'
import {
  isLimited,
  areaLimits,
  quantities,
  type Quantity,
  showSpan,
} from '#chatluong/registers/environment/core/environment-rules'
import { deviceById, deviceChoices } from '#chatluong/equipment/equipment'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { copyOf, type Stored } from '#chatluong/register-frame/register-book'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { oldCopy } from '#chatluong/register-frame/register-list'
import { showDay } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import { whenSent } from '#utils/network'
import { changedFields } from '#utils/together/merged-members'
import { byText, unaccented } from '#utils/text'
import { tellError, isRefused, mayWrite } from '#chatluong/register-frame/register-readings'
import { areas, environmentSheets } from './environment-store'

/**
 * Stands in a table cell for a value that has not been set. The name is used again inside
 * instrumentChoices for an option, so moving code between the two changes its meaning.
 */
const none = html`<span class="text-secondary">—</span>`
/**
 * Taken by position: the table puts the first entry of quantities under "Nhiệt độ" and the second
 * under "Độ ẩm", so reordering that list would swap the columns.
 */
const [temperature, humidity] = quantities
/**
 * The limits as they were typed, before any narrowing; effectiveLine shows the narrowed ones. A
 * quantity without limits gives the dash.
 */
const prescribed = (area: EnvArea, one: Quantity) =>
  isLimited(area, one) ? `${showSpan(area[one.min], area[one.max], ' – ')} ${one.unit}` : none

/**
 * The right to write is asked once and handed to each row, so the extra header cell and the button
 * cells appear or vanish together. With that column the table is eight wide, which is what the
 * colspan of the empty row covers.
 */
export function areasView() {
  const may = mayWrite()
  // Sorting works in place, so it is done on a copy; the rows held by the store keep their own
  // order.
  const rows = [...areas.rows].sort(byText(({ ten }) => ten))
  return html`<div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">🏛️ KHU VỰC THEO DÕI VÀ NGƯỠNG</h2>
      ${may ? button('+ Khu vực mới', () => openArea(), { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    ${oldCopy(areas)}
    <div class="card k-scroll">
      <table class="table k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Khu vực</th>
            <th>Mô tả</th>
            <th>Nhiệt độ cho phép</th>
            <th>Độ ẩm cho phép</th>
            <th>Tần suất</th>
            <th>Thiết bị đo</th>
            <th>Tình trạng</th>
            ${may ? html`<th></th>` : nothing}
          </tr>
        </thead>
        <tbody>
          ${
            rows.length
              ? repeat(
                  rows,
                  ({ id }) => id,
                  (row) => areaRow(row, may),
                )
              : html`<tr>
                  <td class="k-wrap text-center text-secondary" colspan="8">
                    Chưa khai khu vực nào — khai trước rồi mới ghi nhật ký được
                  </td>
                </tr>`
          }
        </tbody>
      </table>
    </div>`
}

/**
 * A frequency of null or 0 both read as "chưa quy định". The buttons hand over only the id, and
 * openArea and deleteArea look the area up again, so a click acts on what the store holds at that
 * moment.
 */
const areaRow = (area: Stored<EnvArea>, may: boolean) =>
  html`<tr>
    <td><b>${area.ten}</b></td>
    <td class="k-wrap" data-label="Mô tả">${area.moTa}</td>
    <td data-label="Nhiệt độ">${prescribed(area, temperature)}</td>
    <td data-label="Độ ẩm">${prescribed(area, humidity)}</td>
    <td data-label="Tần suất">
      ${area.soLanNgay ? `${area.soLanNgay} lần/ngày` : html`<span class="k-st warn">chưa quy định</span>`}
    </td>
    <td data-label="Thiết bị đo">${deviceLabel(area.thietBiId) || none}</td>
    <td>
      ${
        area.ngungTheoDoi
          ? html`<span class="text-secondary">ngừng theo dõi</span>`
          : html`<b class="text-success">đang theo dõi</b>`
      }
    </td>
    ${
      may
        ? html`<td>
            <button
              type="button"
              class="btn btn-link"
              aria-label="Sửa ${area.ten}"
              title="Sửa"
              @click=${() => openArea(area.id)}
            >
              ✏️
            </button>
            <button
              type="button"
              class="btn btn-link"
              aria-label="Xóa ${area.ten}"
              title="Xóa"
              @click=${() => deleteArea(area.id)}
            >
              🗑️
            </button>
          </td>`
        : nothing
    }
  </tr>`

/** Hygrometers first: a laboratory has a hundred other devices. */
function instrumentChoices() {
  // The pattern has no accents, so the label must lose its own first: "ẩm kế" is matched as "am
  // ke".
  const measuresAir = ({ label }: { label: string }) => /am ke|moi truong/.test(unaccented(label))
  const all = deviceChoices().sort(byText(({ label }) => label))
  const none = { value: '', label: '— Chưa chọn —' }
  // Two opposite filters over one sorted list: each device lands in exactly one of the halves, and
  // both halves stay in order of label. Devices that don't match are still offered, further down.
  return [none, ...all.filter(measuresAir), ...all.filter((one) => !measuresAir(one))]
}

/**
 * Gives the limits that readings will really be held to, recomputed from the draft whenever the
 * dialog body is drawn. A quantity without limits is left out, and with none left there is no line
 * at all.
 */
function effectiveLine(area: EnvArea) {
  const limits = areaLimits(area)
  const parts = quantities.filter((one) => isLimited(area, one))
  // The separator depends on the index: at 0 is falsy, so the first part has no dot before it.
  return parts.length
    ? html`Giới hạn hiệu dụng sau khi thu hẹp theo U:
      ${parts.map(
        ({ name, unit, min, max }, at) =>
          html`${at ? ' · ' : nothing}${name} <b>${showSpan(limits[min], limits[max], ' – ')} ${unit}</b>`,
      )}`
    : nothing
}

/**
 * A full set of fields for a new area. Null means "not set" and must not become 0, which would be
 * a real limit. openArea also spreads a stored area over this, so a field its record lacks gets
 * the value given here.
 */
const created = (): EnvArea => ({
  ten: '',
  moTa: '',
  tMin: null,
  tMax: null,
  hMin: null,
  hMax: null,
  shcNhiet: null,
  shcAm: null,
  uNhiet: null,
  uAm: null,
  nguoiTheoDoi: '',
  thietBiId: '',
  soLanNgay: null,
  ngungTheoDoi: false,
})

/**
 * Without an id the dialog makes a new area, with one it edits that area. An id that is no longer
 * in the store ends with a message, so an edit can't turn into a new area by mistake.
 */
export function openArea(id?: string) {
  const before = areas.byId(id)
  if (id && !before) return showToast('Không tìm thấy khu vực', 'error')
  if (isRefused()) return
  // Two objects on purpose: the form edits row, while was keeps the state at opening. The save
  // needs both, to find the changed fields, to notice another instrument and to hand the store its
  // starting point.
  const was = before && copyOf<EnvArea>(before)
  const row: EnvArea = { ...created(), ...was }
  const form = formDraft('mtKv', row, undefined, ENV_AREAS_FIELDS)
  // Builds the same four inputs for either quantity from its field names. Only °C may have limits
  // below zero; a correction may be negative for both, an uncertainty for neither.
  const conditions = ({ name, unit, min, max, correction, u }: Quantity) =>
    html`<section class="mt-3" aria-label=${name}>
      <h3 class="h6 mb-2">${name}</h3>
      ${registerFields(form, [
        { name: min, label: 'Tối thiểu', kind: 'number', unit, signed: unit === '°C', width: 'quarter' },
        { name: max, label: 'Tối đa', kind: 'number', unit, signed: unit === '°C', width: 'quarter' },
        { name: correction, label: 'Số hiệu chính', kind: 'number', unit, signed: true, width: 'quarter' },
        { name: u, label: 'Độ KĐBĐ (U)', kind: 'number', unit, width: 'quarter' },
      ])}
    </section>`
  openDialog({
    id: 'mtKvModal',
    title: before ? '✏️ Sửa khu vực' : '🏛️ Khu vực mới',
    size: 'lg',
    // The due date is looked up on each drawing, so the hint follows the instrument chosen in the
    // draft and not the one stored.
    body() {
      const due = deviceById(row.thietBiId)?.nextCalibDate
      return html`<div @input=${form.typing}>
        ${registerFields(form, [
          { name: 'ten', label: 'Tên khu vực', required: true, width: 'half' },
          { name: 'nguoiTheoDoi', label: 'Người theo dõi', width: 'half' },
          { name: 'moTa', label: 'Mô tả', width: 'full' },
          {
            name: 'thietBiId',
            label: 'Thiết bị đo',
            options: instrumentChoices(),
            width: 'half',
            hint: due && `Hiệu lực hiệu chuẩn đến ${showDay(due)}`,
          },
          { name: 'soLanNgay', label: 'Số lần ghi mỗi ngày', kind: 'number', unit: 'lần', width: 'half' },
        ])}
        ${quantities.map(conditions)}
        <p class="form-text">Số hiệu chính và U lấy theo giấy chứng nhận hiệu chuẩn của nhiệt ẩm kế.</p>
        <p class="mb-3">${effectiveLine(row)}</p>
        ${registerFields(form, [
          {
            name: 'ngungTheoDoi',
            label: 'Ngừng theo dõi (giữ khu vực cho các phiếu đã có)',
            kind: 'flag',
            width: 'full',
          },
        ])}
      </div>`
    },
    save: {
      label: '💾 Lưu khu vực',
      // Tidies the texts, checks the fields, asks about doubtful points and only then saves. Every
      // return of false comes before the store is touched.
      async run() {
        // Asked again because the dialog may have been open for a long time since the first check.
        if (isRefused()) return false
        // Comes before the checks, so that a name made only of spaces counts as missing.
        for (const field of ['ten', 'moTa', 'nguoiTheoDoi'] as const) row[field] = (row[field] ?? '').trim()
        const { ten, tMin, tMax } = row
        // Stops at the first fault, so one message is shown at a time. A minimum of 30 with a
        // maximum of 20 is refused; equal limits pass, and so does a single limit, as both must be
        // set to be compared. The declaration is applied to the changed fields, with the whole row
        // beside them.
        const wrong = !ten
          ? 'Nhập tên khu vực'
          : tMin !== null && tMax !== null && tMin > tMax
            ? 'Nhiệt độ tối thiểu lớn hơn tối đa'
            : faultsOf(ENV_AREAS_FIELDS, changedFields(row, was ?? {}), undefined, row)[0]?.text
        if (wrong) {
          showToast(wrong, 'warning')
          return false
        }
        const { thietBiId: device } = row
        // True only when a different instrument has been chosen for an area that is still watched.
        // Leaving the instrument as it was, clearing it or stopping the area raises neither
        // question below.
        const isOther = !!device && device !== was?.thietBiId && !row.ngungTheoDoi
        // Its readings would be those of both rooms.
        const room = isOther && areas.rows.find((one) => one.id !== id && one.thietBiId === device && !one.ngungTheoDoi)
        // The names of the four fields that come from a calibration certificate: correction and U
        // of each quantity.
        const certified = quantities.flatMap(({ correction, u }) => [correction, u])
        // Catches a change of instrument with the old certificate values left behind. If the
        // correction was 0.3 and U 0.5 and all four fields are unchanged, the question comes;
        // altering a single one silences it. When all four are empty or 0 there is nothing to
        // carry over.
        const isKept =
          isOther &&
          !!was?.thietBiId &&
          certified.some((field) => row[field]) &&
          certified.every((field) => row[field] === was[field])
        // A condition that fails leaves false or undefined in the list, which the filter takes
        // out, so the length counts real questions.
        const questions = [
          room && `${deviceLabel(device)} đang đo ở khu vực ${room.ten}.`,
          isKept && `Số hiệu chính và U vẫn là của ${deviceLabel(was.thietBiId) || 'máy trước'}.`,
        ].filter((text) => !!text) as string[]
        // These are doubts, not bans: a yes goes on to the save, anything else leaves the draft
        // unsaved.
        if (questions.length && !(await askOnce(questions, row))) return false
        try {
          // A save that could not be sent is still a success: the area is kept on this machine,
          // and the message says when it will go.
          const { sent } = await areas.save(row, was)
          showToast(sent ? 'Đã lưu khu vực' : `Đã lưu khu vực — trên máy này, sẽ gửi ${whenSent()}`, 'success')
        } catch (error) {
          return tellError(error)
        }
      },
    },
  })
}

/**
 * Refuses to delete an area that sheets refer to, and points to "ngừng theo dõi" instead, which
 * keeps the area for them.
 */
export async function deleteArea(id: string) {
  const area = areas.byId(id)
  if (!area || isRefused()) return
  // The sheets must be loaded before they are counted. A list that could not be read might look
  // empty and let an area in use be deleted, so a failed load ends here.
  if (!(await environmentSheets.load()))
    return tellError(new Error(`Không biết khu vực có phiếu hay chưa. ${environmentSheets.problem}`))
  const used = environmentSheets.rows.filter(({ ts }) => ts.khuVucId === id).length
  if (used)
    return showToast(`Khu vực đang có ${used} phiếu theo dõi — đánh dấu "ngừng theo dõi" thay vì xóa`, 'warning')
  // Asked last, when nothing else stands in the way of the deletion.
  if (!(await ask({ title: `Xóa khu vực ${area.ten}?`, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    await areas.remove(id)
  } catch (error) {
    tellError(error)
  }
  // Reached after a failed removal too, so the screen shows what the store holds in either case.
  redraw()
}
