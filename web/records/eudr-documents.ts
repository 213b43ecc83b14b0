// Documents attached to records of traceability.
import type { StoredDate } from './values'

export const EUDR_DOCUMENTS = 'eudrDocuments'
/** In the file store, one folder for each kind and record. */
export const EUDR_FILES = 'eudr_docs'

export interface EudrDocument {
  id: string
  /** Whose document: the kind of record ("dds") and its id. */
  refType: string
  refId: string
  name: string
  url: string
  /** In the file store. */
  path?: string
  tollPartnerId: string
  createdAt?: StoredDate
  createdBy?: string
}
