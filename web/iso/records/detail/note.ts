// Where a record stands in its time of keeping, and what comes next.
import { html } from 'lit-html'
import { getPersonName } from '#iso/names'
import type { RecordStatus } from '#iso/records/core/retention'
import type { IsoRecord } from '#records/iso-records'
import { daysBetween, showDay, today } from '#utils/dates'

/**
 * The keys are the tones that `recordNote` may return; its return type is tied to them, so a new
 * tone needs an entry here first.
 */
const looks = {
  me: 'alert alert-success',
  warn: 'alert alert-warning',
  bad: 'alert alert-danger',
  '': 'alert alert-light border',
}

function recordNote(record: IsoRecord, status: RecordStatus): [tone: keyof typeof looks, string, unknown] {
  const { expiryDate, dispositionReason: reason } = record
  const day = showDay(expiryDate)
  // Counts from today, so it turns negative once the date has passed: ten days late gives -10,
  // which the expired note shows as 10. Without a date it is 0, and the active note then says that
  // no limit is set.
  const left = expiryDate ? daysBetween(today(), expiryDate) : 0
  const why = reason ? `. Lý do: ${reason}` : ''
  // Has no default branch: a further status needs its own case, or `recordStatusNote` would have
  // nothing to take apart.
  switch (status) {
    case 'active':
      return ['me', 'Đang lưu', day ? `Lưu tới ${day} (còn ${left} ngày).` : 'Không đặt hạn lưu.']
    case 'warn':
      return ['warn', 'Sắp hết hạn lưu', `Còn ${left} ngày (tới ${day}). Tới hạn thì đề xuất thanh lý.`]
    case 'expired':
      return [
        'bad',
        'Đã hết hạn lưu',
        html`Quá hạn ${Math.abs(left)} ngày. Người lập hoặc quản trị <b>đề xuất thanh lý</b> để quản trị ISO duyệt.`,
      ]
    case 'pending_disposal':
      return [
        'warn',
        'Chờ duyệt thanh lý',
        html`Đề xuất bởi <b>${getPersonName(record.dispositionRequestedBy)}</b>${why}. Đang chờ quản trị ISO duyệt.`,
      ]
    case 'disposed':
      return ['', 'Đã thanh lý', `Ngày ${showDay(record.disposedAt)}${why}.`]
  }
}

export function recordStatusNote(record: IsoRecord, status: RecordStatus) {
  const [tone, title, body] = recordNote(record, status)
  return html`<div class="${looks[tone]} py-2"><strong>${title}</strong><br />${body}</div>`
}
