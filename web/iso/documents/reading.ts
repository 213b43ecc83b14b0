// People confirm that they have read and understood the documents in force.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { getPersonName, unitsOf } from '#iso/names'
import { allDepartments, allDocs, allPersonnel, allReadAcks, docOf, loaded, readAcks, whenAllListed } from '#iso/page'
import { ISO_READ_ACKS, type IsoDocument } from '#records/iso-documents'
import { canAct } from '#records/personnel'
import { inBatches } from '#utils/documents/batches'
import { db, doc, serverTimestamp } from '#utils/db'
import { networkIsAway } from '#utils/network'
import { publish } from '#utils/modules'
import { cachedResult } from '#utils/lists/reckoned'
import { ackId, hasRead, mustRead, readShare, revisionRead } from './core/reading'

const _userNeedsToRead = (document: IsoDocument | undefined, _uid: string, department: string | undefined) =>
  mustRead(document, unitsOf(department))
const _hasUserRead = (id: string, uid: string, version: string | number) => hasRead(allReadAcks, id, uid, version)

/** Before that everything would seem unread, and a second confirmation would take the time of the first. */
const knowsOwn = () => loaded.has('acks') || (!readAcks.full && networkIsAway())

export const isUnread = (document: IsoDocument) =>
  me.writes &&
  knowsOwn() &&
  mustRead(document, unitsOf(me.record?.department)) &&
  !_hasUserRead(document.id, me.id, revisionRead(document))
/** Over all documents and everybody's confirmations: once for the bell, the tabs and what they show. */
export const unreadDocs = cachedResult(
  [allDocs, allReadAcks, allDepartments],
  () => [me.id, me.record?.department, !me.writes, knowsOwn()],
  () => {
    if (!me.writes || !knowsOwn()) return []
    const read = new Set(allReadAcks.filter(({ userId }) => userId === me.id).map(({ id }) => id))
    const units = unitsOf(me.record?.department)
    return allDocs.filter((document) => mustRead(document, units) && !read.has(ackId(document, me.id)))
  },
)

const readers = () => allPersonnel.filter(canAct).map((one) => ({ ...one, units: unitsOf(one.department) }))
/** The share of the readers, for whoever sees everybody's confirmations. */
export const sharesOf = (document: IsoDocument) =>
  readAcks.full ? readShare(document, readers(), allReadAcks) : undefined
/** The same over all documents, in one pass through the confirmations. */
export function allShares() {
  const people = readers()
  const acks = new Map<string, typeof allReadAcks>()
  for (const ack of readAcks.full ? allReadAcks : []) {
    const own = acks.get(ack.documentId)
    if (own) own.push(ack)
    else acks.set(ack.documentId, [ack])
  }
  return (document: IsoDocument) =>
    readAcks.full ? readShare(document, people, acks.get(document.id) ?? []) : undefined
}
const _docReadPct = (document: IsoDocument) => {
  const share = sharesOf(document)
  return share ? `${share.percent}%` : ''
}

const store = (documents: readonly IsoDocument[]) =>
  inBatches(db, documents, (batch, document) =>
    batch.set(doc(db, ISO_READ_ACKS, ackId(document, me.id)), {
      documentId: document.id,
      docCode: document.docCode ?? '',
      version: revisionRead(document),
      userId: me.id,
      userName: getPersonName(me.id),
      department: me.record?.department ?? '',
      readAt: serverTimestamp(),
    }),
  )

export async function ackReadDocument(id: string) {
  const before = docOf(id)
  await whenAllListed() // the device's copy may show an earlier revision
  const document = docOf(id)
  if (!before || !document) return
  const version = revisionRead(document)
  if (version !== revisionRead(before))
    return showToast(`Tài liệu vừa có lần soát xét ${version}. Đọc bản mới rồi xác nhận.`, 'warning')
  try {
    await store([document])
    showToast('✅ Đã ghi nhận: bạn đã đọc và hiểu tài liệu', 'success')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

export async function ackReadAll() {
  const shown = new Set(unreadDocs().map((document) => ackId(document, me.id)))
  await whenAllListed()
  const unread = unreadDocs()
  if (!unread.length) return showToast('Không còn tài liệu nào cần xác nhận', 'info')
  // What was issued or revised since the list was drawn nobody has read yet.
  const documents = unread.filter((document) => shown.has(ackId(document, me.id)))
  const news = unread.length - documents.length
  if (news) showToast(`${news} tài liệu vừa ban hành hoặc soát xét: đọc rồi xác nhận sau.`, 'warning')
  if (!documents.length) return
  const title = `Xác nhận bạn ĐÃ ĐỌC VÀ HIỂU ${documents.length} tài liệu đang chờ?`
  const text = 'Đây là bằng chứng đào tạo/phổ biến tài liệu — chỉ bấm khi thực sự đã đọc.'
  if (!(await ask({ title, text }))) return
  try {
    const count = await store(documents)
    showToast(`✅ Đã ghi nhận đọc ${count} tài liệu`, 'success')
  } catch (error) {
    showToast(`Lỗi ghi nhận: ${reasonOf(error)}`, 'error')
  }
}

publish({ _userNeedsToRead, _hasUserRead, ackReadDocument, ackReadAll, _docReadPct })
