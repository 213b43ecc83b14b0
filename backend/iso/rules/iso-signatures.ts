// Digital signatures on controlled documents: each stands for the file that was signed, and for no other.
import { isDeepStrictEqual } from 'node:util'
import { SIGNATURE_FIELDS, signatureOf, SIGNED_FILE, type Signer, SIGNERS } from '#iso/documents/core/signatures'
import { ISO_DOCUMENTS, ISO_VERSIONS, type IsoDocument, type SignatureRecord } from '#records/iso-documents'
import { signingPurpose } from '#records/signing'
import type { Ask } from '#backend/rules/index'
import { isOwnFile, isSameFile } from '#backend/rules/own-files'
import { changed, isAdmin, isJustNow } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { hasSigned, isRequestOf, isSignedCopy } from '#backend/rules/signatures'

const at = (one: Ask['doc']) => (one ?? {}) as Partial<IsoDocument>
const pdfOf = ({ pdfUrl, pdfPath }: Partial<IsoDocument>) => ({ url: pdfUrl, path: pdfPath })

/** Signed by this person in this role: the file that stood there, whose signed copy takes its place. */
export function isOwnSignature(ask: Ask, role: Signer) {
  const { signedBy, jobId = '' } = (signatureOf(at(ask.next), role) ?? {}) as Partial<SignatureRecord>
  const [before, copy] = [pdfOf(at(ask.doc)), pdfOf(at(ask.next))]
  // Addresses from before the move open nothing; these files are never written over.
  const file = ask.file(before.url ?? '') ?? (before.path ? { name: before.path, updated: 0 } : null)
  return (
    signedBy === ask.caller?.uid &&
    isOwnFile(ask, [`iso/${ask.id}/`], copy) &&
    hasSigned(ask, { collection: ISO_DOCUMENTS, step: role, jobId, file, copy: copy.url as string | undefined })
  )
}

/** The file from before a signature, which comes back when that is withdrawn. */
export const isFromBefore = ({ id, doc, next, earlier }: Ask) =>
  [id, at(doc).mergedFromRevision ?? '']
    .flatMap((one) => (one ? earlier(ISO_VERSIONS, 'parentDocId', '==', one) : []))
    .some((one) => one.isSignatureBackup && isSameFile(pdfOf(one), pdfOf(at(next))))

/** With its drafter again, who may change the file: what an earlier round left goes when it is sent. */
const isOpen = ({ status }: Partial<IsoDocument>) => status === 'draft' || status === 'rejected'

/**
 * Administrators sign like everybody else, and exchange no file that others have signed. Who plays a backup back brings no
 * signature that its owner has not given.
 */
export function keepsSignatures(ask: Ask): boolean {
  const [doc, next] = [at(ask.doc), at(ask.next)]
  const signed = SIGNERS.filter((role) => signatureOf(next, role))
  if (!signed.length) return true
  const isBackup = isAdmin(ask) && !isJustNow(next.updatedAt)
  const ids = [ask.id, String(next.mergedFromRevision ?? '')]
  const added = signed.filter((role) => !isDeepStrictEqual(signatureOf(next, role), signatureOf(doc, role)))
  const isGiven = (role: Signer) => {
    const signature = signatureOf(next, role)!
    if (ask.doc && doc.status !== next.status && signature.signedBy === ask.caller?.uid)
      return isOwnSignature(ask, role)
    return isBackup || ids.some((id) => isRequestOf(ask, signature, signingPurpose(ISO_DOCUMENTS, id, role)))
  }
  if (!added.every(isGiven)) return false
  const stood = !added.length && !isOpen(doc) && isSameFile(pdfOf(doc), pdfOf(next))
  if (isBackup || !ask.doc || isOpen(next) || stood) return true
  const isWithdrawn =
    changed(ask).some((name) => Object.values<string>(SIGNATURE_FIELDS).includes(name)) && !added.length
  return insist(
    // The last one was put into the file that all before had signed.
    isSignedCopy(ask, signatureOf(next, signed.at(-1)!)!, next.pdfUrl) || (isWithdrawn && isFromBefore(ask)),
    SIGNED_FILE,
  )
}
