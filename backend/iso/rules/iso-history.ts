// What is told of controlled documents: their earlier versions and history, notices, and who has read them. Added to by who has
// a part in the document, in his own name.
import { isDeepStrictEqual } from 'node:util'
import { ackIdOf } from '#iso/documents/core/reading'
import { signatureOf } from '#iso/documents/core/signatures'
import { drafterOf, mayAddHistory, mayDelete, mayTake } from '#iso/documents/core/workflow'
import {
  ISO_DOCUMENTS,
  ISO_READ_ACKS,
  ISO_STEPS,
  ISO_VERSIONS,
  type IsoDocument,
  type IsoStep,
  type IsoVersion,
  NOTIFICATIONS,
  type Notice,
  type ReadAck,
} from '#records/iso-documents'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues, isAdmin, staff } from '#backend/rules/people'
import { isIsoAdmin, isIsoOwner, seesAll, uidOf, wasInForce } from './iso'
import { isoDocument, isNow, isOwnName, namesOwnFiles } from './iso-traces'

/** Who has, or had, a part in this document. */
function takesPart(ask: Ask, doc: IsoDocument | null) {
  const uid = uidOf(ask)
  if (!doc) return false
  const people = [drafterOf(doc), doc.owner, doc.reviewerUid, doc.approverUid, doc.pendingFor]
  return people.includes(uid) || mayAddHistory(doc, { uid }, isIsoOwner(ask), staff(ask)?.department)
}

/** A withdrawn signature brings this file back: so it is the one that a signature replaces with this commit. */
function isReplaced(ask: Ask, { parentDocId, pdfPath, pdfUrl, signRole }: IsoVersion) {
  const path = `${ISO_DOCUMENTS}/${parentDocId}`
  const [before, after] = [ask.get(path), ask.after(path)] as (IsoDocument | null)[]
  const [was, is] = [before, after].map((one) => one && signRole && signatureOf(one, signRole))
  const isItsFile = (before?.pdfPath ?? null) === (pdfPath ?? null) && (before?.pdfUrl ?? null) === (pdfUrl ?? null)
  return isItsFile && before?.pdfUrl !== after?.pdfUrl && !!is && !isDeepStrictEqual(was, is)
}

function writesVersion(ask: Ask) {
  if (isIsoAdmin(ask)) return true
  const version = (ask.doc ?? ask.next) as IsoVersion | null
  const parent = isoDocument(ask, version?.parentDocId)
  if (!ask.next)
    return !!parent && mayDelete(parent, { uid: uidOf(ask) }) && !wasInForce(ask.earlier, version!.parentDocId)
  if (ask.doc || !parent || version!.createdBy !== uidOf(ask) || !isNow(version!.createdAt)) return false
  if (version!.isSignatureBackup && !isReplaced(ask, version!)) return false
  if (!namesOwnFiles(ask, version!.parentDocId, version!, [parent])) return false
  const merging = () =>
    ask
      .earlier(ISO_DOCUMENTS, 'revisionOfDocId', '==', version!.parentDocId)
      .some((revision) => mayTake('approve', revision, { uid: uidOf(ask) }))
  return takesPart(ask, parent) || merging()
}

/** Told of only together with the document's way to its next place, which is one of these. */
const DECISIONS: Record<string, readonly (IsoDocument['status'] | undefined)[]> = {
  submit_review: ['review'],
  review_pass: ['approved'],
  review_reject: ['rejected'],
  approve: ['active', 'merged'],
  final_reject: ['rejected'],
  revoke_signature: ['draft', 'review', 'approved'],
  take_back: ['draft', 'review'],
  delete: [undefined],
}

/** What only administrators do. */
const OF_ADMINISTRATORS = [
  'create_active',
  'mark_expired',
  'cascade_revoke',
  'reassign_dept',
  'reassign_owner',
  'restore',
]

/** Does this commit bring the revision into its document? */
function comesIn(ask: Ask, { documentId, revisionId }: IsoStep) {
  const revision = ask.after(`${ISO_DOCUMENTS}/${revisionId}`) as IsoDocument | null
  return isoDocument(ask, revisionId)?.status !== 'merged' && revision?.mergedInto === documentId
}

/** The history is added to by who takes part; a backup that is played back changes nothing of it. */
function writesStep(ask: Ask) {
  const step = ask.next as IsoStep | null
  if (!step) return false
  if (ask.doc) return !changed(ask).length
  if (isAdmin(ask)) return true // a backup brings the entries of others
  // Everybody else tells of what he did himself, just now.
  if (step.fromUid !== uidOf(ask) || !isOwnName(ask, step.fromName) || !isNow(step.timestamp)) return false
  if (isIsoAdmin(ask)) return true
  if (OF_ADMINISTRATORS.includes(step.step)) return false
  const path = `${ISO_DOCUMENTS}/${step.documentId}`
  const parts = [ask.get(path), ask.after(path)]
  const [before, after] = parts.map((doc) => doc?.status as IsoDocument['status'])
  if (step.step in DECISIONS && (before === after || !DECISIONS[step.step]!.includes(after))) return false
  if (step.step === 'hand_over' && parts[0]?.pendingFor === parts[1]?.pendingFor) return false
  if (step.step === 'revision_merged' && !comesIn(ask, step)) return false
  return parts.some((doc) => takesPart(ask, doc as IsoDocument | null))
}

/** Who has a part in a document tells another one of them where it stands. A page goes on when its notice is refused. */
function notifies(ask: Ask) {
  const notice = ask.next as Notice | null
  const doc = isoDocument(ask, notice?.relatedDocId)
  if (ask.doc || !notice || !doc) return false
  const steps = ask.earlier(ISO_STEPS, 'documentId', '==', notice.relatedDocId) as Partial<IsoStep>[]
  return (
    notice.createdBy === uidOf(ask) &&
    notice.targetIds?.length === 1 &&
    [drafterOf(doc), doc.reviewerUid, ...steps.map(({ toUid }) => toUid)].includes(notice.targetIds[0]) &&
    (isIsoAdmin(ask) || takesPart(ask, doc))
  )
}

/** In the reader's own name, of the revision that is in force. */
function acknowledges(ask: Ask) {
  const ack = ask.next as ReadAck | null
  if (!ack) return false
  if (isAdmin(ask) || (ask.doc && !changed(ask).length)) return true // a backup that is played back
  const doc = isoDocument(ask, ack.documentId)
  return (
    ack.userId === uidOf(ask) &&
    isOwnName(ask, ack.userName) &&
    isNow(ack.readAt) &&
    doc?.status === 'active' &&
    String(ack.version) === String(doc.currentVersion || 0) &&
    ask.id === ackIdOf(ack)
  )
}

export const rules: Rules = {
  [ISO_VERSIONS]: { read: colleagues, write: writesVersion },
  [ISO_STEPS]: { read: colleagues, write: writesStep },
  [ISO_READ_ACKS]: {
    read: (ask) => seesAll(ask) || isIsoOwner(ask) || ask.doc?.userId === uidOf(ask),
    write: acknowledges,
  },
  [NOTIFICATIONS]: {
    read: (ask) => ((ask.doc as Notice | null)?.targetIds ?? []).includes(uidOf(ask)),
    write: notifies,
  },
}
