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

/** Who had which file signed: a signed copy is taken only in its place, and only its sender asks for it. */
export interface SentToSign {
  uid: string
  /** Of a file that came with the request. */
  sha256?: string
  at: Date
  /** Since when the service says that it is signed. */
  signedAt?: Date
  /** The record that rests on it: one signature is one person's under one paper. */
  usedFor?: string
}
export const sentToSign = (jobId: string) => `signingRequests/${jobId}`
