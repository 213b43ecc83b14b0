// The bell: messages that came while the page was open, and strangers whom patrols have met. Kept on the device; what a
// person deletes there does not come back.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask, openDialog, showAlert } from '#components/dialog'
import { personalPhoto, photoAddress } from '#diemdanh/personal-photo'
import { redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { addToHeader, isDiemdanhAdmin, isDiemdanhManager, myRecord } from '#diemdanh/page'
import { STRANGER_ALERTS } from '#records/checkins'
import type { StrangerAlert } from '#records/patrols'
import { BELL_KEY } from '#records/push'
import { dayOf, instantOf, showDay, thisMoment } from '#utils/dates'
import { arrayUnion, collection, db, doc, onSnapshot, orderBy, limit, query, updateDoc, where } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import type { PushMessage } from '#utils/account/push'
import { rightNow } from '#utils/server/server-clock'
import { companyTag } from '#utils/settings'

/**
 * One entry of the bell. Rows are addressed by their position in the list, not by `id`; `alertId`
 * is the id of the alert's document and ties a push message, the live query and a deletion
 * together.
 */
interface Notice {
  id?: number
  alertId?: string
  type?: 'STRANGER_ALERT' | 'CHECKIN'
  title: string
  text: string
  icon: string
  /** ISO text. */
  time: string
  unread: boolean
  photoUrl?: string
  coordinates?: string
  department?: string
}

const DISMISSED = 'app_notifications_dismissed'
/**
 * Applied by addNotification, which cuts the list at its far end after putting the new entry in
 * front.
 */
const MAX_NOTICES = 50
/** Of check-ins: a morning's team pushes no stranger out of the list. */
const MOST_CHECKINS = 10
const MOST_DISMISSED = 500
const DAY = 86_400_000

/**
 * Entries are put in front. Whoever changes this list calls keep afterwards, or the change is
 * neither stored nor drawn.
 */
let notices: Notice[] = []
let dismissed: string[] = []
let open = false

const unread = () => notices.filter((one) => one.unread).length
function keep() {
  keepOnDevice(BELL_KEY, notices)
  redraw()
}
/**
 * An alert is known when it was deleted here or is in the list already. Entries without an alertId
 * never count as known, so two equal ordinary messages both appear.
 */
const known = ({ alertId }: Notice) =>
  !!alertId && (dismissed.includes(alertId) || notices.some((one) => one.alertId === alertId))

/**
 * Drops a known alert silently: the same stranger may arrive by push and by the live query, and
 * must appear once.
 */
export function addNotification(notice: Notice) {
  if (known(notice)) return
  notices = [{ ...notice, id: Date.now() }, ...notices].slice(0, MAX_NOTICES)
  keep()
}

/** Told to every device of the person; nobody waits for it. */
function markAlertsRead(ids: (string | undefined)[]) {
  const uid = me.id
  if (!uid) return
  for (const id of ids)
    if (id)
      updateDoc
        .later(doc(db, STRANGER_ALERTS, id), { readBy: arrayUnion(uid) })
        .catch((error) => console.warn('[alerts]', error))
}
/**
 * Remembers deleted alerts so that the live query cannot bring them back, and marks them read. New
 * ids go in front, duplicates and missing ids fall out, and beyond the limit the oldest are
 * forgotten: ['c', undefined] on top of ['a', 'b'] gives ['c', 'a', 'b'].
 */
function dismiss(ids: (string | undefined)[]) {
  dismissed = [...new Set([...ids.flatMap((id) => id ?? []), ...dismissed])].slice(0, MOST_DISMISSED)
  keepOnDevice(DISMISSED, dismissed)
  markAlertsRead(ids)
}

// ---- strangers

const leading = /đội trưởng|doi truong|quản lý|quan ly|trưởng/
/**
 * Does nothing until a query runs, so the first call needs no check.
 */
let stopWatching = () => {}

/**
 * Administrators follow the alerts of all departments. Managers, and people whose position
 * contains one of the leading words, follow those of their own department, and nothing without
 * one. Anybody else gets no subscription.
 */
export function listenToStrangerAlerts() {
  const user = myRecord()
  // The farm in a position's name is no rank.
  const position = (user?.positionName ?? '').toLowerCase().replaceAll('nông trường', '')
  const all = isDiemdanhAdmin()
  if (!user || !(all || isDiemdanhManager() || leading.test(position)) || (!all && !user.department)) return
  // A repeated call replaces the subscription; with two of them each change would be handled
  // twice.
  stopWatching()
  // At most the 20 newest alerts of one day. The lower bound is fixed at the moment of subscribing
  // and does not move while the page stays open.
  const window = [where('createdAt', '>=', new Date(rightNow() - DAY)), orderBy('createdAt', 'desc'), limit(20)]
  const own = all ? [] : [where('reportedByDepartment', '==', user.department)]
  stopWatching = onSnapshot(
    query(collection(db, STRANGER_ALERTS), ...own, ...window),
    (snapshot) => {
      // The first snapshot reports every match as 'added', so alerts from before the page was
      // opened come through here too. 'removed' is passed over: an alert that drops out of the
      // newest 20 stays in the bell. The list is stored once per snapshot, after all its changes.
      for (const { type, doc: one } of snapshot.docChanges())
        if (type === 'added') takeAlert(one.id, one.data() as StrangerAlert)
        else if (type === 'modified') takePhoto(one.id, one.data() as StrangerAlert)
      keep()
    },
    (error) => console.warn('[alerts]', error),
  )
}

/** Of a stranger who was reported without a network it comes later; the device may know the alert from a push message. */
function takePhoto(id: string, { evidencePhotoUrl: photoUrl }: StrangerAlert) {
  // Fills only a missing photo and leaves an existing one alone; the entry is replaced by a copy
  // with the address.
  if (photoUrl) notices = notices.map((one) => (one.alertId === id && !one.photoUrl ? { ...one, photoUrl } : one))
}

/**
 * Turns an alert's document into an entry. It changes the list without storing it, because the
 * snapshot handler calls keep after the last change.
 */
function takeAlert(alertId: string, alert: StrangerAlert) {
  const { title = '⚠️ Phát hiện người lạ!', locationText = '', reportedByName = 'N/A' } = alert
  const notice: Notice = {
    alertId,
    type: 'STRANGER_ALERT',
    icon: '🚨',
    title,
    text: `${locationText} - Báo bởi: ${reportedByName}`,
    time: (instantOf(alert.createdAt) ?? thisMoment()).toISOString(),
    unread: !alert.readBy?.includes(me.id),
    photoUrl: alert.evidencePhotoUrl ?? '',
    coordinates: alert.coordinates ?? '',
    department: alert.reportedByDepartmentName || alert.reportedByDepartment || '',
  }
  // A push message may have brought this alert earlier without its photo, so the photo is still
  // taken over. For a deleted alert no entry matches and nothing happens.
  if (known(notice)) return takePhoto(alertId, alert)
  notices = [notice, ...notices]
  // Already read, perhaps on another device of the same person: it is listed, but without toast or
  // sound.
  if (!notice.unread) return
  showToast(`🚨 ${title}`, 'warning')
  playAlertSound()
}

export function playAlertSound() {
  try {
    const sound = new AudioContext()
    const [tone, gain] = [sound.createOscillator(), sound.createGain()]
    tone.frequency.value = 800
    gain.gain.value = 0.3
    tone.connect(gain).connect(sound.destination)
    tone.start()
    tone.stop(sound.currentTime + 0.2)
    // An AudioContext holds on to audio resources until closed, so each alert gives its own back
    // when the tone has ended.
    tone.onended = () => void sound.close()
  } catch {
    // a silent device
  }
}

// ---- push

async function takeMessage({ notification = {}, data = {} }: PushMessage) {
  const photoUrl = data.photoUrl || data.image || ''
  const common = { time: thisMoment().toISOString(), unread: true }
  if (data.type === 'STRANGER_ALERT')
    addNotification({
      ...common,
      type: 'STRANGER_ALERT',
      alertId: data.alertId,
      icon: '🚨',
      title: data.title || notification.title || '⚠️ Phát hiện người lạ!',
      text: data.body || notification.body || '',
      photoUrl,
      coordinates: data.coordinates ?? '',
    })
  else
    addNotification({
      ...common,
      title: notification.title || data.title || 'Thông báo mới',
      text: notification.body || data.body || '',
      icon: notification.icon || '🔔',
    })
  // The bell has its entry by now, whatever the permission; only the system's notification depends
  // on it.
  if (Notification.permission !== 'granted') return
  const title = data.title || notification.title || `Điểm Danh${companyTag}`
  const body = data.body || notification.body || ''
  const image = await photoAddress(photoUrl)
  // The photo serves as icon and large picture. Without one the application's icon is used and
  // `image` is left out altogether.
  const look = { body, icon: image || '/icon-192.png', badge: '/icon-192.png', ...(image && { image }) }
  navigator.serviceWorker
    .getRegistration()
    .then((registration) => registration?.showNotification(title, look))
    .catch((error) => console.warn('[push]', error))
}

async function registerForPush() {
  const user = myRecord()
  const { openPush, saveLastToken, takePushToken } = await import('#utils/account/push')
  const client = await openPush()
  const token = client && (await takePushToken(client))
  // Without a push client, a token or a signed-in record there is nothing to save, and this ends
  // quietly.
  if (!token || !user) return
  const { name: userName = '', email: userEmail = '' } = user
  await saveLastToken(user.uid, { token, userName, userEmail, device: navigator.userAgent })
}
/**
 * Catches every failure, so callers can start it and go on.
 */
const tryToRegister = () => registerForPush().catch((error) => console.warn('[push]', error))

/**
 * Answers whether the permission was granted. The token is registered in the background, so true
 * does not say that it was saved.
 */
export async function requestNotificationPermission() {
  const { pushSupported } = await import('#utils/account/push')
  if (!pushSupported()) {
    await showAlert('Trình duyệt không hỗ trợ thông báo đẩy')
    return false
  }
  try {
    if ((await Notification.requestPermission()) !== 'granted') {
      await showAlert('Bạn đã từ chối quyền thông báo. Vui lòng bật lại trong cài đặt trình duyệt.')
      return false
    }
    void tryToRegister()
    const text = 'Bạn sẽ nhận được thông báo khi có sự kiện mới'
    addNotification({
      title: 'Thông báo đã được bật',
      text,
      icon: '✅',
      time: thisMoment().toISOString(),
      unread: false,
    })
    return true
  } catch (error) {
    console.warn('[push]', error)
    return false
  }
}

export async function initNotifications() {
  const { openPush, pushSupported } = await import('#utils/account/push')
  if (!pushSupported()) return
  // Both lists must be read before listening starts: known needs them to recognise old and deleted
  // alerts, and the first keep would otherwise overwrite the stored entries.
  notices = deviceValue<Notice[]>(BELL_KEY) ?? []
  dismissed = deviceValue<string[]>(DISMISSED) ?? []
  redraw()
  // Offline, the subscription waits for the first 'online' event; `once` keeps later reconnections
  // from subscribing again.
  if (navigator.onLine) listenToStrangerAlerts()
  else addEventListener('online', listenToStrangerAlerts, { once: true })
  // Registers only where permission was given before; nobody is asked while the page starts.
  if (Notification.permission === 'granted') void tryToRegister()
  ;(await openPush())?.onMessage(takeMessage)
}

/** After a check-in: for those who look at another page. */
export function sendLocalNotification(title: string, text: string, icon = '🔔') {
  let left = MOST_CHECKINS
  // Other types pass without being counted. Of the check-ins, `left` goes from 10 to 1 for the
  // first nine, which stay, and reaches 0 at the tenth, which goes. With the new one there are ten
  // again.
  notices = notices.filter(({ type }) => type !== 'CHECKIN' || --left > 0)
  addNotification({ type: 'CHECKIN', title, text, icon, time: thisMoment().toISOString(), unread: false })
}

// ---- the panel

export function formatNotificationTime(time: string | Date, now = rightNow()) {
  // Whole units, rounded down: 90 minutes read as 1 hour, 167 hours as 6 days, and from 168 hours
  // on the date is shown. A time slightly ahead of the clock gives a negative number and reads as
  // just now.
  const minutes = Math.floor((now - new Date(time).getTime()) / 60_000)
  if (minutes < 1) return 'Vừa xong'
  if (minutes < 60) return `${minutes} phút trước`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours} giờ trước`
  return hours < 168 ? `${Math.floor(hours / 24)} ngày trước` : showDay(dayOf(new Date(time)))
}

export function toggleNotificationPanel() {
  open = !open
  if (!open) return redraw()
  // The ids are gathered before the next line clears the flags; afterwards no entry would be found
  // unread.
  markAlertsRead(notices.filter((one) => one.unread).map(({ alertId }) => alertId))
  for (const notice of notices) notice.unread = false
  keep()
}

/**
 * `index` is the position in the list as last drawn. Only alerts are remembered as deleted, since
 * nothing else is fetched again. A position past the end removes nothing.
 */
export function deleteNotification(index: number) {
  const [gone] = notices.splice(index, 1)
  if (gone?.alertId) dismiss([gone.alertId])
  keep()
}

export async function clearAllNotifications() {
  if (!notices.length) return
  if (!(await ask({ title: 'Thông báo', text: 'Xóa tất cả thông báo?', yes: 'Xóa tất cả', danger: true }))) return
  // Reads the list after the answer, so an alert that arrived while the question was open is
  // dismissed with the rest. It must run before the list is emptied, or the ids would be lost.
  dismiss(notices.map(({ alertId }) => alertId))
  notices = []
  keep()
}

export function viewStrangerAlert(index: number) {
  const notice = notices[index]
  if (!notice) return
  notice.unread = false
  markAlertsRead([notice.alertId])
  keep()
  // Without a photo the click only marks the alert as read.
  if (!notice.photoUrl) return
  openDialog({
    title: html`<span class="text-danger">🚨 ${notice.title}</span>`,
    size: 'lg',
    leaveOutside: true,
    // Holds the entry itself, not its position, so a new alert that shifts the list does not
    // change what the dialog shows.
    body: () =>
      html`<p>${notice.text}</p>
        ${notice.coordinates ? html`<p>📍 ${notice.coordinates}</p>` : nothing}
        <img
          class="border border-danger border-3 rounded d-block mx-auto"
          style="max-width:100%;max-height:60vh"
          src=${personalPhoto(notice.photoUrl)}
          alt="Ảnh người lạ"
        />
        <p class="mt-2 mb-0">${formatNotificationTime(notice.time)}</p>`,
  })
}

/**
 * Only a stranger alert becomes a button that opens the details; other entries are plain text.
 * Both handlers carry the row's position, so the rows have to be drawn again after each change of
 * the list.
 */
const row = (notice: Notice, index: number) => {
  const { type, icon, title, text, time, photoUrl, coordinates } = notice
  const alert = type === 'STRANGER_ALERT'
  const body = html`${
      alert && photoUrl
        ? html`<img
            class="border border-danger border-2 rounded"
            style="width:50px;height:50px;object-fit:cover"
            src=${personalPhoto(photoUrl)}
            alt=""
          />`
        : html`<span style=${alert ? 'font-size:2rem' : ''} aria-hidden="true">${icon}</span>`
    }
    <span class="flex-fill text-start" style="min-width:0">
      <b class=${alert ? 'text-danger' : ''}>${title}</b><br />${text}
      ${alert && coordinates ? html`<br />📍 ${coordinates}` : nothing}
      <small class="d-block">${formatNotificationTime(time)}</small>
    </span>`
  return html`<li class=${notice.unread ? 'list-group-item d-flex gap-2 unread' : 'list-group-item d-flex gap-2'}>
    ${
      alert
        ? html`<button
            type="button"
            class="btn p-0 border-0 flex-fill d-flex gap-2 fw-normal text-wrap"
            style="min-width:0"
            @click=${() => viewStrangerAlert(index)}
          >
            ${body}
          </button>`
        : body
    }
    <button
      type="button"
      class="btn btn-link align-self-start"
      title="Xóa"
      aria-label="Xóa thông báo"
      @click=${() => deleteNotification(index)}
    >
      🗑
    </button>
  </li>`
}

/**
 * Shown only while the person has not decided. After a grant or a refusal the browser no longer
 * reports 'default', and a browser without notifications fails the first test.
 */
const banner = () =>
  'Notification' in globalThis && Notification.permission === 'default'
    ? html`<div class="alert alert-info m-2">
        <b>🔔 Bật thông báo đẩy</b>
        <p>Nhận thông báo ngay khi có sự kiện điểm danh, duyệt, hoặc cập nhật quan trọng</p>
        ${button('✅ Bật thông báo ngay', requestNotificationPermission, { look: 'btn btn-primary w-100' })}
      </div>`
    : nothing

const panel = () =>
  open
    ? html`<section
        id="notificationPanel"
        class="card"
        aria-label="Thông báo"
        style="position:fixed;top:4.5rem;right:.5rem;z-index:1000;width:min(26rem,calc(100vw - 1rem));max-height:75vh;overflow:auto"
      >
        <header class="card-header d-flex align-items-center gap-2">
          <b class="flex-fill">🔔 Thông báo</b>
          ${button('🗑 Xóa tất cả', clearAllNotifications, { look: 'btn btn-sm btn-outline-secondary' })}
          <button
            type="button"
            class="btn btn-sm btn-outline-secondary"
            aria-label="Đóng"
            @click=${toggleNotificationPanel}
          >
            ✕
          </button>
        </header>
        ${banner()}
        <ul id="notificationList" class="list-group list-group-flush">
          ${notices.length ? notices.map(row) : html`<li class="list-group-item">Chưa có thông báo mới</li>`}
        </ul>
      </section>`
    : nothing

addToHeader(30, () => {
  const count = unread()
  return html`<button
    type="button"
    id="notificationBell"
    class="btn btn-sm position-relative"
    title="Thông báo"
    aria-label="Thông báo"
    aria-expanded=${open}
    @click=${toggleNotificationPanel}
  >
    🔔<span id="notificationBadge" class="badge text-bg-danger" ?hidden=${!count}>${count}</span>
  </button>`
})
// Lets the module load where there is no document. The element joins the page before `show` is
// given its id.
if (typeof document !== 'undefined') {
  const place = document.createElement('div')
  place.id = 'notificationPlace'
  document.body.append(place)
  show('notificationPlace', panel)
}

publish({ initNotifications, requestNotificationPermission, toggleNotificationPanel, clearAllNotifications })
publish({ deleteNotification, viewStrangerAlert, addNotification, formatNotificationTime, listenToStrangerAlerts })
publish({ playAlertSound, sendLocalNotification })
