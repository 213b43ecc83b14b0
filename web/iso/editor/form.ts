// What the document editor holds while somebody writes in it.
import { REVIEW_MONTHS, STANDARDS } from '#iso/constants'
import type { WorkingAnnex } from '#iso/documents/core/annexes'
import { getDocStandards } from '#iso/names'
import type { IsoDocument } from '#records/iso-documents'
import { collection, db, doc } from '#utils/db'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { ISO_DOCUMENTS } from '#records/iso-documents'

/**
 * What the save does with the place of the document; once it is issued, the editor's label and PDF
 * check ignore this.
 */
export type Mode = 'draft' | 'submit' | 'direct'

export interface DocForm {
  /**
   * Fixed before the first save, so saving the same form again meets the same document.
   */
  id: string
  /** The document as the form first showed it; none for a new one. */
  shown?: IsoDocument
  docCode: string
  currentVersion: string
  title: string
  description: string
  effectiveDate: string
  /**
   * Number as text; empty when there is no cycle.
   */
  reviewCycleMonths: string
  type: string
  standards: string[]
  department: string
  owner: string
  relatedDocs: string[]
  /**
   * Separated by commas, parsed where the clauses are needed.
   */
  clauses: string
  distributionMode: NonNullable<IsoDocument['distributionMode']>
  /**
   * Kept when another mode is chosen, so the ticks are back if the person returns to departments.
   */
  distributionDepts: string[]
  requireSign: boolean
  annexes: WorkingAnnex[]
  /**
   * Just a newly chosen file; the stored one is known from `shown`.
   */
  pdf?: File
  soft?: File
  mode: Mode
  reviewer: string
  /** Fields that are missing or wrong. */
  wrong: Set<string>
  step: number
  /** Below the code: where the proposal comes from, or why there is none. */
  codeHint?: string
  /**
   * Set when no code could be proposed, which turns the hint red.
   */
  codeWarns?: boolean
  scanHint?: string
}

/**
 * Needs a signed-in person with a record. The id is made on the device, and nothing is written
 * yet.
 */
export function newForm(): DocForm {
  const { id, department = '' } = me.record!
  return {
    id: doc(collection(db, ISO_DOCUMENTS)).id,
    docCode: '',
    currentVersion: '00',
    title: '',
    description: '',
    effectiveDate: today(),
    reviewCycleMonths: String(REVIEW_MONTHS),
    type: 'dept_procedure',
    standards: [...STANDARDS],
    department,
    owner: id,
    relatedDocs: [],
    clauses: '',
    distributionMode: 'departments',
    distributionDepts: department ? [department] : [],
    requireSign: true,
    annexes: [],
    mode: 'draft',
    reviewer: '',
    wrong: new Set(),
    step: 1,
  }
}

/**
 * Deep copy for the annexes: renaming one in the form must not alter the same annex in `shown`,
 * which shares its attachments with the record. A value must survive JSON.
 */
const copy = <Value>(value: Value) => JSON.parse(JSON.stringify(value)) as Value

/**
 * Missing fields become empty text or lists, since the inputs and isComplete expect text. Lists
 * are copied, so ticking a box leaves the record alone. A cycle of 12 becomes "12", while 0 or
 * none becomes "". A document without a distribution mode opens on "none", unlike a new one.
 */
export const formOf = (document: IsoDocument): DocForm => ({
  id: document.id,
  shown: { ...document },
  docCode: document.docCode ?? '',
  currentVersion: document.currentVersion ?? '',
  title: document.title ?? '',
  description: document.description ?? '',
  effectiveDate: document.effectiveDate ?? '',
  reviewCycleMonths: String(document.reviewCycleMonths || ''),
  type: document.type ?? '',
  standards: [...getDocStandards(document)],
  department: document.department ?? '',
  owner: document.owner ?? '',
  relatedDocs: [...(document.relatedDocs ?? [])],
  clauses: (document.isoClauses ?? []).join(', '),
  distributionMode: document.distributionMode ?? 'none',
  distributionDepts: [...(document.distributionDepts ?? [])],
  requireSign: !!document.requireSign,
  annexes: copy(document.attachments ?? []),
  mode: 'draft',
  reviewer: document.reviewerUid ?? '',
  wrong: new Set(),
  step: 1,
})

/** In force, or on its way: then a save changes the document and not its place. */
export const isIssued = ({ shown }: DocForm) =>
  !!shown && !['draft', 'rejected', 'pending_upload'].includes(shown.status ?? '')
/**
 * A PDF chosen now counts as much as a stored one.
 */
export const hasPdf = ({ pdf, shown }: DocForm) => !!pdf || !!shown?.pdfUrl
