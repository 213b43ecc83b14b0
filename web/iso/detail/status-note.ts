// Where a document stands, and whom it waits for.
import { html, nothing } from 'lit-html'
import { STATUS_LABELS } from '#iso/constants'
import { reviewDaysLeft } from '#iso/documents/core/review-day'
import { pendingRevisionOf } from '#iso/documents/revisions'
import { getPersonName } from '#iso/names'
import { allPersonnel } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import { cannotActNote } from '#records/personnel'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'

/**
 * The tone picks the colour of the box. 'me' is the green one, used for the user's own tasks and
 * also for a document in force with no review due soon.
 */
type Tone = 'me' | 'warn' | 'bad' | ''
const looks: Record<Tone, string> = {
  me: 'alert alert-success',
  warn: 'alert alert-warning',
  bad: 'alert alert-danger',
  '': 'alert alert-light border',
}

function inForce(doc: IsoDocument): [Tone, string, unknown] {
  // undefined means that no number of days is known, and then neither remark appears. Below 0 the
  // review is late, so -3 is shown as 3 days over. From 0 to 30 it is due soon, and the due day
  // itself belongs here.
  const days = reviewDaysLeft(doc)
  // A revision under way is mentioned whatever the review date says. It does not change the tone.
  const revision = pendingRevisionOf(doc.id)
  const late = days !== undefined && days < 0
  const soon = days !== undefined && days >= 0 && days <= 30
  return [
    late ? 'bad' : soon ? 'warn' : 'me',
    'Đang hiệu lực',
    html`Áp dụng từ
    ${showDay(doc.effectiveDate)}.${late ? html` <b>Đã quá hạn rà lại ${-days} ngày.</b>` : nothing}${
      soon ? ` Sắp tới hạn rà lại (còn ${days} ngày).` : nothing
    }${
      revision
        ? html`<br />Đang có <b>bản soát xét lần ${revision.currentVersion}</b> (${STATUS_LABELS[revision.status!]}) —
            bản này vẫn hiệu lực tới khi bản mới được phê duyệt.`
        : nothing
    }`,
  ]
}

/**
 * Chooses tone, title and text by status. Review and approval have two texts each, one for the
 * person whose turn it is and one that names this person to everybody else.
 */
function statusNote(doc: IsoDocument): [tone: Tone, title: string, body: unknown] {
  // The first test matters when nobody is waited for: two missing ids would otherwise be equal,
  // and the task would seem to be the user's.
  const mine = !!doc.pendingFor && doc.pendingFor === me.id
  const name = html`<b>${getPersonName(doc.pendingFor)}</b
    >${cannotActNote(allPersonnel.find(({ id }) => id === doc.pendingFor))}`
  switch (doc.status) {
    case 'draft':
      return ['', 'Bản nháp', html`Chưa gửi xem xét. Soạn xong bấm <b>Gửi xem xét</b> và chọn người xem xét.`]
    case 'review':
      return mine
        ? ['me', 'Việc của bạn', html`Tài liệu đang chờ <b>bạn xem xét</b>. Đọc PDF bên cạnh rồi xác nhận hoặc trả về.`]
        : ['warn', 'Đang xem xét', html`Đang chờ ${name} xem xét.`]
    // Approved means here that the review is done and the approval for release is still to come. A
    // document in force has the status active.
    case 'approved':
      return mine
        ? ['me', 'Việc của bạn', html`Tài liệu đã được xem xét, đang chờ <b>bạn phê duyệt</b> ban hành.`]
        : ['warn', 'Chờ phê duyệt', html`Đã xem xét xong, đang chờ ${name} phê duyệt.`]
    case 'rejected':
      return [
        'bad',
        'Bị trả về',
        html`Người soạn sửa theo góp ý (xem tab <b>Lịch sử & nhật ký</b>) rồi gửi xem xét lại.`,
      ]
    case 'active':
      return inForce(doc)
    case 'merged':
      return ['', 'Đã ban hành', 'Bản soát xét này đã được phê duyệt và gộp vào tài liệu gốc.']
    // Both statuses share one text.
    case 'expired':
    case 'obsolete':
      return ['bad', 'Hết hiệu lực', 'Không dùng để làm việc. Tải về sẽ có dấu "bản sao không kiểm soát".']
    // A status without a case shows its label, or else the bare status, with no text below.
    default:
      return ['', STATUS_LABELS[doc.status!] ?? doc.status ?? '', nothing]
  }
}

export function documentStatusNote(doc: IsoDocument) {
  const [tone, title, body] = statusNote(doc)
  return html`<div class="${looks[tone]} py-2"><strong>${title}</strong><br />${body}</div>`
}
