// `qualityFormTemplates`: the laboratory's controlled forms, with the labels and codes that stand on them in print.
import type { StoredDate } from './values'

export const FORM_TEMPLATES = 'qualityFormTemplates'

export interface FormTemplate {
  id: string
  code: string
  name: string
  /** Code of the procedure that the form belongs to. */
  procedure: string
  revision?: number
  issueDate?: string
  /** "active": in force. */
  status?: string
  note?: string
  fields?: Record<string, string | string[] | undefined> & { indicatorColumns?: string[] }
  createdAt?: StoredDate
  updatedAt?: StoredDate
}
