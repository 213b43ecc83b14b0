// Second step of the document editor: its files and annexes.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/fields/upload-zone'
import { isSoftFileAccepted, formatFileSize, isPdf } from '#iso/documents/files'
import { annexList } from './annex-list'
import type { DocForm } from './form'

/**
 * A picked file that is no PDF leaves the form as it was. An accepted one is put into the form
 * before `analyse(true)`, which reads it from there; the search is not awaited, so the person can
 * go on while it runs.
 */
export function filesStep(form: DocForm, analyse: (silent: boolean) => unknown) {
  // A newly chosen file is shown before the stored one, and with neither nothing is drawn. Where a
  // document has a URL but no file name, a fixed text stands in for the name.
  const info = (sign: string, file: File | undefined, stored: string | null | undefined) =>
    file
      ? html`<div class="mt-1">📎 ${file.name} <small>(${formatFileSize(file.size)})</small></div>`
      : stored
        ? html`<div class="mt-1">${sign} ${stored} <small>(giữ nguyên)</small></div>`
        : nothing
  // The file for later editing starts no search, and its zone redraws even after a refused file.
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
          if (isSoftFileAccepted(file!)) form.soft = file
          redraw()
        },
      })}
      ${info('📝', form.soft, form.shown?.softFileName ?? (form.shown?.softUrl && 'File đã lưu'))}
    </div>
    <div class="col-12">${annexList(form)}</div>
  </div>`
}
