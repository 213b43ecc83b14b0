// The bell: what waits for the signed-in person, from the page's lists.
import { html, nothing } from 'lit-html'
import { goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { openMenu } from '#components/page/menu'
import { openDocDetail } from '#iso/operations'
import { isIsoAdmin } from '#iso/page'
import { showDay, daysBetween, dayOf, today } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { cachedResult } from '#utils/lists/reckoned'
import { waitingFor } from './documents/core/queues'
import { unreadDocs } from './documents/reading'
import { keptUntil } from './records/core/retention'
import { allDocs, allReadAcks, allRecords, loaded } from './page'

export interface Notification {
  icon: string
  title: string
  text: string
  run: () => unknown
}

/**
 * Keyed by the document's status, giving the icon and title of its line in the menu.
 */
const waiting: Record<string, [icon: string, title: string]> = {
  review: ['👀', 'Chờ bạn xem xét'],
  approved: ['✅', 'Chờ bạn phê duyệt'],
  rejected: ['↩️', 'Bị trả về — sửa rồi gửi lại'],
  draft: ['📝', 'Nháp chưa gửi xem xét'],
}
/** Days around the end of a record's retention in which its people hear of it. */
export const BEFORE = 30
/**
 * Both ends count. For a retention ending on 2025-03-31 the notice runs from 2025-03-01 to
 * 2025-06-29.
 */
export const AFTER = 90

function _gatherNotifications(): Notification[] {
  const open = (id: string) => () => openDocDetail(id)
  const name = ({ docCode = '', title = '' }) => `${docCode} — ${title}`
  const steps = waitingFor(allDocs, me.id).map((doc): Notification => {
    // A status missing from waiting would throw here, so any status that waitingFor can return
    // needs an entry there.
    const [icon, title] = waiting[doc.status!]!
    return { icon, title, text: name(doc), run: open(doc.id) }
  })
  const unread = unreadDocs().map((doc): Notification => ({
    icon: '📖',
    title: 'Cần đọc và xác nhận',
    text: name(doc),
    run: open(doc.id),
  }))
  const uid = me.id
  const records = allRecords.flatMap((record): Notification[] => {
    const { status, filledBy, createdBy, recordCode = '', title = '' } = record
    const run = () => goToTab('records')
    if (status === 'disposed') return []
    // A proposed disposal concerns only the admins, whoever filled in the record, and it takes the
    // place of the retention notice.
    if (status === 'pending_disposal')
      return isIsoAdmin()
        ? [{ icon: '📋', title: 'Đề xuất thanh lý chờ duyệt', text: `${recordCode} — ${title}`, run }]
        : []
    // From here on a record matters only to the person who filled it in or created it.
    if (filledBy !== uid && createdBy !== uid) return []
    const end = keptUntil(record)
    const days = dayOf(end) ? daysBetween(today(), end) : undefined
    // Undefined means that the record has no usable end of retention, and so no notice.
    if (days === undefined || days > BEFORE || days < -AFTER) return []
    const text = `${recordCode} — ${title} (${showDay(end)})`
    // On the last day itself days is 0, which still reads as about to end.
    return [{ icon: '🗂️', title: days < 0 ? 'Hồ sơ đã hết hạn lưu' : 'Hồ sơ sắp hết hạn lưu', text, run }]
  })
  return [...steps, ...unread, ...records]
}

const MAX_SHOWN = 30
function openList(event: Event) {
  const all = _gatherNotifications()
  const items = all.slice(0, MAX_SHOWN).map(({ icon, title, text, run }) => ({
    label: html`<span class="d-block text-wrap"
      >${icon} <b>${title}</b><br /><span class="text-secondary">${text}</span></span
    >`,
    run,
  }))
  // With 34 notices the menu shows 30 and a last line for the other 4, which leads to the workflow
  // tab.
  if (all.length > MAX_SHOWN)
    items.push({ label: html`… và ${all.length - MAX_SHOWN} việc nữa`, run: () => goToTab('workflow') })
  const none = { label: html`✅ <b>Không có thông báo</b><br />Bạn đã xử lý xong mọi việc!`, run: () => {} }
  openMenu(event, items.length ? items : [none], { id: 'notifPanel', width: 360 })
}

/**
 * The second list names what the count depends on besides the three lists, such as the day, which
 * moves the retention notices. Whatever else _gatherNotifications comes to read belongs there too,
 * or the bell may keep an old number.
 */
const waitingNow = cachedResult(
  [allDocs, allReadAcks, allRecords],
  () => [today(), me.record, isIsoAdmin(), !me.writes, loaded.size],
  () => _gatherNotifications().length,
)

export function bell() {
  // The badge is left out at 0 and stops at "99+", while the label for screen readers gives the
  // exact count.
  const count = waitingNow()
  return html`<button
    type="button"
    class="btn btn-sm position-relative me-2"
    aria-haspopup="menu"
    aria-label="Thông báo: ${count}"
    @click=${openList}
  >
    🔔${count ? html`<span class="badge text-bg-danger ms-1" id="notifBadge">${count > 99 ? '99+' : count}</span>` : nothing}
  </button>`
}

publish({ updateNotifications: redraw, _gatherNotifications })
