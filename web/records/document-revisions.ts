// Corrected versions of checked documents: the AI's edits with the person's choices, and what Word files are made of again.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const DOCUMENT_REVISIONS = 'document_revisions'
/** Below a revision: its full texts, in the one document `toan_van`. Longer ones lie in the file store. */
export const REVISION_CONTENT = 'noi_dung'
export const REVISION_FILES = 'kiemsoatvanban/ban-sua'

export interface Edit {
  /** Numbers of the findings that it mends. */
  items: number[]
  /** "replace", "insert_after" or "delete" */
  kind: string
  /** A passage of the document, word by word. */
  find: string
  /** What takes its place or follows it; empty for a deletion. */
  replace: string
  reason: string
}

export interface DocumentRevision {
  fileName: string
  fileType: string
  /** `docx`: written into the uploaded Word file; `chu`: made of its text. */
  kieuGoc: 'docx' | 'chu'
  createdBy: string
  createdByName: string
  createdAt: StoredDate
  analysisScore: number | null
  caseId: string | null
  /** How many findings were sent for correction. */
  soDiem: number
  edits: Edit[]
  /** Which of the edits the person chose. */
  chon: boolean[]
  notDone: { item: number; why: string }[]
  diemRef: Record<string, { status: string; regulation: string; article: string }>
  /** The edits that were applied, by their place. */
  daAp: number[]
  soChoSua: number
  soLoi: number
  doDaiGoc: number
  doDaiSauSua: number
  trichSauSua: string
  originalPath: string
  textPath: string
  /** False until the texts and the uploaded file are stored; from then on nothing changes. */
  luuXong: boolean
}

export const REVISION_FIELDS: Declaration<DocumentRevision> = {
  name: DOCUMENT_REVISIONS,
  holds: {},
  texts: ['fileName', 'createdByName', 'trichSauSua'],
}

export interface RevisionTexts {
  originalText: string
  revisedText: string
}
