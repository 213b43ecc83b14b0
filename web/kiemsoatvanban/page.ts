// What the modules of the document-control page share; each value has one writer.
import type { Analysis } from '#records/assessments'
import type { InternalDocument } from '#records/internal-documents'
import type { LegalDocument } from '#records/legal-documents'

/** A legal document cited in the text; positions in UTF-16 units, the end excluded. */
export interface LegalReference {
  text: string
  /** A document type, or `dieu`, `shortref`, `sohieu`. */
  type: string
  startIndex: number
  endIndex: number
  matchedLegalDocId: string
}

/** A record of the register as the page keeps it. The editor may attach the full text until the next load. */
export interface LegalEntry extends LegalDocument {
  id: string
  hasFullText: boolean
  /** Somebody took out a wrong entry: nothing is derived in its place. */
  _replacedByCleared?: boolean
  _amendedByCleared?: boolean
}

export interface InternalEntry extends InternalDocument {
  id: string
  hasFullText: boolean
}

export const page = {
  // ---- the intake
  currentFile: null as File | null,
  /** Trimmed. */
  extractedText: '',
  detectedReferences: [] as LegalReference[],
  /** What of the document is not in its text: scanned pages among others, footnotes. */
  unread: '',
  /** "pdf" while the pages of a PDF are drawn. */
  pdfBlobUrl: '',

  // ---- analyses and their cases
  currentAnalysis: null as Analysis | null,
  /** What it is about: another document may have been opened since. */
  analysedDocument: { fileName: '', text: '' },
  /** The case that the analysis on screen belongs to. */
  currentCaseId: null as string | null,

  // ---- the register and the internal documents, newest first; before they are ready they are unknown, not empty
  legalDocsCache: [] as LegalEntry[],
  legalDocsCacheReady: false,
  internalDocsCache: [] as InternalEntry[],
  internalDocsCacheReady: false,

  // ---- the marks of all findings in the text
  /** Takes away what they need besides: a click handler. */
  endOverlay: null as (() => void) | null,
}
