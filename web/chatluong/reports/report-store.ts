// Quality reports: the list of the tab, and how a report is changed.
import { redraw } from '#components/screens'
import { me } from '#utils/me'
import { Permissions } from '#utils/account/permissions'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import {
  QUALITY_REPORT_FIELDS,
  QUALITY_REPORTS,
  type QualityReport,
  reportFile,
  type ReportStatus,
} from '#records/quality-reports'
import { type ActionDetails, actor, logWith } from '#chatluong/trash/action-log'
import { reportedKey } from '#chatluong/reports/core/report-lots-rules'
import { refill } from '#chatluong/frame/page'
import { removeFile, uploadFile } from '#utils/offline/attachments'
import { completeRecord } from '#utils/documents/complete'
import { addMonths, monthOf, showDay, thisMoment, today } from '#utils/dates'
import {
  answered,
  collection,
  db,
  doc,
  getDocs,
  getDocsFromServer,
  onSnapshot,
  query,
  type QuerySnapshot,
  runTransaction,
  type Transaction,
  where,
} from '#utils/db'
import { getDownloadURL, ref, storage } from '#utils/server/files'

/** Those of the chosen period, newest first; then others that were drawn up by themselves and wait for approval. */
export const qualityReports: QualityReport[] = []

export const reportList = {
  type: 'SVR' as QualityReport['type'],
  from: '',
  to: '',
  status: '' as ReportStatus | '',
  loading: false,
  /** The list is empty because it could not be read. */
  failed: false,
}

/** May still be rebuilt and deleted. */
export const isStillDraft = ({ status }: Pick<QualityReport, 'status'>) => status === 'DRAFT' || status === 'REJECTED'
/** A daily report that nobody has approved yet. */
export const isWaiting = ({ auto, status }: QualityReport) => auto === true && status === 'PENDING_APPROVAL'

type Period = Pick<QualityReport, 'sampleDate' | 'fromDate' | 'toDate'>
export { reportedKey }

export const showPeriod = ({ sampleDate, fromDate, toDate }: Period) =>
  sampleDate ? showDay(sampleDate) : `${showDay(fromDate)} → ${showDay(toDate)}`

export function inPeriod(reports: readonly QualityReport[], from: string, to: string): QualityReport[] {
  const isIn = ({ sampleDate, fromDate = '' }: QualityReport) => {
    const day = sampleDate || fromDate
    return (!from || day >= from) && (!to || day <= to)
  }
  // Those of one night are drawn up together: then the latest production day goes first.
  const time = ({ createdAt = '', sampleDate = '' }: Partial<QualityReport>) => `${createdAt} ${sampleDate}`
  return [
    ...reports.filter(isIn).sort((one, other) => (time(one) < time(other) ? 1 : time(one) > time(other) ? -1 : 0)),
    ...reports.filter((report) => isWaiting(report) && !isIn(report)),
  ]
}

const reportsOf = (type: QualityReport['type']) => query(collection(db, QUALITY_REPORTS), where('type', '==', type))
function fill({ docs }: QuerySnapshot) {
  const all = docs.map((one) => ({ ...completeRecord(QUALITY_REPORT_FIELDS, one.data()), id: one.id }))
  refill(qualityReports, inPeriod(all, reportList.from, reportList.to))
  reportList.failed = false
}

let followed: QualityReport['type'] | undefined
let stop = () => {}
/** Who approves has the list open while others hand in. */
function follow(type: QualityReport['type']) {
  if (followed === type) return
  stop()
  followed = type
  const next = (now: QuerySnapshot) => {
    if (now.metadata.fromCache) return
    fill(now)
    redraw()
  }
  stop = onSnapshot(reportsOf(type), next, () => (followed = undefined))
}

let turn = 0
/** Nobody chose it: on a page that stays open the period goes on with the days. */
let usualEnd = ''
export async function loadQualityReports() {
  const own = ++turn
  reportList.from ||= `${addMonths(monthOf(today()), -1)}-01`
  if (!reportList.to || reportList.to === usualEnd) reportList.to = usualEnd = today()
  const { type } = reportList
  reportList.loading = true
  redraw()
  try {
    const found = answered(await getDocs(reportsOf(type)))
    if (own !== turn) return // meanwhile something else was chosen
    fill(found)
    follow(type)
  } catch (error) {
    if (own !== turn) return
    refill(qualityReports, [])
    reportList.failed = true
    showToast(`Tải báo cáo lỗi: ${reasonOf(error)}`, 'error')
  }
  reportList.loading = false
  redraw()
}

/** As the server has them now. */
export async function reportsOfDay(sampleDate: string): Promise<QualityReport[]> {
  const { docs } = await getDocsFromServer(
    query(collection(db, QUALITY_REPORTS), where('sampleDate', '==', sampleDate)),
  )
  return docs.map((one) => ({ ...one.data(), id: one.id }) as QualityReport)
}

// ---- changes

export const reportStep = (action: string, note: string) => {
  const { id, name } = actor()
  return { action, actor: id, actorName: name, timestamp: thisMoment().toISOString(), note }
}

const files = { draftPdfUrl: 'draft', signedPdfUrl: 'signed-1', finalPdfUrl: 'final' } as const
type FileField = keyof typeof files
const OVERTAKEN = 'Người khác vừa xử lý phiếu này cùng lúc. Mở lại phiếu để xem.'
const RIGHT_ENDED = 'Quyền ký phiếu này của bạn đã hết trong lúc trang mở. Người đang có quyền sẽ ký.'

/** Answers the address of a report's file. */
export async function storeFile(id: string, field: FileField, file: Blob) {
  try {
    return await uploadFile(reportFile(id, files[field]), file)
  } catch (error) {
    if ((error as { code?: string }).code !== 'storage/unauthorized') throw error
    void loadQualityReports()
    await Permissions.loadRights()
    const may = field === 'finalPdfUrl' ? me.may('quality.approve') : me.may('quality.compile')
    // In its new state the report takes no other file.
    throw new Error(may ? OVERTAKEN : RIGHT_ENDED, { cause: error })
  }
}

/** Two people who sign or approve at once store theirs under one name: the earlier address opens nothing any more. */
async function refuseReplaced(id: string, changes: Partial<QualityReport>) {
  for (const [field, name] of Object.entries(files) as [FileField, 'draft' | 'signed-1' | 'final'][])
    if (changes[field] && (await getDownloadURL(ref(storage, reportFile(id, name)))) !== changes[field])
      throw new Error(OVERTAKEN)
}

/** Publishes by a final file that was just stored. When that fails, the next approver may store his. */
export async function withFinalFile<Answer>(id: string, publish: () => Promise<Answer>) {
  try {
    return await publish()
  } catch (error) {
    await removeFile(reportFile(id, 'final'))
    throw error
  }
}

export interface LoggedStep extends ActionDetails {
  /** As the report's history and the log of actions name it. */
  action: string
  note: string
}

/**
 * Takes a report one step further: `change` gets it as it is stored at that moment, and answers what changes, or throws
 * why it may not. What belongs to the step goes into the same transaction. Answers the report as it is then.
 */
export async function changeReport(
  id: string,
  { action, note, reason = note, ...details }: LoggedStep,
  change: (stored: QualityReport, transaction: Transaction) => Partial<QualityReport> | Promise<Partial<QualityReport>>,
): Promise<QualityReport> {
  /** An open report offers the next step at once, and not the same one again until the list is read. */
  const show = (report: QualityReport) => {
    const at = qualityReports.findIndex((one) => one.id === id)
    if (at >= 0) qualityReports[at] = report
    redraw()
  }
  const changed = await runTransaction(db, async (transaction) => {
    const place = doc(db, QUALITY_REPORTS, id)
    const snapshot = await transaction.get(place)
    if (!snapshot.exists()) throw new Error('Không tìm thấy phiếu')
    const stored = { ...snapshot.data(), id } as QualityReport
    show(stored) // who is refused sees what a colleague has done meanwhile
    const changes = await change(stored, transaction)
    await refuseReplaced(id, changes)
    const history = [...(stored.history ?? []), reportStep(action, note)]
    transaction.update(place, { ...changes, history })
    logWith(transaction, action, QUALITY_REPORTS, id, { reason, ...details })
    return { ...stored, ...changes, history }
  })
  show(changed)
  return changed
}
