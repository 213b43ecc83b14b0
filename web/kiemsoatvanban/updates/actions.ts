// Changes of a record that follow from a difference between the register and the law. Each answers whether it was made.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { formatDateVN } from '#kiemsoatvanban/core/format'
import {
  accumulateAmendedBy,
  extractParentDocNumbers,
  hasDay,
  numbersIn,
  statusName,
} from '#kiemsoatvanban/register/core/law'
import { lawById, lawByNumber, loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import { CLEARED, LEGAL_DOCUMENTS, type LegalDocument, type LegalStatus } from '#records/legal-documents'
import { db, deleteField, doc, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { today } from '#utils/dates'
import { documentId } from '#utils/text'
import { replacementResults, updates } from './state'

/** What the AI found to replace another law. */
export interface Replacement {
  number: string
  title?: string
  effectiveDate?: string
}

/**
 * The reference alone reads nothing, so it also serves for a record that does not exist yet.
 */
const at = (id: string) => doc(db, LEGAL_DOCUMENTS, id)

/**
 * Reads through the transaction rather than from the loaded register, so a record deleted by
 * someone else in the meantime stops the change with a message that the user can understand.
 */
async function stored(transaction: Transaction, id: string) {
  const law = (await transaction.get(at(id))).data() as LegalDocument | undefined
  if (!law) throw new Error('Văn bản này đã bị xóa khỏi CSDL.')
  return law
}

/** Fails when the law is gone. */
export const writeLaw = (id: string, fields: object) =>
  runTransaction(db, async (transaction) => {
    // The record itself is not needed here; the read is made for its failure when the law is gone.
    // It must come before the update, since a transaction takes no reads after its first write.
    await stored(transaction, id)
    transaction.update(at(id), { ...fields, updatedAt: serverTimestamp() })
  })

/** `run` answers the message of its success, and its kind where it is another one. */
async function act(run: () => Promise<string | readonly [string, 'info']>, failed = 'Lỗi: ') {
  // Asked before `run` starts, so the actions built on this need no check of their own.
  if (!me.writes) return false
  let said: Awaited<ReturnType<typeof run>>
  try {
    said = await run()
  } catch (error) {
    // The toast carries the reason for the user, the console the whole error. `run` also covers
    // reading its input, so text that cannot be parsed ends here too.
    console.error('[register]', error)
    showToast(`${failed}${reasonOf(error)}`, 'error')
    return false
  }
  // Plain text means success. A pair such as ['Đã lưu...', 'info'] is spread into the message and
  // the kind of the toast.
  if (typeof said === 'string') showToast(said, 'success')
  else showToast(...said)
  // The write went to the database, not to the register in memory, which is therefore loaded anew.
  // This stands outside the `try`, so trouble with loading is not reported as a failed write.
  await loadLegalDocs(true)
  return true
}

// ---- the state in force

export async function markAsExpired(docId: string, button?: HTMLButtonElement) {
  // Does not go through `act`: it asks first, and afterwards it adjusts the loaded law instead of
  // loading the whole register again.
  if (!me.writes) return false
  const message = 'Đánh dấu VB này là HẾT HIỆU LỰC?'
  if (!(await showCustomConfirm({ message, icon: '❌', confirmText: 'Đánh dấu' }))) return false
  try {
    await writeLaw(docId, { status: 'expired' })
  } catch (error) {
    console.error('[register]', error)
    showToast('Lỗi cập nhật', 'error')
    return false
  }
  // The button is optional. Where it is given, its row fades and it can't be pressed a second
  // time.
  if (button) {
    button.closest('tr')?.style.setProperty('opacity', '0.4')
    button.textContent = '✅ Đã cập nhật'
    button.disabled = true
  }
  const law = lawById(docId)
  // Without this the redraw below would still show the old status, as nothing is loaded again
  // here.
  if (law) law.status = 'expired'
  showToast('Đã đánh dấu hết hiệu lực', 'success')
  redraw()
  return true
}

/**
 * The day on which the law with this number begins, or '' when the register doesn't have it or
 * `hasDay` turns its date down. Callers can thus test the answer as a plain truth value.
 */
const startOf = (number?: string) => {
  const date = lawByNumber(number)?.effectiveDate ?? ''
  return hasDay(date) ? date : ''
}

/**
 * Empty values are left out rather than written as '', so an update keeps what the record already
 * has. For 'active' the date and the successor are ignored altogether. Example: status 'replaced',
 * no date and a successor that begins on 2025-07-01 give that day as `expiredDate`, together with
 * `replacedBy`.
 */
export const statusFields = (status: LegalStatus, expiredDate = '', replacedBy = '') => {
  if (status === 'active') return { status }
  // A day that is given wins; the start of the successor is looked up only where there is none.
  const end = expiredDate || startOf(replacedBy)
  return { status, ...(end && { expiredDate: end }), ...(replacedBy && { replacedBy }) }
}

export const updateDocStatus = (docId: string, newStatus: LegalStatus, expiredDate?: string, replacedBy?: string) =>
  act(async () => {
    await writeLaw(docId, statusFields(newStatus, expiredDate, replacedBy))
    return `Đã cập nhật: ${newStatus === 'active' ? newStatus : statusName(newStatus)}`
  })

/**
 * The status stays 'active' although an end is known. `quickCheck` reports the law as soon as that
 * day has come.
 */
export const upcomingFields = (expiredDate = '', replacedBy = '') => ({
  status: 'active',
  ...(expiredDate && { expiredDate }),
  ...(replacedBy && { replacedBy }),
})

/** It stays in force until then. */
export const markUpcomingExpiry = (docId: string, expiredDate = '', replacedByNum = '') =>
  act(async () => {
    await writeLaw(docId, upcomingFields(expiredDate, replacedByNum))
    return `Ghi nhận: Sắp hết hiệu lực từ ${expiredDate && formatDateVN(expiredDate)}`
  })

/**
 * Date and successor have to go together with the status: `quickCheck` would report an active law
 * with a past `expiredDate` as expired again.
 */
export const restoredFields = () => ({ status: 'active', expiredDate: deleteField(), replacedBy: deleteField() })

export const restoreDocStatus = (docId: string) =>
  act(async () => {
    await writeLaw(docId, restoredFields())
    return 'Đã khôi phục: Còn hiệu lực'
  })

/** The results draw their banner from the register. */
export const restoreDocStatusAndRefreshBanner = restoreDocStatus

/**
 * Leaves status and successor alone. An active law that still has a successor is then reported by
 * `quickCheck` as lacking its date.
 */
export const clearExpiredDate = (docId: string) =>
  act(async () => {
    await writeLaw(docId, { expiredDate: deleteField() })
    return 'Đã xóa ngày hết hiệu lực'
  })

/**
 * Serves twice: for the words of the message, and as the list of fields that `clearDocField` may
 * touch.
 */
const names: Record<string, string> = { replacedBy: 'thay thế', amendedBy: 'sửa đổi' }

/** A wrong entry is marked, not removed: else it would be derived again from the summary or the related documents. */
export async function clearDocField(docId: string, fieldName: string) {
  // Own keys only, so inherited names such as 'toString' are refused like unknown ones, before
  // anything is written.
  if (!Object.hasOwn(names, fieldName)) return false
  return act(async () => {
    // The notes are emptied along with `amendedBy`, as `writeAmendment` fills both with the same
    // numbers.
    await writeLaw(docId, { [fieldName]: CLEARED, ...(fieldName === 'amendedBy' && { amendmentNotes: [] }) })
    return `Đã xóa thông tin ${names[fieldName]}`
  })
}

// ---- replacements

/** It ends on the day on which the new one begins. */
const replacedFields = (number: string, from = '') => ({
  replacedBy: number,
  ...(hasDay(from) && { expiredDate: from, ...(from <= today() && { status: 'expired' }) }),
})

export const saveReplacementInfo = (docId: string, replacedByNumber: string) =>
  act(async () => {
    // The start of the successor becomes the end of this law. If today is 2026-01-10, a start on
    // 2025-07-01 writes that day and 'expired'; one on 2026-07-01 writes the day and leaves the
    // status; an unknown start writes `replacedBy` alone.
    await writeLaw(docId, replacedFields(replacedByNumber, startOf(replacedByNumber)))
    return `Đã lưu: thay thế bởi ${replacedByNumber}`
  })

/** The replacement also as JSON text. Both records are written, or none. */
export const saveAndAddReplacement = (docId: string, given: Replacement | string) =>
  act(async () => {
    // Parsed inside `act`, so broken JSON ends in the error toast with nothing written.
    const {
      number,
      title = '',
      effectiveDate = '',
    } = (typeof given === 'string' ? JSON.parse(given) : given) as Replacement
    // The register may hold the law under another id than the one built from its number, so it is
    // searched by number first.
    const listed = !!lawByNumber(number)
    const own = at(documentId(numberKey(number))) // whoever adds it at the same time makes the same record
    const added = await runTransaction(db, async (transaction) => {
      await stored(transaction, docId)
      // Both reads are done before the first write, as a transaction demands. The second is
      // skipped when the loaded register has the law already.
      const known = listed || (await transaction.get(own)).exists()
      const updatedAt = serverTimestamp()
      transaction.update(at(docId), { ...replacedFields(number, effectiveDate), updatedAt })
      const law = { number, title, effectiveDate, status: 'active', type: 'luat' }
      // An existing record is left untouched, so a title found by the AI does not overwrite one
      // that was entered.
      if (!known) transaction.set(own, { ...law, createdAt: serverTimestamp(), updatedAt })
      return !known
    })
    if (added) return `Đã lưu + thêm VB ${number} vào CSDL`
    return [`Đã lưu. VB ${number} đã có trong CSDL`, 'info'] as const
  })

export async function saveAllReplacements() {
  // A copy, because a new search empties the shared array in place, which could happen while the
  // question is open.
  const results = [...replacementResults]
  if (!results.length || !me.writes) return
  const message = `Lưu thông tin VB thay thế cho ${results.length} văn bản?`
  if (!(await showCustomConfirm({ message, icon: '💾', confirmText: 'Lưu tất cả' }))) return
  const saved = await withProgress('Đang lưu...', async () => {
    let count = 0
    for (const { _doc, replacement } of results) {
      // Entries without an id or a number are passed over but stay in the total: 5 results with
      // one such entry end as 4/5 at best.
      if (!_doc.id || !replacement.number) continue
      // Caught for each law, so one failure doesn't stop the rest. Laws are written one by one,
      // not all or none.
      try {
        await writeLaw(_doc.id, replacedFields(replacement.number, replacement.effectiveDate))
        // Noted only after the write has succeeded.
        updates.done.add(`${_doc.id}:replacement`)
        count++
      } catch (error) {
        console.error('Save replacement error:', error)
      }
    }
    return count
  })
  showToast(`Đã lưu ${saved}/${results.length} VB thay thế`, saved ? 'success' : 'error')
  await loadLegalDocs(true)
}

// ---- amendments

const amendedBy = (law: LegalDocument) => (law.amendedBy === CLEARED ? '' : (law.amendedBy ?? ''))

/**
 * Notes who amends a law. What it amends itself is amended by them, too, as far as their titles say so. From the stored
 * records, all at once; answers the numbers of the parents that changed.
 */
export const writeAmendment = (docId: string, amendedByNumber: string) =>
  runTransaction(db, async (transaction) => {
    // The text may name several amending laws, so it is taken apart into single numbers.
    const numbers = numbersIn(amendedByNumber)
    const law = await stored(transaction, docId)
    const notes = law.amendmentNotes ?? []
    // By id, so a parent that the title cites twice is written once. Only parents whose list
    // really changes get in.
    const parents = new Map<string, { number: string; amendedBy: string }>()
    for (const named of extractParentDocNumbers(law.title)) {
      // The loaded register serves just to find the id; the list of amendments to extend comes
      // from the stored record.
      const id = lawByNumber(named)?.id
      // Left out are laws that the register lacks, the law itself and a parent that is noted
      // already.
      if (!id || id === docId || parents.has(id)) continue
      const parent = (await transaction.get(at(id))).data() as LegalDocument | undefined
      if (!parent) continue
      const key = numberKey(named)
      // Of the amending laws, those whose own title names this parent too. If B amends A and C now
      // amends B, then A is noted as amended by B, and by C only when the title of C names A.
      const amending = numbers.filter((number) =>
        extractParentDocNumbers(lawByNumber(number)?.title).some((other) => numberKey(other) === key),
      )
      const list = accumulateAmendedBy({ amendedBy: amendedBy(parent) }, [law.number, ...amending])
      if (list !== amendedBy(parent)) parents.set(id, { number: parent.number ?? named, amendedBy: list })
    }
    // From here on there are only writes; the reads of all parents had to come before.
    const updatedAt = serverTimestamp()
    transaction.update(at(docId), {
      amendmentNotes: [
        ...notes,
        ...numbers.filter((number, place) => !notes.includes(number) && numbers.indexOf(number) === place),
      ],
      amendedBy: accumulateAmendedBy({ amendedBy: amendedBy(law) }, amendedByNumber),
      updatedAt,
    })
    // Written in the same transaction as the law, so it and its parents can't end up with only
    // part of the amendment.
    for (const [id, parent] of parents) transaction.update(at(id), { amendedBy: parent.amendedBy, updatedAt })
    return { number: law.number, parents: [...parents.values()].map(({ number }) => number) }
  })

export const noteAmendment = (docId: string, amendedByNumber: string) =>
  act(async () => {
    const { number, parents } = await writeAmendment(docId, amendedByNumber)
    // The parents are named in the message because the user chose only the one law and would not
    // expect others to change.
    const passedOn = parents.length ? `. Cập nhật luôn VB gốc: ${parents.join(', ')}` : ''
    return `Đã ghi nhận: ${number} được sửa đổi bởi ${amendedByNumber}${passedOn}`
  })
