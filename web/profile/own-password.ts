// Whoever made an account, or set its password anew, still knows the password: until its owner has chosen another one, what
// sets him above his colleagues stays closed.
import type { User } from 'firebase/auth'
import { html } from 'lit-html'
import { auth } from '#utils/server/backend'
import { settings } from '#utils/settings'

const WHY =
  'Người lập tài khoản có thể còn biết mật khẩu này. Hãy chọn mật khẩu của riêng bạn: trước đó có thể một số quyền chưa mở.'

/** Nobody's own password may open an account that several people use. */
export const isShared = ({ email }: User) => settings.sharedAccounts.test(email ?? '')

/** True when he has done so. */
export async function chooseOwnPassword({ uid }: User, name = '') {
  const [{ openPassword }, { db }] = await Promise.all([import('./password-dialog'), import('#utils/db')])
  const me = { id: uid, uid, name }
  return openPassword({ auth, db, getCurrentUser: () => me }, WHY)
}

export const ownPasswordBar = (choose: () => unknown) =>
  html`<div class="alert alert-warning d-flex align-items-center gap-2 m-2 py-1" role="status">
    <span class="flex-fill">Người khác có thể biết mật khẩu của bạn.</span>
    <button type="button" class="btn btn-sm btn-outline-secondary" @click=${choose}>Đổi mật khẩu</button>
  </div>`
