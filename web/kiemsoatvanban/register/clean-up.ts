// Deleting laws, one or many, and the sample records for a new register.
import { askReason } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { type Progress, withProgress } from '#components/page/progress'
import { showToast } from '#components/toast'
import { type LegalEntry, page } from '#kiemsoatvanban/page'
import { addSamples } from '#kiemsoatvanban/samples'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import { LEGAL_DOCUMENTS } from '#records/legal-documents'
import { db, deleteDoc, doc, serverTimestamp, writeBatch } from '#utils/db'
import { findDuplicates, findIncomplete, incompleteLine, LACKS } from './core/clean-up'
import { loadLegalDocs, loading } from './documents'

/**
 * Tells the user why nothing happens, so callers can simply stop on false.
 */
function mayDelete() {
  if (!me.isAdmin) showToast('Chỉ quản trị viên mới được xóa văn bản pháp luật', 'error')
  return me.isAdmin
}

/**
 * Answers true only once the record is deleted; a missing right, a declined question and a failed
 * deletion all give false.
 */
export async function deleteLegalDoc(docId: string, docName: string) {
  if (!mayDelete()) return false
  const message = `Xóa văn bản "${docName}"?\n\nHành động này không thể hoàn tác.`
  if (!(await showCustomConfirm({ message, icon: '🗑️', confirmText: 'Xóa văn bản', danger: true }))) return false
  try {
    await withProgress('Đang xóa...', () => deleteDoc(doc(db, LEGAL_DOCUMENTS, docId)))
  } catch (error) {
    console.error(error)
    showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
    return false
  }
  showToast('Đã xóa văn bản', 'success')
  // Reloads the list, so that the deleted record does not stay in the cache.
  await loadLegalDocs(true)
  return true
}

/** What is deleted for good is chosen from the list as it is stored now, and from all of it. */
async function wholeRegister() {
  await withProgress('Đang tải văn bản...', () => loadLegalDocs(true))
  // A failed load is known by this flag. Going on with the cache then could choose records for
  // deletion from a list that is not the stored one.
  if (!loading.failed) return page.legalDocsCache
  showToast('Lỗi tải dữ liệu', 'error')
  return undefined
}

/** Answers how many are gone. */
const deleteAll = (text: string, laws: readonly LegalEntry[]) =>
  withProgress(text, async (progress: Progress) => {
    let deleted = 0
    // One after another, and a failure does not stop the rest. If the second of three fails, the
    // answer is 2 and the failed record stays.
    for (const [at, { id }] of laws.entries()) {
      progress.say(text, at, laws.length)
      try {
        await deleteDoc(doc(db, LEGAL_DOCUMENTS, id))
        deleted++
      } catch (error) {
        console.error(`[register] ${id}`, error)
      }
    }
    return deleted
  })

export async function deleteDuplicateDocs() {
  // False without the right and undefined after a failed load both stop below. An empty register
  // is an empty array, which is truthy, and goes on to the message that there are no duplicates.
  const laws = mayDelete() && (await wholeRegister())
  if (!laws) return
  const { groups, spare, ends } = findDuplicates(laws)
  if (!groups) return showToast('Không có VB trùng số hiệu', 'success')
  // The question names ten records at most: with 13 spare ones, ten lines and a note of 3 more.
  // `number!` holds because records without a number are never grouped.
  const lines = spare.slice(0, 10).map(({ number, title }) => `- ${number} (${(title || number!).slice(0, 40)})\n`)
  const more = spare.length > 10 ? `... và ${spare.length - 10} VB khác` : ''
  const message =
    `Phát hiện ${groups} số hiệu trùng (${spare.length} bản trùng).\n\n` +
    `Sẽ giữ lại bản có nhiều thông tin nhất, xóa bản còn lại:\n${lines.join('')}${more}\n\nXóa ${spare.length} VB trùng?`
  if (!(await showCustomConfirm({ message, icon: '🧹', confirmText: 'Xóa văn bản trùng', danger: true }))) return
  try {
    // What a spare record knows of the law's end goes to the kept one before anything is deleted,
    // as it would be lost with the spare. The batch is written whole or not at all, and if it
    // fails no record is deleted.
    const batch = writeBatch(db)
    for (const { id, end } of ends) batch.update(doc(db, LEGAL_DOCUMENTS, id), { ...end, updatedAt: serverTimestamp() })
    if (ends.length) await batch.commit()
  } catch (error) {
    console.error(error)
    return showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
  const deleted = await deleteAll('Xóa VB trùng...', spare)
  showToast(`Đã xóa ${deleted} VB trùng`, 'success')
  await loadLegalDocs(true)
}

export async function deleteIncompleteDocs() {
  const laws = mayDelete() && (await wholeRegister())
  if (!laws) return
  const lists = findIncomplete(laws)
  // The first three lists may overlap. A law without title and office counts in `a` and `b` but
  // once in `d`, so `d` can be less than their sum, and `d` at zero means the others are empty
  // too.
  const [a, b, c, d] = lists.map(({ length }) => length)
  if (!d) return showToast('Tất cả VB đều đầy đủ thông tin!', 'info')
  const text =
    `CHỌN VB CẦN XÓA:\n\n1. Thiếu TÊN (${a} VB) - chỉ có số hiệu\n2. Thiếu CƠ QUAN ban hành (${b} VB)\n` +
    `3. Thiếu NGÀY ban hành + hiệu lực (${c} VB)\n4. TẤT CẢ VB thiếu bất kỳ trường nào (${d} VB)\n\n` +
    'Nhập số (1-4) hoặc nhấn Cancel:'
  const answer = await askReason('🧹 Xóa văn bản thiếu thông tin', {
    text,
    label: 'Số',
    yes: 'Tiếp tục',
    optional: true,
  })
  if (!answer) return
  // "1" becomes 0, the place in both `LACKS` and `lists`, which share one order. Blanks around the
  // digit are dropped, while "5" or "12" gives -1.
  const chosen = ['1', '2', '3', '4'].indexOf(answer.trim())
  if (chosen < 0) return showToast('Lựa chọn không hợp lệ', 'warning')
  const label = LACKS[chosen]!
  const list = lists[chosen]!
  // The chosen list can be empty although another one is not, since only the last was tested
  // above.
  if (!list.length) return showToast(`Không có VB nào ${label}`, 'info')
  // Every record to be deleted is named here, without the limit of ten that the duplicates have.
  const message =
    `Sẽ xóa ${list.length} VB ${label}:\n\n${list.map(incompleteLine).join('\n')}\n\n` +
    '⚠ KHÔNG xóa VB đầy đủ thông tin nhưng chưa có nội dung toàn văn.\n\nXác nhận xóa?'
  if (!(await showCustomConfirm({ message, icon: '🧹', confirmText: 'Xóa văn bản', danger: true }))) return
  const deleted = await deleteAll(`Đang xóa ${list.length} VB...`, list)
  // Both numbers are shown, because single deletions may have failed.
  showToast(`Đã xóa ${deleted}/${list.length} VB ${label}`, 'success')
  await loadLegalDocs(true)
}

export async function seedLegalDocs() {
  // The sample laws are imported inside the function handed over, so they load only when it is
  // called.
  const added = await addSamples(LEGAL_DOCUMENTS, async () => (await import('./sample-laws')).SAMPLE_LAWS)
  // The reload is not awaited, so the caller goes on before the list is fresh.
  if (added) void loadLegalDocs(true)
}
