// What the AI found in a document: stored analyses, and cases that collect the analyses of one document as rounds.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const DOCUMENT_ANALYSES = 'document_analyses'
export const ASSESSMENT_CASES = 'assessment_cases'
/** Below a case. The id of a round is its number, so that two people cannot file the same one. */
export const ROUNDS = 'rounds'

export type FindingStatus = 'pass' | 'fail' | 'warning' | 'missing'

/** Any field may be absent. Its place in the list, counted from 1, is its number. */
export interface Finding {
  status?: FindingStatus
  /** The register of laws, an internal document, or what the AI knows in general. */
  source?: 'csdl' | 'internal' | 'general'
  regulation?: string
  article?: string
  detail?: string
  suggestion?: string
  /** The sentence of the checked document, word by word. */
  quote?: string
}

/** A contradiction between an internal document and a law. */
export interface Inconsistency {
  internalDoc?: string
  externalDoc?: string
  issue?: string
  severity?: 'high' | 'medium' | 'low'
  suggestion?: string
}

/** Scores go from 0 to 100; null: not judged. */
export interface Analysis {
  overallScore: number | null
  externalScore: number | null
  internalScore: number | null
  summary: string
  items: Finding[]
  inconsistencies: Inconsistency[]
}

/** Written once per analysis, never changed. */
export interface StoredAnalysis {
  fileName: string
  fileType: string
  /** Its beginning. */
  extractedText: string
  aiAnalysis: Analysis
  analyzedBy: string
  analyzedByName: string
  analyzedAt: StoredDate
  status: 'completed'
}

/** From this score on a new round puts its case up for approval. */
export const GOOD_SCORE = 80

export interface AssessmentCase {
  caseName: string
  fileName: string
  status: 'in_progress' | 'pending_approval' | 'approved'
  latestScore: number | null
  /** Also the number of the latest round. */
  totalRounds: number
  createdBy: string
  createdByName: string
  createdAt: StoredDate
  updatedAt: StoredDate
  approvedAt?: StoredDate
  approvedBy?: string
}

const SCORE = { is: 'number', min: 0, max: 100 } as const
export const CASE_FIELDS: Declaration<AssessmentCase> = {
  name: 'assessment_cases',
  orderedBy: 'updatedAt',
  holds: { latestScore: { ...SCORE, label: 'Điểm' } },
  texts: ['caseName', 'fileName', 'createdByName'],
}
export const ANALYSIS_FIELDS: Declaration<StoredAnalysis> = {
  name: DOCUMENT_ANALYSES,
  holds: {},
  texts: ['fileName', 'analyzedByName'],
}

export interface Fingerprint {
  /** `REGULATION|ARTICLE` */
  key: string
  status: string
  detail: string
}

export interface RoundDiff {
  fixedCount: number
  remainingCount: number
  improvedCount: number
  newCount: number
  /** Null without an AI service: nobody gives a score. */
  prevScore: number | null
  scoreDelta: number | null
}

export interface Round {
  roundNumber: number
  score: number | null
  externalScore: number | null
  internalScore: number | null
  itemCount: number
  failCount: number
  warningCount: number
  passCount: number
  summary: string
  fileName: string
  extractedText: string
  aiAnalysis: Analysis
  fingerprints: Fingerprint[]
  /** Against the round before. */
  diff: RoundDiff | null
  analyzedBy: string
  analyzedByName: string
  analyzedAt: StoredDate
}
