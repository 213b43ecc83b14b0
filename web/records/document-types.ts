// Kinds of documents that the document-control page knows: one document of `appConfig`, key → label.
import type { StoredDate } from './values'

export const DOC_TYPE_SETTINGS = 'appConfig/docTypeSettings'

export interface DocTypeSettings {
  externalTypes?: Record<string, string>
  internalTypes?: Record<string, string>
  updatedAt?: StoredDate
}
