// Where a record stands in its time of keeping, as every list shows it.
import { html, nothing } from 'lit-html'
import type { IsoRecord } from '#records/iso-records'
import { publish } from '#utils/modules'
import { recordStatus, isUndeclared } from './core/retention'

const badges = {
  disposed: ['🔴 Đã thanh lý', 'bg-secondary-subtle text-secondary-emphasis', 'Đã thanh lý — file đã xoá'],
  pending_disposal: ['📋 Chờ duyệt thanh lý', 'bg-info-subtle text-info-emphasis', 'Chờ admin phê duyệt thanh lý'],
  expired: ['🟡 Hết hạn', 'bg-danger-subtle text-danger-emphasis', 'Đã hết hạn lưu trữ — đề xuất thanh lý'],
  warn: ['⏰ Sắp hết', 'bg-warning-subtle text-warning-emphasis', 'Sắp hết hạn (≤30 ngày)'],
  active: ['🟢 Hiệu lực', 'bg-success-subtle text-success-emphasis', ''],
} as const
const undeclared = [
  '⚪ Chưa khai hạn lưu',
  'bg-warning-subtle text-body',
  'Chưa khai thời hạn lưu — không theo dõi được lúc nào hết hạn',
] as const

export function recordStatusBadge(record: Partial<IsoRecord>) {
  const status = recordStatus(record)
  const [text, look, hint] = status === 'active' && isUndeclared(record) ? undeclared : badges[status]
  return html`<span class="badge fw-semibold ${look}" title=${hint || nothing}>${text}</span>`
}

publish({ _statusBadge: recordStatusBadge })
