// What the signing service is asked and how it answers, hosted or on this machine.
import type { Data } from '#backend/contract'

export const signingOperations = {
  openApiSign: 'POST',
  openApiSignStatus: 'GET',
  openApiSignedFile: 'GET',
  openApiUploadInit: 'POST',
  openApiSignCancel: 'POST',
} as const
export type SigningOperation = keyof typeof signingOperations

export interface SigningAnswer {
  /** HTTP status. */
  status: number
  answer: Data
}

export const SIGNING_REQUESTS = 'signingRequests'

/**
 * Who had what signed, for which step of which record. `hasSigned` of `rules/signatures` answers what it counts for; only
 * its sender asks for the signed copy.
 */
export interface SentToSign {
  uid: string
  /** `signingPurpose`; a signature without one counts nowhere. */
  purpose?: string
  /** Name of the stored file that was signed; none for a PDF that the page brought along. */
  file?: string
  /** When the file was read. */
  at: Date
  /** SHA-256 of the signed copy: since then the service says that it is signed. */
  copy?: string
  /** Where the service showed the copy last, for a quarter of an hour. */
  address?: string
}
export const sentToSign = (jobId: string) => `${SIGNING_REQUESTS}/${jobId}`

/**
 * By account: telephones and mailboxes that somebody entered himself while a colleague had them, as couples do. There the
 * colleague signs.
 */
export const SHARED_ADDRESSES = 'sharedAddresses'
export interface SharedAddresses {
  all: string[]
}
