// Whose page this is. In another tab of the same browser the person may sign out, and somebody else in; where typed text is
// left, the page stays open all the same. Nothing of it may be stored in the other one's name.
import { auth } from './backend'

/** A lock that every open page of an account holds: as long as one does, its documents stay on the device. */
export const openPagesOf = (uid: string) => `pages of ${uid}`

let owner = ''
export function takePage(uid: string) {
  owner = uid
  const untilItCloses = () => new Promise<void>(() => {})
  globalThis.navigator?.locks?.request(openPagesOf(uid), { mode: 'shared' }, untilItCloses).catch(() => {})
}

export const isForeign = () => !!owner && auth.currentUser?.uid !== owner

/** Before anything is stored or sent. */
export function checkWhose() {
  if (!isForeign()) return
  const what = auth.currentUser
    ? 'Người khác vừa đăng nhập trên trình duyệt này.'
    : 'Tài khoản của bạn không còn đăng nhập trên trình duyệt này.'
  throw new Error(
    `${what} Nội dung bạn nhập vẫn còn đây: mở một thẻ khác, đăng nhập bằng tài khoản của bạn, rồi quay lại bấm lưu.`,
  )
}
