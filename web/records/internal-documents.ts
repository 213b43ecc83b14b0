// The company's own rules, which documents are checked against besides the laws.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const INTERNAL_DOCUMENTS = 'internal_documents'

export interface NamedDocument {
  number: string
  title: string
}

export interface InternalDocument {
  /** A key of the internal document types; `quydinh` where nothing else is said. */
  type?: string
  number?: string
  title?: string
  department?: string
  /** `company` where nothing else is said. */
  scope?: string
  issuedBy?: string
  approvedBy?: string
  issuedDate?: string
  effectiveDate?: string
  expiryDate?: string
  version?: string
  /** `active` where nothing else is said. */
  status?: string
  summary?: string
  keywords?: string
  /** May be very long: never kept in the page's list. */
  fullText?: string
  /** The laws that it rests on. */
  referencedLaws?: NamedDocument[]
  relatedInternalDocs?: NamedDocument[]
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

const day = { is: 'day', from: '1975-01-01', texts: true } as const
export const INTERNAL_FIELDS: Declaration<InternalDocument> = {
  name: INTERNAL_DOCUMENTS,
  holds: {
    issuedDate: { ...day, label: 'Ngày ban hành', ahead: 366 },
    effectiveDate: { ...day, label: 'Ngày hiệu lực', ahead: 3653 },
    expiryDate: { ...day, label: 'Ngày hết hiệu lực', ahead: 18_263 },
  },
  texts: ['type', 'number', 'title', 'department', 'issuedBy', 'summary', 'keywords'],
}
