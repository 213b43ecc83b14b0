// Changes of a record that follow from a difference between the register and the law.
import { reasonOf } from '#components/dialog'
import { readOnly } from '#kiemsoatvanban/page'
import { showToast } from '#kiemsoatvanban/ui'
import { CLEARED, LEGAL_DOCUMENTS } from '#records/legal-documents'
import { db, doc, serverTimestamp, updateDoc } from '#utils/db'
import { loadLegalDocs } from './documents'

const what: Record<string, string> = { replacedBy: 'thay thế', amendedBy: 'sửa đổi' }

/** A wrong entry is marked, not removed: else it would be derived again from the summary or the related documents. */
export async function clearDocField(docId: string, fieldName: string) {
  if (!Object.hasOwn(what, fieldName) || readOnly()) return
  try {
    await updateDoc(doc(db, LEGAL_DOCUMENTS, docId), {
      [fieldName]: CLEARED,
      ...(fieldName === 'amendedBy' && { amendmentNotes: [] }),
      updatedAt: serverTimestamp(),
    })
  } catch (error) {
    console.error(error)
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  showToast(`Đã xóa thông tin ${what[fieldName]}`, 'success')
  await loadLegalDocs(true)
}
