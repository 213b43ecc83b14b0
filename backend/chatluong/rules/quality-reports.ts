// Quality reports: a compiler draws one up, signs it and hands it in; an approver signs and publishes it, or sends it back. What was
// published stays: its lots are withdrawn, or an amendment takes its place.
import { isDeepStrictEqual } from 'node:util'
import type { FileAsk, FileRule } from '#backend/files/contract'
import {
  isPublished,
  LOT_RESULTS,
  PUBLISHED_LOTS,
  QUALITY_REPORT_FIELDS,
  QUALITY_REPORTS,
  type QualityReport,
  REPORT_NUMBERS,
  type ReportStatus,
} from '#records/quality-reports'
import {
  lotChange,
  numberOfReport,
  reportedKey,
  sayWithdrawn,
  withdrawnSince,
} from '#chatluong/reports/core/report-lots-rules'
import { lotNumber } from '#chatluong/terms/core/lot-identity'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues, isAdmin } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { hasSigned } from '#backend/rules/signatures'
import { worksInLab } from './laboratory'
import { judgeLots } from './lot-verdicts'

const DRAFT: readonly ReportStatus[] = ['DRAFT', 'REJECTED']
const OUT: readonly ReportStatus[] = ['PUBLISHED', 'AMENDED', 'SUPERSEDED']

interface Step {
  from: readonly ReportStatus[]
  to: readonly ReportStatus[]
  right: 'quality.compile' | 'quality.approve'
  /** The fields that it changes, beside state and history; all, where none are named. */
  changes?: string
  may: (ask: Ask, was: QualityReport, is: QualityReport) => boolean
}

/** Who may take a report from which state to which: the first that fits allows it. */
const steps: readonly Step[] = [
  {
    from: DRAFT,
    to: DRAFT,
    right: 'quality.compile',
    may: (ask, was, is) => is.createdBy === was.createdBy && amendsAlone(ask, is),
  },
  {
    from: DRAFT,
    to: ['PENDING_APPROVAL'],
    right: 'quality.compile',
    may: (ask, was, is) =>
      isSigned(ask, 'signedPdfUrl', was.draftPdfUrl, is) && amendsAlone(ask, is) && tellsOfLots(is),
  },
  {
    from: ['PENDING_APPROVAL', 'APPROVED'],
    to: ['REJECTED'],
    right: 'quality.approve',
    changes: 'rejectReason rejectedBy rejectedByName rejectedAt',
    may: () => true,
  },
  {
    from: ['PENDING_APPROVAL'],
    to: ['APPROVED'],
    right: 'quality.approve',
    changes: 'finalPdfUrl',
    may: (ask, was, is) =>
      isOfAnother(ask, was) && isSigned(ask, 'finalPdfUrl', was.signedPdfUrl, is) && saysWhatIsFound(ask, is),
  },
  {
    from: ['APPROVED'],
    to: ['PUBLISHED', 'AMENDED'],
    right: 'quality.approve',
    changes: 'certNumber publishedAt',
    may: (ask, was, is) => isOfAnother(ask, was) && takesNumber(ask, is),
  },
  // The server draws up a report each night: its approver makes the file.
  {
    from: ['PENDING_APPROVAL'],
    to: ['PUBLISHED'],
    right: 'quality.approve',
    changes: 'certNumber publishedAt finalPdfUrl signAnchors standard lotsSnapshot',
    may: (ask, was, is) => !!was.auto && takesNumber(ask, is) && saysWhatIsFound(ask, is),
  },
  {
    from: OUT,
    to: OUT,
    right: 'quality.approve',
    changes: 'needsAmendment lotsSnapshot amendedBy',
    may: (ask, was, is) => onlyWithdraws(was, is) && staysOut(ask, was, is),
  },
]

/** The signed copy of the file that the person had before him takes the place that is its step's. */
const isSigned = (ask: Ask, step: 'signedPdfUrl' | 'finalPdfUrl', from: string, is: QualityReport) =>
  hasSigned(ask, { collection: QUALITY_REPORTS, step, file: ask.file(from), copy: is[step] })

/** Two people answer for a report, administrators as well. */
const isOfAnother = ({ caller }: Ask, { createdBy, history }: QualityReport) =>
  insist(
    createdBy !== caller!.uid &&
      !history.some(({ actor, action }) => actor === caller!.uid && ['created', 'sign_1'].includes(action)),
    'Bạn đã lập hoặc ký báo cáo này ở bước 1. Cần một người khác ký duyệt.',
  )

/** An approver reads the verdict of each lot, and hears when its results change. */
const tellsOfLots = ({ lotsSnapshot }: QualityReport) =>
  insist(
    lotsSnapshot.every(({ withdrawn, seal, ketLuan }) => !withdrawn && !!seal && !!ketLuan),
    'Danh sách lô của phiếu thiếu kết luận: bấm "Dựng lại PDF" rồi ký lại.',
  )

/** Two people may begin the amendment of a report at the same moment. */
function amendsAlone({ doc, find }: Ask, { amends, amendsNumber }: QualityReport) {
  const [other] = amends && amends !== doc?.amends ? find(QUALITY_REPORTS, 'amends', '==', amends) : []
  const by = String(other?.createdByName)
  return insist(!other, `${by} đã lập bản sửa đổi của phiếu ${amendsNumber}. Mở bản đó để làm tiếp.`)
}

/** Buyers read the results as the commit leaves them: those that stand in the signed file. */
function saysWhatIsFound({ after, find }: Ask, is: QualityReport) {
  const sameDay = find(QUALITY_REPORTS, 'sampleDate', '==', is.sampleDate || '') as unknown as QualityReport[]
  const withdrawn = is.auto ? [] : withdrawnSince(is, sameDay)
  insist(!withdrawn.length, sayWithdrawn(withdrawn))
  const lots = is.lotsSnapshot.map((item) => [reportedKey(is, item), item] as const)
  const found = judgeLots({ get: after, earlier: find }, new Set(lots.map(([key]) => key)), is.standard)
  const changes = lots.flatMap(([key, item]) => {
    const { lot, status } = found.statusOfLot(key)
    const isWaiting = status === 'pending'
    const change = lotChange(item, found.sampleOf(key), lot, isWaiting ? undefined : status)
    return change ?? (isWaiting ? `lô ${lotNumber(key)} còn thiếu ${found.lackOf(key)}` : [])
  })
  return insist(!changes.length, `Khác với lúc lập báo cáo: ${changes.join('; ')}. Trả lại báo cáo để lập lại.`)
}

/** The next number of the year, taken in the same commit. */
function takesNumber({ get, after }: Ask, { certNumber = '' }: Partial<QualityReport>) {
  const year = certNumber.slice(3, 7)
  const last = Number(after(`${REPORT_NUMBERS}/${year}`)?.last)
  return last !== Number(get(`${REPORT_NUMBERS}/${year}`)?.last) && certNumber === numberOfReport(last, year)
}

/** Lots leave a published report by being marked, for good; what it says of them stays. */
const onlyWithdraws = ({ lotsSnapshot: before }: QualityReport, { lotsSnapshot: after }: QualityReport) => {
  const told = (lot: object) => Object.entries(lot).filter(([name]) => !name.startsWith('withdrawn'))
  return (
    before.length === after.length &&
    before.every(
      (lot, at) => isDeepStrictEqual(told(lot), told(after[at]!)) && !(lot.withdrawn && !after[at]!.withdrawn),
    )
  )
}
/** A published report stays so, until the amendment that names it takes its place. */
function staysOut({ id, after }: Ask, was: QualityReport, is: QualityReport) {
  const amendment = after(`${QUALITY_REPORTS}/${String(is.amendedBy)}`) as QualityReport | null
  return is.status === was.status || (is.status === 'SUPERSEDED' && amendment?.amends === id && isPublished(amendment))
}

/** What happened stays told, each step in one's own name. */
function tellsSteps(ask: Ask, was: QualityReport | null, { history = [] }: Partial<QualityReport>) {
  const before = was?.history ?? []
  return (
    isDeepStrictEqual(history.slice(0, before.length), before) &&
    history.slice(before.length).every(({ actor, actorName }) => signs(ask, actor, actorName))
  )
}

function writes(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as [QualityReport | null, QualityReport | null]
  if (!worksInLab(ask)) return false
  if (!is) return isAdmin(ask) && DRAFT.includes(was!.status)
  if (!tellsSteps(ask, was, is) || (is.auto && !was?.auto)) return false
  if (!was)
    return (
      ask.may('quality.compile') &&
      is.status === 'DRAFT' &&
      signs(ask, is.createdBy, is.createdByName) &&
      amendsAlone(ask, is)
    )
  const names = changed(ask)
  return steps.some(
    ({ from, to, right, changes, may }) =>
      from.includes(was.status) &&
      to.includes(is.status) &&
      ask.may(right) &&
      (!changes || names.every((name) => ['status', 'history', 'updatedAt', ...changes.split(' ')].includes(name))) &&
      may(ask, was, is),
  )
}

export const rules: Rules = {
  [QUALITY_REPORTS]: { holds: QUALITY_REPORT_FIELDS, read: colleagues, write: writes },
  // The server writes what buyers see, by the results of the lots.
  [LOT_RESULTS]: { read: colleagues, write: () => false },
  [PUBLISHED_LOTS]: { read: colleagues, write: () => false },
  // Each number is given once.
  [REPORT_NUMBERS]: {
    read: colleagues,
    write: (ask) => ask.may('quality.approve') && ask.next?.last === (Number(ask.doc?.last) || 0) + 1,
  },
}

/** An approver stores the final file and publishes at once; ms. */
const APPROVAL_MS = 60_000

/** The files follow their report: what somebody signed is not replaced afterwards, nor by a second approver meanwhile. */
export const reportFiles: FileRule = {
  read: colleagues,
  write(ask: FileAsk) {
    const [id = '', name = ''] = ask.rest
    const report = ask.get(`${QUALITY_REPORTS}/${id}`) as QualityReport | null
    if (!report || DRAFT.includes(report.status)) return ask.may('quality.compile')
    const isApproving = !!ask.next && !!ask.file && ask.file.updated > Date.now() - APPROVAL_MS
    const mayStore = report.status === 'PENDING_APPROVAL' && ask.may('quality.approve')
    return name === 'final.pdf' && !isApproving && mayStore
  },
}
