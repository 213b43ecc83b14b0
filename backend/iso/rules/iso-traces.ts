// What a controlled document tells of itself, and others rely on: its files, who decided what when, and the number by which
// its readers confirm it.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import {
  ISO_DOCUMENTS,
  ISO_READ_ACKS,
  ISO_VERSIONS,
  type IsoDocument,
  type IsoVersion,
  type ReadAck,
} from '#records/iso-documents'
import type { Ask } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { type FilePlace, isOwnFile, isSameFile } from '#backend/rules/own-files'
import { type Asker, isAdmin, isJustNow } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { revisionRead } from '#iso/documents/core/reading'
import { signatureOf, SIGNERS } from '#iso/documents/core/signatures'
import { revisionInProgress } from '#iso/documents/core/revision'

export const isoDocument = (ask: Pick<Asker, 'get'>, id: unknown) =>
  id ? (ask.get(`${ISO_DOCUMENTS}/${String(id)}`) as IsoDocument | null) : null

/** The server's time of this moment; an entry without one claims none. */
export const isNow = (time: unknown) => time === undefined || time === null || isJustNow(time)
/** In one's own name: the account where the page has not loaded the people yet, "Người dùng" for who has none. */
export const isOwnName = (ask: Ask, name: unknown) =>
  !name || name === 'Người dùng' || name === ask.caller?.uid || isNameOf(ask, ask.caller?.uid, name)

// ---- files

const filesOf = (one: Partial<IsoDocument> | Partial<IsoVersion> | null): FilePlace[] =>
  one
    ? [
        { url: one.pdfUrl, path: one.pdfPath },
        { url: one.softUrl, path: one.softPath },
        ...(one.attachments ?? []).map(({ fileUrl, filePath }) => ({ url: fileUrl, path: filePath })),
      ]
    : []

/** Those of the document `id`, or of the records from which they were taken over. Files of records are as open as these. */
export function namesOwnFiles(
  ask: Ask,
  id: string,
  next: Partial<IsoDocument> | Partial<IsoVersion>,
  from: readonly (IsoDocument | null)[],
) {
  const known = from.flatMap(filesOf)
  const isRecords = ({ path }: FilePlace) => String(path).startsWith(`iso/${id}/records/`)
  return filesOf(next).every(
    (place) =>
      known.some((one) => isSameFile(one, place)) || (!isRecords(place) && isOwnFile(ask, [`iso/${id}/`], place)),
  )
}

/**
 * A draft's files may be taken away: once it is sent, nothing else is stored under their names. Pages give every upload a name
 * of its own.
 */
export function isNamedFile(ask: Asker, id: string | undefined, path: string) {
  const doc = isoDocument(ask, id)
  return !!doc && !['draft', 'rejected'].includes(doc.status ?? '') && filesOf(doc).some((one) => one.path === path)
}

// ---- decisions

/** Who decided, and when: of documents. */
const DECISIONS_OF: Record<string, string> = {
  drafterSignedBy: 'drafterSignedAt',
  reviewerSignedBy: 'reviewerSignedAt',
  approvedBy: 'approvedAt',
}
/**
 * Nobody decides for others, or dates back. A backup that brings back earlier decisions is played back by the company's
 * administrators, and what they bring lies in the past; those that a revision takes along are known.
 */
export const keepsDecisions = (ask: Ask, decisions = DECISIONS_OF) =>
  Object.entries(decisions).every(([who, when]) => {
    const { doc, next } = ask
    if (!next?.[who]) return true
    const revision = isoDocument(ask, next.mergedFromRevision) as Data | null
    const isKnown = [doc, revision].some(
      (one) => one?.[who] === next[who] && isDeepStrictEqual(one?.[when] ?? null, next[when] ?? null),
    )
    const isOwn = next[who] === ask.caller?.uid && isNow(next[when])
    return insist(isKnown || isOwn || (isAdmin(ask) && !isJustNow(next[when])), 'Không ghi quyết định thay người khác.')
  })

// ---- versions

const versionsOf = (ask: Ask, id: unknown) =>
  (ask.earlier(ISO_VERSIONS, 'parentDocId', '==', id) as Partial<IsoVersion>[]).filter((one) => !one.isSignatureBackup)

/** Of a draft that had been in force: whoever confirmed the text that it had then has not read this one. */
function isUnread(ask: Ask, doc: IsoDocument, next: IsoDocument) {
  const isSame =
    doc.currentVersion === next.currentVersion && doc.pdfPath === next.pdfPath && doc.pdfUrl === next.pdfUrl
  const signs = SIGNERS.some((role) => {
    const signature = signatureOf(next, role)
    return !!signature && !isDeepStrictEqual(signature, signatureOf(doc, role))
  })
  if (isSame || signs || !['draft', 'rejected'].includes(doc.status ?? '') || !isNow(next.updatedAt)) return true
  const version = revisionRead(next)
  const acks = ask.find(ISO_READ_ACKS, 'documentId', '==', ask.id) as Partial<ReadAck>[]
  const readers = acks.filter((ack) => String(ack.version) === version).length
  return insist(
    !readers,
    `${readers} người đã xác nhận đọc lần soát xét "${version}" với nội dung cũ: ghi số lần soát xét khác.`,
  )
}

/** Who had read the version of that number would count as having read this one. A backup brings revisions as they were. */
export function hasNewVersion(ask: Ask) {
  const [doc, next] = [ask.doc, ask.next] as (IsoDocument | null)[]
  if (doc && next && !next.revisionOfDocId) return isUnread(ask, doc, next)
  if (!next?.revisionOfDocId || next.status === 'merged' || next.currentVersion === doc?.currentVersion) return true
  if (!doc && !isNow(next.createdAt)) return true
  const { revisionOfDocId: id, currentVersion = '' } = next
  const others = doc ? [] : (ask.find(ISO_DOCUMENTS, 'revisionOfDocId', '==', id) as unknown as IsoDocument[])
  insist(!revisionInProgress(others, id), 'Tài liệu này vừa có một bản soát xét khác đang soạn')
  const used = [isoDocument(ask, id)?.currentVersion, ...versionsOf(ask, id).map(({ version }) => version)]
  // Readers confirm a document without a number as its revision 0.
  const isUsed = used.some((one) => revisionRead({ currentVersion: one }) === revisionRead({ currentVersion }))
  return insist(!isUsed, `Tài liệu đã có lần soát xét "${currentVersion}": ghi số khác.`)
}

/** What was in force until now is still found among the earlier versions. */
export const isFiled = (ask: Ask, { pdfUrl }: IsoDocument) =>
  (ask.stored(ISO_VERSIONS) as Partial<IsoVersion>[]).some(
    (one) => one.parentDocId === ask.id && !one.isSignatureBackup && (one.pdfUrl || '') === (pdfUrl || ''),
  )
