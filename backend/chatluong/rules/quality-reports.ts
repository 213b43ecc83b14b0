// Quality reports: compilers draw them up and hand them in, approvers do the rest, and nothing published is changed.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import type { FileAsk, FileRule } from '#backend/files/contract'
import { FINISHED_LOTS } from '#records/finished-lots'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import {
  isPublished,
  LOT_RESULTS,
  PUBLISHED_LOTS,
  QUALITY_REPORT_HELD,
  QUALITY_REPORTS,
  type QualityReport,
  REPORT_NUMBERS,
  type ReportStep,
} from '#records/quality-reports'
import {
  isOtherLot,
  numberOfReport,
  reportedKey,
  sayWithdrawn,
  sealOf,
  withdrawnSince,
} from '#chatluong/reports/core/report-lots-rules'
import { lotKey, numberOf } from '#chatluong/terms/core/lot-identity'
import { standardLabels, standardOf } from '#chatluong/verdicts/core/standards-rules'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { WITH_LISTS, worksInLab } from './laboratory'
import { judgeLots } from './lot-verdicts'
import { type Asker, changed, isAdmin, isLately, mayWrite, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { hasSigned } from '#backend/rules/signatures'

/** Named in the approval settings. */
export const isNamed = ({ may }: Asker, list: 'tkklUids' | 'tpknUids') =>
  !!may?.(list === 'tpknUids' ? 'quality.approve' : 'quality.compile')

const has = (report: Data, ...states: string[]) => states.includes(String(report.status))

/** Of a published report: that a lot was withdrawn, or another report took its place. */
const afterwards = new Set(['status', 'needsAmendment', 'lotsSnapshot', 'history', 'updatedAt', 'amendedBy'])

/** Of one that waits: it is approved as it was handed in, file and lots, or goes back. */
const returned = new Set([
  'status',
  'rejectReason',
  'rejectedBy',
  'rejectedByName',
  'rejectedAt',
  'history',
  'updatedAt',
])

/** What an approver says beside the state: the file, what it names, and its number. */
const approved = new Set([
  'status',
  'certNumber',
  'publishedAt',
  'finalPdfUrl',
  'signAnchors',
  'standard',
  'lotsSnapshot',
  'history',
  'updatedAt',
])

const stepsOf = ({ history }: Data) => (Array.isArray(history) ? (history as unknown[]) : [])
/** What happened to a report stays told. */
const keepsHistory = (doc: Data, next: Data) =>
  isDeepStrictEqual(stepsOf(next).slice(0, stepsOf(doc).length), stepsOf(doc))

/** A published report stays so, until the amendment that names it takes its place. */
function staysOut({ id, doc, next, after }: Ask) {
  if (next!.status === doc!.status) return true
  const amendment = after(`${QUALITY_REPORTS}/${String(next!.amendedBy)}`) as QualityReport | null
  return next!.status === 'SUPERSEDED' && amendment?.amends === id && isPublished(amendment)
}

/** What a report says of a lot, verdict included. */
const told = (lot: object) => Object.fromEntries(Object.entries(lot).filter(([name]) => !name.startsWith('withdrawn')))
/** Lots leave a published report by being marked, for good; what it says of them stays. */
function keepsLots({ doc, next }: Ask) {
  const [before, after] = [doc, next].map((report) => (report?.lotsSnapshot ?? []) as QualityReport['lotsSnapshot'])
  return (
    before!.length === after!.length &&
    before!.every(
      (lot, at) => isDeepStrictEqual(told(lot), told(after![at]!)) && (!lot.withdrawn || !!after![at]!.withdrawn),
    )
  )
}

/** Two people answer for a report: did the caller draw it up or sign it first? Administrators count as well. */
const answers = ({ caller, doc }: Ask) =>
  doc!.createdBy === caller!.uid ||
  (stepsOf(doc!) as Partial<ReportStep>[]).some(
    ({ actor, action = '' }) => actor === caller!.uid && ['created', 'sign_1'].includes(action),
  )
/** Whoever hands a report in says so in its history: by that he is kept from approving it. */
const isSigned = ({ doc, next }: Ask) =>
  (stepsOf(next!) as Partial<ReportStep>[]).slice(stepsOf(doc!).length).some(({ action }) => action === 'sign_1')
/** Steps are told in one's own name. */
const signsSteps = (ask: Ask) =>
  (stepsOf(ask.next!) as Partial<ReportStep>[])
    .slice(ask.doc ? stepsOf(ask.doc).length : 0)
    .every(({ actor, actorName }) => signs(ask, actor, actorName))

/** What is approved are the lots that were handed in, or fewer: no others, and none whose number another lot has by now. */
function holdsOwnLots({ doc, next, earlier }: Ask) {
  const [before, after] = [doc!, next!] as unknown as [QualityReport, QualityReport]
  const others = after.lotsSnapshot
    .filter(({ withdrawn }) => !withdrawn)
    .filter((lot) => {
      const isNamed = before.lotsSnapshot.some(
        ({ pkn, nm, grade }) => pkn === lot.pkn && nm === lot.nm && grade === lot.grade,
      )
      const key = reportedKey(after, lot)
      const own = (earlier(SAMPLES, 'batchPKN', '==', lot.pkn) as unknown as SvrSample[]).filter(
        (sample) => lotKey(sample) === key,
      )
      return !isNamed || (own.length > 0 && own.every((sample) => isOtherLot(lot, sample)))
    })
  const numbers = others.map(({ pkn }) => pkn).join(', ')
  return insist(!others.length, `Số P.KN ${numbers} nay là của lô khác. Trả lại báo cáo để lập lại.`)
}

/**
 * Buyers would read that a lot has passed, and what is still to come could not be stored any more. They read the results
 * as the commit leaves them: those that stand in the signed file.
 */
function areTested({ doc, next, after, find }: Ask) {
  if (!has(doc!, 'PENDING_APPROVAL')) return true
  const report = next as unknown as QualityReport
  const out = report.lotsSnapshot.flatMap(({ withdrawn, pkn }) => (withdrawn ? pkn : []))
  insist(!out.length, `Lô ${out.join(', ')} bị rút trước khi công bố. Trả lại báo cáo để lập lại.`)
  if (!doc!.auto) {
    const sameDay = find(QUALITY_REPORTS, 'sampleDate', '==', report.sampleDate ?? '') as unknown as QualityReport[]
    const withdrawn = withdrawnSince(report, sameDay)
    insist(!withdrawn.length, sayWithdrawn(withdrawn))
  }
  // The file of a daily report is made by who approves it.
  const shown = (doc!.auto ? next : doc) as unknown as QualityReport
  const keys = report.lotsSnapshot.map((lot) => reportedKey(report, lot))
  const { sampleOf, statusOfLot, lackOf } = judgeLots({ get: after, earlier: find }, new Set(keys))
  // Whatever gets its number later would be published with it, and closed to its testers.
  const unknown = keys.filter((key) => !sampleOf(key) || sampleOf(key)!.deletedAt).map(numberOf)
  insist(!unknown.length, `Lô ${unknown.join(', ')} không có trong sổ mẫu. Trả lại báo cáo để lập lại.`)
  const waiting = keys
    .filter((key) => statusOfLot(key).status === 'pending')
    .map((key) => `${numberOf(key)} còn thiếu ${lackOf(key)}`)
  const changed = shown.lotsSnapshot.filter((item) => {
    const key = reportedKey(report, item)
    const { lot } = statusOfLot(key)
    return !!item.seal && keys.includes(key) && (!lot || sealOf(lot) !== item.seal)
  })
  const numbers = changed.map(({ pkn }) => pkn).join(', ')
  return (
    insist(!waiting.length, `Lô ${waiting.join('; ')}. Trả lại báo cáo để lập lại.`) &&
    insist(!changed.length, `Kết quả lô ${numbers} đã đổi sau khi lập báo cáo. Trả lại báo cáo để lập lại.`)
  )
}

/**
 * Published lots are closed from the next moment on: one that gets another name, or a part of its results, in this very one
 * would never reach its buyers.
 */
const leavesLots = ({ stored }: Ask) =>
  noted(![SAMPLES, TESTS_SVR, FINISHED_LOTS].some((name) => stored(name).length), 'lots that change in the same commit')

/** The number that the same commit takes from the year's. */
function takesNumber({ next, get, after }: Ask) {
  const number = String(next!.certNumber)
  const place = `${REPORT_NUMBERS}/${number.slice(3, 7)}`
  const last = Number(after(place)?.last)
  return last !== Number(get(place)?.last) && number === numberOfReport(last, number.slice(3, 7))
}

/** Buyers read the verdicts by the limits of the standard that a report names: whoever draws it up takes that of today. */
const hasStandard = ({ doc, next, get }: Ask, mayRenew = true) =>
  next!.standard === doc?.standard ||
  (mayRenew && next!.standard === standardLabels[standardOf(get(`${LAB_SETTINGS}/activeStandard`)?.value)])

/**
 * An approver reads the verdict of each lot, and hears when its results change. A lot that was taken out before anybody
 * published it would be in no other report: buyers would never hear that it failed.
 */
const tellsOfLots = ({ next }: Ask) =>
  insist(
    (next as unknown as QualityReport).lotsSnapshot.every(
      ({ withdrawn, seal, ketLuan }) => !withdrawn && !!seal && !!ketLuan,
    ),
    'Danh sách lô của phiếu thiếu kết luận: bấm "Dựng lại PDF" rồi ký lại.',
  )

/**
 * An amendment names the published report that it replaces. A second one would be signed in vain: approved, it could neither
 * be published nor sent back, and its lots would stay closed.
 */
function amendsAlone({ doc, next, get, find }: Ask) {
  const { amends, amendsNumber } = next!
  if (!amends || (amends === doc?.amends && amendsNumber === doc?.amendsNumber)) return true
  const old = get(`${QUALITY_REPORTS}/${String(amends)}`) as QualityReport | null
  const [other] = find(QUALITY_REPORTS, 'amends', '==', amends)
  return (
    noted(!!old && isPublished(old) && old.certNumber === amendsNumber, 'an amendment of no published report') &&
    insist(
      !other,
      `${String(other?.createdByName)} đã lập bản sửa đổi của phiếu ${String(amendsNumber)}. Mở bản đó để làm tiếp.`,
    )
  )
}

/** A daily report gets its file only now, by the standard of today; what was signed before names its own. */
function keepsTerms(ask: Ask) {
  const { doc, next } = ask
  const { certNumber } = next!
  const isOwn = !certNumber || certNumber === doc!.certNumber || isAdmin(ask) || takesNumber(ask)
  // Of two reports buyers see the results of the later one.
  if (next!.publishedAt !== doc!.publishedAt) isLately(next!.publishedAt)
  return hasStandard(ask, !!doc!.auto) && isOwn && changed(ask).every((field) => approved.has(field))
}

/** The signed copy takes the place that is its step's; daily reports, which the server draws up, are approved without one. */
function isSignedDigitally(ask: Ask, step: 'signedPdfUrl' | 'finalPdfUrl') {
  const [before, after] = [ask.doc, ask.next] as unknown as [QualityReport, QualityReport]
  const from = step === 'signedPdfUrl' ? before.draftPdfUrl : before.signedPdfUrl
  return hasSigned(ask, { collection: QUALITY_REPORTS, step, file: ask.file(from), copy: after[step] })
}

function writes(ask: Ask) {
  const { doc, next } = ask
  if (!worksInLab(ask, WITH_LISTS) || (next && !signsSteps(ask))) return false
  if (next?.auto && !doc?.auto) return false
  const isDrawnUp = () => isNamed(ask, 'tkklUids') && noted(hasStandard(ask), 'another standard than that of today')
  if (!doc)
    return isDrawnUp() && has(next!, 'DRAFT') && signs(ask, next!.createdBy, next!.createdByName) && amendsAlone(ask)
  const isDraft = has(doc, 'DRAFT', 'REJECTED')
  if (!next) return isAdmin(ask) && isDraft
  if (!keepsHistory(doc, next)) return false
  if (isDraft)
    return (
      isDrawnUp() &&
      next.createdBy === doc.createdBy &&
      amendsAlone(ask) &&
      (has(next, 'DRAFT', 'REJECTED') ||
        (has(next, 'PENDING_APPROVAL') && isSigned(ask) && isSignedDigitally(ask, 'signedPdfUrl') && tellsOfLots(ask)))
    )
  const isOut = has(doc, 'PUBLISHED', 'AMENDED', 'SUPERSEDED')
  const approves = has(next, 'APPROVED', 'PUBLISHED', 'AMENDED') && !isOut
  if (!isNamed(ask, 'tpknUids') || (approves && answers(ask))) return false
  if (approves) {
    const signs = has(doc, 'PENDING_APPROVAL') || next.finalPdfUrl !== doc.finalPdfUrl
    return (
      (!signs || !!doc.auto || isSignedDigitally(ask, 'finalPdfUrl')) &&
      keepsTerms(ask) &&
      holdsOwnLots(ask) &&
      areTested(ask) &&
      leavesLots(ask)
    )
  }
  if (!isOut) return has(next, String(doc.status), 'REJECTED') && changed(ask).every((field) => returned.has(field))
  return changed(ask).every((field) => afterwards.has(field)) && staysOut(ask) && keepsLots(ask)
}

const read = (ask: Ask) => !!staff(ask)
export const rules: Rules = {
  [QUALITY_REPORTS]: { holds: QUALITY_REPORT_HELD, read, write: writes },
  // The server writes what buyers see, by the results of the lots.
  [LOT_RESULTS]: { read, write: () => false },
  [PUBLISHED_LOTS]: { read, write: () => false },
  // Each number is given once.
  [REPORT_NUMBERS]: {
    read,
    write: (ask) => isNamed(ask, 'tpknUids') && ask.next?.last === (Number(ask.doc?.last) || 0) + 1,
  },
}

/** An approver stores the final file and publishes at once; ms. */
const APPROVING = 60_000

/** The files follow their report: what somebody signed is not replaced afterwards, nor by a second approver meanwhile. */
export const reportFiles: FileRule = {
  read: (ask) => !!staff(ask),
  write(ask: FileAsk) {
    const [id = '', name = ''] = ask.rest
    const report = ask.get(`${QUALITY_REPORTS}/${id}`)
    if (!mayWrite(ask)) return false
    if (!report || has(report, 'DRAFT', 'REJECTED')) return isNamed(ask, 'tkklUids')
    const isApproving = !!ask.next && !!ask.file && ask.file.updated > Date.now() - APPROVING
    return name === 'final.pdf' && !isApproving && has(report, 'PENDING_APPROVAL') && isNamed(ask, 'tpknUids')
  },
}
