// How nonconformities are named and marked on the page.
import { html } from 'lit-html'
import type { Nonconformity } from '#records/iso-audits'
import { type SharedStatus, SHARED_STATUSES } from '#records/shared-register'
import { ncrStageIndex } from './core/register'

export const NCR_STATUS_LABELS = SHARED_STATUSES

/**
 * The keys are the values stored in an entry's severity, and the dialog's select builds its
 * options from the same map.
 */
export const NCR_SEVERITY: Record<string, { name: string; look: string }> = {
  minor: { name: 'Nhỏ', look: 'k-st warn' },
  major: { name: 'Lớn', look: 'k-st bad' },
}
export const severityChip = ({ severity = '' }: Nonconformity) => {
  // An absent or unknown severity is drawn as minor, so a row has a chip in any case.
  const { name, look } = NCR_SEVERITY[severity] ?? NCR_SEVERITY.minor!
  return html`<span class=${look}>${name}</span>`
}

/**
 * The keys are the action names the store writes into an entry's history; ncrHistory shows the
 * bare action for a key that is not here.
 */
export const NCR_ACTION_LABELS: Record<string, string> = {
  create: '📝 Ghi nhận',
  start: '🛠️ Bắt đầu khắc phục',
  done: '🔍 Đã khắc phục, chờ xác minh',
  effective: '✅ Kết luận có hiệu lực, đóng phiếu',
  not_effective: '❌ Kết luận chưa hiệu lực, khắc phục lại',
}

/**
 * The index counts from 0, so index 2 reads "3/4"; the 4 is fixed text and must change with the
 * number of stages.
 */
export const stageText = (status: SharedStatus) => `${ncrStageIndex(status) + 1}/4 · ${NCR_STATUS_LABELS[status]}`

export const labChip = html`<span
  class="badge text-bg-light border"
  title="Phòng thí nghiệm 17025 — sửa ở app Chất lượng"
  >PTN</span
>`

/** Whether a correction has worked. */
export const EFFECTIVENESS: Record<string, string> = { effective: '✅ Có hiệu lực', not_effective: '❌ Chưa hiệu lực' }
