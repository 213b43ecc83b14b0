// Records made under the annexes of controlled documents: a stored file, or a form filled in online.
import type { Declaration } from './declaration'
import type { CycleKey, FormSchemaField } from './iso-documents'
import type { StoredDate } from './values'

export const ISO_RECORDS = 'isoRecords'
export const ISO_RECORD_TEMPLATES = 'isoRecordTemplates'
export const ISO_RECORD_STEPS = 'isoRecordAuditSteps'
export const ISO_RECORD_VERSIONS = 'isoRecordVersions'

export interface IsoRecord {
  id: string
  documentId: string
  standards?: string[]
  standard?: string
  recordCode?: string
  title?: string
  type?: string
  mode?: 'upload' | 'online'
  retentionPeriod?: string
  expiryDate?: string | null
  filledBy?: string
  filledAt?: StoredDate
  department?: string
  /** `disposed`: its file is gone, the entry stays. */
  status?: string
  remarks?: string
  /** Only who made or filled it, and the management system's administrators, may read it. */
  isConfidential?: boolean
  createdAt?: StoredDate
  createdBy?: string
  attachmentId?: string
  attachmentCode?: string
  attachmentName?: string
  /** The cycle of its annex when it was saved; the annex's own is the one that counts. */
  recordCycle?: CycleKey
  period?: string
  /** Some older records carry it. */
  recordDate?: StoredDate
  fileUrl?: string | null
  filePath?: string | null
  fileName?: string
  fileType?: string
  fileSize?: number
  formTemplateId?: string
  formTemplateName?: string
  formData?: Record<string, unknown>
  formSchema?: FormSchemaField[]
  dispositionRequestedBy?: string | null
  dispositionRequestedAt?: StoredDate
  dispositionReason?: string | null
  dispositionApprovedBy?: string
  dispositionApprovedAt?: StoredDate
  disposedAt?: StoredDate
  /** The number of its current file; the first one, which has none, is 1. */
  versionCount?: number
  lastUpdatedNote?: string
  lastUpdatedBy?: string
  lastUpdatedAt?: StoredDate
  updatedAt?: StoredDate
  updatedBy?: string
  /** Confirmations on the page; only ever added to. */
  signatures?: { uid: string; name?: string; role?: string; at?: string; dataHash?: string }[]
}

export const RECORD_FIELDS: Declaration<IsoRecord> = {
  name: 'isoRecords',
  holds: { expiryDate: { is: 'day', label: 'Lưu đến ngày', from: '1975-01-01', ahead: 36_525, usualPast: 1 } },
  texts: ['recordCode', 'title', 'type', 'period', 'department', 'attachmentId', 'attachmentCode', 'fileName'],
  lists: ['standards'],
}

export type RecordAction =
  | 'download'
  | 'disposition_request'
  | 'disposition_approved'
  | 'disposition_cancelled'
  | 'delete'
  | 'file_update'
  | 'esign'

/** What happened to a record. Only added to; it outlives the record. */
export interface IsoRecordStep {
  recordId: string
  action: RecordAction
  fromUid: string
  fromName?: string
  comment?: string
  timestamp: StoredDate
}

/** A file that a newer one has replaced; it stays where it is. */
export interface IsoRecordVersion {
  parentRecordId: string
  version: number
  pdfUrl: string
  pdfPath: string
  fileName: string
  fileSize: number
  fileType: string
  archivedAt: StoredDate
  archivedBy: string
  /** The path of the file that took its place. */
  replacedBy: string
  archiveReason: string
}

/** A form of its own, from before annexes had theirs; older records name one. */
export interface IsoRecordTemplate {
  id: string
  name: string
  documentId: string
  description?: string
  fields: FormSchemaField[]
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}
