// What can be done with a record, as small buttons beside its name.
import { html, nothing } from 'lit-html'
import {
  cancelDisposition,
  deleteRecord,
  openDispositionModal,
  openRecordAuditModal,
  openRecordVersionsHistory,
  openUpdateRecordFileModal,
} from '#iso/operations'
import { isIsoAdmin } from '#iso/page'
import { recordStatus } from '#iso/records/core/retention'
import { ownsRecord } from '#iso/records/core/rights'
import type { IsoRecord } from '#records/iso-records'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

/**
 * The sign alone says nothing to a screen reader, so the title serves as its label too.
 */
const button = (sign: string, title: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link px-1" title=${title} aria-label=${title} @click=${run}>
    ${sign}
  </button>`

export function recordActions(record: IsoRecord) {
  const { id } = record
  // The status worked out by `recordStatus`, not the stored field, decides which buttons appear.
  const status = recordStatus(record)
  const isAdmin = isIsoAdmin()
  // This only decides what is drawn; the dialogs check the rights again. Deleting is stricter
  // there, so an owner may see 🗑️ and on pressing it learn why it is refused.
  const may = isAdmin || (ownsRecord(record, me.id) && me.writes)
  // An online record counts as having no file, whatever its url. After a disposal the url is
  // cleared once the file has gone, and with it goes the button for the versions.
  const hasFile = !!record.fileUrl && record.mode !== 'online'
  const pending = status === 'pending_disposal'
  // An expired record with a file, seen by its owner who may write, gets 📋 📝 📚 🕒 🗑️. While it is
  // pending, an admin gets ✅ ↩ in place of 📋, and the owner a note that it waits for approval.
  return html`${
    status === 'disposed'
      ? html`<small class="text-secondary" title=${record.dispositionReason ?? nothing}
          >🔴 ${showDay(record.disposedAt)}</small
        >`
      : nothing
  }${
    pending && isAdmin
      ? [
          button('✅', 'Phê duyệt thanh lý', () => openDispositionModal(id, 'approve')),
          button('↩', 'Hủy đề xuất', () => cancelDisposition(id)),
        ]
      : nothing
  }${pending && !isAdmin ? html`<small class="text-secondary">Chờ admin duyệt</small>` : nothing}${
    (status === 'expired' || status === 'warn') && may
      ? button('📋', 'Đề xuất thanh lý', () => openDispositionModal(id, 'request'))
      : nothing
  }${
    hasFile && may && status !== 'disposed'
      ? button('📝', 'Cập nhật file (lưu lịch sử phiên bản)', () => openUpdateRecordFileModal(id))
      : nothing
  }${
    hasFile ? button('📚', 'Lịch sử các phiên bản file', () => openRecordVersionsHistory(id)) : nothing
  }${button('🕒', 'Xem nhật ký', () => openRecordAuditModal(id))}${
    may ? button('🗑️', 'Xoá vĩnh viễn', () => deleteRecord(id)) : nothing
  }`
}

publish({ _renderRecordActions: recordActions })
