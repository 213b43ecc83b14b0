// Who may take which step with a controlled document, for the page and for the access rules.
import type { IsoDocument } from '#records/iso-documents'
import { REVISED } from './revision'

export type Step = 'submit' | 'review_pass' | 'review_reject' | 'approve' | 'final_reject' | 'take_back' | 'hand_over'
export interface Actor {
  uid: string
  /** An administrator of the management system. */
  isAdmin?: boolean
}
type Doc = Partial<IsoDocument>

export const drafterOf = (doc: Doc) => doc.drafterUid || doc.createdBy || ''
/** Who drafted it, and who entered it, have the same rights. */
export const isDrafter = (doc: Doc, uid: string) => !!uid && (doc.drafterUid === uid || doc.createdBy === uid)

/** Whose turn it is while the document is on its way; '' afterwards. */
export function turnOf(doc: Doc) {
  if (doc.status === 'draft' || doc.status === 'rejected') return drafterOf(doc)
  return doc.status === 'review' || doc.status === 'approved' ? (doc.pendingFor ?? '') : ''
}

/** Who sent a waiting document on. The one that it waits for may be ill, or have left. */
const isSender = (doc: Doc, uid: string) =>
  doc.status === 'review' ? isDrafter(doc, uid) : doc.status === 'approved' && !!uid && doc.reviewerUid === uid

export function mayTake(step: Step, doc: Doc, { uid, isAdmin }: Actor): boolean {
  if (step === 'take_back' || step === 'hand_over') {
    const signature = doc.status === 'review' ? doc.digitalSignatureDrafter : doc.digitalSignatureReviewer
    const waits = doc.status === 'review' || doc.status === 'approved'
    // What was signed comes back with its signature.
    return waits && (!!isAdmin || isSender(doc, uid)) && (step === 'hand_over' || !signature)
  }
  if (step === 'submit')
    return (doc.status === 'draft' || doc.status === 'rejected') && (!!isAdmin || isDrafter(doc, uid))
  const waiting = step === 'review_pass' || step === 'review_reject' ? 'review' : 'approved'
  return doc.status === waiting && !!uid && doc.pendingFor === uid
}

/** One person may draft and review, but nobody approves what he drafted, but for the administrators. */
export const mayApproveFor = (doc: Doc, approver: string, { isAdmin }: Actor) =>
  !!approver && (!!isAdmin || approver !== drafterOf(doc))

/** Who begins a revision of a document in force. `isOwner`: the secretary of the management system. */
export const mayRevise = (doc: Doc, { uid, isAdmin }: Actor, isOwner: boolean) =>
  !!isAdmin || isOwner || (!!uid && doc.owner === uid)

/** Who enters earlier versions into a document's history. */
export const mayAddHistory = (doc: Doc, actor: Actor, isOwner: boolean, department = '') =>
  mayRevise(doc, actor, isOwner) || isDrafter(doc, actor.uid) || (!!department && doc.department === department)

export const mayDelete = (doc: Doc, { uid, isAdmin }: Actor) =>
  !!isAdmin || (doc.status === 'draft' && isDrafter(doc, uid))

/** The drafter corrects what has not been sent or came back; the administrators correct everything. */
export const mayEdit = (doc: Doc, { uid, isAdmin }: Actor) =>
  !!isAdmin || ((doc.status === 'draft' || doc.status === 'rejected') && isDrafter(doc, uid))

/** The official file and the editable one. */
export const VERSION_FILES = [
  'pdfUrl',
  'pdfPath',
  'pdfFileName',
  'pdfSize',
  'softUrl',
  'softPath',
  'softFileName',
  'softFileType',
] as const satisfies (keyof IsoDocument)[]

/** What an approved revision brings to the document that it revises; a field that it lacks leaves that, too. */
export const REVISION_MERGE_FIELDS = [
  ...REVISED,
  'currentVersion',
  'effectiveDate',
  'changeNote',
  ...VERSION_FILES,
  'drafterUid',
  'drafterSignedBy',
  'drafterSignedAt',
  'digitalSignatureDrafter',
  'reviewerUid',
  'reviewerSignedBy',
  'reviewerSignedAt',
  'digitalSignatureReviewer',
  'approverUid',
  'approvedBy',
  'approvedAt',
  'digitalSignature',
] as const satisfies (keyof IsoDocument)[]
