// Takes a document from one person to the next, and issues it; a revision goes into the document that it revises.
import {
  ISO_DOCUMENTS,
  ISO_STEPS,
  ISO_VERSIONS,
  type IsoDocument,
  type IsoVersion,
  type SignatureRecord,
} from '#records/iso-documents'
import {
  collection,
  db,
  deleteField,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { docOf, isIsoAdmin } from '#iso/page'
import {
  type Signer,
  isAsShown,
  ROUND_FIELDS,
  signatureOf,
  SIGNERS,
  withdrawn,
  revocableRoles,
  signedAfter,
} from './core/signatures'
import { mayApproveFor, mayTake, REVISION_MERGE_FIELDS, type Step } from './core/workflow'
import { archivedVersion, noteStep } from './history'
import { notifyNext } from './notices'

const forward: Partial<Record<Step, Signer>> = { submit: 'drafter', review_pass: 'reviewer', approve: 'approver' }
/** The role that signs this step; none for returns, and for documents that are not signed. */
export const signerOf = (document: Partial<IsoDocument>, step: Step) =>
  document.requireSign ? forward[step] : undefined

const at = (id: string) => doc(db, ISO_DOCUMENTS, id)
/** Everything that earlier rounds of review and approval have left. */
export const forgetRound = () =>
  Object.fromEntries([...ROUND_FIELDS, 'returnedFor'].map((name) => [name, deleteField()]))
const traces = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })
const actor = () => ({ uid: me.id, isAdmin: isIsoAdmin() })

async function stored(transaction: Transaction, id: string, missing = 'Không tìm thấy tài liệu') {
  const snapshot = await transaction.get(at(id))
  if (!snapshot.exists()) throw new Error(missing)
  return { ...snapshot.data(), id } as IsoDocument
}

/** Reads the parent first: a transaction writes only after all that it reads. */
async function merge(transaction: Transaction, revision: IsoDocument, approval: Partial<IsoDocument>) {
  const parent = await stored(
    transaction,
    revision.revisionOfDocId!,
    'Không tìm thấy tài liệu gốc của bản soát xét này',
  )
  if (parent.status !== 'active' && !isIsoAdmin())
    throw new Error('Tài liệu gốc không còn hiệu lực — nhờ quản trị ISO phê duyệt bản soát xét này.')
  const { id, currentVersion = '', changeNote = '' } = revision
  const note = changeNote && `: ${changeNote}`
  if (parent.mergedFromRevision !== id) {
    const merged: Partial<IsoDocument> = { ...revision, ...approval }
    const fields = REVISION_MERGE_FIELDS.map((name) => [name, merged[name] ?? deleteField()])
    const archived = archivedVersion(parent, `Thay bằng lần soát xét ${currentVersion}${note}`)
    transaction.set(doc(collection(db, ISO_VERSIONS)), archived)
    transaction.update(at(parent.id), {
      ...Object.fromEntries(fields),
      status: 'active',
      pendingFor: null,
      mergedFromRevision: id,
      ...traces(),
    })
  }
  const merged = { status: 'merged', pendingFor: null, mergedInto: parent.id, mergedAt: serverTimestamp() }
  transaction.update(at(id), { ...approval, ...merged, ...traces() })
  const comment = `Ban hành lần soát xét ${currentVersion} (đã qua xem xét và phê duyệt)${note}`
  noteStep(transaction, { documentId: parent.id, step: 'revision_merged', revisionId: id, toUid: null, comment })
  return parent.id
}

/** What an administrator reads before he issues the revision of a document that was withdrawn meanwhile; else ''. */
export function revived({ revisionOfDocId }: IsoDocument) {
  const parent = docOf(revisionOfDocId)
  return !parent || parent.status === 'active'
    ? ''
    : `Tài liệu gốc ${parent.docCode} không còn hiệu lực: ban hành bản soát xét này sẽ đưa tài liệu trở lại hiệu lực.`
}

/** For the signed approval, too. Answers the id of the document that was revised. */
export const finalizeRevisionApproval = (revision: IsoDocument, approval: Partial<IsoDocument>) =>
  runTransaction(db, async (transaction) => merge(transaction, await stored(transaction, revision.id), approval))

const late = 'Tài liệu vừa được chuyển bước, hoặc không chờ bạn nữa.'

/** Asks whether this person may take the step now, and send the document on to that one. */
function check(step: Step, now: IsoDocument, to: string) {
  if (!mayTake(step, now, actor())) throw new Error(late)
  if (step === 'submit' && !to) throw new Error('Vui lòng chọn người xem xét')
  if (step === 'submit' && !now.pdfUrl)
    throw new Error('Gửi đi cần tệp PDF bản chính thức — thêm trong phần sửa tài liệu')
  if (step === 'review_pass' && !to) throw new Error('Vui lòng chọn người phê duyệt')
  if (step === 'hand_over' && !to) throw new Error('Vui lòng chọn người nhận')
  if (step === 'hand_over' && to === now.pendingFor) throw new Error('Tài liệu đang chờ chính người này.')
  const approves = step === 'review_pass' || (step === 'hand_over' && now.status === 'approved')
  if (approves && !mayApproveFor(now, to, actor()))
    throw new Error('❌ Người phê duyệt phải khác người soạn (ISO 9001 điều khoản 7.5.2)')
}

/** The files from before each signature, newest first. What was signed as a revision has its earlier files there. */
async function unsignedFiles(id: string) {
  const { mergedFromRevision } = ((await getDocFromServer(at(id))).data() ?? {}) as Partial<IsoDocument>
  const ids = [id, mergedFromRevision].filter(Boolean)
  const all = query(collection(db, ISO_VERSIONS), where('parentDocId', 'in', ids))
  const copies = (await getDocsFromServer(all)).docs.map((one) => one.data() as IsoVersion)
  const time = ({ createdAt }: IsoVersion) => (createdAt as { toMillis?: () => number } | undefined)?.toMillis?.() ?? 0
  return copies.filter(({ isSignatureBackup }) => isSignatureBackup).sort((a, b) => time(b) - time(a))
}

/** Takes this role's signature off, with those that came after it, and puts the file from before into its place. */
function unsigned(document: IsoDocument, role: Signer, files: IsoVersion[]) {
  const before = files.find(({ signRole }) => signRole === role)
  const { pdfUrl, pdfPath, pdfFileName } = before ?? {}
  return {
    ...Object.fromEntries(withdrawn(document, role).removed.map((name) => [name, deleteField()])),
    ...(before && { pdfUrl, pdfPath, pdfFileName, pdfSize: deleteField() }), // earlier files do not say theirs
  }
}

interface Taking {
  /** The reviewer of a submission, the approver of a passed review. */
  to?: string
  comment?: string
  /** The document as the person had it before him: nobody passes a file that he has not seen. */
  shown?: IsoDocument
}
/** Fails with words for the person. */
export async function takeStep(id: string, step: Step, { to = '', comment = '', shown }: Taking = {}) {
  const isReturn = step === 'review_reject' || step === 'final_reject'
  const files = isReturn ? await unsignedFiles(id) : []
  const document = await runTransaction(db, async (transaction) => {
    const now = await stored(transaction, id)
    if (mayTake(step, now, actor()) && signerOf(now, step)) throw new Error('Tài liệu này phải ký số ở bước này.')
    check(step, now, to)
    if (shown && !isAsShown(shown, now))
      throw new Error('Tài liệu vừa thay đổi. Đóng hộp này và xem lại bản mới nhất trước khi quyết định.')
    const approval = { approvedBy: me.id, approvedAt: serverTimestamp() } as unknown as Partial<IsoDocument>
    if (step === 'approve' && now.revisionOfDocId) await merge(transaction, now, approval)
    else {
      const places: Record<Step, object> = {
        submit: { ...forgetRound(), status: 'review', reviewerUid: to, pendingFor: to },
        review_pass: { status: 'approved', approverUid: to, pendingFor: to },
        review_reject: { status: 'rejected', pendingFor: null, returnedFor: comment.trim() },
        approve: { status: 'active', pendingFor: null, ...approval },
        final_reject: { status: 'rejected', pendingFor: null, returnedFor: comment.trim() },
        take_back:
          now.status === 'review'
            ? { status: 'draft', pendingFor: null }
            : { status: 'review', pendingFor: now.reviewerUid ?? null, approverUid: null },
        hand_over: { [now.status === 'review' ? 'reviewerUid' : 'approverUid']: to, pendingFor: to },
      }
      // The next round begins with a file that does not bear the signatures of this one.
      const first = isReturn && SIGNERS.find((role) => signatureOf(now, role))
      transaction.update(at(id), { ...(first && unsigned(now, first, files)), ...places[step], ...traces() })
    }
    noteStep(transaction, {
      documentId: id,
      step: step === 'submit' ? 'submit_review' : step,
      toUid: to || null,
      comment: comment.trim(),
    })
    return now
  })
  // Whom it waited for has a notice that says so.
  if (step === 'take_back' || step === 'hand_over') void notifyNext('taken_back', document, document.pendingFor ?? '')
  if (step === 'hand_over') void notifyNext(document.status === 'review' ? 'submit' : 'review_pass', document, to)
  else if (step === 'submit' || step === 'review_pass') void notifyNext(step, document, to)
  else if (step !== 'take_back') void notifyNext(step === 'approve' ? 'approve' : 'back', document)
}

/** The signed copy of a document's PDF, stored here. */
export interface SignedFile {
  pdfUrl: string
  pdfPath: string
  pdfSize: number
  sigMeta: SignatureRecord & { signedBy: string }
  /** The signing service's answer to the request. */
  data: { jobId?: string }
}

export const signedSteps = { drafter: 'submit', reviewer: 'review_pass', approver: 'approve' } as const
const remarks = {
  drafter: 'Người soạn đã ký số, gửi xem xét',
  reviewer: 'Đã ký xác nhận xem xét',
  approver: 'Đã ký số phê duyệt & ban hành',
}

const roleNames: Record<Signer, string> = { drafter: 'người soạn', reviewer: 'xem xét', approver: 'phê duyệt' }

/** Its last signature in this role is the one of this job. */
export const carries = (document: Partial<IsoDocument>, role: Signer, { jobId }: SignedFile['data']) =>
  !!jobId && signatureOf(document, role)?.jobId === jobId

/**
 * The step that a signature takes, with the signed file in the place of the one that was shown. Storing the same
 * signature again changes nothing: the first answer may have been lost on its way.
 */
export async function takeSignedStep(shown: IsoDocument, role: Signer, file: SignedFile, { to = '', comment = '' }) {
  const { pdfUrl, pdfPath, pdfSize, sigMeta, data } = file
  const { jobId = '' } = data
  const step = signedSteps[role]
  const document = await runTransaction(db, async (transaction) => {
    const now = await stored(transaction, shown.id)
    if (carries(now, role, data)) return undefined
    if (!isAsShown(shown, now))
      throw new Error('Tài liệu đã thay đổi trong lúc chờ ký. Đóng và mở lại để ký bản mới nhất.')
    check(step, now, to)
    const pdf = { pdfUrl, pdfPath, pdfSize, pdfFileName: `${now.docCode || 'document'}_signed.pdf` }
    const [who, when] = [me.id, serverTimestamp()]
    if (role === 'approver') {
      const approval = { ...pdf, approvedBy: who, approvedAt: when, digitalSignature: sigMeta }
      if (now.revisionOfDocId) await merge(transaction, now, approval as unknown as Partial<IsoDocument>)
      else transaction.update(at(now.id), { ...approval, status: 'active', pendingFor: null, ...traces() })
    } else {
      const fields =
        role === 'drafter'
          ? {
              ...forgetRound(),
              status: 'review',
              reviewerUid: to,
              drafterSignedBy: who,
              drafterSignedAt: when,
              digitalSignatureDrafter: sigMeta,
            }
          : {
              status: 'approved',
              approverUid: to,
              reviewerSignedBy: who,
              reviewerSignedAt: when,
              digitalSignatureReviewer: sigMeta,
            }
      transaction.update(at(now.id), { ...fields, pendingFor: to, ...pdf, ...traces() })
    }
    // The file from before the signature comes back when it is withdrawn.
    const before = archivedVersion(now, 'Trước khi ký số', { isSignatureBackup: true, signRole: role })
    transaction.set(doc(collection(db, ISO_VERSIONS)), before)
    const remark = (role !== 'approver' && comment.trim()) || remarks[role]
    transaction.set(doc(collection(db, ISO_STEPS)), {
      documentId: now.id,
      step: step === 'submit' ? 'submit_review' : step,
      fromUid: who,
      ...(to && { toUid: to }),
      comment: `${remark} [Ký số PKCS#7 — jobId: ${jobId}]`,
      digitalSignatureJobId: jobId || null,
      timestamp: when,
    })
    return now
  })
  if (document) void notifyNext(step, document, to || undefined, true)
}

/** Withdraws a signature, and those that came after it; the file from before that signature comes back. */
export async function revokeSignature(id: string, role: Signer) {
  const files = await unsignedFiles(id)
  await runTransaction(db, async (transaction) => {
    const now = await stored(transaction, id)
    if (!revocableRoles(now, actor()).includes(role)) throw new Error('Chữ ký này không thu hồi được nữa')
    // People have worked by it: the signed file stays among the earlier versions.
    if (now.status === 'active')
      transaction.set(doc(collection(db, ISO_VERSIONS)), archivedVersion(now, `Thu hồi chữ ký ${roleNames[role]}`))
    transaction.update(at(id), { ...unsigned(now, role, files), ...withdrawn(now, role).place, ...traces() })
    noteStep(transaction, {
      documentId: id,
      step: 'revoke_signature',
      toUid: null,
      comment: `Thu hồi chữ ký: ${roleNames[role]}`,
    })
    for (const later of signedAfter(now, role))
      noteStep(transaction, {
        documentId: id,
        step: 'cascade_revoke',
        toUid: null,
        comment: `Chữ ký theo sau: ${roleNames[later]}`,
      })
  })
}

publish({ finalizeRevisionApproval })
