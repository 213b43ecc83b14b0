// Documents against the law: whoever finds the page in the menu keeps the register, and files analyses in their own name.
// Only administrators delete a law. Heads say that a document of somebody else meets the standard. What was found is never
// changed.
import type { FileRule } from '#backend/files/contract'
import { mayApproveCase } from '#kiemsoatvanban/cases/core/approval'
import {
  ANALYSIS_FIELDS,
  ASSESSMENT_CASES,
  CASE_FIELDS,
  type AssessmentCase,
  DOCUMENT_ANALYSES,
  GOOD_SCORE,
  type Round,
  ROUNDS,
} from '#records/assessments'
import {
  DOCUMENT_REVISIONS,
  type DocumentRevision,
  REVISION_CONTENT,
  REVISION_FIELDS,
} from '#records/document-revisions'
import { INTERNAL_DOCUMENTS, INTERNAL_FIELDS } from '#records/internal-documents'
import { LAW_FIELDS, LEGAL_DOCUMENTS } from '#records/legal-documents'
import { EARLIER_VALUES } from '#records/register-changes'
import { signs, signsLastChange } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isNow } from '#backend/iso/rules/iso-traces'
import { type Asker, changed, isAdmin } from '#backend/rules/people'

const usesPage = ({ may }: Asker) => may('open.kiemsoatvanban')
const isMine = ({ caller }: Asker, uid: unknown) => !!caller && uid === caller.uid
const only = (ask: Ask, ...fields: string[]) => changed(ask).every((name) => fields.includes(name))

/** Everybody keeps them up to date; who began a record stays known. */
function writesRegister(ask: Ask, mayDelete: boolean) {
  if (!usesPage(ask)) return false
  if (!ask.next) return mayDelete
  if (!ask.next.number && !ask.next.title) return false
  if (!signsLastChange(ask)) return false
  // The lists begin with the newest, and leave out what has no time: documents would be held against what nobody sees.
  const { createdBy, createdAt } = ask.next
  if (!ask.doc) return (!createdBy || isMine(ask, createdBy)) && !!createdAt && isNow(createdAt)
  return !changed(ask).some((name) => name === 'createdBy' || name === 'createdAt')
}

/** What a record said before: the server writes it. */
const earlier = { read: usesPage, write: () => false }

const caseAt = (id: string) => `${ASSESSMENT_CASES}/${id}`

function writesCase(ask: Ask) {
  if (!usesPage(ask)) return false
  const doc = ask.doc as AssessmentCase | null
  const next = ask.next as AssessmentCase | null
  // What was approved once stays, also while a new round is open.
  if (!next) return isAdmin(ask) || (isMine(ask, doc?.createdBy) && !doc?.approvedBy)
  if (doc && next.status === 'approved')
    return (
      mayApproveCase(ask.may, isMine(ask, doc.createdBy)) &&
      isMine(ask, next.approvedBy) &&
      only(ask, 'status', 'approvedAt', 'approvedBy')
    )
  // Otherwise it moves by a round alone, which is written with it.
  const round = ask.after(`${caseAt(ask.id)}/${ROUNDS}/${next.totalRounds}`) as Round | null
  if (!isNow(next.updatedAt)) return false
  if (!round || round.score !== next.latestScore || next.totalRounds !== (doc?.totalRounds ?? 0) + 1) return false
  if (!doc) return next.status === 'in_progress' && signs(ask, next.createdBy, next.createdByName) && !next.approvedBy
  const status = (next.latestScore ?? 0) >= GOOD_SCORE ? 'pending_approval' : 'in_progress'
  return next.status === status && only(ask, 'latestScore', 'totalRounds', 'status', 'updatedAt')
}

function writesRound(ask: Ask) {
  if (!usesPage(ask)) return false
  const path = caseAt(ask.above.case!)
  const after = ask.after(path)
  if (!ask.next) return !after && (isAdmin(ask) || isMine(ask, ask.get(path)?.createdBy))
  const { roundNumber, analyzedBy, analyzedByName, analyzedAt } = ask.next as unknown as Round
  return (
    !ask.doc &&
    isNow(analyzedAt) &&
    ask.id === String(roundNumber) &&
    after?.totalRounds === roundNumber &&
    signs(ask, analyzedBy, analyzedByName)
  )
}

function writesRevision(ask: Ask) {
  if (!usesPage(ask)) return false
  const doc = ask.doc as DocumentRevision | null
  if (!ask.next) return isAdmin(ask)
  if (!doc) return signs(ask, ask.next.createdBy, ask.next.createdByName) && isNow(ask.next.createdAt)
  return isMine(ask, doc.createdBy) && !doc.luuXong && only(ask, 'originalPath', 'textPath', 'luuXong')
}

/** Until a revision is complete, its maker stores what belongs to it. */
const isOpenRevision = (ask: Asker, read: Asker['get'], id = '') => {
  const revision = id ? (read(`${DOCUMENT_REVISIONS}/${id}`) as DocumentRevision | null) : null
  return isMine(ask, revision?.createdBy) && !revision!.luuXong
}

export const rules: Rules = {
  [LEGAL_DOCUMENTS]: { holds: LAW_FIELDS, read: usesPage, write: (ask) => writesRegister(ask, isAdmin(ask)) },
  [INTERNAL_DOCUMENTS]: {
    holds: INTERNAL_FIELDS,
    read: usesPage,
    write: (ask) => writesRegister(ask, isAdmin(ask) || isMine(ask, ask.doc?.createdBy)),
  },
  [`${LEGAL_DOCUMENTS}/{law}/${EARLIER_VALUES}`]: earlier,
  [`${INTERNAL_DOCUMENTS}/{document}/${EARLIER_VALUES}`]: earlier,
  [DOCUMENT_ANALYSES]: {
    holds: ANALYSIS_FIELDS,
    read: usesPage,
    write: (ask) =>
      usesPage(ask) &&
      (ask.next
        ? !ask.doc && isNow(ask.next.analyzedAt) && signs(ask, ask.next.analyzedBy, ask.next.analyzedByName)
        : isAdmin(ask) || isMine(ask, ask.doc?.analyzedBy)),
  },
  [ASSESSMENT_CASES]: { holds: CASE_FIELDS, read: usesPage, write: writesCase },
  [`${ASSESSMENT_CASES}/{case}/${ROUNDS}`]: { read: usesPage, write: writesRound },
  [DOCUMENT_REVISIONS]: { holds: REVISION_FIELDS, read: usesPage, write: writesRevision },
  [`${DOCUMENT_REVISIONS}/{revision}/${REVISION_CONTENT}`]: {
    read: usesPage,
    write: (ask) =>
      ask.next ? !ask.doc && usesPage(ask) && isOpenRevision(ask, ask.after, ask.above.revision) : isAdmin(ask),
  },
}

/** The uploaded file and the long texts of a revision: never written over, and kept when the revision goes. */
export const revisionFiles: FileRule = {
  read: usesPage,
  write: (ask) => !!ask.next && !ask.file && usesPage(ask) && isOpenRevision(ask, ask.get, ask.rest[0]),
}
