// The dialog in which a person changes his own password.
import { EmailAuthProvider, reauthenticateWithCredential, updatePassword } from 'firebase/auth'
import { html } from 'lit-html'
import { type Dialog, type DialogOptions, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { PROFILE_CHANGES } from '#records/profile-changes'
import { addDoc, collection } from '#utils/db'
import { modules } from '#utils/modules'
import { changeEntry, type ProfileHost } from './person'

const WRONG = 'Mật khẩu hiện tại không đúng'
/**
 * Both codes for a wrong password lead to one text. A code that is not listed here falls back to
 * the reason of the error itself.
 */
const messages: Record<string, string> = {
  'auth/wrong-password': WRONG,
  'auth/invalid-credential': WRONG,
  'auth/weak-password': 'Mật khẩu mới quá yếu',
  'auth/password-does-not-meet-requirements': 'Bạn đã dùng mật khẩu này rồi: chọn mật khẩu khác',
  'auth/requires-recent-login': 'Vui lòng đăng xuất và đăng nhập lại để đổi mật khẩu',
}

/**
 * Gives the first problem found, or an empty string when the input may be sent. The current
 * password 'abcdefgh' typed in all three fields passes the first three tests and fails at the last
 * one, because nothing would change.
 */
export function passwordProblem(current: string, next: string, again: string) {
  if (!current) return 'Nhập mật khẩu hiện tại'
  if (next.length < 8) return 'Mật khẩu mới phải tối thiểu 8 ký tự'
  if (again !== next) return 'Xác nhận mật khẩu không khớp'
  return next === current ? 'Mật khẩu mới phải khác mật khẩu cũ' : ''
}

/**
 * The sign-in is renewed first: it proves the current password, and Firebase refuses
 * `updatePassword` when the last sign-in is too old. If it fails, the old password stays.
 */
async function change({ auth, db, getCurrentUser }: ProfileHost, current: string, next: string) {
  const account = auth.currentUser
  if (!account?.email) throw new Error('Phiên đăng nhập đã hết hạn, đăng nhập lại để đổi mật khẩu')
  await reauthenticateWithCredential(account, EmailAuthProvider.credential(account.email, current))
  await updatePassword(account, next)
  // Not waited for, and its failure is swallowed: the password is already changed.
  import('#components/assistant/start').then(({ checkAccessAgain }) => checkAccessAgain()).catch(() => {})
  const me = getCurrentUser()
  if (!me?.id || modules.__RO_ACTIVE__) return
  // The entry tells that the password changed; the passwords themselves are masked and never leave
  // this function for the log.
  const secret = [{ field: 'password', oldValue: '***', newValue: '***' }]
  // Nor does a failed log entry undo or delay the change; it only leaves a warning in the console.
  addDoc
    .later(collection(db, PROFILE_CHANGES), changeEntry(me, secret))
    .catch((error: unknown) => console.warn('[profile]', error))
}

let asked: Promise<boolean> | undefined

/**
 * True when the password was changed, once the dialog is closed. `why`: said above the fields. At the first sign-in the page
 * asks, too, perhaps while the person is already typing: both get the same answer.
 */
export function openPassword(host: ProfileHost, why = '') {
  // The stored promise counts only while its dialog is in the page. After closing, the element is
  // gone and a new call opens a fresh dialog. A second caller's `why` is not shown.
  if (asked && document.getElementById('uprofilePwdModal')) return asked
  let message = ''
  let changed = false
  const field = (id: string, label: string, autocomplete: 'current-password' | 'new-password', hint = '') =>
    html`<div class="mb-3">
      <label class="form-label k-req" for=${id}>${label}</label>
      <input class="form-control" type="password" id=${id} autocomplete=${autocomplete} />
      ${hint && html`<div class="form-text">${hint}</div>`}
    </div>`
  // The order of the ids is that of the parameters of `passwordProblem`, into which the result is
  // spread.
  const read = ({ element }: Dialog) =>
    ['uprofileCurPwd', 'uprofileNewPwd', 'uprofileConfirmPwd'].map(
      (id) => element.querySelector<HTMLInputElement>(`#${id}`)!.value,
    ) as [string, string, string]

  const settings: DialogOptions = {
    id: 'uprofilePwdModal',
    title: 'Đổi mật khẩu',
    guard: false,
    body: () =>
      html`${why && html`<p>${why}</p>`} ${field('uprofileCurPwd', 'Mật khẩu hiện tại', 'current-password')}
        ${field('uprofileNewPwd', 'Mật khẩu mới', 'new-password', 'Ít nhất 8 ký tự')}
        ${field('uprofileConfirmPwd', 'Nhập lại mật khẩu mới', 'new-password')}
        <div class="text-danger fw-semibold" id="uprofilePwdMsg" role="alert">${message}</div>`,
    save: {
      id: 'uprofileChangePwdBtn',
      label: 'Đổi mật khẩu',
      busy: 'Đang đổi...',
      async run(dialog) {
        const typed = read(dialog)
        message = passwordProblem(...typed)
        if (message) return false
        try {
          await change(host, typed[0], typed[1])
        } catch (error) {
          // The known code comes first, then the error's own reason, and the general text only if
          // that reason is empty.
          message = messages[(error as { code?: string }).code ?? ''] ?? (reasonOf(error) || 'Lỗi đổi mật khẩu')
          return false
        }
        // Set only after `change` has succeeded; `closed` hands it out, so a dialog that is left
        // early answers false.
        changed = true
        showToast('Đổi mật khẩu thành công', 'success')
      },
    },
  }
  return (asked = new Promise((answer) => openDialog({ ...settings, closed: () => answer(changed) })))
}
