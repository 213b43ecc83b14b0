// Third step of the document editor: what the document cites, also as its PDF says.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { parseIsoClauses } from '#iso/core/standards'
import { offerCited, readCited } from '#iso/pickers/cited'
import { relatedDocuments } from '#iso/pickers/related-documents'
import type { DocForm } from './form'
import { labelledField, textInput } from './fields'

/**
 * The hint under the button comes from analysePdf, also from the silent run when a PDF is picked
 * in the second step. It stays until a later search finds nothing or the offered citations are
 * taken over.
 */
export function citingStep(form: DocForm, analyse: () => Promise<unknown>) {
  return html`<div class="row g-3">
    <div class="col-12">
      ${busyButton('🔍 Phân tích PDF', analyse, { look: 'btn btn-outline-secondary', busy: 'Đang đọc PDF…' })}
      <span class="form-text">Tìm mã tài liệu và điều khoản ISO mà bản PDF trích dẫn.</span>
      ${form.scanHint ? html`<div class="form-text" id="pdfScanHint">${form.scanHint}</div>` : nothing}
    </div>
    <div class="col-12">
      <span class="form-label">Tài liệu liên quan</span>${relatedDocuments(form.relatedDocs, form.id, () => {})}
    </div>
    ${labelledField(
      'Điều khoản ISO áp dụng',
      textInput(form, 'clauses', 'docIsoClauses'),
      'col-12',
      false,
      html`<div class="form-text">Cách nhau bằng dấu phẩy: 7.5.1, 9.2</div>`,
    )}
  </div>`
}

/** What the PDF cites beyond the form; silent: only a hint, for the search that runs by itself. */
export async function analysePdf(form: DocForm, silent: boolean) {
  // The form keeps clauses as one typed text, so they are parsed afresh for this search.
  const clauses = parseIsoClauses(form.clauses)
  try {
    // Without a PDF the silent run ends quietly; a person who pressed the button is told where to
    // choose one.
    if (!form.pdf) return silent ? undefined : showToast('Chọn tệp PDF ở bước 2 trước', 'warning')
    const found = await readCited(form.pdf, form.id, { relatedDocs: form.relatedDocs, clauses })
    const count = found.documents.length + found.clauses.length + found.standards.length
    // Two documents, three clauses and one standard give a hint of 6; a count of 0 clears the hint
    // left by an earlier search.
    form.scanHint = count ? `PDF trích dẫn ${count} mục chưa có ở đây — bấm "Phân tích PDF" để xem.` : ''
    redraw()
    // The automatic run stops at the hint, so no choice opens over what the person is doing.
    if (silent) return
    if (!count) return showToast('Không thấy mã tài liệu hay điều khoản mới trong PDF', 'info')
    offerCited(found, (chosen) => {
      form.relatedDocs.push(...chosen.relatedDocs)
      // Parsed again instead of reusing `clauses`, because the field may have changed since the
      // search began. With "7.5.1" typed and 9.2 chosen it becomes "7.5.1, 9.2".
      form.clauses = [...parseIsoClauses(form.clauses), ...chosen.clauses].join(', ')
      form.scanHint = ''
      redraw()
    })
  } catch (error) {
    console.error('[pdf]', error)
    if (!silent) showToast(`Không đọc được PDF: ${reasonOf(error)}`, 'error')
  }
}
