// Push messages of office supplies on this browser: permission, tokens, and what an arriving message sets off.
import { html } from 'lit-html'
import { forget } from '#components/page/drawing'
import { show } from '#components/screens'
import { whenStill } from '#components/page/when-still'
import { showToast } from '#components/toast'
import { SUPPLY_SUBSCRIPTIONS } from '#records/supplies'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { keepInTab, tabText } from '#utils/device-store'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import {
  FCMHandler,
  openPush,
  type PushClient,
  type PushMessage,
  saveLastToken,
  takePushToken,
} from '#utils/account/push'
import { myRecord } from '#vpp/page'
import { loadSessions } from '#vpp/sessions/sessions'
import { loadNotifications } from './bell'

/**
 * Kept from initializeFCMForVPP because the banner's button needs it later to fetch a token.
 */
let client: PushClient | null = null
/**
 * True only once a token has been saved. Until then initializeFCMForVPP may run again.
 */
let ready = false
/** Of this browser tab. */
const DISMISSED = 'vpp_notif_dismissed'

/**
 * One document per person, so the token saved last replaces the one before it. Merging leaves any
 * other fields of the document untouched.
 */
async function saveVPPSubscription(fcmToken: string) {
  const { id: userId, name, email: userEmail, department, departmentId } = myRecord()
  const subscription = { userId, userName: name || 'Unknown', userEmail, departmentId, department, fcmToken }
  await setDoc(
    doc(db, SUPPLY_SUBSCRIPTIONS, userId),
    { ...subscription, subscribedAt: serverTimestamp(), active: true },
    { merge: true },
  )
}

/**
 * Returns true only when all three writes have succeeded. They run one after the other and are not
 * undone, so a failure in the last leaves the earlier ones stored.
 */
async function saveVppFcmToken(token: string) {
  const { id, name, email } = myRecord()
  if (!id || !token) return false
  try {
    await saveLastToken(id, { token, userName: name || email || 'Unknown', app: 'vpp', platform: 'web' })
    FCMHandler.db ??= db
    await FCMHandler.saveTokenToFirestore(id, token)
    await saveVPPSubscription(token)
    return true
  } catch (error) {
    console.warn('[FCM]', error)
    return false
  }
}

export async function initializeFCMForVPP() {
  if (ready || !me.writes) return
  try {
    client = await openPush()
    // No client means no push in this browser; nothing is asked and no banner appears.
    if (!client) return
    client.onMessage(handleVPPNotification)
    // Settles at once, without a prompt, if the person has answered before.
    const permission = await Notification.requestPermission()
    // 'default' means that no answer was given, so the banner asks again within the page. After
    // 'denied' nothing more happens. BANNER is declared further down, which works because it is
    // read only when this function is called.
    if (permission === 'default') whenStill(BANNER, showNotificationPermissionBanner)
    if (permission === 'granted') ready = await saveVppFcmToken(await takePushToken(client))
  } catch (error) {
    console.warn('[FCM]', error)
  }
}

/**
 * Both the element's id and the name under which its drawing is registered; the two must stay the
 * same for closeBanner to remove both.
 */
const BANNER = 'notificationBanner'

function showNotificationPermissionBanner() {
  // Not again in a tab where it was put off, and never two at once.
  if (tabText(DISMISSED) || document.getElementById(BANNER)) return
  const banner = document.createElement('div')
  banner.id = BANNER
  banner.className = 'no-print'
  // It stays in sight, but has room of its own at the page's top: floating, it would cover what one came for.
  banner.style.cssText = 'position:sticky;top:0;z-index:1030;width:min(100%,46rem);margin:0 auto;padding:.5rem'
  // The element has to be in the document before show is called, which is given only its id.
  document.body.prepend(banner)
  show(
    BANNER,
    () =>
      html`<div class="card px-3 py-2 d-flex flex-md-row align-items-md-center gap-2" role="status">
        <div class="flex-fill">
          <strong>🔔 Bật thông báo đẩy</strong>
          <div>Nhận thông báo khi có đợt đăng ký VPP mới hoặc khi hàng đã về</div>
        </div>
        <div class="k-bar flex-md-nowrap">
          <button type="button" class="btn btn-primary" @click=${requestVPPNotificationPermission}>Bật ngay</button>
          <button type="button" class="btn btn-outline-secondary" @click=${dismissNotificationBanner}>Để sau</button>
        </div>
      </div>`,
  )
}

/**
 * The drawing is given up along with the element, or it would stay registered for an id that no
 * longer exists.
 */
function closeBanner() {
  forget(BANNER)
  document.getElementById(BANNER)?.remove()
}

function dismissNotificationBanner() {
  // Only putting it off is remembered. Closing after a failed attempt is not, so the banner can
  // come back in the same tab.
  keepInTab(DISMISSED, '1')
  closeBanner()
}

async function requestVPPNotificationPermission() {
  try {
    if ((await Notification.requestPermission()) !== 'granted')
      return showToast('Khong the bat thong bao. Vui long cho phep thong bao trong cai dat trinh duyet.', 'warning')
    // Without a client the token is null, ready becomes false and the person sees the warning.
    const token = client && (await takePushToken(client))
    ready = !!token && (await saveVppFcmToken(token))
    if (ready) showToast('Da bat thong bao thanh cong!', 'success')
    else showToast('Khong the bat thong bao. Vui long thu lai.', 'warning')
  } catch (error) {
    console.warn('[FCM]', error)
    showToast('Loi khi bat thong bao', 'error')
  } finally {
    // Runs on every way out, including the early return when permission is refused.
    closeBanner()
  }
}

/** A message that arrives while the page is open. */
function handleVPPNotification({ notification, data }: PushMessage) {
  // The notification part is preferred, and the data part fills in for messages that carry nothing
  // else.
  const title = notification?.title || data?.title || 'Thông báo VPP'
  showToast(`${title}: ${notification?.body || data?.body || ''}`, 'info')
  void loadNotifications()
  // These types belong to the push data and lack the VPP_ prefix of the notice types in the bell.
  // A new session reloads the sessions; arrived goods announce that the person's own orders have
  // changed.
  if (data?.type === 'NEW_SESSION') void loadSessions()
  if (data?.type === 'GOODS_ARRIVED') changed('ownOrders')
}

publish({ initializeFCMForVPP, requestVPPNotificationPermission, dismissNotificationBanner, handleVPPNotification })
