// What a record holds, to look at: its filled-in form, or its file.
import { html } from 'lit-html'
import { button } from '#components/button'
import { empty } from '#components/screens'
import type { RecordStatus } from '#iso/records/core/retention'
import { fmRenderView } from '#iso/records/form/online-form'
import { formOfRecord } from '#iso/records/form/record-view'
import { trackRecordDownload } from '#iso/records/trail/download'
import { isOfficeFile, openOfficeViewer } from '#iso/viewers/office-viewer'
import type { PdfViewer } from '#iso/viewers/pdf-viewer'
import type { IsoRecord } from '#records/iso-records'
import { extensionOf } from '#utils/text'
import { safeUrl } from '#utils/html'

/**
 * Both halves are needed: the typed data, and fields to show it by. Where `formOfRecord` falls
 * back to the list of templates, the same record can answer false now and true once its template
 * has arrived.
 */
export const hasForm = (record: IsoRecord) =>
  record.mode === 'online' && !!record.formData && formOfRecord(record).length > 0

const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'webp']

const download = ({ id, fileUrl }: IsoRecord) => button('📥 Tải về', () => trackRecordDownload(id, fileUrl))

/** The template that shows it; drawn again it neither loads nor flickers. */
export function recordPreview(record: IsoRecord, status: RecordStatus, viewer: PdfViewer): () => unknown {
  const { mode, fileUrl, filePath, fileName = '', isConfidential } = record
  // Builds the content once and hands the same result to every draw. It suits only what cannot
  // change while the preview is on the page; the online form below takes its own function for that
  // reason.
  const still = (content: unknown) => () => content
  // Asked before the mode, so a disposed record shows this notice even if it was filled in online.
  if (status === 'disposed')
    return still(
      empty('Hồ sơ đã thanh lý', 'Tệp đã được xoá theo quy trình thanh lý. Thông tin và nhật ký vẫn được giữ.', '🗑️'),
    )
  if (mode === 'online')
    return () =>
      // the template of an old one may still be on its way
      hasForm(record)
        ? html`<h3 class="h6">📐 Nội dung đã điền trực tuyến</h3>
            ${fmRenderView(formOfRecord(record), record.formData)}`
        : empty('Hồ sơ điền trực tuyến', 'Hồ sơ không có dữ liệu đã điền.', '📐')
  if (!fileUrl) return still(empty('Hồ sơ này chưa có tệp.'))
  const kind = extensionOf(fileName)
  if (PICTURES.includes(kind)) return still(html`<img class="mw-100" src=${safeUrl(fileUrl)} alt=${fileName} />`)
  if (kind === 'pdf') {
    // Loading starts here, once per call, and not in the returned function, which may run at every
    // draw. The key holds the path beside the id, so a replaced file under a new path counts as
    // something else to load.
    void viewer.load(`${record.id}|${filePath ?? fileUrl}`, { url: fileUrl, path: filePath })
    return () => viewer.view()
  }
  if (isOfficeFile(fileName)) {
    // Only an explicit `false` lifts confidentiality: a record without the field passes `true`.
    const view = () => openOfficeViewer({ url: fileUrl, path: filePath }, fileName, isConfidential !== false)
    return still(
      empty(
        fileName,
        html`<div class="k-bar justify-content-center">${button('👁 Xem trong app', view)} ${download(record)}</div>`,
        '📝',
      ),
    )
  }
  return still(empty(fileName || 'Tệp', download(record), '📎'))
}
