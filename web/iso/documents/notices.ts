// Tells the next person that a document waits, or the drafter that it has been issued.
import { getPersonName } from '#iso/names'
import { ISO_APP } from '#iso/core/roles'
import { me } from '#iso/page'
import { drafterOf } from '#iso/documents/core/workflow'
import { type IsoDocument, NOTIFICATIONS } from '#records/iso-documents'
import { addDoc, collection, db, serverTimestamp } from '#utils/db'

const texts = {
  submit: ['👀 ISO: Tài liệu chờ bạn xem xét', 'gửi bởi', 'đã ký số bởi'],
  review_pass: ['✅ ISO: Tài liệu chờ bạn phê duyệt', 'đã xác nhận xem xét bởi', 'đã ký xác nhận xem xét bởi'],
  approve: ['🎉 ISO: Tài liệu đã được ban hành', 'ban hành bởi', 'đã ký số ban hành bởi'],
  taken_back: ['↩️ ISO: Tài liệu không còn chờ bạn', 'rút lại bởi', ''],
  back: ['↩️ ISO: Tài liệu bị trả về', 'trả về bởi', ''],
} as const

/** A notice that cannot be stored is no reason to take the step back. */
export async function notifyNext(
  what: keyof typeof texts,
  document: IsoDocument,
  to = drafterOf(document),
  signed = false,
) {
  if (!to) return
  const [title, plain, withSignature] = texts[what]
  const { id, docCode = '', title: name = '' } = document
  try {
    await addDoc(collection(db, NOTIFICATIONS), {
      targetIds: [to],
      title,
      content: `${docCode} — ${name} (${signed ? withSignature : plain} ${getPersonName(me())})`,
      relatedAppId: ISO_APP,
      relatedDocId: id,
      createdAt: serverTimestamp(),
      createdBy: me(),
      type: 'iso_workflow',
    })
  } catch (error) {
    console.error('[notice]', error)
  }
}
