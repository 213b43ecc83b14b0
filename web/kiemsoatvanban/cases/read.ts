// The newest cases and analyses of everybody, without their long texts.
import {
  ASSESSMENT_CASES,
  type AssessmentCase,
  DOCUMENT_ANALYSES,
  type Round,
  ROUNDS,
  type StoredAnalysis,
} from '#records/assessments'
import { collection, db } from '#utils/db'
import { readNewest } from '#utils/lists/whole-collection'

/** As many as the lists show at first. */
export const NEWEST = 30

export interface CaseRow extends AssessmentCase {
  id: string
}
/**
 * The score sits flat in the row in place of the whole analysis; it is undefined where a stored
 * record has no analysis.
 */
export type AnalysisRow = { id: string; score: number | null | undefined } & Omit<
  StoredAnalysis,
  'aiAnalysis' | 'extractedText'
>
export type RoundRow = { id: string } & Omit<Round, 'aiAnalysis' | 'extractedText' | 'fingerprints'>

/**
 * The compiler does not hold this list against CaseRow, which promises all of AssessmentCase, so a
 * column that shows another field needs its name checked here too.
 */
const CASE = [
  'caseName',
  'fileName',
  'status',
  'latestScore',
  'totalRounds',
  'createdBy',
  'createdByName',
  'createdAt',
  'approvedBy',
]
const ROUND = [
  'roundNumber',
  'score',
  'itemCount',
  'failCount',
  'warningCount',
  'passCount',
  'fileName',
  'diff',
  'analyzedByName',
]

export async function readCases(most = NEWEST): Promise<CaseRow[]> {
  const found = await readNewest<AssessmentCase>(collection(db, ASSESSMENT_CASES), 'updatedAt', most, CASE)
  // The id comes last, so a stored field of the same name cannot replace the document's own id.
  return found.map(({ id, data }) => ({ ...data, id }))
}

export async function readAnalyses(most = NEWEST): Promise<AnalysisRow[]> {
  const fields = ['fileName', 'analyzedBy', 'analyzedByName', 'aiAnalysis.overallScore']
  const found = await readNewest<StoredAnalysis>(collection(db, DOCUMENT_ANALYSES), 'analyzedAt', most, fields)
  // Taking aiAnalysis out before the spread keeps the nested object out of the row.
  return found.map(({ id, data: { aiAnalysis, ...rest } }) => ({ ...rest, id, score: aiAnalysis?.overallScore }))
}

/** Newest first. */
export async function readRounds(caseId: string): Promise<RoundRow[]> {
  const rounds = collection(db, `${ASSESSMENT_CASES}/${caseId}/${ROUNDS}`)
  // Up to 1000 rounds are asked for, newest first, so a longer case would lack its oldest ones.
  return (await readNewest<Round>(rounds, 'analyzedAt', 1000, ROUND)).map(({ id, data }) => ({ ...data, id }))
}
