// The documents of the management system: everybody who works here reads them; each step is taken by the person whose
// turn it is.
import { isDeepStrictEqual } from 'node:util'
import { personLabel } from '#iso/core/person-name'
import { STEP_LABELS } from '#iso/constants'
import { ISO_APP } from '#iso/core/roles'
import { isCode } from '#iso/documents/core/codes'
import { isNoticeOf } from '#iso/documents/core/notice-texts'
import { ackIdOf } from '#iso/documents/core/reading'
import { SIGNATURE_FIELDS, signatureOf } from '#iso/documents/core/signatures'
import {
  drafterOf,
  mayAddHistory,
  mayApproveFor,
  mayDelete,
  mayRevise,
  mayTake,
  REVISION_MERGE_FIELDS,
} from '#iso/documents/core/workflow'
import { liesIn, LONGEST_NAME, mayArrange } from '#iso/registry/core/folders'
import { EXTERNAL_STANDARDS } from '#records/external-standards'
import {
  DOCUMENT_HELD,
  ISO_DOCUMENTS,
  ISO_FOLDERS,
  ISO_READ_ACKS,
  ISO_STEPS,
  ISO_VERSIONS,
  type IsoDocument,
  type IsoFolder,
  type IsoStep,
  type IsoVersion,
  NOTIFICATIONS,
  type Notice,
  type ReadAck,
} from '#records/iso-documents'
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import type { Ask, Rules } from '#backend/rules/index'
import { withCode } from '#backend/rules/codes'
import { type Asker, changed, isAdmin, isJustNow, isLight, mayWrite, staff } from '#backend/rules/people'
import { docAt, hasNewVersion, isFiled, isNow, isOwnName, keepsDecisions, keptFor, namesOwnFiles } from './iso-traces'
import { isFromBefore, isOwnSignature, keepsSignatures } from './iso-signatures'
import { insist, noted } from '#backend/rules/refusal'

export const isIsoAdmin = (ask: Asker) => isAdmin(ask) || (mayWrite(ask) && ask.may('role.iso-hoso.iso_admin'))
export const isIsoOwner = (ask: Asker) => mayWrite(ask) && ask.may('role.iso-hoso.iso_owner')
/** Auditors see everything and change nothing. */
export const seesAll = (ask: Asker) => isIsoAdmin(ask) || staff(ask)?.role === 'auditor'
export const uidOf = ({ caller }: Asker) => caller?.uid ?? ''

/** A query tells little of its results: what it leaves open does not hold. */
export const proven = (...tests: (() => boolean)[]) =>
  tests.some((test) => {
    try {
      return test()
    } catch {
      return false
    }
  })

// ---- documents

export const TRACES = ['updatedAt', 'updatedBy']
const PDF = ['pdfUrl', 'pdfPath', 'pdfFileName', 'pdfSize']
const SENT = ['status', 'pendingFor', ...TRACES]
const REVIEWED = ['reviewerSignedBy', 'reviewerSignedAt', 'digitalSignatureReviewer']
const APPROVED = ['approvedBy', 'approvedAt', 'digitalSignature']
/** Never the drafter's to write, but to take away. */
const OTHERS = ['approverUid', ...REVIEWED, ...APPROVED]
const SIGNED = ['drafterSignedBy', 'drafterSignedAt', 'digitalSignatureDrafter', ...OTHERS]
const FIXED = ['createdAt', 'createdBy', 'drafterUid', 'revisionOfDocId', 'mergedInto', 'mergedFromRevision']

/** Somebody whom the document can wait for. */
function isRecipient(ask: Ask, uid: unknown) {
  const person = typeof uid === 'string' && uid ? (ask.get(`${PERSONNEL}/${uid}`) as Personnel | null) : null
  return insist(
    !!person && canAct(person),
    'Người nhận không thể xử lý tài liệu: chọn người đang làm việc và có tài khoản.',
  )
}

/**
 * Sent: with its official file, to a reviewer who is named, and signed where the document asks for it. What earlier rounds
 * have left stands for another file.
 */
const isSent = (ask: Ask, doc: IsoDocument) =>
  OTHERS.every((name) => ask.next![name] == null) &&
  !!doc.reviewerUid &&
  doc.pendingFor === doc.reviewerUid &&
  isRecipient(ask, doc.reviewerUid) &&
  !!doc.pdfUrl &&
  (doc.requireSign || signatureOf(doc, 'drafter') ? isOwnSignature(ask, 'drafter') : !doc.drafterSignedBy)

/** The file changes only with a signature, and without one nothing goes on that has to be signed. */
function isSigned(ask: Ask, doc: IsoDocument, role: 'reviewer' | 'approver') {
  const names = changed(ask)
  return names.includes(SIGNATURE_FIELDS[role])
    ? isOwnSignature(ask, role)
    : !doc.requireSign && !names.some((one) => PDF.includes(one))
}

const maySetDepartment = (ask: Ask, { department }: IsoDocument) =>
  !department || department === staff(ask)?.department || isIsoOwner(ask)
const isFreeCode = (ask: Ask, { docCode }: IsoDocument) =>
  !!docCode && isCode(docCode) && !withCode(ask, ISO_DOCUMENTS, 'docCode', docCode).length

/** Folders of stored files beside those of documents: under such an id, a document's own files would be those of records. */
const FOLDERS_OF_OTHERS = ['records', 'external']

function begins(ask: Ask, next: IsoDocument) {
  const uid = uidOf(ask)
  if (FOLDERS_OF_OTHERS.includes(ask.id)) return noted(false, 'the folder of other files')
  if (next.createdBy !== uid || (next.drafterUid ?? uid) !== uid) return false
  if (['mergedInto', 'mergedFromRevision'].some((name) => ask.next![name] != null) || !isNow(next.createdAt))
    return false
  const parent = docAt(ask, next.revisionOfDocId)
  if (!namesOwnFiles(ask, ask.id, next, [parent])) return false
  if (next.status === 'draft' ? SIGNED.some((name) => ask.next![name] != null) : next.status !== 'review') return false
  if (next.status === 'review' && !isSent(ask, next)) return false
  if (next.revisionOfDocId) {
    return parent?.status === 'active' && parent.docCode === next.docCode && mayRevise(parent, { uid }, isIsoOwner(ask))
  }
  return (
    !docAt(ask, keptFor(ask.id)) &&
    maySetDepartment(ask, next) &&
    isFreeCode(ask, next) &&
    noted(!wasInForce(ask.earlier, ask.id), 'the place of a deleted document, whose readers would have read this one')
  )
}

/** The approved revision that this approver is bringing into its document, as it stands and as he approves it. */
function isMerged(ask: Ask, doc: IsoDocument, next: IsoDocument) {
  const revision = docAt(ask, next.mergedFromRevision)
  const fields: string[] = [...REVISION_MERGE_FIELDS, ...SENT, 'mergedFromRevision']
  const approved = ask.after(`${ISO_DOCUMENTS}/${next.mergedFromRevision}`)
  return (
    doc.status === 'active' &&
    next.status === 'active' &&
    next.mergedFromRevision !== doc.mergedFromRevision &&
    revision?.revisionOfDocId === ask.id &&
    mayTake('approve', revision, { uid: uidOf(ask) }) &&
    approved?.status === 'merged' &&
    REVISION_MERGE_FIELDS.every((name) => isDeepStrictEqual(next[name] ?? null, approved[name] ?? null)) &&
    isFiled(ask, doc) &&
    changed(ask).every((name) => fields.includes(name))
  )
}

/** What goes with a signature is taken away, nothing else is put there; the file from before a signature comes back. */
function onlyTakesBack(ask: Ask) {
  const names = changed(ask)
  return (
    names.every((name) => [...SENT, ...PDF].includes(name) || (SIGNED.includes(name) && ask.next![name] == null)) &&
    (!names.some((name) => PDF.includes(name)) || isFromBefore(ask))
  )
}

/** A signature is withdrawn by its owner until the next step has been taken. */
function withdraws(uid: string, doc: IsoDocument, next: IsoDocument) {
  if (doc.status === 'review') return doc.drafterSignedBy === uid && next.status === 'draft' && !next.drafterSignedBy
  if (doc.status === 'approved')
    return doc.reviewerSignedBy === uid && next.status === 'review' && next.pendingFor === uid && !next.reviewerSignedBy
  return (
    doc.status === 'active' &&
    !!doc.digitalSignature &&
    doc.approvedBy === uid &&
    next.status === 'approved' &&
    next.pendingFor === uid &&
    !next.approvedBy
  )
}

/** Who sent it on takes it back, or gives it to somebody else. */
function redirects(ask: Ask, doc: IsoDocument, next: IsoDocument) {
  const actor = { uid: uidOf(ask) }
  const names = changed(ask).filter((name) => !TRACES.includes(name))
  const only = (...fields: string[]) => names.every((name) => fields.includes(name))
  if (next.status === doc.status) {
    const place = doc.status === 'review' ? 'reviewerUid' : 'approverUid'
    return (
      names.includes('pendingFor') &&
      mayTake('hand_over', doc, actor) &&
      only('pendingFor', place) &&
      !!next.pendingFor &&
      next.pendingFor === next[place] &&
      isRecipient(ask, next.pendingFor) &&
      (doc.status === 'review' || mayApproveFor(doc, next.pendingFor, actor))
    )
  }
  if (!mayTake('take_back', doc, actor)) return false
  return doc.status === 'review'
    ? next.status === 'draft' && !next.pendingFor && only('status', 'pendingFor')
    : next.status === 'review' &&
        next.pendingFor === doc.reviewerUid &&
        !next.approverUid &&
        only('status', 'pendingFor', 'approverUid')
}

const arranges = (ask: Ask, department: string | undefined) =>
  mayArrange(department, { everywhere: isIsoOwner(ask), department: staff(ask)?.department })

/** Letters of a folder, and of somebody's word that he has read a document. */
const LARGEST_FOLDER = 2000

/** Folders one in the other, or in a circle: every page looks up the way of each. */
const DEEPEST = 12
function isNear(ask: Ask, { parentId }: IsoFolder) {
  let above = parentId
  for (let depth = 1; above && depth < DEEPEST; depth++)
    above = (ask.after(`${ISO_FOLDERS}/${above}`) as IsoFolder | null)?.parentId ?? ''
  return insist(!above, `Thư mục lồng nhau tối đa ${DEEPEST} cấp, và không nằm trong chính nó.`)
}

/** The departments arrange their own documents. A folder stays in its branch, and goes only when it is empty. */
function writesFolder(ask: Ask) {
  if (!mayWrite(ask)) return false
  if (isIsoAdmin(ask)) return true
  const next = ask.next as IsoFolder | null
  if (!arranges(ask, ((ask.doc ?? next) as IsoFolder).deptKey)) return false
  if (!next)
    return (
      !ask.find(ISO_FOLDERS, 'parentId', '==', ask.id).length &&
      !ask
        .find(ISO_DOCUMENTS, 'folderId', '==', ask.id)
        .some((doc) => liesIn(doc, { ...(ask.doc as unknown as IsoFolder), id: ask.id }))
    )
  if (typeof next.name !== 'string' || !next.name.trim() || next.name.length > LONGEST_NAME) return false
  if (!isLight(ask, LARGEST_FOLDER) || !isNear(ask, next)) return false
  if (!ask.doc) return next.createdBy === uidOf(ask)
  return changed(ask).every((name) => ['name', 'parentId', 'updatedAt'].includes(name))
}

/** Two people give one code at the same moment. A backup brings its documents with theirs. */
function keepsCode(ask: Ask) {
  const [doc, next] = [ask.doc, ask.next] as [IsoDocument | null, IsoDocument | null]
  if (!next?.docCode || next.revisionOfDocId || next.docCode === doc?.docCode) return true
  if (!doc && !isJustNow(next.createdAt)) return true
  const others = withCode(ask, ISO_DOCUMENTS, 'docCode', next.docCode) as Partial<IsoDocument>[]
  return insist(!others.some((one) => !one.revisionOfDocId), `Mã tài liệu "${next.docCode}" đã có trong hệ thống`)
}

/** It is a draft again when all have withdrawn their signatures. The history outlives a document that is deleted. */
export const wasInForce = (find: Ask['find'], id: unknown) =>
  (find(ISO_STEPS, 'documentId', '==', id) as Partial<IsoStep>[]).some(
    ({ step }) => step === 'approve' || step === 'create_active',
  )

/** From its entry on, a document's files and versions outlive it; a revision's stands with its document. */
const isTold = ({ id, stored }: Ask) =>
  noted(
    (stored(ISO_STEPS) as Partial<IsoStep>[]).some(
      ({ documentId, revisionId, step }) =>
        (documentId === id && step === 'approve') || (revisionId === id && step === 'revision_merged'),
    ),
    'an approval without its entry in the history',
  )

/** The ordinary way of a document, each step by whose turn it is. */
function takesStep(ask: Ask) {
  const doc = ask.doc as IsoDocument | null
  const next = ask.next as IsoDocument | null
  const actor = { uid: uidOf(ask) }
  if (!next)
    return (
      !!doc &&
      mayDelete(doc, actor) &&
      insist(!wasInForce(ask.earlier, ask.id), 'Tài liệu đã từng ban hành: chỉ quản trị ISO xoá được.')
    )
  if (!doc) return begins(ask, next)
  if (isMerged(ask, doc, next)) return true
  const names = changed(ask)
  const only = (...fields: string[][]) => names.every((name) => fields.some((list) => list.includes(name)))
  if (names.some((name) => FIXED.includes(name) && name !== 'mergedInto')) return false
  if (arranges(ask, doc.department) && only(['folderId', ...TRACES])) return true
  if (withdraws(actor.uid, doc, next)) return onlyTakesBack(ask)
  if (redirects(ask, doc, next)) return true
  if (next.status === 'rejected' && doc.status !== 'rejected')
    return (mayTake('review_reject', doc, actor) || mayTake('final_reject', doc, actor)) && onlyTakesBack(ask)
  if (!namesOwnFiles(ask, ask.id, next, [doc, docAt(ask, doc.revisionOfDocId)])) return false
  if (mayTake('submit', doc, actor)) {
    if (names.includes('docCode') && (doc.revisionOfDocId || !isFreeCode(ask, next))) return false
    if (names.includes('department') && !maySetDepartment(ask, next)) return false
    if (names.includes('mergedInto')) return false
    if (next.status === 'review') return isSent(ask, next)
    return (
      (next.status === doc.status || next.status === 'draft') &&
      !names.some((name) => SIGNED.includes(name) && ask.next![name] != null)
    )
  }
  if (mayTake('review_pass', doc, actor)) {
    const passed = next.status === 'approved' && next.pendingFor === next.approverUid
    if (!isSigned(ask, doc, 'reviewer')) return false
    if (!passed || !isRecipient(ask, next.approverUid) || !only(SENT, PDF, REVIEWED, ['approverUid'])) return false
    return mayApproveFor(doc, next.approverUid!, actor)
  }
  if (mayTake('approve', doc, actor)) {
    if (!isTold(ask)) return false
    if (next.approvedBy !== actor.uid || next.pendingFor || !isSigned(ask, doc, 'approver')) return false
    if (!doc.revisionOfDocId) return next.status === 'active' && only(SENT, PDF, APPROVED)
    const parent = ask.after(`${ISO_DOCUMENTS}/${doc.revisionOfDocId}`)
    const merged = next.status === 'merged' && next.mergedInto === doc.revisionOfDocId
    return merged && parent?.mergedFromRevision === ask.id && only(SENT, PDF, APPROVED, ['mergedInto', 'mergedAt'])
  }
  return false
}

/** Letters, with the online forms of its annexes. */
export const LARGEST = 400_000

const writesDocument = (ask: Ask) =>
  mayWrite(ask) &&
  isLight(ask, LARGEST) &&
  (isIsoAdmin(ask) ? keepsSignatures(ask) && keepsCode(ask) : takesStep(ask)) &&
  keepsDecisions(ask) &&
  hasNewVersion(ask)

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
  if (!mayWrite(ask)) return false
  if (isIsoAdmin(ask)) return true
  const version = (ask.doc ?? ask.next) as IsoVersion | null
  const parent = docAt(ask, version?.parentDocId)
  if (!ask.next)
    return !!parent && mayDelete(parent, { uid: uidOf(ask) }) && !wasInForce(ask.earlier, version!.parentDocId)
  if (ask.doc || !parent || version!.createdBy !== uidOf(ask) || !isNow(version!.createdAt)) return false
  if (!isLight(ask, LARGEST)) return false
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

const LONGEST_ENTRY = 20_000

/** Does this commit bring the revision into its document? */
function comesIn(ask: Ask, { documentId, revisionId }: IsoStep) {
  const revision = ask.after(`${ISO_DOCUMENTS}/${revisionId}`) as IsoDocument | null
  return docAt(ask, revisionId)?.status !== 'merged' && revision?.mergedInto === documentId
}

/** The history is added to by who takes part; a backup that is played back changes nothing of it. */
function writesStep(ask: Ask) {
  const step = ask.next as IsoStep | null
  if (!mayWrite(ask) || !step) return false
  if (ask.doc) return !changed(ask).length
  if (isAdmin(ask)) return true // a backup brings the entries of others
  // Everybody else tells of what he did himself, just now.
  if (step.fromUid !== uidOf(ask) || !isOwnName(ask, step.fromName) || !isNow(step.timestamp)) return false
  if (!isLight(ask, LONGEST_ENTRY)) return false
  if (isIsoAdmin(ask)) return true
  // A word that is none of them would be shown as it stands.
  if (OF_ADMINISTRATORS.includes(step.step) || !Object.hasOwn(STEP_LABELS, step.step)) return false
  const path = `${ISO_DOCUMENTS}/${step.documentId}`
  const parts = [ask.get(path), ask.after(path)]
  const [before, after] = parts.map((doc) => doc?.status as IsoDocument['status'])
  if (step.step in DECISIONS && (before === after || !DECISIONS[step.step]!.includes(after))) return false
  if (step.step === 'hand_over' && parts[0]?.pendingFor === parts[1]?.pendingFor) return false
  if (step.step === 'revision_merged' && !comesIn(ask, step)) return false
  return parts.some((doc) => takesPart(ask, doc as IsoDocument | null))
}

const NOTICE = 'targetIds title content relatedAppId relatedDocId createdAt createdBy type'.split(' ')
/** Who has a part in a document tells another one of them where it stands. A page goes on when its notice is refused. */
function notifies(ask: Ask) {
  const notice = ask.next as Notice | null
  if (!mayWrite(ask) || ask.doc || !notice) return false
  const doc = docAt(ask, notice.relatedDocId)
  const uid = uidOf(ask)
  if (!doc || notice.createdBy !== uid || !isNow(notice.createdAt) || notice.targetIds?.length !== 1) return false
  const steps = ask.earlier(ISO_STEPS, 'documentId', '==', notice.relatedDocId) as Partial<IsoStep>[]
  return (
    Object.keys(notice).every((name) => NOTICE.includes(name)) &&
    notice.relatedAppId === ISO_APP &&
    notice.type === 'iso_workflow' &&
    [personLabel({ ...staff(ask)!, id: uid }), uid].some((name) => isNoticeOf(notice, doc, name)) && // before people are loaded
    (isIsoAdmin(ask) || takesPart(ask, doc)) &&
    [drafterOf(doc), doc.reviewerUid, ...steps.map(({ toUid }) => toUid)].includes(notice.targetIds[0])
  )
}

/** In the reader's own name, of the revision that is in force. */
function acknowledges(ask: Ask) {
  const ack = ask.next as ReadAck | null
  if (!mayWrite(ask) || !ack) return false
  if (isAdmin(ask) || (ask.doc && !changed(ask).length)) return true // a backup that is played back
  const doc = docAt(ask, ack.documentId)
  return (
    isLight(ask, LARGEST_FOLDER) &&
    ack.userId === uidOf(ask) &&
    isOwnName(ask, ack.userName) &&
    isNow(ack.readAt) &&
    doc?.status === 'active' &&
    String(ack.version) === String(doc.currentVersion || 0) &&
    ask.id === ackIdOf(ack)
  )
}

/** The secretary keeps the register of outside standards; entries leave it through the administrators. */
export const keepsStandards = (ask: Asker) => isIsoAdmin(ask) || isIsoOwner(ask)

export const rules: Rules = {
  [EXTERNAL_STANDARDS]: {
    read: (ask) => !!staff(ask),
    write: (ask) => (ask.next ? keepsStandards(ask) : isIsoAdmin(ask)),
  },
  [ISO_DOCUMENTS]: { holds: DOCUMENT_HELD, read: (ask) => !!staff(ask), write: writesDocument },
  [ISO_FOLDERS]: { read: (ask) => !!staff(ask), write: writesFolder },
  [ISO_VERSIONS]: { read: (ask) => !!staff(ask), write: writesVersion },
  [ISO_STEPS]: { read: (ask) => !!staff(ask), write: writesStep },
  [ISO_READ_ACKS]: {
    read: (ask) => seesAll(ask) || isIsoOwner(ask) || (!!staff(ask) && ask.doc?.userId === uidOf(ask)),
    write: acknowledges,
  },
  [NOTIFICATIONS]: {
    read: (ask) => !!staff(ask) && ((ask.doc as Notice | null)?.targetIds ?? []).includes(uidOf(ask)),
    write: notifies,
  },
}
