// Digital signatures on a document: who may withdraw which, and what follows.
import type { IsoDocument } from '#records/iso-documents'
import type { Actor } from './workflow'

export const SIGNERS = ['drafter', 'reviewer', 'approver'] as const
export type Signer = (typeof SIGNERS)[number]
type Doc = Partial<IsoDocument>

const fields = {
  drafter: ['digitalSignatureDrafter', 'drafterSignedBy', 'drafterSignedAt'],
  reviewer: ['digitalSignatureReviewer', 'reviewerSignedBy', 'reviewerSignedAt'],
  approver: ['digitalSignature', 'approvedBy', 'approvedAt'],
} as const satisfies Record<Signer, (keyof IsoDocument)[]>
/** Why the file of a signed document stays. */
export const SIGNED_FILE = 'Tệp PDF này đã ký số: thu hồi chữ ký hoặc khởi tạo soát xét rồi mới thay tệp.'
/** What one round of review and approval leaves on a document. */
export const ROUND_FIELDS = ['approverUid', ...SIGNERS.flatMap((role) => fields[role])] as const

/** Whether this is still the file, at the same step, that somebody has before him to sign. */
export const isAsShown = (shown: Doc, now: Doc) =>
  (['status', 'pendingFor', 'pdfUrl', 'pdfPath', 'currentVersion'] as const).every(
    (name) => (shown[name] ?? '') === (now[name] ?? ''),
  )

/** While the document is here, the next step has not been taken. */
const until = { drafter: 'review', reviewer: 'approved', approver: 'active' }

export const SIGNATURE_FIELDS = {
  drafter: fields.drafter[0],
  reviewer: fields.reviewer[0],
  approver: fields.approver[0],
} as const
export const signatureOf = (doc: Doc, role: Signer) => doc[fields[role][0]]
export const isSigned = (doc: Doc) => SIGNERS.some((role) => signatureOf(doc, role))

/** Their own until the next step has been taken; the administrators take back every one. */
export function revocableRoles(doc: Doc | undefined, { uid, isAdmin }: Actor): Signer[] {
  if (!doc) return []
  const own = SIGNERS.filter((role) => doc.status === until[role] && signatureOf(doc, role)?.signedBy === uid)
  return isAdmin ? [...own, ...SIGNERS.filter((role) => !own.includes(role) && signatureOf(doc, role))] : own
}

/** Who has signed after this role: their signatures fall with it. */
export const signedAfter = (doc: Doc, role: Signer) =>
  SIGNERS.slice(SIGNERS.indexOf(role) + 1).filter((later) => signatureOf(doc, later))

/** Back behind the step of this role. */
export function withdrawn(doc: Doc, role: Signer) {
  const removed = [role, ...signedAfter(doc, role)].flatMap((one): (keyof IsoDocument)[] => [...fields[one]])
  const places = {
    drafter: { status: 'draft', pendingFor: null },
    reviewer: { status: 'review', pendingFor: doc.reviewerUid || signatureOf(doc, 'reviewer')?.signedBy || null },
    approver: { status: 'approved', pendingFor: doc.approverUid || signatureOf(doc, 'approver')?.signedBy || null },
  }
  return { removed, place: places[role] }
}
