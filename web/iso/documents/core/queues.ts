// Which documents are on their way, and whose turn it is.
import type { IsoDocument } from '#records/iso-documents'
import { type Actor, isDrafter } from './workflow'

const onTheWay = new Set(['draft', 'review', 'approved', 'rejected'])
export const getAllInWorkflow = (docs: readonly IsoDocument[]) => docs.filter(({ status = '' }) => onTheWay.has(status))

/** What waits for this person: to review or approve, to finish or to correct. */
export const waitingFor = (docs: readonly IsoDocument[], uid: string) =>
  docs.filter(
    (doc) =>
      ((doc.status === 'review' || doc.status === 'approved') && doc.pendingFor === uid) ||
      ((doc.status === 'draft' || doc.status === 'rejected') && isDrafter(doc, uid)),
  )

/** The documents with which this person has done his part. */
export function getMyProcessed(docs: readonly IsoDocument[], { uid, isAdmin }: Actor) {
  if (isAdmin) return docs.filter(({ status }) => status === 'active')
  return docs.filter((doc) => {
    const { status, pendingFor, reviewerUid, approverUid } = doc
    if (!isDrafter(doc, uid) && reviewerUid !== uid && approverUid !== uid) return false
    if (status === 'active') return true
    if (pendingFor === uid) return false
    return (status === 'approved' && reviewerUid === uid) || (status === 'review' && isDrafter(doc, uid))
  })
}
