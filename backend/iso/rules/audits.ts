// The register of nonconformities, which the laboratory and the management system share, and internal audits: an audit is
// planned by the administrators, and answered by its auditor until it is completed.
import { isDeepStrictEqual } from 'node:util'
import { mayRun } from '#iso/audits/core/audits'
import {
  isLaboratory,
  keptIn,
  mayChange,
  mayChangeField,
  placeOfNcr,
  statusOf,
  STEPS,
} from '#iso/nonconformities/core/register'
import { CORRECTIONS_FIELDS, signedContent } from '#records/corrective-actions'
import {
  AUDIT_PLAN_FIELDS,
  type AuditPlan,
  ISO_AUDIT_PLANS,
  type Nonconformity,
  QUESTION_SETS,
} from '#records/iso-audits'
import { COMPLAINTS } from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import type { Ask, Rules } from '#backend/rules/index'
import { isIsoAdmin, isIsoOwner } from './iso'
import { keepsNumbers, sheetNumbers } from '#backend/chatluong/rules/lab-registers'
import { DAILY, labRegister } from '#backend/chatluong/rules/laboratory'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { ownTicks } from '#backend/chatluong/rules/next-steps'
import { isNow, keepsDecisions } from './iso-traces'
import { holdsAll, insist } from '#backend/rules/refusal'
import { changed, colleagues, isJustNow, isLately } from '#backend/rules/people'

const uidOf = ({ caller }: Ask) => caller?.uid ?? ''

/** Complaints and nonconforming work name a corrective action by its number, which the next one would get. */
function keepsNamedNumber({ doc, next, find }: Ask) {
  const code = doc?.ncrCode
  if (doc?.labKind !== 'car' || !code || !next || next.ncrCode === code) return true
  const [by] = [COMPLAINTS, ISO_NCRS].flatMap((register) => find(register, 'maHDKP', '==', code))
  return insist(!by, `Phiếu ${String(by?.so)} đã ghi số ${String(code)}: giữ số này, hoặc sửa ở phiếu ấy trước.`)
}

/** A corrective action with its signed copy stays as it is: what the management system writes on it is its own. */
function keepsSigned({ doc, next }: Ask) {
  if (!Array.isArray(doc?.tepDaKy) || !doc.tepDaKy.length) return true
  return !!next && signedContent.every((field) => isDeepStrictEqual(doc[field], next[field]))
}

/** The laboratory deletes its nonconforming work; corrective actions leave the register through the administrators. */
function writesForLaboratory(ask: Ask) {
  const both = [ask.doc, ask.next].filter((one) => one !== null)
  if (!both.every(isLaboratory)) return false
  const mayGo = !!ask.next || ask.doc?.labKind === 'nonconforming'
  const { doc, next } = ask
  // What kind of form it is, and who began it.
  const stays = ['labKind', 'createdBy'].every((name) => !next || !doc?.[name] || next[name] === doc[name])
  return stays && mayGo && labRegister(DAILY).write(ask) && keepsNumbers(ask, ISO_NCRS) && runsOn(ask, sheetNumbers)
}

const planAt = (ask: Ask, id: unknown) =>
  id ? (ask.get(`${ISO_AUDIT_PLANS}/${String(id)}`) as AuditPlan | null) : null

const FIXED = ['ncrCode', 'domain', 'labKind', 'createdAt', 'createdBy', 'sourcePlanId', 'sourceItemIdx']
/** What is told of the check of a corrective action. */
const CONCLUSION = ['effectiveness', 'verifiedBy', 'verifiedAtStr', 'verifiedAt'] as const

const entries: NumberBook = {
  name: ISO_NCRS,
  placeOf: ({ ncrCode }) => placeOfNcr(String(ncrCode)),
  ofSeries: (series) => ['ncrCode', '>=', series],
  skips: 5, // the page may still know entries that were deleted a moment ago
}
/**
 * Who makes an entry takes the next number of this register, or one soon after: behind the last that there can be nobody
 * would find another. A backup brings its entries with theirs.
 */
function hasFreeNumber(ask: Ask) {
  const { doc, next, find } = ask
  if (doc || !next || isLaboratory(next) || !isJustNow(next.createdAt)) return true
  const code = String(next.ncrCode)
  return /^NCR-\d{4}-\d{3,9}$/.test(code) && !find(ISO_NCRS, 'ncrCode', '==', code).length && runsOn(ask, entries)
}

/** One entry comes to the history, in one's own name. */
function addsHistory(uid: string, { history: before = [] }: Partial<Nonconformity>, { history = [] }: Nonconformity) {
  const entry = history.at(-1)
  return isDeepStrictEqual(history.slice(0, -1), before) && entry?.by === uid && isLately(entry.at)
}

function begins(ask: Ask, next: Nonconformity, uid: string) {
  const plan = planAt(ask, next.sourcePlanId)
  return (
    (!next.sourcePlanId || (!!plan && mayRun(plan, uid, isIsoOwner(ask)))) &&
    next.createdBy === uid &&
    isJustNow(next.createdAt) &&
    next.status === 'open' &&
    !next.effectiveness &&
    addsHistory(uid, {}, next)
  )
}

interface Change extends Ask<Nonconformity> {
  names: string[]
  uid: string
  isOwner: boolean
  /** None where it stays in its state. */
  step?: (typeof STEPS)[number]
}

const isEmpty = (value: unknown) => !String(value ?? '').trim()

/** What an entry keeps while its people work on it. */
const keepsEntry = holdsAll<Change>({
  'number, author and day stay': ({ names }) =>
    insist(!names.some((name) => FIXED.includes(name)), 'Số phiếu, người ghi và ngày ghi giữ nguyên.'),
  'who found it says what he found': ({ doc, names, uid, isOwner }) =>
    insist(
      names.every((name) => mayChangeField(doc!, name, uid, isOwner)),
      'Nội dung phát hiện do người ghi nhận sửa.',
    ),
  'it goes on step by step': ({ names, step }) =>
    insist(step || !names.includes('status'), 'Phiếu vừa được chuyển bước khác: tải lại trang rồi xem lại.'),
  'a step has what it needs': ({ doc, next, names, step }) => {
    const needed = step?.needs ?? keptIn(statusOf(doc!)).filter((name) => names.includes(name))
    return insist(!needed.some((name) => isEmpty(next![name])), 'Điền đủ các ô mà bước này cần rồi lưu lại.')
  },
  'each step adds one line to the history': ({ doc, next, names, uid, step }) =>
    insist(
      step ? addsHistory(uid, doc!, next!) : !names.includes('history'),
      'Lịch sử chỉ ghi thêm, mỗi bước một dòng.',
    ),
  'who verifies it concludes himself': ({ next, names, uid, step }) => {
    const is = next!
    const result = is.status === 'closed' ? 'effective' : 'not_effective'
    const isOwn = is.verifiedBy === uid && is.effectiveness === result && isJustNow(is.verifiedAt)
    const isClear = CONCLUSION.every((name) => !names.includes(name) || (!!step && !is[name]))
    const holds = step?.from === 'verifying' ? isOwn && isLately(is.verifiedAtStr) : isClear
    return insist(holds, 'Kết luận do người xác minh tự ghi.')
  },
})

function writesNonconformity(ask: Ask<Nonconformity>) {
  const { doc: ncr, next } = ask
  if (!next || isLaboratory(next)) return false
  const [uid, isOwner] = [uidOf(ask), isIsoOwner(ask)]
  if (!ncr) return begins(ask, next, uid)
  const step = STEPS.find(({ from, to }) => from === statusOf(ncr) && to === next.status)
  return mayChange(ncr, uid, isOwner) && keepsEntry({ ...ask, names: changed(ask), uid, isOwner, step })
}

const ANSWERED = ['checklist', 'status', 'conclusion', 'completedAt', 'completedBy', 'updatedAt']
const questions = ({ checklist = [] }: AuditPlan) =>
  checklist.map(({ clause, question, note }) => [clause || '', question || '', note || ''])

function answersAudit(ask: Ask) {
  const [plan, next] = [ask.doc, ask.next] as [AuditPlan | null, AuditPlan | null]
  if (!plan || !next || !mayRun(plan, uidOf(ask), isIsoOwner(ask))) return false
  const ends = next.status === 'completed'
  return (
    (ends
      ? next.completedBy === uidOf(ask) && isNow(next.completedAt)
      : next.status === 'in_progress' && !next.completedBy) &&
    changed(ask).every((name) => ANSWERED.includes(name)) &&
    isDeepStrictEqual(questions(next), questions(plan))
  )
}

export const rules: Rules = {
  [ISO_NCRS]: {
    holds: CORRECTIONS_FIELDS,
    read: colleagues,
    write: (ask: Ask<Nonconformity>) =>
      keepsSigned(ask) &&
      ownTicks(ask) &&
      hasFreeNumber(ask) &&
      keepsNamedNumber(ask) &&
      (isIsoAdmin(ask) || writesForLaboratory(ask) || writesNonconformity(ask)) &&
      keepsDecisions(ask, { verifiedBy: 'verifiedAt' }),
  },
  [ISO_AUDIT_PLANS]: {
    holds: AUDIT_PLAN_FIELDS,
    read: colleagues,
    write: (ask) => (isIsoAdmin(ask) || answersAudit(ask)) && keepsDecisions(ask, { completedBy: 'completedAt' }),
  },
  [QUESTION_SETS.split('/')[0]!]: { read: colleagues, write: isIsoAdmin },
}
