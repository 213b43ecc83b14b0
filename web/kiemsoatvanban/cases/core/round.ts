// An analysis as a round of its case, and what has changed since the round before.
import { identityOf } from '#kiemsoatvanban/analysis/core/answers'
import type { Analysis, AssessmentCase, Fingerprint, Round, RoundDiff } from '#records/assessments'

const CALLS_FOR_WORK = new Set(['fail', 'warning', 'missing'])
const TEXT_KEPT = 3000

const fingerprintsOf = ({ items }: Analysis): Fingerprint[] =>
  items.map((item) => ({
    key: identityOf(item),
    status: item.status || 'unknown',
    detail: (item.detail ?? '').slice(0, 200),
  }))

function compareRounds(previous: Partial<Round>, now: readonly Fingerprint[], score: number | null): RoundDiff | null {
  const { fingerprints: before, score: prevScore = 0 } = previous
  // Where only one of both was judged, what the other does not say is not put right.
  if (!before?.length || (score === null) !== (prevScore === null)) return null
  const known = new Set(before.map(({ key }) => key))
  // A rule may be kept in one sentence and broken in another: then it is not put right.
  const isPassed = ({ status }: Fingerprint) => status === 'pass'
  const passedFirst = [...now.filter(isPassed), ...now.filter((one) => !isPassed(one))]
  const current = new Map(passedFirst.map(({ key, status }) => [key, status]))
  const counts = { fixedCount: 0, improvedCount: 0, remainingCount: 0 }
  for (const { key, status } of before) {
    if (!CALLS_FOR_WORK.has(status)) continue
    const becomes = current.get(key)
    if (!becomes || becomes === 'pass') counts.fixedCount++
    else if (status === 'fail' && becomes === 'warning') counts.improvedCount++
    else counts.remainingCount++
  }
  return {
    ...counts,
    newCount: now.filter(({ key, status }) => CALLS_FOR_WORK.has(status) && !known.has(key)).length,
    prevScore,
    scoreDelta: score === null || prevScore === null ? null : score - prevScore,
  }
}

export function buildRound(
  analysis: Analysis,
  document: { fileName: string; text: string },
  roundNumber: number,
  previous?: Partial<Round> | null,
): Omit<Round, 'analyzedBy' | 'analyzedByName' | 'analyzedAt'> {
  const fingerprints = fingerprintsOf(analysis)
  const count = (wanted: string) => fingerprints.filter(({ status }) => status === wanted).length
  const score = analysis.overallScore ?? null
  return {
    roundNumber,
    score,
    externalScore: analysis.externalScore || null,
    internalScore: analysis.internalScore || null,
    itemCount: analysis.items.length,
    failCount: count('fail'),
    warningCount: count('warning'),
    passCount: count('pass'),
    summary: analysis.summary || '',
    fileName: document.fileName || 'unknown',
    extractedText: document.text.slice(0, TEXT_KEPT),
    aiAnalysis: analysis,
    fingerprints,
    diff: previous ? compareRounds(previous, fingerprints, score) : null,
  }
}

/** "Quy_che-luong.v2.docx" → "Quy che luong.v2" */
export const caseNameOf = (fileName: string) => fileName.replace(/\.[^.]*$/, '').replace(/[\s_-]+/g, ' ')

/** What a stored case is called; older ones may have no name. */
export const titleOf = ({ caseName, fileName }: Partial<AssessmentCase>) => caseName || fileName || 'Không tên'
