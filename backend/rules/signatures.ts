// What a digital signature counts for: the person, the file and the step for which the signing service was asked, and no
// other. A page can write anything into a record; the server knows its requests.
import type { StoredFile } from '#backend/files/contract'
import { type SentToSign, sentToSign, SIGNING_REQUESTS } from '#backend/outside/signing-contract'
import { signingPurpose } from '#records/signing'
import type { Ask } from './index'
import { noteUnless } from './refusal'

type Shown = Pick<StoredFile, 'name' | 'updated'> | null

/** `file`: the one that he had before him, as it was then. */
export const isFor = (request: SentToSign | null, uid: string, purpose: string, file: Shown) =>
  request?.uid === uid &&
  request.purpose === purpose &&
  !!file &&
  request.file === file.name &&
  file.updated <= +request.at

/** Did the person whom a record names have something signed for this? */
export function isRequestOf(ask: Ask, { signedBy, jobId }: { signedBy?: string; jobId?: string }, purpose: string) {
  const request = jobId && /^[\w-]+$/.test(jobId) ? (ask.get(sentToSign(jobId)) as SentToSign | null) : null
  return request?.uid === signedBy && request?.purpose === purpose && !!request.copy
}

/** Is this file, to the byte, what the service answered to the signature's request? */
export function isSignedCopy(ask: Ask, { jobId }: { jobId?: string }, url: unknown) {
  const request = jobId && /^[\w-]+$/.test(jobId) ? (ask.get(sentToSign(jobId)) as SentToSign | null) : null
  const sha256 = ask.file(String(url ?? ''))?.sha256
  return !!request?.copy && (request.copy === sha256 || (!sha256 && !!url && request.address === url))
}

interface Signature {
  collection: string
  /** "reviewer" */
  step: string
  /** What the record had before; absent where the page makes the PDF. */
  file?: Shown
  /** Address of the signed copy. */
  copy: string | undefined
  /** The service's job, where the record names it. */
  jobId?: string
}

/** Has the caller signed this, and is the other file its signed copy, to the byte? */
export function hasSigned(ask: Ask, { collection, step, file, copy = '', jobId }: Signature) {
  const uid = ask.caller?.uid ?? ''
  const purpose = signingPurpose(collection, ask.id, step)
  const sha256 = ask.file(copy)?.sha256
  // A copy that could not be stored stays for some minutes where the service showed it.
  const found = sha256
    ? ask.earlier(SIGNING_REQUESTS, 'copy', '==', sha256)
    : copy
      ? ask.earlier(SIGNING_REQUESTS, 'address', '==', copy)
      : []
  const requests = found as unknown as (SentToSign & { id: string })[]
  return noteUnless(
    requests.some(
      (one) =>
        (jobId === undefined || one.id === jobId) &&
        (file === undefined ? one.uid === uid && one.purpose === purpose : isFor(one, uid, purpose, file)),
    ),
    `the signing service has not signed this for "${purpose}"`,
  )
}
