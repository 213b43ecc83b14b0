// Messages to this browser while the page is not in front, and as short messages while it is.
import { showToast } from '#components/toast'
import { app } from '#utils/backend'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { settings } from '#utils/settings'

/** Every failure is only logged: the page works without messages. */
export async function setupMessaging() {
  if (!settings.pushKey || !('Notification' in globalThis) || !('serviceWorker' in navigator)) return
  try {
    const { getMessaging, getToken, isSupported, onMessage } = await import('firebase/messaging')
    if (!(await isSupported())) return
    const permission = await Notification.requestPermission()
    if (permission !== 'granted') return console.info('[FCM] quyền thông báo:', permission)
    const messaging = getMessaging(app)
    const serviceWorkerRegistration = await navigator.serviceWorker
      .register('/firebase-messaging-sw.js')
      .then(() => navigator.serviceWorker.ready)
      .catch((error) => {
        console.warn('[FCM] đăng ký SW:', error)
      })
    const token = await getToken(messaging, {
      vapidKey: settings.pushKey,
      ...(serviceWorkerRegistration && { serviceWorkerRegistration }),
    })
    if (!token) return console.info('[FCM] không lấy được token (có thể mạng chặn đăng ký FCM)')
    await saveToken(token)
    onMessage(messaging, ({ data, notification }) => {
      const title = data?.title || notification?.title || 'Thông báo'
      const body = data?.body || notification?.body
      showToast(body ? `${title}: ${body}` : title, 'warning')
    })
  } catch (error) {
    const { name, code, message } = error as Error & { code?: string }
    console.warn('[FCM] setup lỗi:', name, code, message)
  }
}

async function saveToken(token: string) {
  const user = modules.currentUser
  if (!user?.id) return
  const { id: userId, name, username, email } = user
  const record = { token, userId, userName: name || username || email || '', app: 'sanluong', platform: 'web' }
  try {
    await setDoc(doc(db, 'user_fcm_tokens', userId), { ...record, updatedAt: serverTimestamp() }, { merge: true })
    console.info('[FCM] ✓ đã bật thông báo (token lưu OK)')
  } catch (error) {
    console.warn('[FCM] save token:', error)
  }
}
