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
