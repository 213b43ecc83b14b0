// The annexes in the document editor: their files, cycles, online forms, or the application in which they are filled in.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { ask, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { showToast } from '#components/toast'
import { ATTACHMENT_TYPES } from '#iso/constants'
import { newAnnex, setCycle, type WorkingAnnex } from '#iso/documents/core/annexes'
import { ANNEX_KINDS, formatFileSize, isAccepted } from '#iso/documents/files'
import { externalScreen, ISO_EXTERNAL_SCREENS } from '#iso/external-screens'
import { allRecords } from '#iso/page'
import { RECORD_CYCLES } from '#iso/records/core/cycles'
import { fieldsOfProposal, type FormProposal } from '#iso/records/core/field-keys'
import { openSchemaDesigner } from '#iso/records/schema/designer'
import type { FormSchemaField } from '#records/iso-documents'
import { callFunction } from '#utils/server/functions'
import { extensionOf } from '#utils/text'
import type { DocForm } from './form'

/**
 * Puts the file on the annex in memory; nothing is uploaded here. A refused file leaves the annex
 * as it was.
 */
function pickFile(annex: WorkingAnnex, event: Event) {
  const field = event.target as HTMLInputElement
  const file = field.files?.[0]
  // Emptied after the file has been taken out: a browser reports no change when the same file is
  // picked twice, so without this a second try with it would do nothing.
  field.value = ''
  if (!file || !isAccepted(file, ANNEX_KINDS, 'Phụ lục chỉ chấp nhận:')) return
  annex.file = file
  // Fills in a name where there is none yet and keeps one that was typed. "So_nhiet-do.v2.docx"
  // becomes "So nhiet do.v2": just the last extension goes, and underscores and hyphens turn into
  // spaces.
  annex.name ||= file.name.replace(/\.[^.]*$/, '').replace(/[_-]/g, ' ')
  redraw()
}

async function remove({ annexes }: DocForm, annex: WorkingAnnex) {
  const name = annex.code || annex.name || '(chưa đặt)'
  // Records belong to this annex, not to its code: one that is added in its place has none of its periods.
  const count = annex.recordCycle ? allRecords.filter(({ attachmentId }) => attachmentId === annex.id).length : 0
  // Without records, or for an annex without a cycle, the question has a title and no further
  // text.
  const text = count
    ? `Đã có ${count} hồ sơ lập theo phụ lục này. Muốn thay mẫu, hãy giữ lại và bấm "Đổi tệp": với phụ lục thêm mới, các kỳ đã lập sẽ hiện là còn thiếu.`
    : undefined
  const sure = await ask({ title: `Xóa phụ lục "${name}"?`, text, yes: 'Xóa phụ lục', no: 'Giữ lại', danger: true })
  if (!sure) return
  annexes.splice(annexes.indexOf(annex), 1)
  redraw()
}

/** Figures exist once: an annex is filled in here or elsewhere. */
async function mark(annex: WorkingAnnex, id: string) {
  // The empty choice stands for filling in here: an id that finds no screen leads to the last
  // branch, which removes the mark.
  const screen = externalScreen(id)
  // Asks when there are fields to lose; an annex without an online form is marked at once.
  if (screen && annex.formSchema?.length) {
    const text = `Phụ lục này đang có mẫu điền trực tuyến trong app ISO.\n\nĐánh dấu nhập ở "${screen.app}" sẽ XOÁ mẫu điền đó để tránh hai nơi cùng nhập.\n\nTiếp tục?`
    // After a refusal the annex is unchanged, but the select already shows the refused choice,
    // hence the new drawing.
    if (!(await ask({ title: 'Nhập ở app khác', text }))) return redraw()
  }
  // Setting the one removes the other, so an annex does not leave here with both an outside
  // application and an online form. Going back to this application does not bring the deleted form
  // back.
  if (screen) {
    // A copy, so that the annex does not share its object with the list of screens.
    annex.externalApp = { ...screen }
    delete annex.formSchema
  } else delete annex.externalApp
  redraw()
}

/**
 * Opens the designer with the annex's own fields, or with those that propose passes in. The annex
 * changes in save and not before, so closing the designer without saving keeps the former form.
 */
function design(annex: WorkingAnnex, fields: readonly FormSchemaField[] = annex.formSchema ?? [], proposed = false) {
  const save = (form: FormSchemaField[]) => {
    if (form.length) annex.formSchema = form
    else delete annex.formSchema
    // Saving in the designer reaches the working annex alone, so both messages remind the person
    // to save the document as well.
    showToast(
      form.length
        ? `Đã soạn mẫu trực tuyến (${form.length} trường) — bấm Lưu tài liệu để áp dụng`
        : 'Đã bỏ mẫu trực tuyến — bấm Lưu tài liệu để áp dụng',
      'success',
    )
    redraw()
  }
  const title = `📐 ${proposed ? 'AI đề xuất mẫu' : 'Mẫu điền trực tuyến'}: ${annex.code} — ${annex.name}`
  openSchemaDesigner({ title, fields, save, isNew: proposed })
}

/** The annexes whose file is being read. */
const reading = new Set<string>()
/**
 * Has the server read the template and shows the fields it finds in the designer. They are not
 * written to the annex here; that takes a save there.
 */
async function propose(form: DocForm, annex: WorkingAnnex) {
  // The server is given ids and no file, so it can work just from what is stored. A file that was
  // picked but not saved yet would be passed over in favour of the former one, so that case is
  // turned away too.
  if (!form.shown || !annex.filePath || annex.file)
    return showToast('Lưu tài liệu (đã tải file mẫu lên) rồi mới phân tích bằng AI được', 'warning')
  const count = annex.formSchema?.length
  if (count && !(await ask({ title: `Phụ lục này đã có mẫu ${count} mục. Thay bằng kết quả AI?` }))) return
  // Marked after the last point at which the person can decline. The mark disables the button of
  // this annex, while others can be read at the same time.
  reading.add(annex.id)
  redraw()
  try {
    const { schema } = await callFunction<{ schema?: FormProposal }>('isoAnalyzeFormTemplate', {
      docId: form.id,
      attId: annex.id,
    })
    // An answer without a schema counts as an empty proposal and ends in the message below, not in
    // an error.
    const fields = fieldsOfProposal(schema ?? {})
    if (!fields.length) return showToast('AI không tìm thấy ô điền nào trong file mẫu', 'warning')
    // Passed as proposed, which changes the title and tells the designer that these fields are
    // new.
    design(annex, fields, true)
    showToast(`AI đề xuất ${fields.length} mục — kiểm lại rồi bấm Lưu mẫu`, 'success')
    if (schema?.notes) await showAlert(schema.notes, 'AI lưu ý:')
  } catch (error) {
    showToast(`AI lỗi: ${reasonOf(error)}`, 'error')
  } finally {
    // Runs after the early return and after an error as well; otherwise the button would stay
    // disabled until the page is loaded again.
    reading.delete(annex.id)
    redraw()
  }
}

/**
 * Draws one annex and writes each change straight into it, so the form holds the present state
 * without a separate step of collecting the fields.
 */
function row(form: DocForm, annex: WorkingAnnex) {
  const { file, fileUrl, fileName, fileSize, formSchema, externalApp, recordCycle } = annex
  // Each keystroke is stored and drawn again. With live the value is compared with what stands in
  // the field, so a redraw does not write over text that is already the same.
  const input = (name: 'code' | 'name', label: string, look: string) =>
    html`<label class=${look}
      ><span class="form-label k-req">${label}</span
      ><input
        class="form-control"
        .value=${live(annex[name])}
        @input=${(event: Event) => {
          annex[name] = valueOf(event)
          redraw()
        }}
    /></label>`
  // Hands over the chosen value and leaves drawing to the caller. The type does without it, since
  // nothing else in the row depends on it; the cycle needs it, because it enables or disables the
  // field for the days of grace.
  const select = (label: string, options: unknown, change: (value: string) => unknown) =>
    html`<label class="col-6 col-lg-3"
      ><span class="form-label">${label}</span
      ><select class="form-select" @change=${(event: Event) => change(valueOf(event))}>
        ${options}
      </select></label
    >`
  const options = (entries: [string, string][]) => entries.map(([value, label]) => ({ value, label }))
  // A newly picked file is shown before the stored one. Emptying the days of grace stores
  // undefined, not 0. With an outside application the buttons for the online form are absent,
  // which keeps to the rule in mark that an annex is filled in at one place.
  return html`<fieldset class="border rounded p-2 mb-2" data-annex=${annex.id}>
    <div class="row g-2">
      ${input('code', 'Mã phụ lục', 'col-5 col-lg-3')} ${input('name', 'Tên phụ lục', 'col-7 col-lg-6')}
      ${select('Loại', choices(options(Object.entries(ATTACHMENT_TYPES)), annex.type ?? 'form'), (type) => (annex.type = type))}
      ${select(
        'Nhập hồ sơ ở',
        choices(
          ISO_EXTERNAL_SCREENS.map(({ id, app, label }) => ({ value: id, label: `${label} (${app})` })),
          externalApp?.id ?? '',
          'App ISO này',
        ),
        (id) => mark(annex, id),
      )}
      ${select(
        'Kỳ lập hồ sơ',
        choices(
          Object.entries(RECORD_CYCLES).map(([value, { label }]) => ({ value, label })),
          recordCycle ?? '',
          'Không có kỳ',
        ),
        (cycle) => {
          setCycle(annex, cycle)
          redraw()
        },
      )}
      <label class="col-6 col-lg-3"
        ><span class="form-label">hạn nộp sau kỳ (ngày)</span>${numberField({
          value: annex.recordGraceDays,
          decimals: 0,
          max: 366,
          disabled: !recordCycle,
          change: (days) => (annex.recordGraceDays = days ?? undefined),
        })}</label
      >
      <div class="col-12 k-bar align-items-center mb-0">
        <label class="btn btn-outline-secondary mb-0">
          📎 ${file || fileUrl ? 'Đổi tệp' : 'Chọn tệp'}
          <input
            type="file"
            class="visually-hidden"
            accept=${ANNEX_KINDS.map((kind) => `.${kind}`).join(',')}
            @change=${(event: Event) => pickFile(annex, event)}
          />
        </label>
        <span class="text-break"
          >${
            file
              ? `${file.name} (${formatFileSize(file.size)})`
              : fileUrl
                ? `${fileName ?? extensionOf(annex.filePath ?? '')} (${formatFileSize(fileSize)})`
                : html`<span class="text-danger">Chưa có file</span>`
          }</span
        >
        ${
          externalApp
            ? html`<span class="k-push">↗ nhập ở ${externalApp.app}</span>`
            : html`<button type="button" class="btn btn-outline-secondary k-push" @click=${() => design(annex)}>
                  📐 Mẫu trực tuyến${formSchema?.length ? ` (${formSchema.length})` : ''}
                </button>
                ${button(reading.has(annex.id) ? '⏳ AI đang đọc...' : '✨ AI tạo mẫu', () => propose(form, annex), {
                  id: `btnAiSchema_${annex.id}`,
                  disabled: reading.has(annex.id),
                })}`
        }
        <button type="button" class="btn btn-outline-danger" @click=${() => remove(form, annex)}>Xóa phụ lục</button>
      </div>
    </div>
  </fieldset>`
}

/**
 * Rows are keyed by id, so when an annex is removed the others keep their own elements, with focus
 * and cursor, instead of taking over those of a neighbour. This needs ids that differ within the
 * form. A new annex joins the end of the same array, and newAnnex is given those already there.
 */
export const annexList = (form: DocForm) =>
  html`<div id="docAttachmentsList">
    <h3 class="h6">Phụ lục${form.annexes.length ? ` (${form.annexes.length})` : nothing}</h3>
    ${repeat(
      form.annexes,
      ({ id }) => id,
      (annex) => row(form, annex),
    )}
    ${button('+ Thêm phụ lục', () => {
      form.annexes.push(newAnnex(form.annexes))
      redraw()
    })}
  </div>`
