// An instrument of the calibration list.
import { html, nothing } from 'lit-html'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { CalibrationItem } from '#records/laboratory-calibration'
import { calcKetLuan } from '#chatluong/equipment/core/device-list'
import { LATEX_INDICATORS_CONFIG, SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { calibList, calibration, shownYear } from '#chatluong/equipment/instruments'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { changedFields } from '#utils/together/merged-members'

/**
 * Sets the order of the checkboxes and of what is stored: each tick rebuilds chiTieuSD by
 * filtering this list. With CB and DRC ticked, adding TRO gives CB, TRO, DRC, whatever the order
 * of clicking, and no key can stand there twice.
 */
const indicators = [
  'CB',
  'TRO',
  'NITO',
  'BH',
  'PRI',
  'MAU',
  'ML',
  'TSC',
  'DRC',
  'NH3_PH',
  'VFA',
  'KOH',
  'MST',
  'VISCOSITY',
]
/**
 * Where both tables have a key the latex one wins, being spread last. A key without a label in the
 * winning entry is shown as it is.
 */
export const calibrationLabel = (key: string) =>
  ({ ...SVR_INDICATORS, ...LATEX_INDICATORS_CONFIG } as Record<string, { label?: string } | undefined>)[key]?.label ??
  key

const symbols = ['±', '°C', '°', '≤', '≥', '÷', 'µm', '%', '²', '³']

/**
 * The fields that are edited as plain text. formOf turns exactly these into strings and saving
 * trims exactly these, so a new text field has to be added here as well as to the fields of the
 * dialog.
 */
const texts = ['tenThietBi', 'soHieu', 'namSD', 'nuocSanXuat', 'phamViDo', 'shc', 'kdbdd', 'yeuCauSuDung'] as const
type Form = Record<(typeof texts)[number], string> &
  Required<Pick<CalibrationItem, 'ketLuan' | 'ngayCapNhat' | 'chiTieuSD' | 'subItems'>> &
  Record<'kiemSoatKD' | 'kiemSoatHC' | 'kiemSoatKT' | 'kiemSoatBT', boolean>

function formOf(one?: CalibrationItem): Form {
  const flags = { kiemSoatKD: false, kiemSoatHC: false, kiemSoatKT: false, kiemSoatBT: false }
  // Only a stored true counts as set; a missing field or any other value becomes false.
  for (const key of Object.keys(flags) as (keyof typeof flags)[]) flags[key] = one?.[key] === true
  // The list of tests and each part are copied, so ticking and typing change the draft alone and
  // not the stored row or the second copy that is kept for comparison. An empty conclusion becomes
  // PH, as does a missing one.
  return {
    // Older rows hold years and numbers as a workbook had them.
    ...(Object.fromEntries(texts.map((key) => [key, String(one?.[key] ?? '')])) as Record<
      (typeof texts)[number],
      string
    >),
    ...flags,
    ketLuan: one?.ketLuan || 'PH',
    ngayCapNhat: one?.ngayCapNhat ?? '',
    chiTieuSD: [...(one?.chiTieuSD ?? [])],
    subItems: (one?.subItems ?? []).map((part) => ({ ...part })),
  }
}

/** Into the field that has the focus; the buttons do not take it away. */
function insertSymbol(symbol: string) {
  const field = document.activeElement
  // Other kinds of input, such as the date, do not pass this check and fall through to the
  // clipboard.
  if (field instanceof HTMLInputElement && field.type === 'text') {
    // Replaces the selection, or inserts at the caret, and leaves the caret behind the symbol: 25
    // with the caret at its end becomes 25°C, and typing goes on from there.
    field.setRangeText(symbol, field.selectionStart ?? 0, field.selectionEnd ?? 0, 'end')
    // setRangeText fires no event by itself. Without this one the listeners of the field would not
    // hear of the change, and the draft would keep the old text.
    field.dispatchEvent(new Event('input', { bubbles: true }))
    return
  }
  void navigator.clipboard?.writeText(symbol)
  showToast(`Đã copy "${symbol}" - dán vào ô cần nhập (Ctrl+V)`, 'info')
}

/**
 * Two copies of the stored row are made: row is what the fields edit, shown is how things stood at
 * opening. Saving compares them.
 */
export function openCalibItemModal(id?: string) {
  const stored = calibration.byId(id)
  const row = formOf(stored)
  // formOf puts PH where a conclusion is missing, so the stored value is set back here. Otherwise
  // a row without a conclusion that is saved as PH would seem unchanged, and the PH would not be
  // written.
  const shown = { ...formOf(stored), ketLuan: stored?.ketLuan }
  const form = formDraft('hcDong', row)
  /** The choice shows it, too, and keeps it when the figures go. */
  function automatic() {
    const found = calcKetLuan(row.kdbdd, row.yeuCauSuDung)
    // A result from the figures replaces the choice, an empty one leaves it: with KPH chosen and
    // no result, KPH stays. The answer is the bare result, so that callers can tell a computed
    // conclusion from one chosen by hand.
    row.ketLuan = found || row.ketLuan
    return found
  }
  const dialog = openDialog({
    id: 'calibItemModal',
    size: 'lg',
    title: stored ? 'Chỉnh sửa thiết bị' : 'Thêm dòng hiệu chuẩn',
    body() {
      // Has to run before the fields are built, because it may change the conclusion that the
      // choice below shows. While there is a result the choice is also disabled, so the figures
      // and the conclusion cannot be set against each other by hand.
      const found = automatic()
      const hint =
        found === 'PH'
          ? html`<span class="text-success">(✓ tự động)</span>`
          : found
            ? html`<span class="text-danger">(✗ tự động)</span>`
            : '(nhập tay)'
      // Cancelling mousedown on a symbol button leaves focus and selection in the input, which
      // insertSymbol then finds through activeElement.
      return html`${registerFields(form, [
          { name: 'tenThietBi', label: 'Tên thiết bị', required: true, width: 'half' },
          { name: 'soHieu', label: 'Số hiệu', required: true, width: 'half' },
          { name: 'namSD', label: 'Năm sử dụng' },
          { name: 'nuocSanXuat', label: 'Nước sản xuất' },
          { name: 'phamViDo', label: 'Phạm vi đo' },
          { name: 'shc', label: 'SHC' },
          { name: 'kdbdd', label: 'KĐBĐ' },
          { name: 'yeuCauSuDung', label: 'Yêu cầu sử dụng' },
        ])}
        <div class="d-flex flex-wrap gap-1 my-2" aria-label="Ký hiệu">
          ${symbols.map(
            (symbol) =>
              html`<button
                type="button"
                class="btn btn-sm btn-outline-secondary"
                @mousedown=${(event: Event) => event.preventDefault()}
                @click=${() => insertSymbol(symbol)}
              >
                ${symbol}
              </button>`,
          )}
        </div>
        ${registerFields(form, [
          {
            name: 'ketLuan',
            label: 'Kết luận',
            options: [
              { value: 'PH', label: 'PH — phù hợp' },
              { value: 'KPH', label: 'KPH — không phù hợp' },
            ],
            disabled: !!found,
            hint,
          },
          { name: 'ngayCapNhat', label: 'Ngày cập nhật', kind: 'date' },
        ])}
        <h3 class="h6 mt-3">Hình thức kiểm soát</h3>
        ${registerFields(form, [
          { name: 'kiemSoatKD', label: 'Kiểm định', kind: 'flag', width: 'quarter' },
          { name: 'kiemSoatHC', label: 'Hiệu chuẩn', kind: 'flag', width: 'quarter' },
          { name: 'kiemSoatKT', label: 'Kiểm tra nội bộ', kind: 'flag', width: 'quarter' },
          { name: 'kiemSoatBT', label: 'Bảo trì', kind: 'flag', width: 'quarter' },
        ])}
        <h3 class="h6 mt-3">Dùng cho chỉ tiêu</h3>
        <div class="d-flex flex-wrap gap-3">
          ${indicators.map(
            (key) =>
              html`<label class="d-flex gap-1">
                <input
                  class="form-check-input"
                  type="checkbox"
                  .checked=${row.chiTieuSD.includes(key)}
                  @change=${({ target }: Event) => {
                    const on = (target as HTMLInputElement).checked
                    row.chiTieuSD = indicators.filter((one) => (one === key ? on : row.chiTieuSD.includes(one)))
                  }}
                />
                ${calibrationLabel(key)}
              </label>`,
          )}
        </div>
        <h3 class="h6 mt-3">Bộ phận kèm theo</h3>
        ${row.subItems.map((part, at) => partRow(row, part, at))}
        <button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          @click=${() => {
            row.subItems.push({ tenThietBi: '', soHieu: '' })
            redraw()
          }}
        >
          + Bộ phận
        </button>`
    },
    buttons: () =>
      stored
        ? html`<button
            type="button"
            class="btn btn-outline-danger"
            @click=${async () => {
              if (await deleteCalibItem(stored)) dialog.close()
            }}
          >
            Xóa
          </button>`
        : nothing,
    save: {
      label: '💾 Lưu',
      async run() {
        const fields = Object.fromEntries(texts.map((key) => [key, row[key].trim()])) as Record<string, string>
        // Tested after trimming, so a name or number of nothing but spaces counts as missing.
        if (!fields.tenThietBi || !fields.soHieu) {
          showToast('Vui lòng nhập tên và số hiệu thiết bị', 'error')
          return false
        }
        const by = me.record?.email ?? ''
        // Later entries win: trimmed texts replace the typed ones, and the conclusion is worked
        // out once more from the latest figures. A part is dropped only if its name and its number
        // are both blank.
        const entered = {
          ...row,
          ...fields,
          ketLuan: automatic() || row.ketLuan,
          subItems: row.subItems.filter(({ tenThietBi, soHieu }) => tenThietBi.trim() || soHieu.trim()),
        }
        // For a stored row only the fields that differ from shown are taken, while a new row goes
        // in whole with its year and author. Any row that has no stt yet gets the length of the
        // list plus one, so 13 when there are 12.
        const record = {
          ...(stored ? changedFields(entered, shown) : { ...entered, year: shownYear(), createdBy: by }),
          ...(stored?.stt === undefined && { stt: calibList.length + 1 }),
          updatedBy: by,
        }
        await calibration.save(record, stored?.id, stored ? 'Cập nhật thành công!' : 'Thêm thành công!', shown)
      },
    },
  })
}

function partRow(row: Form, part: Form['subItems'][number], at: number) {
  const field = (name: 'tenThietBi' | 'soHieu', label: string) =>
    html`<div class="col-5">
      <input
        class="form-control"
        placeholder=${label}
        aria-label="${label} ${at + 1}"
        .value=${unlessTyped(part[name])}
        @input=${({ target }: Event) => (part[name] = (target as HTMLInputElement).value)}
      />
    </div>`
  // The position is the one from the last drawing. After a removal the later parts move up by one,
  // so without the redraw their buttons would take out the wrong part.
  return html`<div class="row g-2 mb-2">
    ${field('tenThietBi', 'Tên bộ phận')} ${field('soHieu', 'Số hiệu')}
    <div class="col-2">
      <button
        type="button"
        class="btn btn-link text-danger"
        aria-label="Bỏ bộ phận ${at + 1}"
        @click=${() => {
          row.subItems.splice(at, 1)
          redraw()
        }}
      >
        ✕
      </button>
    </div>
  </div>`
}

/**
 * Answers true only when the row was really removed. A no and a failure both give false, which
 * leaves the dialog open with what was typed.
 */
async function deleteCalibItem({ id, tenThietBi = '', soHieu = '' }: CalibrationItem) {
  const title = `Xóa thiết bị "${tenThietBi} (${soHieu})" khỏi danh mục?`
  if (!(await ask({ title, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return false
  try {
    await calibration.remove(id, `Hiệu chuẩn: ${tenThietBi} (${soHieu})`)
    return true
  } catch (error) {
    showToast(`Không xóa được: ${reasonOf(error)}`, 'error')
    return false
  }
}
