// Stores analyses, and files them into cases as numbered rounds.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { page } from '#kiemsoatvanban/page'
import {
  ASSESSMENT_CASES,
  type AssessmentCase,
  DOCUMENT_ANALYSES,
  GOOD_SCORE,
  type Round,
  ROUNDS,
} from '#records/assessments'
import {
  addDoc,
  collection,
  db,
  doc,
  getDocsFromServer,
  limit,
  orderBy,
  query,
  runTransaction,
  serverTimestamp,
  writeBatch,
  type Transaction,
} from '#utils/db'
import { me } from '#utils/me'
import { whenSaved } from '#utils/documents/when-saved'
import { showComparisonBanner } from './banner'
import { buildRound, titleOf } from './core/round'

const TEXT_KEPT = 5000

/** The analysis on screen is stored and not yet in a case. */
export let canBeFiled = false
export function offerFiling(offered: boolean) {
  canBeFiled = offered
  redraw()
}

const analysed = () => ({ analyzedBy: me.id, analyzedByName: me.name, analyzedAt: serverTimestamp() })

/** A failure is only logged; then the analysis is not offered for a case either. */
export async function saveAnalysis() {
  offerFiling(false)
  const { currentAnalysis: aiAnalysis, analysedDocument } = page
  if (!me.id || !aiAnalysis || !me.writes) return
  const { fileName, text } = analysedDocument
  const write = addDoc.later(collection(db, DOCUMENT_ANALYSES), {
    fileName: fileName || 'unknown',
    fileType: fileName.split('.').pop(),
    extractedText: text.slice(0, TEXT_KEPT),
    aiAnalysis,
    ...analysed(),
    status: 'completed',
  })
  const stored = write.then(() => {
    if (page.currentAnalysis === aiAnalysis) offerFiling(true)
  })
  try {
    await whenSaved(stored) // the results do not wait for the network to come back
  } catch (error) {
    console.error('[phan-tich]', error)
  }
}

type Result = Pick<typeof page, 'currentAnalysis' | 'analysedDocument'>
export const buildRoundData = (roundNumber: number, previous?: Partial<Round> | null, of: Result = page) => ({
  ...buildRound(of.currentAnalysis!, of.analysedDocument, roundNumber, previous),
  ...analysed(),
})

const caseRef = (id: string) => doc(db, `${ASSESSMENT_CASES}/${id}`)
const roundRef = (id: string, number: number) => doc(db, `${ASSESSMENT_CASES}/${id}/${ROUNDS}/${number}`)

function filed(
  caseId: string,
  message: string,
  analysis: typeof page.currentAnalysis,
  ...rounds: Parameters<typeof showComparisonBanner>
) {
  showToast(message, 'success')
  if (page.currentAnalysis !== analysis) return // the new one is in no case yet
  page.currentCaseId = caseId
  showComparisonBanner(...rounds)
  offerFiling(false)
}

export async function createNewCase(caseName: string) {
  const ref = doc(collection(db, ASSESSMENT_CASES))
  const { currentAnalysis } = page
  const round = buildRoundData(1)
  const batch = writeBatch(db)
  batch.set(ref, {
    caseName,
    fileName: round.fileName,
    status: 'in_progress',
    latestScore: round.score,
    totalRounds: 1,
    createdBy: me.id,
    createdByName: me.name,
    createdAt: serverTimestamp(),
    updatedAt: serverTimestamp(),
  })
  batch.set(roundRef(ref.id, 1), round)
  await batch.commit()
  filed(ref.id, `Đã tạo hồ sơ "${caseName}"`, currentAnalysis)
}

/** Two people who file at the same moment make two rounds, one after the other. */
export async function addRoundToCase(caseId: string) {
  // The analysis of another document may end while this one is filed.
  const { currentAnalysis, analysedDocument } = page
  const shown = { currentAnalysis, analysedDocument }
  // Rounds of former days have other ids than their numbers.
  const rounds = collection(db, `${ASSESSMENT_CASES}/${caseId}/${ROUNDS}`)
  const [newest] = (await getDocsFromServer(query(rounds, orderBy('analyzedAt', 'desc'), limit(1)))).docs
  const add = async (transaction: Transaction) => {
    const stored = await transaction.get(caseRef(caseId))
    if (!stored.exists()) throw new Error('Hồ sơ không tồn tại')
    const record = stored.data() as Partial<AssessmentCase>
    const { totalRounds = 0 } = record
    const last = totalRounds ? await transaction.get(roundRef(caseId, totalRounds)) : undefined
    const before = (last?.exists() ? last.data() : newest?.data()) as Round | undefined
    const next = buildRoundData(totalRounds + 1, before, shown)
    transaction.set(roundRef(caseId, next.roundNumber), next)
    transaction.update(caseRef(caseId), {
      latestScore: next.score,
      totalRounds: next.roundNumber,
      status: (next.score ?? 0) >= GOOD_SCORE ? 'pending_approval' : 'in_progress',
      updatedAt: serverTimestamp(),
    })
    return { caseName: titleOf(record), previous: before, round: next }
  }
  const entered = { caseId, analysis: currentAnalysis }
  const { caseName, previous, round } = await runTransaction(db, add, { entered })
  filed(caseId, `Lượt ${round.roundNumber} đã lưu vào hồ sơ "${caseName}"`, currentAnalysis, previous, round)
}
