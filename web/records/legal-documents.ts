// The register of laws, codes, decrees, circulars and decisions that the company's documents are held against.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const LEGAL_DOCUMENTS = 'legal_documents'

/** Seen from the record that holds the related document: "the related one amends this one". */
export type Relation = 'huongdan' | 'suadoi' | 'bosung' | 'thaythet'

export interface RelatedDocument {
  relation?: Relation
  number?: string
  title?: string
  note?: string
}

export type LegalStatus = 'active' | 'expired' | 'replaced' | 'amended'

/** Stands in `replacedBy` or `amendedBy` where a person took out a wrong entry: nothing is derived there any more. */
export const CLEARED = '_cleared'

/** Dates are texts, as a rule `YYYY-MM-DD`; an AI may have written "không rõ". */
export interface LegalDocument {
  /** A key of the external document types. */
  type?: string
  number?: string
  title?: string
  issuedBy?: string
  issuedDate?: string
  effectiveDate?: string
  expiredDate?: string
  status?: LegalStatus
  summary?: string
  keywords?: string
  /** Its page in the outside legal library. */
  fullTextUrl?: string
  /** Hundreds of thousands of characters, maybe: never kept in the page's list. */
  fullText?: string
  relatedDocs?: RelatedDocument[]
  /** A document number, or `CLEARED`. */
  replacedBy?: string
  /** Document numbers joined by ", ", or `CLEARED`. */
  amendedBy?: string
  amendmentNotes?: string[]
  /** Filled in by the AI, not read by a person yet. */
  needsReview?: boolean
  /** Written false by some; whoever reads the record looks at `fullText`. */
  hasFullText?: boolean
  /** A record without it never comes into the list, which is read in this order. */
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

/** The oldest laws in force are younger than the state; some begin to hold years after their issue. */
const day = { is: 'day', from: '1945-09-02', texts: true } as const
export const LAW_FIELDS: Declaration<LegalDocument> = {
  name: LEGAL_DOCUMENTS,
  holds: {
    issuedDate: { ...day, label: 'Ngày ban hành', ahead: 31 },
    effectiveDate: { ...day, label: 'Ngày hiệu lực', ahead: 3653 },
    expiredDate: { ...day, label: 'Ngày hết hiệu lực', ahead: 18_263 },
  },
  // The full text of a law has hundreds of thousands of letters.
  texts: ['type', 'number', 'title', 'issuedBy', 'summary', 'keywords', 'replacedBy', 'amendedBy'],
}
