// Deleting in the laboratory. Most records go into the trash, from which they come back as they were; samples and their
// tracking are marked as deleted and stay where they are, for history and audits; settings can be archived.
import { SAMPLES, SAMPLING_TRACKING, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { CellEdit } from '#records/laboratory-audit'
import type { TestSheet } from '#records/laboratory-sheets'
import { TRASH_COLLECTION, TRASH_RETENTION_DAYS, type TrashEntry } from '#records/lab-trash'
import {
  collection,
  db,
  deleteField,
  doc,
  type DocumentSnapshot,
  runTransaction,
  serverTimestamp,
  Timestamp,
  type Transaction,
  writeBatch,
} from '#utils/db'
import { me } from '#utils/me'
import { later, publish } from '#utils/modules'
import { actor, logWith } from './action-log'
import { editsOf } from '#chatluong/sheets/core/edits'
import { thisMoment } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'
import { trashLabel } from './trash-labels'
import { logReadingChanges, type CellReasons } from './trash-reasons'

const markedInPlace: readonly string[] = [SAMPLES, SAMPLING_TRACKING]
/** Are records of this collection deleted in place? Then `softDeleteOperational` is their way. */
export const isTier1 = (name: string) => markedInPlace.includes(name)

interface Labelled {
  /** Names the record in the trash; else its collection does. */
  label?: string
}
interface Reasoned {
  reason?: string
}

const expiry = () => Timestamp.fromMillis(rightNow() + TRASH_RETENTION_DAYS * 86_400_000)

/** Keeps the record as the transaction has read it; answers the id of the trash entry. */
export function keepInTrash(transaction: Transaction, record: DocumentSnapshot, label?: string, expiresAt = expiry()) {
  const name = record.ref.parent.path
  const { id: deletedBy, name: deletedByName } = actor()
  const entry = doc(collection(db, TRASH_COLLECTION))
  transaction.set(entry, {
    originalCollection: name,
    originalId: record.id,
    originalData: record.data()!,
    label: label || trashLabel(name),
    deletedAt: serverTimestamp(),
    deletedBy,
    deletedByName,
    expiresAt,
  } satisfies Record<Exclude<keyof TrashEntry, 'id'>, unknown>)
  return entry.id
}

/** All or none; records that are gone already are passed over. */
const move = (
  name: string,
  ids: readonly string[],
  { label, log }: Labelled & { log?: Reasoned },
  expiresAt = expiry(),
) =>
  runTransaction(db, async (transaction) => {
    const read = await Promise.all(ids.map((id) => transaction.get(doc(db, name, id))))
    return read
      .filter((record) => record.exists())
      .map((record) => {
        const trashId = keepInTrash(transaction, record, label, expiresAt)
        transaction.delete(record.ref)
        if (log) logWith(transaction, 'move_to_trash', name, record.id, { ...log, metadata: { trashId } })
        return { trashId, originalData: record.data()! }
      })
  })

async function moveOne(name: string, id: string, options: Parameters<typeof move>[2]) {
  const [moved] = await move(name, [id], options)
  if (!moved) throw new Error('Document không tồn tại')
  return { success: true as const, ...moved }
}

/** Into the trash. Needs the network; fails with what is wrong, and then nothing has changed. */
export const softDelete = (name: string, id: string, { label }: Labelled = {}) => moveOne(name, id, { label })

/** The server judges each long sheet, and everybody waits meanwhile: some milliseconds for one. */
const BATCH_SIZE = 25

/** The same for many: some at a time, so a failure may leave the first ones in the trash. */
export async function softDeleteBatch(name: string, ids?: readonly string[], { label }: Labelled = {}) {
  const all = [...new Set(ids)]
  const expiresAt = expiry()
  let count = 0
  for (let at = 0; at < all.length; at += BATCH_SIZE)
    count += (await move(name, all.slice(at, at + BATCH_SIZE), { label }, expiresAt)).length
  return { success: true as const, count }
}

/** Into the trash, with an entry in the log. */
export async function moveToTrash(name: string, id: string, { label, reason }: Labelled & Reasoned = {}) {
  if (isTier1(name)) throw new Error(`Tier 1 collection ${name} không được moveToTrash. Dùng softDeleteOperational().`)
  return moveOne(name, id, { label, log: { reason } })
}

async function readEntry(transaction: Transaction, trashId: string) {
  const entry = await transaction.get(doc(db, TRASH_COLLECTION, trashId))
  if (!entry.exists()) throw new Error('Bản ghi trong thùng rác không tồn tại')
  return { ref: entry.ref, ...(entry.data() as Omit<TrashEntry, 'id'>) }
}

/** A test sheet would come back over what was measured since: that takes a reason for each value. */
export class Replaces extends Error {
  constructor(
    readonly edits: CellEdit[],
    readonly indicator: string,
    readonly testDate: string,
  ) {
    super(`Phiếu đang dùng có ${edits.length} số liệu mới hơn. Khôi phục riêng mục này để xem và nêu lý do.`)
  }
}

/** Puts a record back. One that has taken its place meanwhile goes into the trash in its turn. */
export const restoreFromTrash = (trashId: string, reasons?: CellReasons) =>
  runTransaction(db, async (transaction) => {
    const { ref, originalCollection, originalId, originalData } = await readEntry(transaction, trashId)
    const inPlace = await transaction.get(doc(db, originalCollection, originalId))
    let trim = {}
    if (inPlace.exists()) {
      if (originalCollection === TESTS_SVR || originalCollection === TESTS_LATEX) {
        const [now, then] = [inPlace.data(), originalData] as TestSheet[]
        const { indicator, testDate, rows = [] } = now!
        const edits = editsOf(rows, then!.rows ?? [], indicator)
        if (edits.length && !reasons) throw new Replaces(edits, indicator, testDate)
        const sheet = { collection: originalCollection, docId: originalId, indicator, testDate }
        logReadingChanges(transaction, sheet, edits, reasons)
        if ((then!.rows?.length ?? 0) < rows.length) trim = { trimReason: `restore-${Date.now()}` }
      }
      keepInTrash(transaction, inPlace)
    }
    transaction.set(inPlace.ref, { ...originalData, ...trim })
    transaction.delete(ref)
    return { success: true as const, collection: originalCollection, id: originalId }
  })

function adminsOnly() {
  if (!me.isAdmin) throw new Error('Chỉ quản trị viên được xóa vĩnh viễn.')
}

/** Ends a record that lies in the trash. For administrators. */
export async function permanentDeleteFromTrash(trashId: string) {
  adminsOnly()
  await runTransaction(db, async (transaction) => {
    const { ref, originalCollection, originalId, label } = await readEntry(transaction, trashId)
    transaction.delete(ref)
    logWith(transaction, 'permanent_delete', originalCollection, originalId, { metadata: { trashId, label } })
  })
}

/** Ends a record where it stands; the log keeps its last state. For administrators, once they have agreed to it. */
export async function permanentDelete(
  name: string,
  id: string,
  { adminApproval, reason }: Reasoned & { adminApproval?: boolean } = {},
) {
  if (adminApproval !== true) throw new Error('permanentDelete requires adminApproval=true')
  adminsOnly()
  return runTransaction(db, async (transaction) => {
    const record = await transaction.get(doc(db, name, id))
    const snapshot = record.data() ?? null
    transaction.delete(record.ref)
    logWith(transaction, 'permanent_delete', name, id, { reason, snapshot })
    return { success: true as const, snapshot }
  })
}

export interface InPlace {
  /** The server has the change. */
  success: boolean
  error: Error | null
}

/** Changes the record and logs it, both or neither. Never fails: the answer tells. */
async function mark(action: string, name: string, id: string, fields: object, reason?: string): Promise<InPlace> {
  try {
    const batch = writeBatch(db)
    batch.update(doc(db, name, id), fields)
    logWith(batch, action, name, id, { reason })
    await batch.commit()
    return { success: true, error: null }
  } catch (error) {
    console.error(`[${action}] ${name}/${id}:`, error)
    return { success: false, error: error as Error }
  }
}

/** Marks a record as deleted; its lists leave it out while it has `deletedAt`. */
export async function softDeleteOperational(name: string, id: string, { reason = '' }: Reasoned = {}) {
  if (!isTier1(name)) console.warn(`[soft_delete] ${name} có thùng rác: dùng softDelete().`)
  const deletedAt = thisMoment().toISOString()
  const { id: deletedBy, name: deletedByName } = actor()
  const fields = { deletedAt, deletedBy, deletedByName, deleteReason: reason }
  return { deletedAt, ...(await mark('soft_delete', name, id, fields, reason)) }
}

export function restoreOperational(name: string, id: string, { reason }: Reasoned = {}) {
  const gone = deleteField()
  const marks = { deletedAt: gone, deletedBy: gone, deletedByName: gone, deleteReason: gone }
  const restored = { restoredAt: thisMoment().toISOString(), restoredBy: actor().id }
  return mark('restore', name, id, { ...marks, ...restored }, reason)
}

export async function archiveConfig(name: string, id: string, { reason }: Reasoned = {}) {
  const archivedAt = thisMoment().toISOString()
  return {
    archivedAt,
    ...(await mark('archive', name, id, { archived: true, archivedAt, archivedBy: actor().id }, reason)),
  }
}

export function unarchiveConfig(name: string, id: string, { reason }: Reasoned = {}) {
  const gone = deleteField()
  return mark('unarchive', name, id, { archived: gone, archivedAt: gone, archivedBy: gone }, reason)
}

publish({
  isTier1,
  softDelete,
  softDeleteBatch,
  moveToTrash,
  restoreFromTrash,
  permanentDeleteFromTrash,
  permanentDelete,
  softDeleteOperational,
  restoreOperational,
  archiveConfig,
  unarchiveConfig,
})
publish(later(() => import('./trash-migration'), 'migrateTrashToTier1'))
declare module '#utils/modules' {
  interface Modules {
    softDelete: typeof softDelete
  }
}
