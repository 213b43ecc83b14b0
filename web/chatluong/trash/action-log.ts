// Who did what to the laboratory's records. An entry that tells of a write goes into the same batch, so that the log
// holds only what happened: `logWith(batch, 'submit', TESTS_SVR, id, { metadata: { indicator } })`.
import { AUDIT_LOG_COLLECTION, type LabAction } from '#records/lab-trash'
import { thisMoment } from '#utils/dates'
import { collection, db, doc, setDoc, type Transaction, type WriteBatch } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

export interface ActionDetails {
  reason?: string
  metadata?: Record<string, unknown> | null
  /** Kept with `permanent_delete` only. */
  snapshot?: Record<string, unknown> | null
}

/** Who acts, as records name the person. */
export const actor = () => ({ id: me.id || null, name: me.name || 'Unknown' })

function entryOf(action: string, name: string, docId: unknown, details: ActionDetails = {}): LabAction {
  const { reason = '', metadata = null, snapshot } = details
  const { id, name: who } = actor()
  return {
    action,
    collection: name,
    docId: String(docId ?? ''),
    timestamp: thisMoment().toISOString(),
    userId: id,
    userName: who,
    reason,
    metadata,
    ...(action === 'permanent_delete' && snapshot && { snapshot }),
  }
}

type Target = Pick<WriteBatch, 'set'> | Pick<Transaction, 'set'>

export function logWith(target: Target, action: string, name: string, docId: unknown, details?: ActionDetails) {
  ;(target as WriteBatch).set(doc(collection(db, AUDIT_LOG_COLLECTION)), entryOf(action, name, docId, details))
}

/** For what is no write of one's own. Never fails and waits for no network: the entry is sent when there is one. */
export async function logAuditAction(action: string, name: string, docId?: unknown, details?: ActionDetails) {
  const entry = entryOf(action, name, docId, details)
  setDoc
    .later(doc(collection(db, AUDIT_LOG_COLLECTION)), entry)
    .catch((error: Error) => console.warn('[Audit] Log failed (offline ok):', error.message))
  return entry
}

publish({ logAuditAction })
