// The laboratory's trash, and the log of what people did to its records.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const TRASH_COLLECTION = '_trash'
/** From the deletion to the day from which an entry may be cleared away; until then, and after it, it can be restored. */
export const TRASH_RETENTION_DAYS = 30

/** A record as it was when it was deleted. */
export interface TrashEntry {
  id: string
  originalCollection: string
  originalId: string
  originalData: Record<string, unknown>
  label: string
  deletedAt?: StoredDate
  deletedBy: string | null
  deletedByName: string
  expiresAt?: StoredDate
}

export const TRASH_FIELDS: Declaration<TrashEntry> = {
  name: TRASH_COLLECTION,
  holds: {},
  maps: ['originalData'],
  others: 'text',
}

/** Not `qualityAuditLog`, which holds the changes of test values. */
export const AUDIT_LOG_COLLECTION = 'qualityActionLog'

export interface LabAction {
  action: string
  collection: string
  docId: string
  /** ISO text of the device's clock. */
  timestamp: string
  userId: string | null
  userName: string
  reason: string
  metadata: Record<string, unknown> | null
  /** The record's last state; only where it was deleted for good. */
  snapshot?: Record<string, unknown>
}
export const ACTIONS_FIELDS: Declaration<LabAction> = {
  name: AUDIT_LOG_COLLECTION,
  holds: {},
  maps: ['metadata', 'snapshot'],
  others: 'text',
}
