// The dialog of a personnel file: photo, fields, work history, and the file on paper.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { openPrintSheet, paperSheet, paperHead, signatureRow } from '#components/print/print-sheet'
import { redraw, skeleton } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { FILE_DAYS_FIELDS, type WorkPeriod } from '#records/personnel-files'
import { chooseFiles } from '#utils/offline/attachments'
import { isDay, showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { HOSO_DLIST, HOSO_OPT } from './constants'
import { FILE_LABELS, type FileField } from './core/file-fields'
import { workerById } from './move-worker'
import {
  editedFile,
  fieldsOf,
  settleLeaving,
  maySeeFile,
  type OpenFile,
  readPersonnelFile,
  removeHosoPhoto,
  savePersonnelFile,
  uploadHosoPhoto,
} from './personnel-file'

/**
 * The label's "for" and the input's id both come from here, so they stay tied: hoTen gives
 * hs_hoTen.
 */
const idOf = (key: string) => `hs_${key}`

/** The input of one field: a list, a text with suggestions, a day, or a text. */
function fileInput(key: string, type: 'date' | 'text', value: string, take: (value: string) => void) {
  // The key decides before the type does: a key with an entry in HOSO_OPT becomes a select, even
  // if its type is 'date'.
  const options = HOSO_OPT[key]
  const listen = ({ target }: Event) => take((target as HTMLInputElement).value)
  if (options) {
    // A stored value that the list does not offer goes on top as an option of its own. Without it
    // the select could not show what the file holds, and somebody might take the field for empty.
    const all = value && !options.includes(value) ? [value, ...options] : options
    return html`<select class="form-select" id=${idOf(key)} ?disabled=${!me.writes} @change=${listen}>
      ${choices(all, value, '— chọn —')}
    </select>`
  }
  // The limits of the day come from FILE_DAYS_FIELDS by the same key, so a change to the rules
  // there reaches this form by itself.
  if (type === 'date')
    return dateField({ id: idOf(key), value, change: take, disabled: !me.writes, ...bounds(FILE_DAYS_FIELDS, key) })
  const list = HOSO_DLIST[key]
  // live compares with what stands in the input and not with what was last rendered, so a redraw
  // puts the value of the file back even where somebody has typed since. The code of the worker
  // stays readonly for whoever may write too, as the path of the file is made from it. The list
  // attribute falls away when there are no suggestions.
  return html`<input
      class="form-control"
      id=${idOf(key)}
      autocomplete="off"
      list=${list ? `dl_${key}` : nothing}
      ?readonly=${key === 'maNV' || !me.writes}
      .value=${live(value)}
      @input=${listen}
    />${list ? html`<datalist id="dl_${key}">${suggestions(list)}</datalist>` : nothing}`
}

/**
 * What is typed goes straight into file.values, without a redraw. Saving and printing read the
 * same object, so nothing has to be gathered from the page first.
 */
const fields = (file: OpenFile, list: readonly FileField[]) =>
  html`<div class="row g-2">
    ${list.map(
      ([, key, isDate]) =>
        html`<div class="col-12 col-sm-6 col-lg-4">
          <label class="form-label" for=${idOf(key)}>${FILE_LABELS[key] ?? key}</label>
          ${fileInput(key, isDate ? 'date' : 'text', file.values[key] ?? '', (value) => (file.values[key] = value))}
        </div>`,
    )}
  </div>`

// ---- work history

function historyTable(dialog: Dialog, file: OpenFile) {
  // This is the array of the open file itself: the handlers below change it in place, and
  // savePersonnelFile later compares it with the stored rows.
  const { history } = file
  // Typing writes into the row object. The rows have no keys, so lit-html reuses them by position:
  // when the first of three is taken out, its inputs show what was the second row, and live makes
  // them follow even after typing.
  const cell = (row: WorkPeriod, key: keyof WorkPeriod, label: string, hint = '') =>
    html`<td class=${key === 'nd' ? 'k-whole' : 'k-two'} data-label=${label}>
      <input
        class="form-control form-control-sm"
        aria-label=${label}
        placeholder=${hint}
        ?readonly=${!me.writes}
        .value=${live(row[key])}
        @input=${({ target }: Event) => (row[key] = (target as HTMLInputElement).value)}
      />
    </td>`
  // Wraps the work of a button. Adding or taking out a row fires no input event, so the dialog is
  // marked as changed here, and the redraw gives the remaining rows their new positions. The
  // delete button relies on that, as it splices by position.
  const change = (work: () => void) => () => {
    work()
    dialog.changed = true
    redraw()
  }
  return html`<h3 class="h6 mt-4">Quá trình công tác</h3>
    ${
      history.length
        ? html`<div class="k-scroll">
            <table class="table k-table k-edit k-stack k-fields" id="hsHistory">
              <thead>
                <tr>
                  <th style="width:9rem">Từ</th>
                  <th style="width:11rem">Đến</th>
                  <th>Nội dung</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${history.map(
                  (row, at) =>
                    html`<tr>
                      ${cell(row, 'tu', 'Từ', 'MM/YYYY')} ${cell(row, 'den', 'Đến', 'MM/YYYY hoặc nay')}
                      ${cell(row, 'nd', 'Nội dung')}
                      <td>
                        ${
                          me.writes
                            ? html`<button
                                type="button"
                                class="btn btn-link"
                                title="Xóa dòng"
                                aria-label="Xóa dòng ${at + 1}"
                                @click=${change(() => history.splice(at, 1))}
                              >
                                ✕
                              </button>`
                            : nothing
                        }
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary">Chưa có dòng — bấm “+ Thêm dòng”.</p>`
    }
    ${
      me.writes
        ? button(
            '+ Thêm dòng',
            change(() => history.push({ tu: '', den: '', nd: '' })),
            { look: 'btn btn-outline-secondary btn-sm' },
          )
        : nothing
    }`
}

// ---- the photo

const picture = ({ photoUrl, values }: OpenFile, height: string) =>
  photoUrl
    ? html`<img src=${photoUrl} alt="Ảnh ${values.hoTen}" style="height:${height};max-width:100%;object-fit:cover" />`
    : html`<span class="text-center border rounded" style="width:6rem;font-size:3.5rem" aria-hidden="true">👤</span>`

/**
 * Changes to the photo are stored at once and do not wait for the save button. The message lies in
 * an object that the caller keeps, since a local variable would be lost with the next redraw.
 */
function photoBox(file: OpenFile, said: { photo: string }) {
  const say = (text: string) => {
    said.photo = text
    redraw()
  }
  const upload = async () => {
    const [photo] = await chooseFiles('image/*')
    // Nothing chosen: no message, and the photo stays as it is.
    if (!photo) return
    say('Đang tải…')
    // Both outcomes end in a message beside the picture. The error is taken up here, so the
    // promise given to the busy button is fulfilled even when the upload fails.
    await uploadHosoPhoto(file, photo).then(
      () => say('✅ Đã cập nhật ảnh'),
      (error: unknown) => say(`Lỗi: ${reasonOf(error)}`),
    )
  }
  const remove = async () => {
    // The photo goes as soon as the question is answered with yes, and closing the dialog without
    // saving does not bring it back.
    if (!(await ask({ title: 'Xóa ảnh công nhân này?', yes: 'Xóa ảnh', no: 'Giữ lại', danger: true }))) return
    await removeHosoPhoto(file).then(
      () => say('Đã xóa ảnh'),
      (error: unknown) => say(`Lỗi xóa ảnh: ${reasonOf(error)}`),
    )
  }
  return html`<div class="d-flex flex-wrap align-items-end gap-3 mb-3">
    <span id="hsPhoto">${picture(file, '7rem')}</span>
    ${
      me.writes
        ? html`${busyButton('📷 Đổi ảnh', upload, { look: 'btn btn-outline-secondary btn-sm', busy: 'Đang tải…' })}
          ${file.photoUrl ? button('🗑 Xóa ảnh', remove, { look: 'btn btn-outline-secondary btn-sm' }) : nothing}`
        : nothing
    }
    <span class="text-secondary" role="status">${said.photo}</span>
  </div>`
}

// ---- on paper

function printFile(file: OpenFile) {
  // Prints what stands in the form, unsaved changes included, with blank rows of the work history
  // left out.
  const all = editedFile(file) as Record<string, unknown> & { workHistory: WorkPeriod[] }
  // The personal fields come after the general ones, and only for whoever may see them. The rows
  // are picked by this list, so other stored keys such as updatedBy do not get onto the paper.
  const shown = [...fieldsOf(false), ...(file.canPii ? fieldsOf(true) : [])]
  // Days are printed as people write them: 2026-05-04 becomes 04/05/2026. A missing value becomes
  // an empty cell instead of the word "undefined".
  const textOf = (value: unknown) => (isDay(value) ? showDay(value) : String(value ?? ''))
  const lines = shown.map(
    ([, key]) =>
      html`<tr>
        <th style="width:38%;text-align:left">${FILE_LABELS[key] ?? key}</th>
        <td>${textOf(all[key])}</td>
      </tr>`,
  )
  const history = html`<p class="mt-3 mb-1"><b>Quá trình công tác</b></p>
    <table class="k-grid">
      <tr>
        <th>Từ</th>
        <th>Đến</th>
        <th>Nội dung</th>
      </tr>
      ${all.workHistory.map(
        ({ tu, den, nd }) =>
          html`<tr>
            <td>${tu}</td>
            <td>${den}</td>
            <td>${nd}</td>
          </tr>`,
      )}
    </table>`
  openPrintSheet({
    label: 'In hồ sơ',
    sheets: paperSheet(
      html`${paperHead([settings.companyName])}
        <h1>HỒ SƠ NHÂN SỰ</h1>
        <div class="d-flex justify-content-between align-items-end mb-2">
          <b>${all.hoTen as string} (${file.worker.idnhanvien})</b>${file.photoUrl ? picture(file, '40mm') : nothing}
        </div>
        <table class="k-grid">
          ${lines}
        </table>
        ${all.workHistory.length ? history : nothing} ${signatureRow([['NGƯỜI LẬP'], ['NGƯỜI LAO ĐỘNG']])}`,
    ),
  })
}

// ---- the dialog

export async function openPersonnelFile(id: string) {
  // The worker comes from the register that is already loaded; a code unknown there opens nothing.
  const worker = workerById(id)
  if (!worker) return
  // Asked before anything is read, so a file outside the grant is not even fetched.
  if (!maySeeFile(worker)) return showAlert('Bạn không có quyền xem hồ sơ của công nhân này (ngoài phạm vi được cấp).')
  // Empty until the file has been read. The functions below look at it anew whenever they are
  // called, so one redraw after the reading is enough to fill the dialog.
  let file: OpenFile | undefined
  const said = { photo: '' }
  const dialog = openDialog({
    id: 'hosoOv',
    title: `📁 Hồ sơ nhân sự: ${worker.ten_nhanvien || ''} (${worker.idnhanvien})`,
    size: 'xl',
    // Three states: the form once the file is there, nothing when reading failed and the problem
    // is set, and the skeleton while it is still being read.
    body: (opened) =>
      file
        ? html`${photoBox(file, said)} ${fields(file, fieldsOf(false))}
          ${
            file.canPii
              ? html`<h3 class="h6 mt-4">🔒 Dữ liệu cá nhân (CCCD, ngân hàng, bảo hiểm)</h3>
                  ${fields(file, fieldsOf(true))}`
              : nothing
          }
          ${historyTable(opened, file)}`
        : opened.problem
          ? nothing
          : skeleton('Đang đọc hồ sơ…'),
    buttons: () => (file ? button('🖨️ In hồ sơ', () => printFile(file!)) : nothing),
    save: me.writes
      ? {
          label: '💾 Lưu',
          busy: 'Đang lưu…',
          // The button is locked until the file has been read, and the "file!" further down leans
          // on that.
          disabled: () => !file,
          async run(opened) {
            try {
              // False means that one of the questions on the way was answered with "Xem lại";
              // nothing has been written then, and no error is shown.
              if (!(await savePersonnelFile(file!))) return false
            } catch (error) {
              opened.problem = `✕ Lỗi lưu hồ sơ: ${reasonOf(error)}`
              return false
            }
            // Has to come after the save, which puts the leaving day and leftBefore right for it.
            // Nobody waits for it here: it asks its own questions, and the file is stored whatever
            // the answers are.
            void settleLeaving(file!)
          },
        }
      : undefined,
  })
  try {
    // The dialog is open already, so a slow connection shows the skeleton meanwhile. An error
    // becomes the problem of the dialog, and file stays undefined, which keeps saving and printing
    // out of reach.
    file = await readPersonnelFile(worker)
  } catch (error) {
    dialog.problem = `✕ Không đọc được hồ sơ: ${reasonOf(error)}`
  }
  // Needed after success and after failure alike: setting the variables alone changes nothing on
  // the screen.
  redraw()
}

publish({ openHoso: openPersonnelFile })
