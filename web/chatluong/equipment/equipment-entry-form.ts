// The form in which a certificate, a check, a maintenance or an incident goes into the dossier of a device.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import {
  DEVICE_RECORD_FIELDS,
  type DeviceRecord,
  type DeviceRecordKind,
  type LabDevice,
} from '#records/laboratory-devices'
import { refusal } from '#chatluong/frame/attachments'
import { isMain } from '#chatluong/equipment/core/control-plan'
import { recordKind, hasBasis, declaredFigure } from '#chatluong/equipment/core/devices'
import { chooseFiles } from '#utils/offline/attachments'
import { showDay, today } from '#utils/dates'
import {
  batchesOf,
  chooseBatch,
  conformityOf,
  type Entry,
  isByMonth,
  suggestDue,
  suggestResult,
} from './equipment-entry'

/**
 * The form writes directly into entry, which the caller keeps between draws; there is no copy to
 * hand back. Saving and cancelling are left to the caller.
 */
interface EntryForm {
  entry: Entry
  device: LabDevice
  kind: DeviceRecordKind
  records: readonly DeviceRecord[]
  editing?: DeviceRecord
  save: () => Promise<void>
  cancel: () => void
}

/**
 * Explains where the suggested result comes from, or asks for the missing figures when neither the
 * entry nor the device allows a conclusion.
 */
function resultHint(entry: Entry, device: LabDevice) {
  const conformity = conformityOf(entry, device)
  if (!conformity)
    return html`Thiết bị chưa khai U và yêu cầu sử dụng nên app chưa kết luận được —
      <b>điền hai ô U và Yêu cầu ở trên</b> (lấy ĐKĐBĐ ghi trên giấy) là app tự kết luận và ghi luôn vào thiết bị.`
  const { uValue, reqValue, unit } = entry
  // Equal figures meet the requirement: U 2 against 2 is shown with '≤', U 3 against 2 with '>'.
  const figures = hasBasis(entry)
    ? `: U ${declaredFigure(uValue)} ${unit} ${uValue! <= reqValue! ? '≤' : '>'} yêu cầu ${declaredFigure(reqValue)} ${unit}`
    : ''
  // An undeclared figure of the device is undefined but null in the entry, hence the ?? null.
  // Without a pair of figures to compare in the entry, the text names the device's assessment as
  // the source too.
  const ofDevice = uValue === (device.uValue ?? null) && reqValue === (device.reqValue ?? null)
  return `${ofDevice || !figures ? 'Lấy từ đánh giá của thiết bị' : 'Theo số liệu vừa nhập'}${figures} — sửa được nếu riêng lần này khác.`
}

/**
 * Closing the file chooser without a file changes nothing.
 */
async function chooseScan(entry: Entry) {
  const [file] = await chooseFiles()
  if (!file) return
  // Tested before the entry is touched, so a refused file leaves an earlier choice in place.
  const wrong = refusal(file)
  if (wrong) return showToast(wrong, 'error')
  // The earlier upload must be forgotten along with its file, or the save would reuse it and
  // attach the old scan. The entry is marked as touched here because the choice does not come
  // through an input field of the form.
  Object.assign(entry, { file, uploaded: undefined, touched: true })
  redraw()
}

/**
 * Each handler works in the same order: write the value into the entry, let the suggestions that
 * depend on it follow, then redraw. Suggesting first would work with the old value.
 */
export function entryForm({ entry, device, kind, records, editing, save, cancel }: EntryForm) {
  // The label points to "record-" plus the id, so the field handed in must carry that same id.
  const column = (id: string, label: string, field: unknown, width = 'col-6 col-lg-3', hint: unknown = nothing) =>
    html`<div class=${width}>
      <label class="form-label" for="record-${id}">${label}</label>
      ${field} ${hint ? html`<div class="form-text">${hint}</div>` : nothing}
    </div>`
  // The value is compared with what really stands in the input, not with the last one drawn, so a
  // text set by a suggestion shows even after typing. A new unit also renews the result, as it
  // belongs to the figures compared.
  const text = (name: 'donVi' | 'soGiay' | 'noiDung' | 'unit', label: string, width?: string) =>
    column(
      name,
      label,
      html`<input
        class="form-control"
        id="record-${name}"
        autocomplete="off"
        title=${name === 'soGiay' && kind === 'baotri' ? 'Tự ghép: số thiết bị / đợt trong năm / năm' : nothing}
        .value=${live(entry[name])}
        @input=${({ target }: Event) => {
          entry[name] = (target as HTMLInputElement).value
          if (name === 'unit') suggestResult(entry, device, kind)
          redraw()
        }}
      />`,
      width,
    )
  // The limits come from the same DEVICE_RECORD_FIELDS that the save checks against.
  const measured = (name: 'uValue' | 'reqValue', label: string) =>
    column(
      name,
      label,
      numberField({
        id: `record-${name}`,
        value: entry[name],
        ...bounds(DEVICE_RECORD_FIELDS, name),
        // Either figure can turn the conclusion around, so the result is suggested anew after each
        // change.
        change: (value) => {
          entry[name] = value
          suggestResult(entry, device, kind)
          redraw()
        },
      }),
    )
  // In January people enter what was done in December.
  const batches = batchesOf(device, kind, records, Number((entry.ngay || today()).slice(0, 4)))
  // Decides nothing but two labels: who did the work, and whether its paper is a certificate or a
  // slip.
  const external = isMain(kind)
  // Input events bubble up, so this one listener marks the entry as touched for the fields inside,
  // and a touched entry survives a renewal of the dossier. A due date or result set by hand is
  // also noted in entry.typed, and the hint under the due date goes, since it no longer describes
  // the date. While a record of 2026-03-09 is edited, a disabled batch with the value "2026-03"
  // can still be chosen.
  return html`<section class="card mt-3" id="equipRecordForm" @input=${() => (entry.touched = true)}>
    <div class="card-header">
      <b>${editing ? `SỬA GHI NHẬN NGÀY ${showDay(editing.ngay)}` : 'GHI NHẬN MỚI'}</b> · ${recordKind(kind).ten}
    </div>
    <div class="card-body row g-2">
      ${
        isByMonth(kind)
          ? column(
              'dot',
              'Đợt theo kế hoạch',
              html`<select
                class="form-select"
                id="record-dot"
                @change=${({ target }: Event) => {
                  entry.dot = (target as HTMLSelectElement).value
                  chooseBatch(entry, device, kind, today())
                  redraw()
                }}
              >
                ${choices(
                  // The record's own month may be chosen while it is edited.
                  batches.map((one) => ({ ...one, disabled: one.disabled && !editing?.ngay.startsWith(one.value) })),
                  entry.dot,
                  batches.length ? '— chọn đợt —' : '— chưa khai kế hoạch cho việc này —',
                )}
              </select>`,
            )
          : nothing
      }
      ${column(
        'ngay',
        'Ngày thực hiện',
        dateField({
          id: 'record-ngay',
          value: entry.ngay,
          past: true,
          ...bounds(DEVICE_RECORD_FIELDS, 'ngay'),
          change: (day) => {
            entry.ngay = day
            suggestDue(entry, device, kind)
            redraw()
          },
        }),
      )}
      ${text('donVi', external ? 'Đơn vị thực hiện' : 'Người / đơn vị làm')}
      ${text('soGiay', external ? 'Số giấy chứng nhận' : 'Số phiếu')}
      ${column(
        'hanKeTiep',
        'Hạn kế tiếp',
        dateField({
          id: 'record-hanKeTiep',
          value: entry.hanKeTiep,
          ...bounds(DEVICE_RECORD_FIELDS, 'hanKeTiep'),
          change: (day) => {
            entry.hanKeTiep = day
            entry.typed.hanKeTiep = true
            entry.dueHint = ''
            redraw()
          },
        }),
        undefined,
        entry.dueHint,
      )}
      ${text('noiDung', 'Nội dung', 'col-12 col-lg-9')}
      ${column(
        'file',
        'Bản quét (PDF, ảnh)',
        button(html`📎 ${entry.file?.name ?? 'Chọn tệp'}`, () => chooseScan(entry), {
          look: 'btn btn-outline-secondary w-100 text-truncate',
          id: 'record-file',
        }),
        undefined,
        editing?.fileName && !entry.file ? `đang giữ: ${editing.fileName}` : nothing,
      )}
      ${measured('uValue', 'U (độ không đảm bảo đo)')} ${measured('reqValue', 'Yêu cầu sử dụng')}
      ${text('unit', 'Đơn vị đo')}
      ${column(
        'ketQua',
        'Kết quả',
        html`<select
          class="form-select"
          id="record-ketQua"
          @change=${({ target }: Event) => {
            entry.ketQua = (target as HTMLSelectElement).value as Entry['ketQua']
            entry.typed.ketQua = true
            redraw()
          }}
        >
          ${choices(['Đạt', 'Không đạt'], entry.ketQua, '— chưa kết luận —')}
        </select>`,
      )}
      ${kind === 'suco' ? nothing : html`<div class="col-12 form-text">${resultHint(entry, device)}</div>`}
      <div class="col-12 k-bar">
        ${busyButton(editing ? '💾 Lưu sửa' : '+ Ghi nhận', save, { id: 'record-save' })}
        ${editing ? button('Hủy sửa', cancel) : nothing}
      </div>
    </div>
  </section>`
}
