// Quality reports: the list of the tab, and how a report is changed.
import { redraw } from '#components/screens'
import { reasonOf } from '#components/dialog'
import { showToast } from '#components/toast'
import { QUALITY_REPORTS, type QualityReport, type ReportStatus } from '#records/quality-reports'
import { type ActionDetails, actor, logWith } from '#src/chatluong/trash/action-log'
import { reportedKey } from '#src/chatluong/reports/core/report-lots-rules'
import { refill } from '#src/chatluong/frame/page'
import { addMonths, monthOf, showDay, today } from '#utils/dates'
import { answered, collection, db, doc, getDocs, query, runTransaction, type Transaction, where } from '#utils/db'

/** Those of the chosen period, newest first; then others that were drawn up by themselves and wait for approval. */
export const _qcReports: QualityReport[] = []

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
export const _qrIsDraftLike = ({ status }: Pick<QualityReport, 'status'>) => status === 'DRAFT' || status === 'REJECTED'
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

let turn = 0
export async function loadQualityReports() {
  const own = ++turn
  reportList.from ||= `${addMonths(monthOf(today()), -1)}-01`
  reportList.to ||= today()
  const { type } = reportList
  reportList.loading = true
  redraw()
  try {
    const { docs } = answered(await getDocs(query(collection(db, QUALITY_REPORTS), where('type', '==', type))))
    if (own !== turn) return // meanwhile something else was chosen
    const all = docs.map((one) => ({ ...one.data(), id: one.id }) as QualityReport)
    refill(_qcReports, inPeriod(all, reportList.from, reportList.to))
    reportList.failed = false
  } catch (error) {
    if (own !== turn) return
    refill(_qcReports, [])
    reportList.failed = true
    showToast(`Tải báo cáo lỗi: ${reasonOf(error)}`, 'error')
  }
  reportList.loading = false
  redraw()
}

// ---- changes

export const stepOf = (action: string, note: string) => {
  const { id, name } = actor()
  return { action, actor: id, actorName: name, timestamp: new Date().toISOString(), note }
}

export interface Step extends ActionDetails {
  /** As the report's history and the log of actions name it. */
  action: string
  note: string
}

/**
 * Takes a report one step further: `change` gets it as it is stored at that moment, and answers what changes, or throws
 * why it may not. What belongs to the step goes into the same transaction. Answers the report as it is then.
 */
export const changeReport = (
  id: string,
  { action, note, reason = note, ...details }: Step,
  change: (stored: QualityReport, transaction: Transaction) => Partial<QualityReport> | Promise<Partial<QualityReport>>,
): Promise<QualityReport> =>
  runTransaction(db, async (transaction) => {
    const place = doc(db, QUALITY_REPORTS, id)
    const snapshot = await transaction.get(place)
    if (!snapshot.exists()) throw new Error('Không tìm thấy phiếu')
    const stored = { ...snapshot.data(), id } as QualityReport
    const changes = await change(stored, transaction)
    const history = [...(stored.history ?? []), stepOf(action, note)]
    transaction.update(place, { ...changes, history })
    logWith(transaction, action, QUALITY_REPORTS, id, { reason, ...details })
    return { ...stored, ...changes, history }
  })
