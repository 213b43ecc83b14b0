// The change log of the factory page. Writing an entry never stands in the way of the change that it tells of.
import { type AuditAction, auditEntry } from '#eudr/audit-entry'
import { FACTORY_AUDIT } from '#records/factory-rights'
import { addDoc, collection, db, serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'

/** `after`: all of a new record, the fields that an update wrote, or a note on a deletion. */
export async function logChange(
  action: AuditAction,
  name: string,
  docId: string,
  before?: object | null,
  after?: object | null,
) {
  try {
    const { id: userId = '', email: userEmail = '' } = me.record ?? {}
    const who = { userId, userName: me.name, userEmail, mode: '', byPartner: false, partnerId: '' }
    const entry = auditEntry({ action, collection: name, docId }, who, before ?? null, after ?? null, rightNow())
    const note = (after as { note?: unknown } | null | undefined)?.note
    await addDoc.later(collection(db, FACTORY_AUDIT), {
      ...entry,
      factory: entry.factory || modules.currentFactory || '',
      ...(action === 'delete' && typeof note === 'string' ? { note } : {}),
      at: serverTimestamp(),
    })
  } catch (error) {
    console.warn('[sanxuat] audit:', (error as Error).message)
  }
}

publish({ _audit: logChange })
