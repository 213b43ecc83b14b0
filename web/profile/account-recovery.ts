// `KhoiPhuc`: people who forgot their password set a new one with a code sent to their own e-mail address; signed in,
// they say which address that is, and are reminded while they have none.
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, type DialogOptions, openDialog } from '#components/dialog'
import { typed } from '#components/screens'
import { auth } from '#utils/server/backend'
import { fetchFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'

const { mailDomain, supportEmail, supportPhone } = settings
/**
 * Milliseconds between the server's answer and the reminder.
 */
const REMIND_AFTER = 1500
const NO_CONNECTION = 'Không kết nối được máy chủ — kiểm tra mạng.'

/**
 * Every field is optional because the response body is only cast to this type, not checked.
 */
interface Answer {
  ok?: boolean
  error?: string
  /** The recovery address, masked. */
  emailChe?: string
  thongBao?: string
  coEmail?: boolean
  /** A code left a short while ago. */
  isEarly?: boolean
}

/**
 * One server function serves all steps, told apart by `buoc`. A body that is not JSON becomes an
 * error such as "HTTP 502" and, having no `ok`, counts as a refusal. A request that rejects is
 * passed on to the caller.
 */
async function ask(buoc: string, data: object = {}): Promise<Answer> {
  const response = await fetchFunction('khoiPhucTaiKhoan', { method: 'POST', body: JSON.stringify({ buoc, ...data }) })
  const answer = (await response.json().catch(() => ({ error: `HTTP ${response.status}` }))) as Answer
  // Set after the spread, so it depends on status 429 alone, even if the body has a field of that
  // name.
  return { ...answer, isEarly: response.status === 429 }
}

// Each step is a dialog of its own, one at a time

interface Titles {
  title: string
  subtitle: string
}
/**
 * A step with `send` must also give `refused`: `show` relies on it when the answer brings no error
 * text.
 */
interface Step extends Titles, Pick<DialogOptions, 'body' | 'cancel' | 'buttons' | 'firm'> {
  save: {
    label: string
    busy?: string
    /** What is wrong with the input. */
    check?: () => string | false
    send?: () => Promise<Answer>
    /** Said when the server refuses without a reason. */
    refused?: string
    next: (answer: Answer) => void
  }
}

/**
 * The step now on the screen. `show` replaces it, and the reminder looks at it so as not to push a
 * dialog aside.
 */
let open: Dialog | undefined

function show({ title, subtitle, save, ...options }: Step) {
  // Steps share field ids such as `kpMa` and are read by id, so the old one goes before the next
  // one opens.
  open?.close()
  // The step's options are spread after the default for `firm`, so a step can turn it off, as
  // `recoveryAddress` does. Title and save come last and are built here for each step.
  const dialog = openDialog({
    firm: true, // a code on its way is not lost by a key
    ...options,
    title: html`${title}<small class="d-block fw-normal text-secondary">${subtitle}</small>`,
    save: {
      label: save.label,
      busy: save.busy,
      // The order is check, send, close, next. A problem at either of the first two shows its text
      // and returns false, with the dialog and its input left standing. `next` comes after `close`
      // because it usually opens the following step.
      async run(dialog) {
        const stay = (problem: string) => {
          dialog.problem = problem
          return false
        }
        const wrong = save.check?.()
        if (wrong) return stay(wrong)
        let answer: Answer = {}
        try {
          if (save.send) answer = await save.send()
        } catch (error) {
          console.warn('[recovery]', error)
          return stay(NO_CONNECTION)
        }
        // Only a step that sends something needs `ok`. The closing message sends nothing, so its
        // answer stays empty and must not count as refused.
        if (save.send && !answer.ok) return stay(answer.error || save.refused!)
        dialog.close()
        save.next(answer)
      },
    },
    closed() {
      // By the time this runs, `open` may already hold the next step; the comparison keeps an old
      // dialog from clearing it.
      if (open === dialog) open = undefined
    },
  })
  open = dialog
}

/**
 * Disabled while a request runs: otherwise its answer could still call `next` and replace the step
 * to which the person had just gone back.
 */
const back = (label: string, again: () => void) => (dialog: Dialog) => button(label, again, { disabled: dialog.saving })

/**
 * A last message with a single button. Without `check` and `send`, pressing it just closes the
 * dialog and calls `next`, which does nothing unless given.
 */
const done = (titles: Titles, text: string, label: string, next = () => {}) =>
  show({ ...titles, cancel: '', body: () => text, save: { label, next } })

const codeField = (label: string) =>
  html`<div>
    <label class="form-label" for="kpMa">${label}</label>
    <input class="form-control" id="kpMa" inputmode="numeric" maxlength="6" autocomplete="one-time-code" />
  </div>`
/**
 * Gives false when all is well, as `check` expects. The code stays text, so "012345" passes with
 * its leading zero, while "12345" is refused.
 */
const notSixDigits = () => !/^\d{6}$/.test(typed('kpMa')) && 'Mã gồm 6 chữ số.'
/**
 * The password exactly as typed, spaces included. The cast hides a missing field, so call it only
 * while the step with that field is open.
 */
const secret = (id: string) => (document.getElementById(id) as HTMLInputElement).value

// Forgotten password

const forgotten = { title: 'Quên mật khẩu', subtitle: 'Đặt lại mật khẩu bằng email khôi phục của bạn' }

function withoutDomain(name: string) {
  const end = `@${mailDomain}`
  return name.toLowerCase().endsWith(end) ? name.slice(0, -end.length) : name
}

/** Whoever looks into his letters may find this page begun anew, or asks twice: the code that he has still opens the door. */
async function sendCode(name: string): Promise<Answer> {
  // Status 429 is turned into `ok`, so the dialog moves on to the code field instead of stopping.
  // This answer carries no `emailChe`, which makes `newPassword` show `thongBao` in its place.
  const answer = await ask('quen-mk-gui', { tenDangNhap: name })
  return answer.isEarly ? { ok: true, thongBao: `${answer.error} Nếu đã có mã trong thư, nhập ngay dưới đây.` } : answer
}

export function moQuenMatKhau(username = '') {
  // Filled by `check` and read by `send` and `next`; this works because `show` runs them in that
  // order.
  let name = ''
  show({
    ...forgotten,
    cancel: 'Đóng',
    body: () =>
      html`<label class="form-label" for="kpTen">Tên đăng nhập</label>
        <input
          class="form-control"
          id="kpTen"
          autocomplete="username"
          autocapitalize="none"
          spellcheck="false"
          placeholder="vd: nguyenvana"
          .defaultValue=${username}
        />
        <p class="form-text mb-0">
          Mã đặt lại mật khẩu sẽ gửi tới EMAIL KHÔI PHỤC bạn đã khai và xác minh trong hệ thống. Chưa khai email khôi
          phục: liên hệ Bộ phận CNTT (${supportEmail} · ${supportPhone}).
        </p>`,
    save: {
      label: 'Gửi mã',
      busy: 'Đang gửi…',
      check: () => !(name = withoutDomain(typed('kpTen'))) && 'Nhập tên đăng nhập.',
      send: () => sendCode(name),
      refused: 'Không gửi được mã.',
      next: (answer) => newPassword(name, answer),
    },
  })
}

/**
 * Going back opens the first step with the name filled in; a new code is requested only when that
 * form is sent.
 */
function newPassword(name: string, { emailChe, thongBao }: Answer) {
  show({
    ...forgotten,
    cancel: '',
    buttons: back('Gửi lại mã', () => moQuenMatKhau(name)),
    body: () =>
      html`<div class="d-grid gap-3">
        <div>${emailChe ? `Đã gửi mã tới ${emailChe} (hiệu lực 10 phút). Kiểm tra cả thư rác.` : thongBao}</div>
        ${codeField('Mã 6 số trong thư')}
        <div>
          <label class="form-label" for="kpMoi">Mật khẩu mới (ít nhất 8 ký tự)</label>
          <input class="form-control" id="kpMoi" type="password" autocomplete="new-password" />
        </div>
        <div>
          <label class="form-label" for="kpLai">Nhập lại mật khẩu mới</label>
          <input class="form-control" id="kpLai" type="password" autocomplete="new-password" />
        </div>
      </div>`,
    save: {
      label: 'Đặt lại mật khẩu',
      busy: 'Đang đặt lại…',
      // The first problem found is the one shown: code, then length, then the repeated password.
      // When all three give false, the step may be sent.
      check: () =>
        notSixDigits() ||
        (secret('kpMoi').length < 8 && 'Mật khẩu mới phải từ 8 ký tự.') ||
        (secret('kpMoi') !== secret('kpLai') && 'Hai lần nhập mật khẩu không khớp.'),
      send: () => ask('quen-mk-dat', { tenDangNhap: name, ma: typed('kpMa'), matKhauMoi: secret('kpMoi') }),
      refused: 'Không đặt lại được.',
      next: () =>
        done(
          forgotten,
          '✅ Đã đặt lại mật khẩu. Mọi thiết bị đang đăng nhập đã bị đăng xuất. Hãy đăng nhập bằng mật khẩu mới.',
          'Đăng nhập',
          () => toSignIn(name),
        ),
    },
  })
}

/** The portal's form stands ready for the new password. */
function toSignIn(name: string) {
  // Both fields may be missing on the page where this runs. A name already typed is kept, but the
  // password is emptied, since an old one no longer fits.
  const user = document.getElementById('u') as HTMLInputElement | null
  const password = document.getElementById('p') as HTMLInputElement | null
  if (user && !user.value) user.value = name
  if (!password) return
  password.value = ''
  password.focus()
}

// Recovery address

/** `reminder`: for somebody who has none yet. */
export function moCaiDat(reminder = false) {
  recoveryAddress(reminder, { email: '', sdt: '' })
}

/**
 * `given` fills the fields again when somebody returns from the code step. The password is not
 * carried along and has to be typed anew.
 */
function recoveryAddress(reminder: boolean, given: { email: string; sdt: string }) {
  const titles = reminder
    ? {
        title: 'Bổ sung email khôi phục tài khoản',
        subtitle: 'Tài khoản của bạn chưa có email để lấy lại khi quên mật khẩu',
      }
    : { title: 'Email khôi phục tài khoản', subtitle: 'Đổi email / số điện thoại khôi phục' }
  // Replaced at each check, so the way back from `verify` offers what was typed last and not what
  // the dialog began with.
  let sent = given
  show({
    ...titles,
    cancel: reminder ? 'Để sau' : 'Đóng',
    firm: false,
    body: () =>
      html`<div class="d-grid gap-3">
        ${
          reminder
            ? html`<div class="alert alert-warning m-0">
                Nếu quên mật khẩu mà chưa có email khôi phục, bạn phải nhờ Bộ phận CNTT cấp lại.
              </div>`
            : nothing
        }
        <div>
          <label class="form-label k-req" for="kpEmail">Email khôi phục</label>
          <input
            class="form-control"
            id="kpEmail"
            type="email"
            autocomplete="email"
            placeholder="email bạn dùng hằng ngày (vd Gmail)"
            .defaultValue=${given.email}
          />
        </div>
        <div>
          <label class="form-label" for="kpSdt">Số điện thoại</label>
          <input
            class="form-control"
            id="kpSdt"
            type="tel"
            autocomplete="tel"
            placeholder="vd 0909123456"
            .defaultValue=${given.sdt}
          />
          <div class="form-text">(không bắt buộc — để CNTT gọi xác minh khi bạn mất cả email)</div>
        </div>
        <div>
          <label class="form-label k-req" for="kpMatKhau">Mật khẩu hiện tại</label>
          <input class="form-control" id="kpMatKhau" type="password" autocomplete="current-password" />
          <div class="form-text">để chắc chắn chính bạn đang khai email này</div>
        </div>
        <div class="form-text m-0">
          Công ty chỉ dùng email và số điện thoại này để giúp bạn lấy lại tài khoản.
          <a href="/chinh-sach-bao-mat" target="_blank" rel="noopener">Chính sách bảo vệ dữ liệu cá nhân ↗</a>
        </div>
      </div>`,
    save: {
      label: 'Gửi mã xác minh',
      busy: 'Đang gửi…',
      check() {
        sent = { email: typed('kpEmail'), sdt: typed('kpSdt') }
        if (!/^[^@\s]+@[^@\s]+\.[^@\s]{2,}$/.test(sent.email)) return 'Nhập email hợp lệ.'
        return !secret('kpMatKhau') && 'Nhập mật khẩu hiện tại để xác nhận.'
      },
      send: () => ask('gui-ma-xac-minh', { ...sent, matKhau: secret('kpMatKhau') }),
      refused: 'Không gửi được mã.',
      next: ({ emailChe }) => verify(titles, emailChe, () => recoveryAddress(reminder, sent)),
    },
  })
}

function verify(titles: Titles, address = '', again: () => void) {
  show({
    ...titles,
    cancel: '',
    buttons: back('Đổi email / gửi lại', again),
    body: () =>
      html`<p>
          Đã gửi mã 6 số tới ${address} (hiệu lực 10 phút; kiểm tra cả thư rác). Nhập mã để xác nhận đây đúng là email
          của bạn.
        </p>
        ${codeField('Mã xác minh')}`,
    save: {
      label: 'Xác nhận',
      busy: 'Đang xác nhận…',
      check: notSixDigits,
      // Only the code is sent; the address went to the server with the step before.
      send: () => ask('xac-minh', { ma: typed('kpMa') }),
      refused: 'Không xác nhận được.',
      next: ({ emailChe = '' }) =>
        done(
          titles,
          `✅ Đã lưu email khôi phục ${emailChe}. Khi quên mật khẩu, bấm "Quên mật khẩu?" ở trang đăng nhập.`,
          'Xong',
        ),
    },
  })
}

// Reminder

/** Once in each browser tab: offers the dialog to somebody without a recovery address. */
export async function xetNhac(user: User | null) {
  if (!user || user.isAnonymous || settings.sharedAccounts.test(user.email ?? '')) return
  // Kept per person, so somebody else who signs in in the same tab is still checked.
  const key = `kpNhac:${user.uid}`
  try {
    if (sessionStorage.getItem(key)) return
    if ((await user.getIdTokenResult()).claims.userType === 'partner') return
    const { coEmail, error } = await ask('trang-thai')
    // Leaves before the mark is set, so a failed check is repeated at the next call.
    if (error) return
    // Set whether or not an address exists, which spares the server a second question from this
    // tab. A reminder dropped when the timer fires is therefore not made up for here.
    sessionStorage.setItem(key, '1')
    if (coEmail === true) return
    setTimeout(() => {
      // Much can change during the wait: another step may be open, or the person may have signed
      // out or been replaced by another.
      if (!open && auth.currentUser?.uid === user.uid) moCaiDat(true)
    }, REMIND_AFTER)
  } catch (error) {
    console.warn('[recovery]', error) // the next check asks again
  }
}

export const KhoiPhuc = { moQuenMatKhau, moCaiDat, xetNhac }
publish({ KhoiPhuc })
/**
 * Adds the type of `KhoiPhuc` to the shared registry's interface. It follows the object above by
 * itself and leaves nothing at run time.
 */
declare module '#utils/modules' {
  interface Modules {
    KhoiPhuc: typeof KhoiPhuc
  }
}
