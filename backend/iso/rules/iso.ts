// The documents of the management system: everybody who works here reads them; each step is taken by the person whose
// turn it is.
import { isDeepStrictEqual } from 'node:util'
import { isCode } from '#iso/documents/core/codes'
import { SIGNATURE_FIELDS, signatureOf } from '#iso/documents/core/signatures'
import { mayApproveFor, mayDelete, mayRevise, mayTake, REVISION_MERGE_FIELDS } from '#iso/documents/core/workflow'
import { liesIn, LONGEST_NAME, mayArrange } from '#iso/registry/core/folders'
import { EXTERNAL_STANDARDS } from '#records/external-standards'
import {
  DOCUMENT_FIELDS,
  ISO_DOCUMENTS,
  ISO_FOLDERS,
  ISO_STEPS,
  type IsoDocument,
  type IsoFolder,
  type IsoStep,
} from '#records/iso-documents'
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import type { Ask, Rules } from '#backend/rules/index'
import { withCode } from '#backend/rules/codes'
import { type Asker, changed, colleagues, isAdmin, isJustNow, mayWrite, staff } from '#backend/rules/people'
import { isoDocument, hasNewVersion, isFiled, isNow, keepsDecisions, namesOwnFiles } from './iso-traces'
import { isFromBefore, isOwnSignature, keepsSignatures } from './iso-signatures'
import { insist, noteUnless } from '#backend/rules/refusal'

export const isIsoAdmin = (ask: Asker) => isAdmin(ask) || (mayWrite(ask) && ask.may('role.iso-hoso.iso_admin'))
export const isIsoOwner = (ask: Asker) => mayWrite(ask) && ask.may('role.iso-hoso.iso_owner')
/** Auditors see everything and change nothing. */
export const seesAll = (ask: Asker) => isIsoAdmin(ask) || staff(ask)?.role === 'auditor'
export const uidOf = ({ caller }: Asker) => caller?.uid ?? ''

/** A query tells little of its results: what it leaves open does not hold. */
export const isProven = (...tests: (() => boolean)[]) =>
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
const SENT = ['status', 'pendingFor', 'returnedFor']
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

const lacks = ({ next }: Ask, names: readonly string[]) => names.every((name) => next![name] == null)

function begins(ask: Ask, next: IsoDocument) {
  const uid = uidOf(ask)
  const parent = isoDocument(ask, next.revisionOfDocId)
  if (next.createdBy !== uid || (next.drafterUid ?? uid) !== uid || !isNow(next.createdAt)) return false
  if (!lacks(ask, ['mergedInto', 'mergedFromRevision']) || !namesOwnFiles(ask, ask.id, next, [parent])) return false
  if (next.status === 'draft' ? !lacks(ask, SIGNED) : next.status !== 'review' || !isSent(ask, next)) return false
  return next.revisionOfDocId
    ? parent?.status === 'active' && parent.docCode === next.docCode && mayRevise(parent, { uid }, isIsoOwner(ask))
    : maySetDepartment(ask, next) && isFreeCode(ask, next)
}

// ---- the way of a document

interface Step {
  /** Without one: wherever it is. */
  from?: readonly string[]
  /** Without one it stays there. */
  to?: readonly string[]
  /** The fields that it changes; without them, all but those that nobody changes. */
  sets?: readonly string[]
  may: (ask: Ask, doc: IsoDocument, next: IsoDocument, actor: { uid: string }) => boolean
}

const WITH_DRAFTER = ['draft', 'rejected']
const ON_ITS_WAY = ['review', 'approved']

/** Whose signature is the last one in each state, and where the document goes when he withdraws it. */
const LAST_SIGNED: Record<string, readonly [by: 'drafterSignedBy' | 'reviewerSignedBy' | 'approvedBy', back: string]> =
  {
    review: ['drafterSignedBy', 'draft'],
    approved: ['reviewerSignedBy', 'review'],
    active: ['approvedBy', 'approved'],
  }

/** What goes with a signature is taken away, nothing else is put there; the file from before a signature comes back. */
const takesBack = (ask: Ask) =>
  changed(ask).every((name) => !SIGNED.includes(name) || ask.next![name] == null) &&
  (!changed(ask).some((name) => PDF.includes(name)) || isFromBefore(ask))

const drafts: Step['may'] = (ask, doc, next, actor) => {
  const names = changed(ask)
  return (
    mayTake('submit', doc, actor) &&
    namesOwnFiles(ask, ask.id, next, [doc, isoDocument(ask, doc.revisionOfDocId)]) &&
    (!names.includes('docCode') || (!doc.revisionOfDocId && isFreeCode(ask, next))) &&
    (!names.includes('department') || maySetDepartment(ask, next))
  )
}

/** Who may take a document from where to where: the first that fits allows it. */
const steps: Record<string, Step> = {
  'its department files it in a folder': {
    sets: ['folderId'],
    may: (ask, { department }) => arranges(ask, department),
  },
  'its drafter writes it': {
    from: WITH_DRAFTER,
    to: WITH_DRAFTER,
    may: (ask, doc, next, actor) =>
      drafts(ask, doc, next, actor) &&
      changed(ask).every((name) => !SIGNED.includes(name) || next[name as 'id'] == null),
  },
  'its drafter sends it': {
    from: WITH_DRAFTER,
    to: ['review'],
    may: (ask, doc, next, actor) => drafts(ask, doc, next, actor) && isSent(ask, next),
  },
  'its reviewer passes it on': {
    from: ['review'],
    to: ['approved'],
    sets: [...SENT, ...PDF, ...REVIEWED, 'approverUid'],
    may: (ask, doc, next, actor) =>
      mayTake('review_pass', doc, actor) &&
      namesOwnFiles(ask, ask.id, next, [doc]) &&
      isSigned(ask, doc, 'reviewer') &&
      next.pendingFor === next.approverUid &&
      isRecipient(ask, next.approverUid) &&
      mayApproveFor(doc, next.approverUid!, actor),
  },
  'its approver issues it, alone or as the revision of another': {
    from: ['approved'],
    to: ['active', 'merged'],
    sets: [...SENT, ...PDF, ...APPROVED, 'mergedInto', 'mergedAt'],
    may: (ask, doc, next, actor) =>
      mayTake('approve', doc, actor) &&
      namesOwnFiles(ask, ask.id, next, [doc]) &&
      isSigned(ask, doc, 'approver') &&
      next.approvedBy === actor.uid &&
      !next.pendingFor &&
      (next.mergedInto ?? '') === (doc.revisionOfDocId ?? '') &&
      (next.status === 'merged') === !!doc.revisionOfDocId &&
      (!doc.revisionOfDocId || ask.after(`${ISO_DOCUMENTS}/${doc.revisionOfDocId}`)?.mergedFromRevision === ask.id) &&
      isTold(ask),
  },
  'the revision that was approved comes into it': {
    from: ['active'],
    sets: [...REVISION_MERGE_FIELDS, ...SENT, 'mergedFromRevision'],
    may: (ask, doc, next, actor) => {
      const path = `${ISO_DOCUMENTS}/${next.mergedFromRevision}`
      const [revision, approved] = [ask.get(path), ask.after(path)] as (IsoDocument | null)[]
      return (
        next.mergedFromRevision !== doc.mergedFromRevision &&
        revision?.revisionOfDocId === ask.id &&
        mayTake('approve', revision, actor) &&
        approved?.status === 'merged' &&
        REVISION_MERGE_FIELDS.every((name) => isDeepStrictEqual(next[name] ?? null, approved[name] ?? null)) &&
        isFiled(ask, doc)
      )
    },
  },
  'reviewer or approver sends it back': {
    from: ON_ITS_WAY,
    to: ['rejected'],
    sets: [...SENT, ...PDF, ...SIGNED],
    may: (ask, doc, _, actor) =>
      (mayTake('review_reject', doc, actor) || mayTake('final_reject', doc, actor)) && takesBack(ask),
  },
  'who signed last withdraws his signature': {
    from: [...ON_ITS_WAY, 'active'],
    to: ['draft', ...ON_ITS_WAY],
    sets: [...SENT, ...PDF, ...SIGNED],
    may: (ask, doc, next, { uid }) => {
      const [by, back] = LAST_SIGNED[doc.status!]!
      const waitsForHim = back === 'draft' || next.pendingFor === uid
      const isDigital = doc.status !== 'active' || !!doc.digitalSignature
      return doc[by] === uid && !next[by] && next.status === back && waitsForHim && isDigital && takesBack(ask)
    },
  },
  'who sent it on takes it back': {
    from: ON_ITS_WAY,
    to: ['draft', 'review'],
    sets: [...SENT, 'approverUid'],
    may: (_, doc, next, actor) =>
      mayTake('take_back', doc, actor) &&
      !next.approverUid &&
      (doc.status === 'review'
        ? next.status === 'draft' && !next.pendingFor
        : next.status === 'review' && next.pendingFor === doc.reviewerUid),
  },
  'who sent it on gives it to somebody else': {
    from: ON_ITS_WAY,
    sets: ['pendingFor', 'reviewerUid', 'approverUid'],
    may: (ask, doc, next, actor) => {
      const [place, other] = ['reviewerUid', 'approverUid'] as const
      const [own, kept] = doc.status === 'review' ? [place, other] : [other, place]
      return (
        mayTake('hand_over', doc, actor) &&
        next[kept] === doc[kept] &&
        next.pendingFor === next[own] &&
        isRecipient(ask, next.pendingFor) &&
        (doc.status === 'review' || mayApproveFor(doc, next.pendingFor!, actor))
      )
    },
  },
}

function takesStep(ask: Ask) {
  const [doc, next] = [ask.doc, ask.next] as [IsoDocument | null, IsoDocument | null]
  const actor = { uid: uidOf(ask) }
  if (!doc) return begins(ask, next!)
  if (!next)
    return (
      mayDelete(doc, actor) &&
      insist(!wasInForce(ask.earlier, ask.id), 'Tài liệu đã từng ban hành: chỉ quản trị ISO xoá được.')
    )
  const names = changed(ask).filter((name) => !TRACES.includes(name))
  return Object.values(steps).some(
    ({ from, to, sets, may }) =>
      (!from || from.includes(doc.status!)) &&
      (to ? to.includes(next.status!) : next.status === doc.status) &&
      names.every((name) => (sets ? sets.includes(name) : !FIXED.includes(name))) &&
      may(ask, doc, next, actor),
  )
}

const arranges = (ask: Ask, department: string | undefined) =>
  mayArrange(department, { everywhere: isIsoOwner(ask), department: staff(ask)?.department })

/** Folders one in the other, or in a circle: every page looks up the way of each. */
const MAX_DEPTH = 12
function isNear(ask: Ask, { parentId }: IsoFolder) {
  let above = parentId
  for (let depth = 1; above && depth < MAX_DEPTH; depth++)
    above = (ask.after(`${ISO_FOLDERS}/${above}`) as IsoFolder | null)?.parentId ?? ''
  return insist(!above, `Thư mục lồng nhau tối đa ${MAX_DEPTH} cấp, và không nằm trong chính nó.`)
}

/** The departments arrange their own documents. A folder stays in its branch, and goes only when it is empty. */
function writesFolder(ask: Ask) {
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
  if (!isNear(ask, next)) return false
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
  noteUnless(
    (stored(ISO_STEPS) as Partial<IsoStep>[]).some(
      ({ documentId, revisionId, step }) =>
        (documentId === id && step === 'approve') || (revisionId === id && step === 'revision_merged'),
    ),
    'an approval without its entry in the history',
  )

const writesDocument = (ask: Ask) =>
  (isIsoAdmin(ask) ? keepsSignatures(ask) && keepsCode(ask) : takesStep(ask)) &&
  keepsDecisions(ask) &&
  hasNewVersion(ask)

/** The secretary keeps the register of outside standards; entries leave it through the administrators. */
export const keepsStandards = (ask: Asker) => isIsoAdmin(ask) || isIsoOwner(ask)

export const rules: Rules = {
  [EXTERNAL_STANDARDS]: {
    read: colleagues,
    write: (ask) => (ask.next ? keepsStandards(ask) : isIsoAdmin(ask)),
  },
  [ISO_DOCUMENTS]: { holds: DOCUMENT_FIELDS, read: colleagues, write: writesDocument },
  [ISO_FOLDERS]: { read: colleagues, write: writesFolder },
}
