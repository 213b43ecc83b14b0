// Last step of the document editor: a summary, and what becomes of the document after it is saved.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { TYPE_LABELS } from '#iso/constants'
import { getDeptName, getPersonName } from '#iso/names'
import { lastPerson, personItemsOf } from '#iso/pickers/people'
import { isIsoAdmin } from '#iso/page'
import { showDay } from '#utils/dates'
import { type DocForm, isIssued, type Mode } from './form'
import { radioButton } from './fields'

/**
 * Fills only an empty reviewer, so a choice already made stays. It reads what saveDocument
 * remembers under the same role and department after a document has been sent.
 */
export function presetReviewer(form: DocForm) {
  form.reviewer ||= lastPerson('reviewer', form.department)
}

const modeLabels: Record<Mode, string> = {
  draft: 'Lưu nháp',
  submit: 'Gửi xem xét',
  direct: 'Ban hành ngay (quản trị ISO)',
}

export function sendingSummary(form: DocForm) {
  const { shown, pdf, soft, distributionMode, distributionDepts } = form
  // A newly chosen file wins over the stored one, which is marked as kept; `none` appears when
  // there is neither. A document with a pdfUrl but no pdfFileName is shown as '📄 PDF (giữ
  // nguyên)'.
  const file = (sign: string, chosen: File | undefined, stored: string | null | undefined, none: unknown) =>
    chosen ? `${sign} ${chosen.name}` : stored ? `${sign} ${stored} (giữ nguyên)` : none
  const readers = {
    all: 'Toàn công ty',
    departments: `Theo phòng ban (${distributionDepts.length} phòng)`,
    none: 'Không yêu cầu xác nhận đọc',
  }[distributionMode]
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
  // An issued document gets the facts alone, since saving it does not move it in the workflow.
  return html`<dl class="k-facts">
      ${rows.map(
        ([name, value]) =>
          html`<dt>${name}</dt>
            <dd>${value}</dd>`,
      )}
    </dl>
    ${isIssued(form) ? nothing : sending(form)}`
}

function sending(form: DocForm) {
  const one = (mode: Mode) =>
    radioButton('workflowMode', mode, modeLabels[mode], form.mode === mode, () => {
      // The mode is set and the reviewer preset before the redraw, so the reviewer box appears
      // with its value already filled in.
      form.mode = mode
      if (mode === 'submit') presetReviewer(form)
      redraw()
    })
  // Issuing at once is offered only to ISO admins and not for a revision; problemOf checks the
  // admin right again when saving. The reviewer box shows under the same condition in which
  // problemOf demands a reviewer: 'submit' without a signature. Ticking the signature hides the
  // box but keeps form.reviewer, so unticking it brings the choice back.
  return html`<fieldset class="mt-3">
    <legend class="form-label fs-6">Sau khi lưu</legend>
    ${one('draft')} ${one('submit')} ${isIsoAdmin() && !form.shown?.revisionOfDocId ? one('direct') : nothing}
    <label class="form-check mt-2">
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
    </label>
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
