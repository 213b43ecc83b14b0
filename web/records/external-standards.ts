// Standards of others that the company's documents refer to: TCVN, ISO, ASTM and the like.
import type { StoredDate } from './values'

export const EXTERNAL_STANDARDS = 'isoExternalStandards'
/** Their files: `iso/external/ID/NAME.pdf`. */
export const STANDARD_FILES = 'iso/external'
export const MOST_STANDARD_BYTES = 30 * 1024 * 1024

export interface ExternalStandard {
  id: string
  /** Unique in the register. */
  code?: string
  title?: string
  /** As typed. */
  year?: string | null
  org?: string
  description?: string
  pdfUrl?: string
  pdfPath?: string
  pdfFileName?: string
  pdfSize?: number
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}
