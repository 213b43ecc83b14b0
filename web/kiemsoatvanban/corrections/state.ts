// The correction that runs or was composed last; a new run takes its place.
import type { Analysis } from '#records/assessments'
import type { Edit } from '#records/document-revisions'
import type { apDungSua } from './core/apply'
import type { NotDone } from './core/edits'
import type { NumberedFinding } from './core/findings'
import type { WordResult } from './word-file'

export interface Correction {
  analysis: Analysis
  /** The document's text, and the file that it comes from. */
  vanBan: string
  tepGoc: File | null
  laDocx: boolean
  diem: NumberedFinding[]
  /** Null until the run has finished well. */
  edits: Edit[] | null
  notDone: NotDone[]
  chon: boolean[]
  /** What the present choices make of the text. */
  applied?: ReturnType<typeof apDungSua>
  /** Since when it runs, in milliseconds; 0 when it does not. */
  dangChay: number
  loiChay: string
  soLo: number
  loXong: number
  ketQuaWord: WordResult | null
  dangXuat: boolean
  dangLuu: boolean
  /** The choices that were saved last, as JSON. */
  daLuu: string
  revId: string
}

export const corrections = { _tuChinh: null as Correction | null }
