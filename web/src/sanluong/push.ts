// Messages to this browser while the page is not in front, and as short messages while it is.
import { showToast } from '#components/toast'
import { nameOfPerson } from '#records/personnel'
import { me } from '#utils/me'
import { openPush, saveLastToken, takePushToken } from '#utils/account/push'

/** Every failure is only logged: the page works without messages. */
export async function setupMessaging() {
  try {
    const client = await openPush()
    if (!client) return
    const permission = await Notification.requestPermission()
    if (permission !== 'granted') return console.info('[FCM] quyền thông báo:', permission)
    const token = await takePushToken(client)
    if (!token) return console.info('[FCM] không lấy được token (có thể mạng chặn đăng ký FCM)')
    await saveToken(token)
    client.onMessage(({ data, notification }) => {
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
  const user = me.record
  if (!user?.id) return
  const { id, username } = user
  try {
    await saveLastToken(id, { token, userName: nameOfPerson(user) || username || '', app: 'sanluong', platform: 'web' })
    console.info('[FCM] ✓ đã bật thông báo (token lưu OK)')
  } catch (error) {
    console.warn('[FCM] save token:', error)
  }
}
