// Signing in on the portal, and what people are told when it fails.
import { signInWithEmailAndPassword, type User } from 'firebase/auth'
import { auth } from '#utils/server/backend'
import { keepOnDevice } from '#utils/device-store'
import { accountEmail, takeAccountOver } from '#utils/account/identity'
import { settings } from '#utils/settings'
import { whenSaved } from '#utils/documents/when-saved'

const WRONG = 'Sai tên đăng nhập hoặc mật khẩu.'
const messages: Record<string, string> = {
  'auth/wrong-password': WRONG,
  'auth/invalid-credential': WRONG,
  'auth/user-not-found': WRONG,
  'auth/user-disabled':
    'Tài khoản đang bị khóa (nhập sai mật khẩu 5 lần thì khóa 15 phút). Quên mật khẩu: bấm "Quên mật khẩu?".',
  'auth/network-request-failed': 'Không có mạng. Lần đầu đăng nhập cần kết nối Internet.',
  'auth/too-many-requests': 'Thử sai quá nhiều lần. Chờ ít phút rồi đăng nhập lại.',
}

/** What the counter of failed sign-ins answers. */
interface Count {
  locked?: boolean
  permanent?: boolean
  message?: string
  remainingMinutes?: number
  remaining?: number
}

function countMessage({ locked, permanent, message, remainingMinutes, remaining }: Count) {
  if (locked && permanent) return 'Tài khoản đã bị khóa. Liên hệ Bộ phận CNTT.'
  if (locked) return message || `Tài khoản bị khóa tạm. Thử lại sau ${remainingMinutes} phút hoặc bấm "Quên mật khẩu?".`
  return remaining ? `Sai mật khẩu. Còn ${remaining} lần thử trước khi bị khóa 15 phút.` : ''
}

async function countFailure(username: string, password: string) {
  const { fetchFunction } = await import('#utils/server/functions')
  const body = JSON.stringify({ username, password })
  const response = await fetchFunction('trackFailedLoginHttp', { method: 'POST', body })
  return countMessage((await response.json()) as Count)
}

/** Signs in; `say` gets what went wrong, and again when the server has counted the failure. */
export async function signIn(username: string, password: string, say: (problem: string) => void) {
  let user: User
  try {
    user = (await signInWithEmailAndPassword(auth, accountEmail(username), password)).user
  } catch (error) {
    const message = messages[(error as { code?: string }).code ?? ''] ?? 'Không đăng nhập được. Thử lại.'
    say(message)
    if (message === WRONG)
      countFailure(username, password).then(
        (counted) => counted && say(counted),
        () => {}, // the first message stays
      )
    return
  }
  keepOnDevice('pdpDongYMay', settings.policyVersion)
  const steps = Promise.allSettled([
    takeAccountOver(user.uid),
    import('#profile/policy-consent').then(({ confirmPolicy }) => confirmPolicy(user.uid, 'APK (đăng nhập)')),
  ]).then((ended) => {
    for (const step of ended) if (step.status === 'rejected') console.warn('[portal]', step.reason)
  })
  // Neither keeps anybody out, nor does a network that has gone: the applications ask for the consent again.
  await whenSaved(steps)
}
