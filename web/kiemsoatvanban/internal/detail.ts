// One of the company's documents with its full text.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { formatDateVN } from '#kiemsoatvanban/core/format'
import { changesOf } from '#kiemsoatvanban/earlier'
import { typeLabel } from '#kiemsoatvanban/document-types/labels'
import type { InternalEntry } from '#kiemsoatvanban/page'
import { lawLink } from '#kiemsoatvanban/register/links'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import { INTERNAL_DOCUMENTS } from '#records/internal-documents'
import { db, deleteDoc, doc } from '#utils/db'
import { internalById, loadInternalDocs, mayDelete, SCOPES, stateOf, STATES, storedInternal } from './documents'
import { editInternalDoc } from './editor'

/**
 * The open dialog doubles as a token: work that waited for the server compares it with the dialog
 * it was started for, and drops its result when that one has been closed or another has taken its
 * place.
 */
let dialog: Dialog | undefined
let shown: InternalEntry | undefined
/**
 * Holds a template or `nothing`. view() takes `nothing` to mean that the document has no text, so
 * loading and failure must be set to something else.
 */
let text: unknown
let changes: ReturnType<typeof changesOf> | undefined

/**
 * Opens at once with what the list knows and reads the full text afterwards, because list entries
 * carry only `hasFullText`. An id that the list does not hold opens nothing.
 */
export async function showInternalDetail(docId: string) {
  // Must come before `shown` is set: the callback of the old dialog empties `shown` as long as
  // `dialog` still points to it.
  closeInternalDetailModal()
  shown = internalById(docId)
  if (!shown) return
  text = shown.hasFullText ? html`<p class="text-secondary" role="status">Đang tải nội dung…</p>` : nothing
  const mine = openDialog({
    id: 'internalDetailModal',
    // A getter, because readText() replaces `shown` while the dialog is open; a plain value would
    // keep the number or title of the list entry.
    get title() {
      return shown?.number || shown?.title
    },
    size: 'lg',
    body: () => shown && view(shown),
    buttons: () => (shown ? actions(shown) : nothing),
    closed: () => {
      // A dialog that closes after a newer one has been registered must not empty the state of the
      // newer one.
      if (dialog === mine) dialog = shown = undefined
    },
  })
  dialog = mine
  changes = changesOf(INTERNAL_DOCUMENTS, docId, STATES)
  await readText(docId, mine)
}

/**
 * Takes the id and the dialog as arguments, so that the retry offered after a failure stays bound
 * to the dialog in which it was pressed.
 */
async function readText(docId: string, mine: Dialog) {
  try {
    const stored = await storedInternal(docId)
    if (dialog !== mine) return
    if (!stored) {
      // The list still named a document that has been deleted since, so the dialog goes and the
      // list is read anew.
      closeInternalDetailModal()
      showToast('Văn bản này đã bị xóa khỏi CSDL', 'error')
      return void loadInternalDocs(true)
    }
    // Replaces the whole entry and not just the text: the facts and buttons are then drawn from
    // the stored record too.
    shown = stored
    text = stored.fullText ? html`<div class="k-lines border rounded p-3">${stored.fullText}</div>` : nothing
  } catch (error) {
    console.error('[internal]', error)
    if (dialog !== mine) return
    text = failure('Không tải được nội dung.', 'Kiểm tra mạng rồi thử lại.', () => void readText(docId, mine))
  }
  redraw()
}

export const closeInternalDetailModal = () => dialog?.close()

function actions(one: InternalEntry) {
  const edit = () => {
    closeInternalDetailModal()
    void editInternalDoc(one.id)
  }
  // The two rights differ: whoever may write can edit, while deleting is left to mayDelete().
  return html`${
    mayDelete(one)
      ? button('🗑️ Xóa văn bản', () => deleteInternalDoc(one.id), { look: 'btn btn-outline-danger' })
      : nothing
  }
  ${me.writes ? button('✏️ Sửa văn bản', edit, { look: 'btn btn-primary' }) : nothing}`
}

function view(one: InternalEntry) {
  const { referencedLaws = [], relatedInternalDocs = [] } = one
  // The keys are the labels, in the order shown. A fact without a value gets no row: with no
  // `expiryDate` the `&&` yields an empty value, and the template skips it. A missing scope counts
  // as 'company', and a scope that SCOPES does not know is shown as it is stored.
  const facts: Record<string, unknown> = {
    Loại: typeLabel('internal', one.type || 'quydinh'),
    'Tình trạng': stateOf(one).label,
    'Đơn vị': one.department,
    'Phạm vi': SCOPES[one.scope || 'company'] ?? one.scope,
    'Người ban hành': one.issuedBy,
    'Người phê duyệt': one.approvedBy,
    'Ngày ban hành': one.issuedDate && formatDateVN(one.issuedDate),
    'Ngày hiệu lực': one.effectiveDate && formatDateVN(one.effectiveDate),
    'Ngày hết hiệu lực': one.expiryDate && formatDateVN(one.expiryDate),
    'Phiên bản': one.version,
    'Tóm tắt': one.summary,
    'Từ khóa': one.keywords,
  }
  return html`<h3 class="h6">${one.title}</h3>
    <dl class="k-facts mb-3">
      ${Object.entries(facts).map(([name, value]) =>
        value
          ? html`<dt>${name}</dt>
              <dd>${value}</dd>`
          : nothing,
      )}
    </dl>
    ${
      referencedLaws.length
        ? html`<h3 class="h6">Văn bản pháp luật tham chiếu</h3>
            <ul class="list-unstyled">
              ${referencedLaws.map(
                ({ number, title }) =>
                  html`<li>${number ? lawLink(number, closeInternalDetailModal) : nothing} ${title}</li>`,
              )}
            </ul>`
        : nothing
    }
    ${
      relatedInternalDocs.length
        ? html`<h3 class="h6">Văn bản nội bộ liên quan</h3>
            <ul class="list-unstyled">
              ${relatedInternalDocs.map(({ number, title }) => html`<li><strong>${number}</strong> ${title}</li>`)}
            </ul>`
        : nothing
    }
    <h3 class="h6">Nội dung toàn văn</h3>
    ${text === nothing ? html`<p class="text-secondary">Chưa có nội dung.</p>` : text} ${changes?.()}`
}

/**
 * The right is checked against the list entry, so an id that is not in the list gets the same
 * refusal as a missing right.
 */
export async function deleteInternalDoc(docId: string) {
  const one = internalById(docId)
  if (!one || !mayDelete(one)) {
    return showToast('Chỉ người tạo hoặc quản trị viên mới được xóa văn bản này', 'error')
  }
  const message = 'Bạn có chắc muốn xóa văn bản nội bộ này?'
  if (!(await showCustomConfirm({ message, icon: '🗑️', confirmText: 'Xóa văn bản', danger: true }))) return
  try {
    await deleteDoc(doc(db, INTERNAL_DOCUMENTS, docId))
  } catch (error) {
    console.error(error)
    // Returning here leaves an open detail dialog as it is, so the person can try again.
    return showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
  closeInternalDetailModal()
  showToast('Đã xóa văn bản nội bộ', 'success')
  void loadInternalDocs(true)
}
