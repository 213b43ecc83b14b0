// The form of a land title: its data, the lots that it covers, its scans and its legal boundary.
import './land-titles.css'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { askOnce, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { LAND_TITLE_FIELDS } from '#records/land-titles'
import { guardEdit } from '#sanluong/rights'
import { chooseFiles } from '#utils/offline/attachments'
import { safeUrl } from '#utils/html'
import { readNumber } from '#utils/numbers'
import { TITLE_KINDS } from './core/title-rules'
import { VN2000 } from './core/vn2000'
import { SanluongSoDat, type StoredTitle } from './land-titles'
import {
  boundaryOf,
  doubtsOf,
  newDraft,
  outlineOf,
  placeCheck,
  scansOf,
  type TextField,
  type TitleDraft,
  typeField,
  uploadNext,
} from './title-draft'
import { bold, goiYLo, hint, lotPicker } from './title-lots'
import { readWithAi, readingReport } from './title-reading'

/**
 * The new draft also becomes the module's `titleDraft`. `typeField` writes to that one rather than
 * to a form handed to it, so the fields of this dialog work only while its draft is the latest.
 * `lot` preselects a lot for a new title and is ignored where a `record` is given.
 */
export function openTitleForm(record: StoredTitle | undefined, lot: string | undefined, saved: () => Promise<unknown>) {
  const form = newDraft(record, lot)
  form.dialog = openDialog({
    id: 'soDatFormOv',
    title: html`<span id="soDatFormTitle">${record ? 'Sửa sổ' : 'Thêm sổ'}</span>`,
    size: 'xl',
    body: () => body(form),
    save: {
      id: 'sd_saveBtn',
      label: '💾 Lưu sổ',
      // A getter, so that the label is read anew and follows the upload count that `save` writes
      // to `form.busy`.
      get busy() {
        return form.busy || 'Đang lưu…'
      },
      // A scan that is being read is on its way to the title.
      disabled: () => !!form.busy,
      run: () => save(form, saved),
    },
  })
}

/**
 * Rights and doubts come first, so a refusal there uploads nothing. The waiting scans are then
 * sent one by one, and the title is written last, when each scan has its address. Answers false
 * where the title was not saved, undefined after a success.
 */
async function save(form: TitleDraft, saved: () => Promise<unknown>) {
  if (!guardEdit() || !(await askOnce(doubtsOf(form), form))) return false
  const { texts, record, chosen } = form
  try {
    // Taken before the loop, since `pending` shrinks with each upload: of 3 files, 2 still wait
    // after the first, and 3 - 2 + 1 gives "2/3".
    const count = form.pending.length
    while (form.pending.length) {
      form.busy = `Đang tải tệp ${count - form.pending.length + 1}/${count}…`
      redraw()
      // Moves the file from `pending` to `uploaded` once it is sent. If a later one fails, those
      // before it stay with the form, and the next attempt sends just the rest.
      await uploadNext(form)
    }
    form.busy = 'Đang lưu…'
    redraw()
    // Built after the loop, because `scansOf` has to include what was just uploaded. Without a
    // record the id is undefined, and a new title is made.
    const entries = { ...texts, id: record?.id, loCodes: [...chosen.values()], files: scansOf(form) }
    // `record` goes along as what the form first showed, so that fields left alone here keep what
    // somebody else wrote meanwhile. `boundaryOf` hands back the stored boundary while its four
    // texts are as at the opening, and null where a changed table makes no ring.
    await SanluongSoDat.save({ ...entries, ranh: boundaryOf(form) }, record)
  } catch (error) {
    await showAlert(`Không lưu được:\n\n${reasonOf(error)}`)
    return false
  } finally {
    // Cleared after a failure too: the save button is disabled while this text stands, which would
    // block a second attempt.
    form.busy = ''
  }
  showToast('Đã lưu sổ', 'success')
  void saved()
}

// ---- boundary

function preview(form: TitleDraft) {
  // The answer of `goiYLo` stays in view until `typeField` drops it, on a change to the table, the
  // meridian, the zone or the column order.
  if (form.suggestion) return form.suggestion
  if (!form.texts.toado.trim()) return nothing
  // `outlineOf` converts nothing below three corners, so a missing first point means that the
  // table is too short. Two good lines and a bad one give the warning with 2 points and 1 skipped
  // line.
  const { pts, bad, latlngs } = outlineOf(form)
  const [first] = latlngs
  if (!first)
    return hint(
      'warning',
      `Mới đọc được ${pts.length} điểm — cần ít nhất 3 điểm mới thành ranh thửa.${bad ? ` Bỏ qua ${bad} dòng không có đủ hai số.` : ''}`,
    )
  // Undefined without a chosen lot or a result to compare with; the corners are then shown without
  // a verdict. A `km` of 0.042 reads as 42 m.
  const place = placeCheck(form, latlngs)
  const at = `${first.lat.toFixed(6)}, ${first.lng.toFixed(6)}`
  return html`${hint(
    'info',
    html`Đọc được ${bold(pts.length)} điểm góc${bad ? ` (bỏ ${bad} dòng không hợp lệ)` : ''}. Điểm đầu → ${bold(at)}
      <a href="${MAP_SITE}${first.lat},${first.lng}" target="_blank" rel="noopener">↗ kiểm trên Google Maps</a>`,
  )}
  ${
    place
      ? place.canhBao
        ? hint('danger', `⚠ ${place.canhBao}`)
        : hint('success', `✓ Khớp vị trí lô ${place.code} (lệch ${Math.round(place.km * 1000)} m)`)
      : nothing
  }`
}

/** Where people look at a point on a public map. */
const MAP_SITE = 'https://www.google.com/maps?q='

function provinces({ texts }: TitleDraft) {
  const all = VN2000.provinces().map(({ t, d }) => ({ d, label: `${t} — ${d.toFixed(2)}°` }))
  const read = Number(texts.ktt)
  // A meridian that no province has gets an option of its own; otherwise the browser would show
  // the first province while the draft holds another value. `all` is a new array from `map`, so
  // the push leaves the list of `VN2000` alone.
  if (!all.some(({ d }) => d === read)) all.push({ d: read, label: `Kinh tuyến khác — ${read.toFixed(2)}°` })
  // Two provinces may share a meridian: the first one stands for both until somebody chooses.
  const chosen = all.findIndex(({ d }) => d === read)
  return all.map(({ d, label }, at) => html`<option value=${d} ?selected=${at === chosen}>${label}</option>`)
}

/** A labelled field in its place of the grid; yellow while it holds what a machine has read. */
const cell = (
  form: TitleDraft,
  field: TextField,
  id: string,
  label: string,
  width: string,
  input: unknown,
  needed = false,
) =>
  html`<div class="${width} ${form.marked.has(field) ? 'sd-read' : ''}">
    <label class=${needed ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    ${input}
  </div>`

/**
 * `live` compares with what the element holds now. Without it lit compares with the value that it
 * last rendered, and could leave typed text standing where the draft says otherwise.
 */
const text = (form: TitleDraft, field: TextField, id: string) =>
  html`<input
    class="form-control"
    id=${id}
    autocomplete="off"
    .value=${live(form.texts[field])}
    @input=${(event: Event) => typeField(field, valueOf(event))}
  />`
const area = (form: TitleDraft, field: TextField, id: string, rows: number) =>
  html`<textarea
    class="form-control"
    id=${id}
    rows=${rows}
    spellcheck="false"
    .value=${live(form.texts[field])}
    @input=${(event: Event) => typeField(field, valueOf(event))}
  ></textarea>`
const day = (form: TitleDraft, field: 'ngayCap' | 'thoiHan', id: string) =>
  dateField({
    id,
    value: form.texts[field],
    change: (chosen) => typeField(field, chosen),
    ...bounds(LAND_TITLE_FIELDS, field),
  })
/**
 * The keys stay strings in `texts` and are compared as strings later: the columns are exchanged
 * for '1' exactly.
 */
const select = (form: TitleDraft, field: TextField, id: string, options: [value: string, label: string][]) =>
  html`<select class="form-select" id=${id} @change=${(event: Event) => typeField(field, valueOf(event))}>
    ${choices(
      options.map(([key, label]) => ({ value: key, label })),
      form.texts[field],
    )}
  </select>`

function boundary(form: TitleDraft) {
  return html`<fieldset class="mb-3">
    <legend class="h6">Ranh pháp lý (VN-2000)</legend>
    <div class="row g-2 mb-2">
      ${cell(
        form,
        'ktt',
        'sd_ktt',
        'Tỉnh — kinh tuyến trục',
        'col-12 col-sm-5',
        html`<select class="form-select" id="sd_ktt" @change=${(event: Event) => typeField('ktt', valueOf(event))}>
          ${provinces(form)}
        </select>`,
      )}
      ${cell(
        form,
        'mui',
        'sd_mui',
        'Múi chiếu',
        'col-5 col-sm-3',
        select(form, 'mui', 'sd_mui', [
          ['3', '3°'],
          ['6', '6°'],
        ]),
      )}
      ${cell(
        form,
        'swap',
        'sd_swap',
        'Thứ tự cột',
        'col-7 col-sm-4',
        select(form, 'swap', 'sd_swap', [
          ['0', 'X rồi Y'],
          ['1', 'Y rồi X'],
        ]),
      )}
      ${cell(
        form,
        'toado',
        'sd_toado',
        'Bảng toạ độ góc thửa, mỗi dòng một điểm',
        'col-12',
        area(form, 'toado', 'sd_toado', 6),
      )}
    </div>
    ${button('Đề xuất lô theo toạ độ', () => goiYLo(form), { look: 'btn btn-outline-secondary mb-2' })}
    <div id="sd_ranhInfo" aria-live="polite">${preview(form)}</div>
  </fieldset>`
}

/**
 * The chosen files just wait in `pending` here. They are no text field, so the dialog is marked as
 * changed by hand; choosing nothing while none waits leaves that mark as it was.
 */
async function chooseScans(form: TitleDraft) {
  form.pending.push(...(await chooseFiles('application/pdf,image/*', { multiple: true })))
  if (form.pending.length && form.dialog) form.dialog.changed = true
  redraw()
}

/**
 * Uploaded scans are links, while waiting files have no address yet and show their names alone.
 * The reading button shares `form.busy` with the uploads of `save`, and is disabled while the
 * dialog is saving.
 */
const scans = (form: TitleDraft) =>
  html`<div class="mb-3">
    <div class="k-bar align-items-center mb-2">
      <button type="button" class="btn btn-outline-secondary" @click=${() => chooseScans(form)}>📎 Chọn tệp</button>
      ${busyButton('🤖 Đọc bằng AI', () => readWithAi(form), {
        id: 'sd_aiBtn',
        look: 'btn btn-outline-secondary',
        busy: form.busy || 'Đang đọc…',
        disabled: form.dialog?.saving,
      })}
      <span id="sd_files" class="d-flex flex-wrap gap-2">
        ${scansOf(form).map(
          ({ ten, url }) =>
            html`<a class="text-break" href=${safeUrl(url)} target="_blank" rel="noopener">📎 ${ten}</a>`,
        )}
        ${form.pending.map(({ name }) => html`<span class="badge text-bg-warning text-wrap">⬆ ${name}</span>`)}
        ${
          scansOf(form).length + form.pending.length
            ? nothing
            : html`<span class="text-secondary">chưa có bản scan</span>`
        }
      </span>
    </div>
    <div id="sd_aiInfo" aria-live="polite">${readingReport(form)}</div>
  </div>`

/**
 * Drawn from the draft at each redraw. A kind that is not in `TITLE_KINDS` gets a first option
 * with its own value, so that the list does not show a kind that the title lacks. The wrapper
 * around the area field hears the input events that bubble up: typing there removes the yellow
 * mark at once by writing the same text back, and the number itself arrives through `change`,
 * where null becomes an empty text.
 */
const body = (form: TitleDraft) =>
  html`${scans(form)}
    <div class="row g-4">
      <div class="col-12 col-lg-6">
        <div class="row g-3 mb-3">
          ${cell(form, 'soHieu', 'sd_soHieu', 'Số hiệu', 'col-12 col-sm-6', text(form, 'soHieu', 'sd_soHieu'), true)}
          ${cell(
            form,
            'loai',
            'sd_loai',
            'Loại giấy tờ',
            'col-12 col-sm-6',
            select(form, 'loai', 'sd_loai', [
              ...(TITLE_KINDS.some(({ k }) => k === form.texts.loai)
                ? []
                : [[form.texts.loai, '— Chọn loại giấy tờ —'] as [string, string]]),
              ...TITLE_KINDS.map(({ k, i, n }): [string, string] => [k, `${i} ${n}`]),
            ]),
            true,
          )}
          ${cell(form, 'ngayCap', 'sd_ngayCap', 'Ngày cấp', 'col-6', day(form, 'ngayCap', 'sd_ngayCap'))}
          ${cell(form, 'thoiHan', 'sd_thoiHan', 'Thời hạn', 'col-6', day(form, 'thoiHan', 'sd_thoiHan'))}
          ${cell(form, 'coQuanCap', 'sd_coQuanCap', 'Cơ quan cấp', 'col-12', text(form, 'coQuanCap', 'sd_coQuanCap'))}
          ${cell(
            form,
            'dienTich',
            'sd_dienTich',
            'Diện tích trên sổ',
            'col-12 col-sm-6',
            html`<div @input=${() => form.marked.has('dienTich') && typeField('dienTich', form.texts.dienTich)}>
              ${numberField({
                id: 'sd_dienTich',
                unit: 'ha',
                value: readNumber(form.texts.dienTich),
                ...bounds(LAND_TITLE_FIELDS, 'dienTich'),
                change: (number) => typeField('dienTich', number === null ? '' : String(number)),
              })}
            </div>`,
          )}
          ${cell(form, 'ghiChu', 'sd_ghiChu', 'Ghi chú', 'col-12', area(form, 'ghiChu', 'sd_ghiChu', 3))}
        </div>
        ${boundary(form)}
      </div>
      <div class="col-12 col-lg-6">${lotPicker(form)}</div>
    </div>`
