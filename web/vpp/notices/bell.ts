// The bell: the person's own notices and those for everybody, with a mark for what is new.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { goToTab } from '#components/page/frame'
import { openMenu } from '#components/page/menu'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type Broadcast, BROADCASTS, USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { instantOf, showDayTime, type StoredDate } from '#utils/dates'
import {
  arrayUnion,
  collection,
  db,
  doc,
  getDocs,
  limit,
  orderBy,
  query,
  updateDoc,
  where,
  writeBatch,
} from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { myRecord, refill } from '#vpp/page'

/**
 * One shape for two collections. source remembers where a notice came from, which decides both the
 * document to update and the way it is marked as read.
 */
export interface Notice {
  id: string
  source: typeof USER_NOTIFICATIONS | typeof BROADCASTS
  title: string
  content: string
  type: string
  createdAt?: StoredDate
  isRead: boolean
  orderId: string
  orderCode: string
}

/** The newest first. */
export const notices: Notice[] = []
/**
 * Counted over everything that was read, not just what is shown, so it can exceed the length of
 * notices.
 */
let unread = 0
/**
 * Per collection: at most 20 own and 20 general notices are read, and of these 40 the newest 30
 * are shown.
 */
const MAX_READ = 20
const MAX_SHOWN = 30

/**
 * If the sorted query fails for whatever reason, an unsorted one is tried; its 20 need not be the
 * newest, but loadNotifications sorts them anyway. If that fails too, the error goes to the
 * caller.
 */
async function own(): Promise<Notice[]> {
  const mine = query(collection(db, USER_NOTIFICATIONS), where('userId', '==', me.id))
  const { docs } = await getDocs(query(mine, orderBy('createdAt', 'desc'), limit(MAX_READ))).catch(() =>
    // The hosted store refuses it while its index is being built.
    getDocs(query(mine, limit(MAX_READ))),
  )
  return docs.map((one) => {
    const { title, body, type, createdAt, read, orderId = '', orderCode = '' } = one.data() as UserNotification
    return {
      id: one.id,
      source: USER_NOTIFICATIONS,
      title: title || 'Thông báo VPP',
      content: body || '',
      type: type || 'info',
      createdAt,
      isRead: !!read,
      orderId,
      orderCode,
    }
  })
}

async function forMany(): Promise<Notice[]> {
  const { id: uid, email, department, departmentId } = myRecord()
  // A broadcast may address a person by id, email, or the name or id of the department. Empty
  // values are removed so that a blank entry among the recipients matches nobody.
  const names = [uid, email, department, departmentId].filter(Boolean)
  const active = query(
    collection(db, BROADCASTS),
    where('status', '==', 'active'),
    orderBy('createdAt', 'desc'),
    limit(MAX_READ),
  )
  // The limit applies before the recipients are looked at, so fewer than 20 may remain.
  return (await getDocs(active)).docs.flatMap((one) => {
    const notice = one.data() as Broadcast
    const { recipients = [], appTarget, category, readBy = [], title, content, type = '', createdAt } = notice
    const isMine = !recipients.length || recipients.some((name) => names.includes(name))
    // Left out only when it names other recipients and also belongs to another app. An empty array
    // makes flatMap add nothing.
    if (!isMine && appTarget !== 'vpp' && category !== 'vpp') return []
    // Either id or email in readBy counts as read, while readMark itself adds only the id.
    return {
      id: one.id,
      source: BROADCASTS,
      title,
      content: content || '',
      type,
      createdAt,
      isRead: readBy.includes(uid) || (!!email && readBy.includes(email)),
      orderId: notice.orderId ?? '',
      orderCode: notice.orderCode ?? '',
    }
  })
}

/**
 * Number of the latest load, by which an overtaken one recognises itself.
 */
let loading = 0

/** Failures are only logged: what was read before stays. */
export async function loadNotifications() {
  const mine = ++loading
  // When one collection cannot be read, its notices from the last load are used again, so they do
  // not vanish while the other collection is refreshed.
  const known = (source: Notice['source']) => (error: unknown) => {
    console.error('[VPP]', error)
    return notices.filter((one) => one.source === source)
  }
  // Each load has its own catch, so the failure of one does not throw away the result of the
  // other.
  const found = (await Promise.all([own().catch(known(USER_NOTIFICATIONS)), forMany().catch(known(BROADCASTS))])).flat()
  // A newer call has begun meanwhile. Its result counts, even if this older one arrives last.
  if (mine !== loading) return
  // A notice without a date counts as 0 and sinks to the end.
  const time = ({ createdAt }: Notice) => instantOf(createdAt ?? null)?.getTime() ?? 0
  // Must be counted before the list is cut: of 35 found with 32 unread, 32 is reported although 30
  // are shown.
  unread = found.filter(({ isRead }) => !isRead).length
  refill(notices, found.sort((a, b) => time(b) - time(a)).slice(0, MAX_SHOWN))
  redraw()
}

/**
 * An own notice belongs to one person and needs just a flag. A broadcast is shared, so the id is
 * added to the list without overwriting the marks of others.
 */
const readMark = ({ source }: Notice) =>
  source === USER_NOTIFICATIONS ? { read: true } : { readBy: arrayUnion(me.id) }

/**
 * Does nothing for an unknown or already read notice, or for someone who may not write.
 */
async function markNotificationRead(id: string) {
  const notice = notices.find((one) => one.id === id)
  if (!notice || notice.isRead || !me.writes) return
  try {
    // Stored first, then marked locally, so a failed write leaves the notice unread. The count in
    // the bell is corrected by the reload that follows.
    await updateDoc(doc(db, notice.source, id), readMark(notice))
    notice.isRead = true
    redraw()
    await loadNotifications()
  } catch (error) {
    console.error('[VPP]', error)
  }
}

export async function markAllNotificationsRead() {
  const batch = writeBatch(db)
  // Covers the notices in the list only; unread ones that were cut off stay unread. One batch
  // means that they are marked together or not at all.
  for (const notice of notices) if (!notice.isRead) batch.update(doc(db, notice.source, notice.id), readMark(notice))
  try {
    await batch.commit()
    showToast('Đã đánh dấu tất cả đã đọc', 'success')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi đánh dấu đã đọc: ${reasonOf(error)}`, 'error')
  }
  // Runs after a failure as well, so the list shows what is really stored.
  await loadNotifications()
}

const tabs: Record<string, string> = { VPP_NEW_SESSION: 'register', VPP_GOODS_READY: 'receive' }

/** Opens what a notice is about: its order, the tab where something can be done, or its whole text. */
async function handleNotificationClick(id: string, orderId = '') {
  const notice = notices.find((one) => one.id === id)
  // Not awaited, so that opening does not wait for the store; errors are caught inside.
  void markNotificationRead(id)
  // The order comes first and needs no notice in the list, so a call with an id that is not loaded
  // still opens it. The order view is imported only at this point.
  if (orderId) return (await import('#vpp/orders/order-view')).viewOrder(orderId)
  if (!notice) return
  const { type, title, content } = notice
  // Types without an entry in tabs fall through to the dialog with the full text, which the menu
  // cuts at 100 characters.
  if (tabs[type]) return goToTab(tabs[type])
  openDialog({ title, body: () => html`<p class="k-lines m-0">${content}</p>` })
}

/**
 * Types of personal notices; broadcasts use the general types in icons below. Unknown types get a
 * default sign for each kind.
 */
const ownIcons: Record<string, string> = {
  VPP_ORDER_APPROVED: '✅',
  VPP_ORDER_REJECTED: '❌',
  VPP_GOODS_READY: '📦',
  VPP_ORDER_SUBMITTED: '📝',
}
const icons: Record<string, string> = { warning: '⚠️', success: '✅', error: '❌' }
const MAX_LENGTH = 100

const entry = ({ source, type, isRead, title, orderCode, content, createdAt }: Notice) =>
  html`<span class=${isRead ? 'd-block text-wrap' : 'd-block text-wrap border-start border-4 border-success ps-2'}>
    ${source === USER_NOTIFICATIONS ? (ownIcons[type] ?? '📋') : (icons[type] ?? '📢')}
    ${isRead ? nothing : html`<span class="text-success" aria-label="Chưa đọc">●</span>`}
    <b>${title || 'Thông báo'}</b> ${orderCode ? html`<span class="k-st">${orderCode}</span>` : nothing}
    <span class="d-block">${content.slice(0, MAX_LENGTH)}${content.length > MAX_LENGTH ? '...' : ''}</span>
    <small class="text-secondary">${showDayTime(createdAt)}</small>
  </span>`

function renderNotifications(event: Event) {
  const items = notices.map((notice) => ({
    label: entry(notice),
    run: () => handleNotificationClick(notice.id, notice.orderId),
  }))
  const none = { label: html`🔔 Không có thông báo mới`, run: () => {} }
  const all = { label: '✓ Đánh dấu tất cả đã đọc', run: markAllNotificationsRead }
  // Marking all is offered only when something is unread and the person may write. An empty list
  // still gets one entry, so the menu never opens blank.
  openMenu(event, [unread && me.writes ? all : null, ...(items.length ? items : [none])], {
    id: 'notificationPanel',
    width: 360,
  })
}

/**
 * With 12 unread the badge shows 9+, while the label for screen readers gives the exact 12.
 */
export const bell = () =>
  html`<button
    type="button"
    class="btn btn-sm"
    id="notificationBell"
    aria-haspopup="menu"
    aria-label="Thông báo: ${unread} chưa đọc"
    @click=${renderNotifications}
  >
    🔔${
      unread
        ? html`<span class="badge text-bg-danger ms-1" id="notificationBadge">${unread > 9 ? '9+' : unread}</span>`
        : nothing
    }
  </button>`

publish({ loadNotifications, markNotificationRead, markAllNotificationsRead, handleNotificationClick })
