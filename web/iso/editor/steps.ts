// The four steps of the document editor: general data, files and annexes, what it cites, a summary.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { busyButton } from '#components/dialog'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/select'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/upload-zone'
import { STANDARD_LABELS, STANDARDS, TYPE_LABELS } from '#iso/constants'
import { parseIsoClauses } from '#iso/core/standards'
import { proposeCode } from '#iso/documents/core/codes'
import { calcNextReview } from '#iso/documents/core/review-day'
import { _validateSoftFile, formatFileSize, isPdf } from '#iso/documents/files'
import { getDeptName, getPersonName } from '#iso/names'
import { allDocs, allPersonnel } from '#iso/page'
import { offerCited, readCited } from '#iso/pickers/cited'
import { choosesDepartment, departmentItems, personItemsOf } from '#iso/pickers/people'
import { relatedDocuments } from '#iso/pickers/related-documents'
import { showDay } from '#utils/dates'
import { deviceText } from '#utils/device-store'
import { modules } from '#utils/modules'
import { annexList } from './annex-list'
import { canSign, type DocForm, isIssued, type Mode } from './form'

/**
 * Fields held as the text that was typed, the number of months and the clauses included. They are
 * parsed where they are used, so a half-typed value can stay in the input.
 */
type Texts = 'docCode' | 'currentVersion' | 'title' | 'description' | 'reviewCycleMonths' | 'clauses'

/**
 * Builds the input handler for one field. Typing clears the field's error mark at once, without
 * checking the new value; the mark returns only when something adds the name to form.wrong again.
 */
const set = (form: DocForm, name: Texts) => (event: Event) => {
  form[name] = (event.target as HTMLInputElement).value
  form.wrong.delete(name)
  redraw()
}
/**
 * `look` holds the grid classes and `required` only changes how the label looks; nothing is
 * enforced here. `below` stands outside the label, so a click on a hint does not focus the input.
 */
const field = (label: string, input: unknown, look = 'col-12 col-md-6', required = false, below: unknown = nothing) =>
  html`<div class=${look}>
    <label class="w-100"><span class=${required ? 'form-label k-req' : 'form-label'}>${label}</span>${input}</label
    >${below}
  </div>`
/**
 * `live` compares with what the input holds at the moment, not with the value last rendered, so a
 * value set by code, such as a proposed document code, replaces typed text. The code of a revision
 * is read-only, and the button that proposes one is disabled by the same condition.
 */
const text = (form: DocForm, name: Texts, id: string, type = 'text') =>
  html`<input
    class=${form.wrong.has(name) ? 'form-control is-invalid' : 'form-control'}
    id=${id}
    type=${type}
    ?readonly=${name === 'docCode' && !!form.shown?.revisionOfDocId}
    .value=${live(form[name])}
    @input=${set(form, name)}
  />`

/**
 * With a proposal, the code replaces what was typed and its error mark goes. Without one, the
 * typed code stays and the hint alone explains why, shown in red through codeWarns.
 */
function suggest(form: DocForm) {
  const { code, hint } = proposeCode({ typed: form.docCode, type: form.type, department: form.department }, allDocs)
  if (code) {
    form.docCode = code
    form.wrong.delete('docCode')
  }
  form.codeHint = hint
  form.codeWarns = !code
  redraw()
}

/**
 * Changing the department can change two people on the form. The reviewer is preset only after the
 * department is set, because the remembered reviewer is looked up by department.
 */
function chooseDepartment(form: DocForm, id: string) {
  form.department = id
  const owner = allPersonnel.find((person) => person.id === form.owner)
  // An owner from another department is cleared: with an owner from 'A', choosing 'B' empties the
  // field. An owner not found among the personnel is cleared as well, since its department is
  // undefined. Choosing no department keeps the owner.
  if (id && owner?.department !== id) form.owner = ''
  presetReviewer(form)
  redraw()
}

/** Who reviewed for this department last, if that person still works here. */
export function presetReviewer(form: DocForm) {
  // The name is remembered on this device for each department, with '_' standing in when none is
  // chosen.
  const last = deviceText(`iso_last_reviewer_${form.department || '_'}`)
  // A reviewer already chosen is not replaced. The remembered id must also be among the people on
  // offer, otherwise the select would hold a value it has no item for.
  if (!form.reviewer && last && personItemsOf().some(({ value }) => value === last)) form.reviewer = last
}

/**
 * Whoever may not choose a department sees it in a disabled select, which only displays
 * form.department and has no handler. A missing department becomes a warning in the same place.
 */
function departmentField(form: DocForm) {
  if (choosesDepartment())
    return searchSelect({
      id: 'docDept',
      label: 'Phòng ban',
      items: departmentItems(),
      value: form.department,
      choose: (id) => chooseDepartment(form, id),
      placeholder: '— Chọn phòng ban —',
    })
  const own = form.department
    ? `${getDeptName(form.department)}${form.department === modules.userData?.department ? ' [phòng ban của bạn]' : ''}`
    : '⚠️ Bạn chưa được gán phòng ban — liên hệ admin'
  return html`<select class="form-select" id="docDept" disabled>
    <option>${own}</option>
  </select>`
}

/**
 * Changes the given array in place, so callers must pass the form's own array; with a copy the
 * ticks would be lost. New ticks go to the end, and for standards the order matters because
 * fieldsOf stores the first one as `standard`: from ['A', 'B'], unticking A and ticking it again
 * gives ['B', 'A'], and `standard` becomes 'B'.
 */
const ticks = (values: readonly { value: string; text: string }[], chosen: string[], look: string) =>
  values.map(
    ({ value, text: label }) =>
      html`<label class="form-check form-check-inline">
        <input
          class="form-check-input ${look}"
          type="checkbox"
          value=${value}
          .checked=${live(chosen.includes(value))}
          @change=${() => {
            if (chosen.includes(value)) chosen.splice(chosen.indexOf(value), 1)
            else chosen.push(value)
            redraw()
          }}
        />
        <span class="form-check-label">${label}</span>
      </label>`,
  )

export function general(form: DocForm) {
  // Worked out anew on each redraw from the date and the months as typed, so the reminder text
  // follows the typing. Without a result, the text says that there will be no reminder.
  const next = calcNextReview(form.effectiveDate, form.reviewCycleMonths)
  return html`<div class="row g-3">
    ${field(
      'Mã tài liệu',
      html`<span class="input-group"
        >${text(form, 'docCode', 'docCode')}<button
          type="button"
          class="btn btn-outline-secondary"
          ?disabled=${!!form.shown?.revisionOfDocId}
          @click=${() => suggest(form)}
        >
          Đề xuất mã
        </button></span
      >`,
      'col-12 col-md-6',
      true,
      form.codeHint
        ? html`<div class=${form.codeWarns ? 'form-text text-danger' : 'form-text'}>${form.codeHint}</div>`
        : nothing,
    )}
    ${field('Số lần soát xét', text(form, 'currentVersion', 'docVersion'), 'col-6 col-md-3', true)}
    ${field(
      'Ngày ban hành',
      dateField({
        id: 'docEffectiveDate',
        value: form.effectiveDate,
        invalid: form.wrong.has('effectiveDate'),
        change: (day) => {
          form.effectiveDate = day
          form.wrong.delete('effectiveDate')
          redraw()
        },
      }),
      'col-6 col-md-3',
      true,
    )}
    ${field('Tên tài liệu', text(form, 'title', 'docTitle'), 'col-12', true)}
    ${field(
      'Loại tài liệu',
      html`<select
        class="form-select"
        id="docType"
        @change=${({ target }: Event) => {
          form.type = (target as HTMLSelectElement).value
          redraw()
        }}
      >
        ${choices(
          Object.entries(TYPE_LABELS).map(([value, label]) => ({ value, label })),
          form.type,
        )}
      </select>`,
    )}
    <div class="col-12 col-md-6"><span class="form-label">Phòng ban</span>${departmentField(form)}</div>
    <div class="col-12 col-md-6">
      <span class="form-label">Chủ tài liệu</span>${searchSelect({
        id: 'docOwner',
        label: 'Chủ tài liệu',
        items: personItemsOf(form.department, form.owner),
        value: form.owner,
        choose: (id) => (form.owner = id),
        placeholder: '— Chọn người phụ trách —',
      })}
    </div>
    ${field(
      'Rà lại sau (tháng)',
      text(form, 'reviewCycleMonths', 'docReviewCycle', 'number'),
      'col-12 col-md-6',
      false,
      html`<div class="form-text">
        ${next ? html`Sẽ nhắc rà lại vào <b>${showDay(next)}</b>` : 'Tài liệu này sẽ không được nhắc rà lại'}
      </div>`,
    )}
    <fieldset class="col-12">
      <legend class="form-label fs-6">Tiêu chuẩn áp dụng</legend>
      ${ticks(
        STANDARDS.map((value) => ({ value, text: STANDARD_LABELS[value]! })),
        form.standards,
        'docStandard',
      )}
    </fieldset>
    ${field(
      'Mô tả',
      html`<textarea
        class="form-control"
        id="docDescription"
        rows="2"
        .value=${live(form.description)}
        @input=${set(form, 'description')}
      ></textarea>`,
      'col-12',
    )}
    <fieldset class="col-12">
      <legend class="form-label fs-6">Ai phải đọc và xác nhận</legend>
      ${distribution(form)}
      ${
        form.distributionMode === 'departments'
          ? html`<div class="border rounded p-2 mt-1" id="distDeptsBox">
              ${ticks(departmentItems(), form.distributionDepts, 'distDeptCheck')}
            </div>`
          : nothing
      }
    </fieldset>
  </div>`
}

/**
 * The browser unticks the other buttons of the same `name` by itself, so the last rendered state
 * can differ from the screen. `live` compares with the real state and puts each button right.
 */
const radio = (name: string, value: string, label: string, chosen: boolean, choose: () => void) =>
  html`<label class="form-check form-check-inline">
    <input
      class="form-check-input"
      type="radio"
      name=${name}
      value=${value}
      .checked=${live(chosen)}
      @change=${choose}
    />
    <span class="form-check-label">${label}</span>
  </label>`

/**
 * Switching the mode leaves distributionDepts alone. The ticks for departments are hidden under
 * the other two modes and are there again when 'departments' is chosen.
 */
function distribution(form: DocForm) {
  const one = (value: DocForm['distributionMode'], label: string) =>
    radio('distributionMode', value, label, form.distributionMode === value, () => {
      form.distributionMode = value
      redraw()
    })
  return [one('departments', 'Theo phòng ban'), one('all', 'Toàn công ty'), one('none', 'Không yêu cầu xác nhận đọc')]
}

/**
 * The form receives a file here, but nothing is uploaded until the document is saved. `analyse`
 * comes from the caller and is told whether to stay silent.
 */
export function files(form: DocForm, analyse: (silent: boolean) => unknown) {
  // The new file is shown with its size, a stored one as kept, and nothing when there is neither.
  // The callers pass a general label for a stored file that has a link but no name.
  const info = (sign: string, file: File | undefined, stored: string | null | undefined) =>
    file
      ? html`<div class="mt-1">📎 ${file.name} <small>(${formatFileSize(file.size)})</small></div>`
      : stored
        ? html`<div class="mt-1">${sign} ${stored} <small>(giữ nguyên)</small></div>`
        : nothing
  // A file that fails isPdf leaves the form as it was. An accepted one starts the silent search at
  // once, without waiting for it; analysePdf redraws by itself when it has a result. The editable
  // file is taken only if its check passes and starts no search.
  return html`<div class="row g-3">
    <div class="col-12 col-md-6" id="zonePdf">
      <span class="form-label">Tệp PDF bản chính thức</span>
      ${uploadZone({
        id: 'inputPdf',
        note: 'PDF, tối đa 20 MB',
        pick: ([file]) => {
          if (!isPdf(file!)) return
          form.pdf = file
          showToast(`✅ Đã chọn PDF: ${file!.name}`, 'success')
          analyse(true)
          redraw()
        },
      })}
      ${info('📄', form.pdf, form.shown?.pdfFileName ?? (form.shown?.pdfUrl && 'PDF đã lưu'))}
    </div>
    <div class="col-12 col-md-6" id="zoneSoft">
      <span class="form-label">File Word/Excel để sửa về sau</span>
      ${uploadZone({
        id: 'inputSoft',
        note: '.docx, .xlsx, tối đa 20 MB',
        pick: ([file]) => {
          if (_validateSoftFile(file!)) form.soft = file
          redraw()
        },
      })}
      ${info('📝', form.soft, form.shown?.softFileName ?? (form.shown?.softUrl && 'File đã lưu'))}
    </div>
    <div class="col-12">${annexList(form)}</div>
  </div>`
}

/**
 * The hint shown here may come from the silent search that began when the PDF was picked in the
 * files step. Pressing the button runs the search again, this time with messages and the list to
 * choose from.
 */
export function citing(form: DocForm, analyse: () => Promise<unknown>) {
  return html`<div class="row g-3">
    <div class="col-12">
      ${busyButton('🔍 Phân tích PDF', analyse, { look: 'btn btn-outline-secondary', busy: 'Đang đọc PDF…' })}
      <span class="form-text">Tìm mã tài liệu và điều khoản ISO mà bản PDF trích dẫn.</span>
      ${form.scanHint ? html`<div class="form-text" id="pdfScanHint">${form.scanHint}</div>` : nothing}
    </div>
    <div class="col-12">
      <span class="form-label">Tài liệu liên quan</span>${relatedDocuments(form.relatedDocs, form.id, () => {})}
    </div>
    ${field(
      'Điều khoản ISO áp dụng',
      text(form, 'clauses', 'docIsoClauses'),
      'col-12',
      false,
      html`<div class="form-text">Cách nhau bằng dấu phẩy: 7.5.1, 9.2</div>`,
    )}
  </div>`
}

/** What the PDF cites beyond the form; silent: only a hint, for the search that runs by itself. */
export async function analysePdf(form: DocForm, silent: boolean) {
  // These clauses go to the search as already known, along with the related documents, so that
  // what it counts is new to the form.
  const clauses = parseIsoClauses(form.clauses)
  try {
    // Only a PDF chosen in this session can be read; one that is merely stored does not count. The
    // silent run ends without a word, while the button asks for a file first.
    if (!form.pdf) return silent ? undefined : showToast('Chọn tệp PDF ở bước 2 trước', 'warning')
    const found = await readCited(form.pdf, form.id, { relatedDocs: form.relatedDocs, clauses })
    const count = found.documents.length + found.clauses.length + found.standards.length
    // The count adds up all three kinds: 2 documents, 1 clause and 0 standards make a hint for 3.
    // With nothing found, the hint of an earlier PDF is cleared.
    form.scanHint = count ? `PDF trích dẫn ${count} mục chưa có ở đây — bấm "Phân tích PDF" để xem.` : ''
    redraw()
    // The silent run stops after the hint, so no dialog or message interrupts the person who has
    // just picked a file.
    if (silent) return
    if (!count) return showToast('Không thấy mã tài liệu hay điều khoản mới trong PDF', 'info')
    offerCited(found, (chosen) => {
      form.relatedDocs.push(...chosen.relatedDocs)
      // The clauses are parsed again here, not taken from the list above, because the field may
      // have been edited while the dialog was open. They go back as text: '7.5.1, 9.2' with a
      // chosen 8.4 becomes '7.5.1, 9.2, 8.4'.
      form.clauses = [...parseIsoClauses(form.clauses), ...chosen.clauses].join(', ')
      form.scanHint = ''
      redraw()
    })
  } catch (error) {
    // A failure is logged in both cases but shown only when the person asked for the search. It is
    // not thrown on, so the silent caller, which does not wait for the result, needs no handling
    // of its own.
    console.error('[pdf]', error)
    if (!silent) showToast(`Không đọc được PDF: ${(error as Error).message}`, 'error')
  }
}

/**
 * Typed by Mode, so a new mode does not compile until it has a label here.
 */
const modeLabels: Record<Mode, string> = {
  draft: 'Lưu nháp',
  submit: 'Gửi xem xét',
  direct: 'Ban hành ngay (quản trị ISO)',
}

export function summary(form: DocForm) {
  const { shown, pdf, soft, distributionMode, distributionDepts } = form
  // The order decides: first the chosen file, then the stored one marked as kept, then `none`. For
  // the PDF, `none` is a warning that one is needed before review; for the editable file it is a
  // plain dash.
  const file = (sign: string, chosen: File | undefined, stored: string | null | undefined, none: unknown) =>
    chosen ? `${sign} ${chosen.name}` : stored ? `${sign} ${stored} (giữ nguyên)` : none
  const readers = {
    all: 'Toàn công ty',
    departments: `Theo phòng ban (${distributionDepts.length} phòng)`,
    none: 'Không yêu cầu xác nhận đọc',
  }[distributionMode]
  // A type without a label is shown by its raw value, so an unknown kind still appears in the
  // summary.
  const rows: [string, unknown][] = [
    ['Tài liệu', html`<b>${form.docCode}</b> — ${form.title}`],
    ['Loại', TYPE_LABELS[form.type] ?? form.type],
    ['Lần soát xét', form.currentVersion],
    ['Phòng ban', getDeptName(form.department)],
    ['Chủ tài liệu', getPersonName(form.owner)],
    ['Ngày ban hành', showDay(form.effectiveDate)],
    [
      'Tệp PDF',
      file(
        '📄',
        pdf,
        shown?.pdfFileName ?? (shown?.pdfUrl && 'PDF'),
        html`<span class="text-danger">Chưa có — cần khi gửi xem xét</span>`,
      ),
    ],
    ['File Word/Excel', file('📝', soft, shown?.softFileName, '—')],
    ['Phụ lục', `${form.annexes.length} mẫu`],
    ['Phân phối', readers],
  ]
  return html`<dl class="k-facts">
      ${rows.map(
        ([name, value]) =>
          html`<dt>${name}</dt>
            <dd>${value}</dd>`,
      )}
    </dl>
    ${isIssued(form) ? nothing : sending(form)}`
}

/**
 * Writes only to the form; the chosen mode takes effect when the document is saved.
 */
function sending(form: DocForm) {
  const one = (mode: Mode) =>
    radio('workflowMode', mode, modeLabels[mode], form.mode === mode, () => {
      form.mode = mode
      // Presetting on the switch to 'submit' covers a form whose department was never changed in
      // the first step, where chooseDepartment would have done it.
      if (mode === 'submit') presetReviewer(form)
      redraw()
    })
  // The signature box also appears when the form already requires one, even if canSign() says no;
  // otherwise such a person could neither see the setting nor turn it off. With a signature no
  // reviewer is asked for, because the document is not sent by this save.
  return html`<fieldset class="mt-3">
    <legend class="form-label fs-6">Sau khi lưu</legend>
    ${one('draft')} ${one('submit')} ${modules.isAdmin && !form.shown?.revisionOfDocId ? one('direct') : nothing}
    ${
      canSign() || form.requireSign
        ? html`<label class="form-check mt-2">
            <input
              class="form-check-input"
              type="checkbox"
              id="requireSign"
              .checked=${live(form.requireSign)}
              @change=${({ target }: Event) => {
                form.requireSign = (target as HTMLInputElement).checked
                redraw()
              }}
            />
            <span class="form-check-label">Ký số khi soạn, xem xét và phê duyệt</span>
          </label>`
        : nothing
    }
    ${
      form.mode === 'submit' && !form.requireSign
        ? html`<div class="mt-2" style="max-width:28rem">
            <span class="form-label k-req">Người xem xét</span>${searchSelect({
              id: 'docReviewer',
              label: 'Người xem xét',
              items: personItemsOf(),
              value: form.reviewer,
              choose: (id) => (form.reviewer = id),
              placeholder: '— Chọn người —',
            })}
          </div>`
        : nothing
    }
  </fieldset>`
}
