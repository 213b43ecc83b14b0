// For an administrator at the console: samples that were moved into the trash go back to where deleted samples belong.
//   await migrateTrashToTier1()                    shows what would be done
//   await migrateTrashToTier1({ dryRun: false })
import '#components/dialog'
import { showToast } from '#components/toast'
import { TRASH_COLLECTION, type TrashEntry } from '#records/lab-trash'
import { instantOf, thisMoment } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, runTransaction } from '#utils/db'
import { modules } from '#utils/modules'
import { logWith } from './action-log'
import { isTier1 } from './trash'

const question = (count: number) => `Restore ${count} Tier 1 entries từ _trash về collection gốc với deletedAt?

Thao tác sẽ:
- Set originalData[deletedAt] = trashData.deletedAt
- Re-create document trong collection gốc
- Xóa entry khỏi _trash

Không thể undo dễ dàng. Tiếp tục?`

/**
 * Record, log entry and removal from the trash are committed together or not at all. The content
 * comes from the entry as it was listed; the transaction only makes sure that it still exists, so
 * an entry removed meanwhile is not brought back. The read has to precede the writes, as Firestore
 * demands.
 */
const putBack = (entry: TrashEntry) =>
  runTransaction(db, async (transaction) => {
    const ref = doc(db, TRASH_COLLECTION, entry.id)
    if (!(await transaction.get(ref)).exists()) throw new Error('Bản ghi trong thùng rác không tồn tại')
    const { originalCollection, originalId, originalData, deletedBy, deletedByName, label } = entry
    // The record returns still marked as deleted, with the time of its first deletion; the present
    // moment serves only when that time cannot be read. The marks follow the spread, so they win
    // over fields of the same name in `originalData`.
    transaction.set(doc(db, originalCollection, originalId), {
      ...originalData,
      deletedAt: (instantOf(entry.deletedAt) ?? thisMoment()).toISOString(),
      deletedBy: deletedBy ?? null,
      deletedByName: deletedByName || 'Unknown',
      deleteReason: `[migrated from _trash] ${label ?? ''}`,
    })
    const reason = 'migration: _trash → Tier 1 deletedAt'
    logWith(transaction, 'restore', originalCollection, originalId, { reason, metadata: { trashId: entry.id } })
    transaction.delete(ref)
  })

/**
 * Returns the candidates, or an empty list when the trash is empty or the person declines.
 */
export async function migrateTrashToTier1({ dryRun = true }: { dryRun?: boolean } = {}) {
  const { docs } = await getDocsFromServer(collection(db, TRASH_COLLECTION))
  if (!docs.length) {
    console.warn('✓ Thùng rác trống. Không có gì để migrate.')
    return []
  }
  // The id of the document is set after the spread and wins over a stored field `id`; `putBack`
  // needs it to find the entry.
  const candidates = docs
    .map((one) => ({ ...(one.data() as TrashEntry), id: one.id }))
    .filter(({ originalCollection }) => isTier1(originalCollection))
  console.warn(`${candidates.length} bản ghi Tier 1 trong thùng rác`)
  console.table(
    candidates.map(({ id, originalCollection, originalId, label }) => ({ id, originalCollection, originalId, label })),
  )
  // Only a literal `false` lets the writes begin. Called with nothing, `{}` or `{ dryRun:
  // undefined }`, it just shows the list.
  if (dryRun !== false) {
    console.warn('→ Chạy lại với migrateTrashToTier1({ dryRun: false }) để áp dụng.')
    return candidates
  }
  if (!candidates.length) return candidates
  // Looked up when needed, so `showConfirm` must have been published by then.
  if (!(await modules.showConfirm!(question(candidates.length)))) {
    console.warn('User đã hủy.')
    return []
  }
  let errors = 0
  // One after the other, and a failure is counted without stopping the rest: of 5 candidates with
  // 1 failure, 4 are reported as restored.
  for (const entry of candidates)
    await putBack(entry).catch((error: unknown) => {
      errors++
      console.error(`[migrate] ${entry.id}:`, error)
    })
  const restored = candidates.length - errors
  const total = `Migration: ${restored} restored, ${errors} errors. Reload để thấy data.`
  console.warn(total)
  showToast(total, restored ? 'success' : 'info')
  // Failed ones are included. Their entries stay in the trash, so another run finds them again.
  return candidates
}
