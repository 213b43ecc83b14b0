// The traceability change log. Writing an entry never stands in the way of the change that it tells of.
import { AUDIT_LOG } from '#records/traceability'
import { addDoc, collection, db } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { type AuditAction, auditEntry } from './audit-entry'
import type {} from './page'

function whoIsHere() {
  const user = me.record
  return {
    userId: FirestoreService.getCurrentUserId() || user?.id || '',
    userName: me.name,
    userEmail: FirestoreService.getCurrentUserEmail() || user?.email || '',
    mode: modules.eudrMode ?? '',
    byPartner: !!modules.eudrIsPartner,
    partnerId: modules.eudrPartnerId ?? '',
  }
}

export const EudrAudit = {
  /**
   * `before`: the stored record; `after`: all of a new one, or the fields that an update wrote. Always resolves, and
   * nobody waits for it.
   */
  async log(action: AuditAction, name: string, docId: string, before: object | null, after: object | null) {
    try {
      const what = { action, collection: name, docId: docId || '' }
      const entry = auditEntry(what, whoIsHere(), before, after, rightNow())
      const saving = addDoc.later(collection(db, AUDIT_LOG), { ...entry, at: FirestoreService.serverTimestamp() })
      await saving.catch((error: { code?: string }) => console.warn('[EudrAudit] log failed:', error.code))
    } catch (error) {
      console.warn('[EudrAudit] log error:', (error as Error).message)
    }
  },
  /** Loads the newest entries and draws the list. */
  reload: async () => (await import('./audit-tab')).open(),
  /** Draws the loaded entries through the filters as they are now. */
  render: async () => (await import('#components/screens')).redraw(),
}

publish({ EudrAudit })
declare module '#utils/modules' {
  interface Modules {
    EudrAudit: typeof EudrAudit
  }
}
