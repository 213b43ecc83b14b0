// The states of a quality report as people see them.
import { html, nothing } from 'lit-html'
import { isOfReport, reportedKey } from '#chatluong/reports/core/report-lots-rules'
import { labLots, sampleList } from '#chatluong/samples/samples'
import { isPublished, type QualityReport, type ReportStatus } from '#records/quality-reports'

interface Label {
  /** With its sign, as on cards. */
  text: string
  /** Badges have a sign of their own. */
  name: string
  colour: string
  /** Of the badge. */
  look: string
}
export const statusLabels: Record<ReportStatus, Label> = {
  DRAFT: { text: '📝 Nháp', name: 'Nháp', colour: 'var(--k-edge)', look: 'k-st' },
  PENDING_APPROVAL: { text: '⏳ Chờ duyệt', name: 'Chờ duyệt', colour: 'var(--k-c3)', look: 'k-st warn' },
  APPROVED: { text: '✓ Đã duyệt', name: 'Đã duyệt', colour: 'var(--k-c2)', look: 'k-st info' },
  PUBLISHED: { text: '📢 Đã công bố', name: 'Đã công bố', colour: 'var(--k-c1)', look: 'k-st ok' },
  REJECTED: { text: '❌ Bị trả', name: 'Bị trả', colour: 'var(--k-c5)', look: 'k-st bad' },
  AMENDED: { text: '✏️ Sửa đổi', name: 'Sửa đổi', colour: 'var(--k-c4)', look: 'k-st ok' },
  SUPERSEDED: { text: 'Đã thay thế', name: 'Đã thay thế', colour: 'var(--k-edge)', look: 'k-st' },
}
/** Those with a card; a replaced report has none. */
export const countedStatuses: readonly ReportStatus[] = [
  'DRAFT',
  'PENDING_APPROVAL',
  'APPROVED',
  'PUBLISHED',
  'REJECTED',
  'AMENDED',
]

export function statusBadge(status: ReportStatus) {
  const { name, look } = statusLabels[status] ?? { name: status, look: 'k-st' }
  return html`<span class=${look}>${name}</span>`
}

/** Has it lots still that an amendment could name? All may have been withdrawn, and moved to other days or deleted. */
export const hasLots = (report: QualityReport) =>
  !sampleList.fresh ||
  report.lotsSnapshot.some((lot) => {
    const sample = labLots().get(reportedKey(report, lot))
    return !!sample && !sample.deletedAt && isOfReport(report, sample)
  })

/** A lot was withdrawn from it: whoever compiles reports has to follow up. */
export const isToAmend = (report: QualityReport) => !!report.needsAmendment && isPublished(report) && hasLots(report)
export const amendmentBadge = (report: QualityReport) =>
  isToAmend(report) ? html`<span class="k-st warn">Cần sửa đổi</span>` : nothing
