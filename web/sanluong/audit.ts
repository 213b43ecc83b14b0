// The page's audit log. An entry that cannot be written never disturbs what it tells of.
import { AUDIT_LOG, type AuditEntry } from '#records/audit-log'
import { addDoc, collection, db, serverTimestamp } from '#utils/db'
import { deviceText } from '#utils/device-store'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

export function auditEntry(action: string, detail: object = {}): Omit<AuditEntry, 'at'> & { at: unknown } {
  return {
    action,
    detail: detail as Record<string, unknown>,
    by: me.id,
    byName: me.name,
    at: serverTimestamp(),
  }
}

export async function slAudit(action: string, detail?: object) {
  try {
    await addDoc.later(collection(db, AUDIT_LOG), auditEntry(action, detail))
  } catch (error) {
    if (deviceText('debug')) console.warn('[audit]', action, error)
  }
}

publish({ slAudit })
