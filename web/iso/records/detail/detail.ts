// A record as every list opens it: what it holds, where it stands, and all that can be done with it.
import {
  cancelDisposition,
  deleteRecord,
  openDispositionModal,
  openDocDetail,
  openRecordAuditModal,
  openRecordVersionsHistory,
  openUpdateRecordFileModal,
  printRecord,
} from '#iso/operations'
import { rpSignaturesHtml, signRecordOnline } from '#iso/records/confirm/confirm'
import { trackRecordDownload } from '#iso/records/trail/download'
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { openMenu } from '#components/page/menu'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { formatFileSize } from '#iso/documents/files'
import { getDeptName, getPersonName } from '#iso/names'
import { docOf, recordOf, isIsoAdmin } from '#iso/page'
import { recordStatusBadge } from '#iso/records/badge'
import { rcPeriodLabel } from '#iso/records/core/cycles'
import { fillerOf } from '#iso/records/core/filter'
import { recordStatus } from '#iso/records/core/retention'
import { ownsRecord } from '#iso/records/core/rights'
import { keepsFile } from '#iso/records/disposal/changes'
import { PdfViewer } from '#iso/viewers/pdf-viewer'
import type { IsoRecord } from '#records/iso-records'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { recordStatusNote } from './note'
import { recordPreview, hasForm } from './preview'

/**
 * One viewer serves whichever record is open, so only the dialog that is still current may close
 * it.
 */
const viewer = new PdfViewer('recordPdf')
/**
 * The record on show. `dialog` is missing for a moment while a record is being opened, because the
 * preview is built before the dialog exists.
 */
let open: { id: string; dialog?: Dialog; preview: () => unknown } | undefined

const summary = (record: IsoRecord) => {
  const parent = docOf(record.documentId)
  return html`<div class="d-flex flex-wrap gap-2 align-items-center mb-3">
    ${recordStatusBadge(record)}
    ${record.isConfidential ? html`<span class="badge bg-info-subtle text-info-emphasis">🔒 Hồ sơ mật</span>` : nothing}
    ${parent ? html`<span>Theo ${parent.docCode}</span>` : nothing}
    <span>Lập ${showDay(record.createdAt)}</span>
  </div>`
}

function openParent(id: string) {
  open?.dialog?.close()
  void openDocDetail(id)
}

/**
 * Lists the record's properties; a document that is not found shows as a dash, not as a missing
 * row.
 */
function facts(record: IsoRecord) {
  // Leaves out the whole row when the value is empty, so a fact that must stay visible has to
  // bring its own '—'.
  const fact = (name: string, value: unknown) =>
    value
      ? html`<dt>${name}</dt>
          <dd class="k-lines">${value}</dd>`
      : nothing
  // `versionCount` includes the first file: 3 shows as '2 lần', while 0 or none hides the row.
  const { attachmentCode: code, attachmentName, fileName, versionCount } = record
  const parent = docOf(record.documentId)
  return html`<dl class="k-facts">
    ${fact(
      'Tài liệu chủ',
      parent
        ? html`<button
            type="button"
            class="btn btn-link p-0 text-start text-wrap"
            @click=${() => openParent(parent.id)}
          >
            ${parent.docCode} — ${parent.title}
          </button>`
        : '—',
    )}
    ${fact('Kỳ', record.period && rcPeriodLabel(record.recordCycle, record.period))}
    ${fact('Mẫu chuẩn', code && `${code}${attachmentName ? ` — ${attachmentName}` : ''}`)}
    ${fact('Người lập', getPersonName(fillerOf(record)))} ${fact('Ngày lập', showDay(record.createdAt))}
    ${fact('Thời hạn lưu', record.retentionPeriod)} ${fact('Hết hạn lưu', showDay(record.expiryDate) || '—')}
    ${fact('Phòng ban', getDeptName(record.department))}
    ${fact('Tệp', fileName && `${fileName} (${formatFileSize(record.fileSize) || '0 KB'})`)}
    ${fact('Đã cập nhật', versionCount && `${versionCount - 1} lần`)} ${fact('Ghi chú', record.remarks)}
  </dl>`
}

/**
 * An entry that does not apply stays in the list as a falsy value. `may` is worked out by
 * `recordFooter`, so that menu and buttons follow the same right.
 */
function further(record: IsoRecord, may: boolean) {
  const { id, fileUrl, mode } = record
  return [
    !!fileUrl && mode !== 'online' && { label: '📚 Các lần cập nhật tệp', run: () => openRecordVersionsHistory(id) },
    { label: '🕒 Nhật ký hồ sơ', run: () => openRecordAuditModal(id) },
    may && { label: '🗑️ Xoá hồ sơ', run: () => deleteRecord(id), danger: true, apart: true },
  ]
}

/**
 * Picks the actions from the record's status, its kind and the person's rights. The status is
 * computed anew on each call, so the buttons change with the record at the next redraw.
 */
export function recordFooter(record: IsoRecord, leave: () => void) {
  const { id, fileUrl, mode } = record
  const status = recordStatus(record)
  const isAdmin = isIsoAdmin()
  // An admin passes at once; the record's owner also needs the right to write.
  const may = isAdmin || (ownsRecord(record, me.id) && me.writes)
  // A disposed record offers neither download nor update, even if its `fileUrl` is still there.
  const hasFile = status !== 'disposed' && mode !== 'online' && !!fileUrl
  const filled = status !== 'disposed' && hasForm(record)
  const button = (shown: boolean, label: string, run: () => unknown, look = 'btn btn-outline-secondary') =>
    shown ? html`<button type="button" class=${look} @click=${run}>${label}</button>` : nothing
  const pending = status === 'pending_disposal' && isAdmin
  // Serves two buttons: approving a proposed disposal, and deleting a file that a record still
  // keeps.
  const approve = () => openDispositionModal(id, 'approve')
  return html`<button
      type="button"
      class="btn btn-outline-secondary me-auto"
      aria-haspopup="menu"
      @click=${(event: Event) => openMenu(event, further(record, may))}
    >
      ⋯ Thao tác khác
    </button>
    ${button(pending, '↩ Huỷ đề xuất', () => cancelDisposition(id))}
    ${button(pending, '✅ Duyệt thanh lý', approve, 'btn btn-primary')}
    ${button(isAdmin && keepsFile(record), '🗑️ Xoá nốt file', approve)}
    ${button((status === 'expired' || status === 'warn') && may, '📋 Đề xuất thanh lý', () =>
      openDispositionModal(id, 'request'),
    )}
    ${button(hasFile && may, '📝 Cập nhật tệp', () => openUpdateRecordFileModal(id))}
    ${button(hasFile, '📥 Tải tệp', () => trackRecordDownload(id, fileUrl))}
    ${
      filled
        ? busyButton('🖨️ In / lưu PDF', () => printRecord(id), {
            look: 'btn btn-outline-secondary',
            busy: 'Đang tải…',
          })
        : nothing
    }
    ${button(filled && me.writes, '🖊️ Ký xác nhận', () => signRecordOnline(id), 'btn btn-primary')}
    ${button(true, 'Đóng', leave)}`
}

/** Without the preview, as after changes elsewhere, that stays as it was when the record was opened. */
export function renderRecordDetail(withPreview = false) {
  // Looks the record up again by id, since the open entry holds no copy of it.
  const record = recordOf(open?.id)
  if (open && !record) return open.dialog?.close() // deleted, or not this person's to read any more
  // Replaces only the function that draws the preview. Redraws in between call the same one, so
  // what is on show is not rebuilt with every change.
  if (record && withPreview) open!.preview = recordPreview(record, recordStatus(record), viewer)
  redraw()
}

/**
 * Looks for the record before closing anything, so an unknown id leaves the open dialog as it is.
 * Then the order matters: the former dialog closes, `open` is set, the preview is built from it,
 * and only then does the new dialog appear.
 */
export function openRecordDetail(id: string) {
  const shown = recordOf(id)
  if (!shown) return showToast('Không tìm thấy hồ sơ', 'error')
  open?.dialog?.close()
  // The dialog's callbacks hold on to this object, so they can tell their own opening from a later
  // one, even of the same record. The preview is empty until `renderRecordDetail` fills it.
  const own: NonNullable<typeof open> = { id, preview: () => nothing }
  open = own
  publish({ currentRecordDetailId: id })
  renderRecordDetail(true)
  own.dialog = openDialog({
    id: 'modalRecordDetail',
    size: 'xl',
    guard: false,
    cancel: '',
    // A getter, so that a changed code or title shows at the next draw. Once the record is gone,
    // the one found at opening still supplies the heading.
    get title() {
      const { recordCode = '', title = '' } = recordOf(id) ?? shown
      return `${recordCode} — ${title}`
    },
    // Reads the record afresh at each draw; only the preview is kept from earlier.
    body: () => {
      const record = recordOf(id)
      if (!record) {
        // The body is being drawn at this point, so closing waits until the draw is over. The
        // microtask passes no argument, so the preview is not rebuilt.
        queueMicrotask(renderRecordDetail)
        return nothing
      }
      return html`${summary(record)}
        <div class="row g-3">
          <div class="col-lg-8 order-2 order-lg-1">
            ${own.preview()} ${hasForm(record) && record.status !== 'disposed' ? rpSignaturesHtml(record) : nothing}
          </div>
          <div class="col-lg-4 order-1 order-lg-2">
            ${recordStatusNote(record, recordStatus(record))} ${facts(record)}
          </div>
        </div>`
    },
    buttons: (dialog) => {
      const record = recordOf(id)
      return record ? recordFooter(record, dialog.close) : nothing
    },
    closed: () => {
      // When another record has been opened meanwhile, `open` and the viewer belong to that one,
      // and a late close must not clear them.
      if (open !== own) return
      open = undefined
      viewer.close()
    },
  })
}

// A new confirmation has to show in the preview too, which a plain redraw would leave as it was.
onChanged('recordConfirmations', () => renderRecordDetail(true))

// Offers both functions to other modules by name, so that they need not import this one.
publish({ openRecordDetail, renderRecordDetail })
