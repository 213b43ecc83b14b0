// Controlled documents of the management system: the documents, their earlier versions, and every step in their history.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

/** Documents, and revisions in progress: a revision is a document of its own that names the one it revises. */
export const ISO_DOCUMENTS = 'isoDocuments'
/** Copies of files and data at the moment when they were replaced. */
export const ISO_VERSIONS = 'isoDocumentVersions'
/** The history, added to and never changed; it stays when its document is deleted. */
export const ISO_STEPS = 'isoApprovalSteps'

/** Folders in which the departments arrange their documents. */
export const ISO_FOLDERS = 'isoFolders'

/** Who has read which revision: one document per person, document and revision. */
export const ISO_READ_ACKS = 'isoDocReadAcks'
/** Notices for people of all applications. */
export const NOTIFICATIONS = 'notifications'

export type DocumentStatus =
  | 'draft'
  | 'review'
  | 'approved'
  | 'rejected'
  | 'active'
  | 'merged'
  | 'expired'
  /** Older records; read as `expired`. */
  | 'obsolete'
  /** Entered from a spreadsheet, without its files. */
  | 'pending_upload'

export type CycleKey = 'daily' | 'weekly' | 'monthly' | 'quarterly' | 'biannual' | 'yearly'

/** A field of an online form, or a column of a table in it. */
export interface FormSchemaField {
  /** The key of its value: a letter, then letters, digits, underscores. */
  name: string
  label?: string
  type?: 'text' | 'number' | 'date' | 'time' | 'select' | 'textarea' | 'checkbox' | 'signature' | 'table'
  required?: boolean
  options?: string[]
  unit?: string
  computed?: boolean
  formula?: string
  hint?: string
  columns?: FormSchemaField[]
}

/** The screen of another application in which the records of an annex are made. */
export interface ExternalScreen {
  id: string
  app: string
  label: string
  url: string
}

/** A form, diagram or checklist issued with a document; records are made from it. */
export interface Annex {
  id: string
  code: string
  name: string
  type?: string
  formSchema?: FormSchemaField[]
  externalApp?: ExternalScreen
  recordCycle?: CycleKey
  /** Days after the end of a period in which its record may still come. */
  recordGraceDays?: number
  fileUrl?: string | null
  filePath?: string
  fileName?: string
  fileSize?: number
  fileType?: string
  uploadedAt?: string
  uploadedBy?: string
}

export interface SignatureRecord {
  signedBy?: string
  /** At the signing service. */
  jobId?: string
  [detail: string]: unknown
}

export interface DocumentFiles {
  pdfUrl?: string | null
  pdfPath?: string | null
  pdfFileName?: string | null
  softUrl?: string | null
  softPath?: string | null
  softFileName?: string | null
  /** `docx` or `xlsx`. */
  softFileType?: string | null
}

export interface IsoDocument extends DocumentFiles {
  id: string
  docCode?: string
  title?: string
  description?: string
  keywords?: string[]
  type?: string
  level?: number
  standards?: string[]
  /** Older records have this one alone. */
  standard?: string
  isoClauses?: string[]
  /** Indicators of the laboratory that a test method is for. */
  labIndicators?: string[]
  department?: string
  owner?: string
  /** '' for the top of its branch, as is a folder that has gone or that lies in another branch. */
  folderId?: string
  relatedDocs?: string[]
  distributionMode?: 'none' | 'all' | 'departments'
  distributionDepts?: string[]
  attachments?: Annex[]
  requireSign?: boolean
  reviewCycleMonths?: number
  currentVersion?: string
  effectiveDate?: string
  changeNote?: string
  revisionOfDocId?: string
  mergedInto?: string
  mergedAt?: StoredDate
  mergedFromRevision?: string
  pdfSize?: number
  status?: DocumentStatus
  /** Whose turn it is. */
  pendingFor?: string | null
  drafterUid?: string
  reviewerUid?: string
  approverUid?: string | null
  /** Why the reviewer or approver sent it back, until it is sent again. */
  returnedFor?: string | null
  drafterSignedBy?: string
  drafterSignedAt?: StoredDate
  digitalSignatureDrafter?: SignatureRecord | null
  reviewerSignedBy?: string
  reviewerSignedAt?: StoredDate
  digitalSignatureReviewer?: SignatureRecord | null
  approvedBy?: string
  approvedAt?: StoredDate
  digitalSignature?: SignatureRecord | null
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

export const DOCUMENT_FIELDS: Declaration<IsoDocument> = {
  name: 'isoDocuments',
  holds: {
    docCode: { is: 'code', label: 'Mã tài liệu', written: 'capitals' },
    effectiveDate: { is: 'day', label: 'Ngày ban hành', from: '1975-01-01', ahead: 731, usual: 366 },
    reviewCycleMonths: { is: 'number', label: 'Rà lại sau', unit: 'tháng', min: 0, max: 120, whole: true },
    attachments: {
      is: 'rows',
      label: 'Phụ lục',
      by: ['id'],
      of: { recordGraceDays: { is: 'number', label: 'Hạn nộp sau kỳ', unit: 'ngày', min: 0, max: 366, whole: true } },
    },
    distributionMode: { is: 'choice', label: 'Phân phối', of: ['none', 'all', 'departments'] },
  },
  texts: ['docCode', 'title', 'type', 'department', 'owner', 'description', 'folderId', 'pendingFor', 'pdfUrl'],
  lists: ['standards', 'isoClauses', 'relatedDocs', 'distributionDepts', 'labIndicators'],
}

export interface IsoVersion extends DocumentFiles {
  id: string
  parentDocId: string
  docCode?: string
  title?: string
  standards?: string[]
  standard?: string
  version: string
  attachments?: Annex[]
  changeNote?: string
  effectiveFrom?: string | null
  effectiveTo?: string | null
  status: 'expired'
  isSignatureBackup?: boolean
  signRole?: 'drafter' | 'reviewer' | 'approver' | null
  createdAt?: StoredDate
  createdBy?: string
}

/** An entry of the history; those of signed steps carry only the account. */
export interface IsoStep {
  id?: string
  documentId: string
  step: string
  fromUid?: string
  fromName?: string
  fromDept?: string
  fromEmail?: string
  toUid?: string | null
  comment?: string
  timestamp?: StoredDate
  revisionId?: string
  digitalSignatureJobId?: string | null
}

/** It stays in its branch: a level, and below level 1 a department. */
export interface IsoFolder {
  id: string
  name: string
  level: number
  deptKey: string
  /** '' at the top of its branch. */
  parentId: string
  /** The letters in front of the codes that it was made for. */
  autoPrefix?: string
  createdBy?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export interface ReadAck {
  documentId: string
  docCode?: string
  version: string | number
  userId: string
  userName?: string
  department?: string
  readAt?: StoredDate
}

export interface Notice {
  targetIds: string[]
  title: string
  content: string
  relatedAppId: string
  relatedDocId: string
  createdAt?: StoredDate
  createdBy: string
  type: string
}
