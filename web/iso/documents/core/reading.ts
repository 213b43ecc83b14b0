// Who must read a document in force, and who has.
import type { IsoDocument, ReadAck } from '#records/iso-documents'
import { documentId } from '#utils/text'

type Doc = Partial<IsoDocument>

/** Each revision is read anew. */
export const revisionRead = ({ currentVersion }: Doc) => currentVersion || '0'
/** People write revisions as "01/2026", too. */
export const ackIdOf = ({ documentId: id, userId, version }: ReadAck) => documentId(`${id}_${userId}_v${version}`)
export const ackId = (doc: IsoDocument, uid: string) =>
  ackIdOf({ documentId: doc.id, userId: uid, version: revisionRead(doc) })

export function mustRead(doc: Doc | undefined, department = ''): boolean {
  if (doc?.status !== 'active') return false
  if (doc.distributionMode === 'all') return true
  return doc.distributionMode === 'departments' && !!department && !!doc.distributionDepts?.includes(department)
}

export const hasRead = (acks: readonly ReadAck[], id: string, uid: string, version: string | number) =>
  acks.some((ack) => ack.documentId === id && ack.userId === uid && String(ack.version) === String(version))

/** Of those who must; undefined when nobody must. */
export function readShare(
  doc: IsoDocument,
  people: readonly { id: string; department?: string }[],
  acks: readonly ReadAck[],
) {
  const readers = people.filter(({ department }) => mustRead(doc, department))
  if (!readers.length) return undefined
  const ids = new Set(
    acks
      .filter((ack) => ack.documentId === doc.id && String(ack.version) === revisionRead(doc))
      .map(({ userId }) => userId),
  )
  const missing = readers.filter(({ id }) => !ids.has(id))
  return {
    percent: Math.round(((readers.length - missing.length) * 100) / readers.length),
    count: readers.length,
    missing,
  }
}
