// Tells the next person that a document waits, or the drafter that it has been issued.
import { getPersonName } from '#iso/names'
import { ISO_APP } from '#iso/core/roles'
import { drafterOf } from '#iso/documents/core/workflow'
import { type IsoDocument, NOTIFICATIONS } from '#records/iso-documents'
import { addDoc, collection, db, serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { noticeText, type Told } from './core/notice-texts'

/** A notice that cannot be stored is no reason to take the step back. */
export async function notifyNext(what: Told, document: IsoDocument, to = drafterOf(document), signed = false) {
  if (!to) return
  try {
    await addDoc(collection(db, NOTIFICATIONS), {
      targetIds: [to],
      ...noticeText(what, document, getPersonName(me.id), signed),
      relatedAppId: ISO_APP,
      relatedDocId: document.id,
      createdAt: serverTimestamp(),
      createdBy: me.id,
      type: 'iso_workflow',
    })
  } catch (error) {
    console.error('[notice]', error)
  }
}
