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
import { CORRECTIONS_HELD, signedContent } from '#records/corrective-actions'
import {
  AUDIT_PLAN_HELD,
  type AuditPlan,
  ISO_AUDIT_PLANS,
  type Nonconformity,
  QUESTION_SETS,
} from '#records/iso-audits'
import { COMPLAINTS } from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { placeOfSheet } from '#chatluong/assurance/core/corrections-rules'
import type { Ask, Rules } from '#backend/rules/index'
import { isIsoAdmin, isIsoOwner } from './iso'
import { keepsNumbers } from '#backend/chatluong/rules/lab-registers'
import { DAILY, register } from '#backend/chatluong/rules/laboratory'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { ownTicks } from '#backend/chatluong/rules/next-steps'
import { isNow, keepsDecisions, keptFor } from './iso-traces'
import { insist, noted } from '#backend/rules/refusal'
import { changed, isJustNow, isLately, mayWrite, staff } from '#backend/rules/people'

const uidOf = ({ caller }: Ask) => caller?.uid ?? ''

/** The laboratory's forms have numbers of their own: under one of the management system's they would lead its next one astray. */
const bearsOwnNumber = ({ doc, next }: Ask) =>
  !next || !isLaboratory(next) || next.ncrCode === doc?.ncrCode || [next.carCode, next.so, ''].includes(next.ncrCode)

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

const sheets: NumberBook = {
  name: ISO_NCRS,
  placeOf: placeOfSheet,
  ofSeries: (series) => ['carCode', '>=', series],
}

/** The laboratory deletes its nonconforming work; corrective actions leave the register through the administrators. */
function writesForLaboratory(ask: Ask) {
  const both = [ask.doc, ask.next].filter((one) => one !== null)
  if (!both.every(isLaboratory)) return false
  const mayGo = !!ask.next || ask.doc?.labKind === 'nonconforming'
  const { doc, next } = ask
  // What kind of form it is, and who began it.
  const stays = ['labKind', 'createdBy'].every((name) => !next || !doc?.[name] || next[name] === doc[name])
  return stays && mayGo && register(DAILY).write(ask) && keepsNumbers(ask, ISO_NCRS) && runsOn(ask, sheets)
}

const planAt = (ask: Ask, id: unknown) =>
  id ? (ask.get(`${ISO_AUDIT_PLANS}/${String(id)}`) as AuditPlan | null) : null

const FIXED = ['ncrCode', 'domain', 'labKind', 'createdAt', 'createdBy', 'sourcePlanId', 'sourceItemIdx']
/** What is told of the check of a corrective action. */
const CONCLUSION = ['effectiveness', 'verifiedBy', 'verifiedAtStr', 'verifiedAt']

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

/** The history is only added to, in one's own name. */
function addsHistory(uid: string, { history: before = [] }: Nonconformity, { history: now = [] }: Nonconformity) {
  const added = now.slice(before.length)
  const [entry, ...more] = added
  if (!entry || more.length || !isDeepStrictEqual(now.slice(0, before.length), before)) return false
  return entry.by === uid && isLately(entry.at)
}

function writesNonconformity(ask: Ask) {
  if (!mayWrite(ask) || !ask.next) return false
  const uid = uidOf(ask)
  const ncr = ask.doc as Nonconformity | null
  const next = ask.next as unknown as Nonconformity
  if (isLaboratory(next)) return false
  if (!ncr) {
    const plan = planAt(ask, next.sourcePlanId)
    const found = next.sourcePlanId ? !!plan && mayRun(plan, uid, isIsoOwner(ask)) : !planAt(ask, keptFor(ask.id))
    return (
      found &&
      next.createdBy === uid &&
      isJustNow(next.createdAt) &&
      next.status === 'open' &&
      !next.effectiveness &&
      addsHistory(uid, {} as Nonconformity, next)
    )
  }
  if (!mayChange(ncr, uid, isIsoOwner(ask))) return false
  const names = changed(ask)
  if (names.some((name) => FIXED.includes(name))) return false
  const isFree = names.every((name) => mayChangeField(ncr, name, uid, isIsoOwner(ask)))
  insist(isFree, 'Nội dung phát hiện do người ghi nhận sửa.')
  const has = (name: keyof Nonconformity) => !!String(next[name] ?? '').trim()
  if (statusOf(next) === statusOf(ncr))
    return (
      !names.some((name) => [...CONCLUSION, 'history'].includes(name)) &&
      noted(
        keptIn(statusOf(ncr)).every((name) => has(name) || !names.includes(name)),
        'emptied what its state rests on',
      )
    )
  const step = STEPS.find(({ from, to }) => from === statusOf(ncr) && to === next.status)
  const concludes = step?.from === 'verifying'
  const result = next.status === 'closed' ? 'effective' : 'not_effective'
  return (
    !!step &&
    noted(step.needs.every(has), 'a step without what it needs') &&
    addsHistory(uid, ncr, next) &&
    (concludes
      ? next.verifiedBy === uid &&
        next.effectiveness === result &&
        isJustNow(next.verifiedAt) &&
        isLately(next.verifiedAtStr)
      : CONCLUSION.every((name) => !names.includes(name) || !ask.next![name]))
  )
}

const ANSWERED = ['checklist', 'status', 'conclusion', 'completedAt', 'completedBy', 'updatedAt']
const questions = ({ checklist = [] }: AuditPlan) =>
  checklist.map(({ clause, question, note }) => [clause || '', question || '', note || ''])

function answersAudit(ask: Ask) {
  const [plan, next] = [ask.doc, ask.next] as [AuditPlan | null, AuditPlan | null]
  if (!mayWrite(ask) || !plan || !next || !mayRun(plan, uidOf(ask), isIsoOwner(ask))) return false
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
    holds: CORRECTIONS_HELD,
    read: (ask) => !!staff(ask),
    write: (ask) =>
      keepsSigned(ask) &&
      ownTicks(ask) &&
      noted(bearsOwnNumber(ask), 'the number of another form') &&
      hasFreeNumber(ask) &&
      keepsNamedNumber(ask) &&
      (isIsoAdmin(ask) || writesForLaboratory(ask) || writesNonconformity(ask)) &&
      keepsDecisions(ask, { verifiedBy: 'verifiedAt' }),
  },
  [ISO_AUDIT_PLANS]: {
    holds: AUDIT_PLAN_HELD,
    read: (ask) => !!staff(ask),
    write: (ask) => (isIsoAdmin(ask) || answersAudit(ask)) && keepsDecisions(ask, { completedBy: 'completedAt' }),
  },
  [QUESTION_SETS.split('/')[0]!]: { read: (ask) => !!staff(ask), write: isIsoAdmin },
}
