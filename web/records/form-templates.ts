// `qualityFormTemplates`: the laboratory's controlled forms, with the labels and codes that stand on them in print.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const FORM_TEMPLATES = 'qualityFormTemplates'

export interface FormMarks {
  until: string
  appendix: string
  code: string
}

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
  /** What stood on the form before, each until the day (`YYYY-MM-DD`) from which another text did. */
  earlier?: FormMarks[]
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export const TEMPLATES: Declaration<FormTemplate> = {
  name: FORM_TEMPLATES,
  holds: {
    revision: { is: 'number', label: 'Lần sửa đổi', min: 0, max: 99, whole: true },
    issueDate: { is: 'day', label: 'Ngày ban hành', from: '1990-01-01', ahead: 366 },
  },
}
