// What people are asked before a record is disposed of or deleted.
import { html, nothing } from 'lit-html'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { getPersonName } from '#iso/names'
import { docOf, recordOf, isIsoAdmin } from '#iso/page'
import { isConfirmedByOthers, mayDeleteRecord, ownsRecord } from '#iso/records/core/rights'
import { recordStatus } from '#iso/records/core/retention'
import type { IsoRecord } from '#records/iso-records'
import { instantOf, showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { approveDisposition, removeRecord, requestDisposition, withdrawDisposition } from './changes'

const about = (record: IsoRecord) =>
  html`<p>
    <b>${record.recordCode}</b> — ${record.title}<br /><span class="text-secondary"
      >Tài liệu chủ: ${docOf(record.documentId)?.docCode ?? '?'} · Người tạo:
      ${getPersonName(record.filledBy || record.createdBy) || '?'} · Tạo: ${showDay(record.createdAt)} · Hết hạn:
      ${showDay(record.expiryDate) || '—'}</span
    >
  </p>`

/** Somebody still works with what is to be disposed of. */
function changedSince({ lastUpdatedAt, lastUpdatedNote, dispositionRequestedAt }: IsoRecord) {
  // A missing time counts as 0. A file that was never replaced therefore gives no warning, while
  // one replaced at 10:00 after a request at 09:00 does; equal times give none.
  const [file, request] = [lastUpdatedAt, dispositionRequestedAt].map((time) => instantOf(time ?? null)?.getTime() ?? 0)
  return file! > request!
    ? html`<p class="alert alert-warning py-2">
        Tệp được thay SAU khi đề xuất thanh lý
        (${showDay(lastUpdatedAt)}${lastUpdatedNote ? `: ${lastUpdatedNote}` : ''}). Xem tệp trước khi duyệt.
      </p>`
    : nothing
}

/**
 * Set by `openDispositionModal` and read by `confirmDispositionAction`, which has no other way to
 * reach the dialog.
 */
let open: Dialog | undefined

export function openDispositionModal(id: string, mode: 'request' | 'approve') {
  const shown = recordOf(id)
  if (!shown) return showToast('Không tìm thấy hồ sơ', 'error')
  // The path as it was when the dialog opened, so of the file the person could look at before
  // deciding. It must not be read again later.
  const { filePath } = shown
  const approves = mode === 'approve'
  // Both modes need the right to write. An owner may propose, but only an ISO admin may approve.
  if (!me.writes || !(isIsoAdmin() || (!approves && ownsRecord(shown, me.id))))
    return showToast('Không có quyền thanh lý hồ sơ này', 'error')
  // Stands outside `body`, so a redraw does not lose what was typed. It is trimmed on input, so
  // blanks alone count as no reason.
  let comment = ''
  const hint = shown.dispositionReason ? `Lý do đề xuất: ${shown.dispositionReason}` : ''
  open = openDialog({
    id: 'modalDispositionAction',
    title: approves ? '✅ Phê duyệt thanh lý — XOÁ FILE' : '📋 Đề xuất thanh lý hồ sơ',
    // Looks the record up at each draw, so the warning about a replaced file can appear while the
    // dialog is open. `shown` steps in when the record has left the list.
    body: () =>
      html`${about(recordOf(id) ?? shown)}
        ${
          approves
            ? html`${changedSince(recordOf(id) ?? shown)}
                <p class="alert alert-danger py-2">
                  ⚠️ File của hồ sơ sẽ bị xoá khỏi kho lưu trữ và không khôi phục được. Thông tin và nhật ký vẫn được
                  giữ.
                </p>`
            : nothing
        }
        <label class="w-100"
          ><span class=${approves ? 'form-label' : 'form-label k-req'}
            >${approves ? 'Nhận xét phê duyệt' : 'Lý do thanh lý'}</span
          ><textarea
            class="form-control"
            rows="3"
            placeholder=${approves ? hint : 'VD: Hết thời hạn lưu theo quy định'}
            @input=${({ target }: Event) => (comment = (target as HTMLTextAreaElement).value.trim())}
          ></textarea>
        </label>`,
    save: {
      label: approves ? '✅ Phê duyệt & Xoá file' : '📋 Gửi đề xuất',
      danger: approves,
      // A reason is demanded for a proposal only; an approval goes through with an empty remark.
      // Errors are not caught here but passed on to the dialog.
      run: async () => {
        if (approves) {
          // The current record with the path from the opening. The fresh status lets a second
          // press after a failed deletion go on with the file, as the record is disposed by then.
          // The old path makes `approveDisposition` refuse if the file was replaced meanwhile; a
          // fresh one would always match and delete a file nobody had looked at.
          await approveDisposition({ ...(recordOf(id) ?? shown), filePath }, comment)
          return showToast('🔴 Đã thanh lý — file đã xoá khỏi Storage', 'success')
        }
        if (!comment) {
          showToast('Phải nhập lý do thanh lý', 'error')
          return false
        }
        await requestDisposition(id, comment)
        showToast('📋 Đã gửi đề xuất thanh lý — chờ admin phê duyệt', 'success')
      },
    },
  })
}

/**
 * Failures end here as a toast and a line in the console, so the promise resolves either way and
 * callers cannot tell success from failure by it.
 */
async function done(work: () => Promise<unknown>, success: string, failed: string) {
  try {
    await work()
    showToast(success, 'success')
  } catch (error) {
    console.error(error)
    showToast(`${failed}: ${reasonOf(error)}`, 'error')
  }
}

export async function cancelDisposition(id: string) {
  if (!isIsoAdmin()) return
  const title = 'Hủy đề xuất thanh lý? Hồ sơ sẽ trở lại trạng thái Hết hạn.'
  // The record is looked up after the answer, not before, because it may have gone while the
  // question stood open.
  if (!(await ask({ title, yes: 'Hủy đề xuất', no: 'Giữ lại' })) || !recordOf(id)) return
  await done(() => withdrawDisposition(id), 'Đã hủy đề xuất thanh lý', 'Lỗi')
}

/**
 * An empty answer means that deleting is allowed. Lack of writing rights stops admins too. Once
 * the second check has failed, the rest only picks the wording, from the most specific reason to
 * the general one.
 */
function whyNot(record: IsoRecord) {
  if (!me.writes) return 'Không có quyền xoá hồ sơ này'
  if (isIsoAdmin() || mayDeleteRecord(record, me.id)) return ''
  if (record.createdBy === me.id && record.status === 'pending_disposal')
    return 'Hồ sơ đang chờ phê duyệt thanh lý — phải đi qua bước duyệt, không xoá thẳng'
  if (record.createdBy === me.id && isConfirmedByOthers(record))
    return 'Hồ sơ đã có người khác xác nhận — đánh dấu nó trong danh sách rồi đề xuất thanh lý, hoặc nhờ quản trị ISO xoá'
  // Having filled in a record gives no right to delete it; this text sends such a person to its
  // maker.
  return record.filledBy === me.id && record.createdBy !== me.id
    ? 'Bạn là người điền hồ sơ này, không phải người tạo — nhờ người tạo hoặc quản trị ISO xoá'
    : 'Không có quyền xoá hồ sơ này'
}

export async function deleteRecord(id: string) {
  const record = recordOf(id)
  if (!record) return showToast('Không tìm thấy hồ sơ', 'error')
  // Checked before the question, so nobody confirms a deletion that is then refused.
  const problem = whyNot(record)
  if (problem) return showToast(problem, 'error')
  const sure = await ask({
    title: `Xoá VĨNH VIỄN hồ sơ "${record.recordCode || id} — ${record.title ?? ''}"?`,
    text: `• Trạng thái hiện tại: ${recordStatus(record)}
• File trong kho lưu trữ cũng sẽ bị xoá
• Nhật ký vẫn giữ lại để truy vết

Hành động KHÔNG hoàn tác. Tiếp tục?`,
    yes: 'Xoá hồ sơ',
    no: 'Giữ lại',
    danger: true,
  })
  if (!sure) return
  showToast('Đang xoá...', 'info')
  await done(() => removeRecord(id), '✅ Đã xoá hồ sơ', 'Lỗi xoá')
}

/**
 * Does nothing as long as no such dialog has been opened.
 */
const confirmDispositionAction = () => open?.save()

publish({ openDispositionModal, confirmDispositionAction, cancelDisposition, deleteRecord })
