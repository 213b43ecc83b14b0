// `DN`: who may come in. The suite has signed the person in; what may be missing is a role here, or the first administrator.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { show } from '#components/screens'
import { openPassword } from '#profile/password-dialog'
import { carbonApi } from '#nortanegreen/api/api'
import type { SignInState } from '#nortanegreen/api/contract'
import { auth } from '#utils/server/backend'
import { db } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { forms } from './form-kit'

/**
 * The suite's own user name is filled in beforehand, yet the field can be changed, so somebody
 * else may be made the administrator. Whatever is passed as `done` runs after the account exists,
 * not when the form opens.
 */
const taoQuanTriDauTien = (session: SignInState, done: () => unknown) =>
  forms.moForm({
    tieuDe: 'Tạo tài khoản quản trị đầu tiên',
    truong: [
      {
        ma: 'ten_dang_nhap',
        nhan: 'Tên đăng nhập',
        batBuoc: true,
        rongHet: true,
        giaTri: session.nguoi_dung?.ten_dang_nhap,
        goiY: 'Người này đăng nhập bằng tài khoản sẵn có của bộ ứng dụng.',
      },
    ],
    nhanLuu: 'Tạo tài khoản',
    // The role is fixed here and is not a field of the form. `done` is chained behind the request,
    // so a refused request skips it and the form receives the rejection through the returned
    // promise.
    luu: ({ ten_dang_nhap }) =>
      carbonApi.nguoiDung.them({ ten_dang_nhap: String(ten_dang_nhap), vai_tro: 'QUAN_TRI' }).then(done),
  })

export const signIn = {
  taoQuanTriDauTien,

  /** Stands in place of the screens until somebody may come in; then the page starts again. */
  moKhoaPhien: (session: SignInState) =>
    new Promise<void>((done) => {
      // No account here at all is told apart from an account that is locked. With `co_tai_khoan`
      // true the locked text wins, whatever `duoc_tao_quan_tri` says; with both false the person
      // is only told whom to ask. The button for creating an administrator repeats both
      // conditions, so it matches the middle text.
      const first = !session.co_tai_khoan
      const [what, todo] = !first
        ? [
            'Tài khoản của bạn đang bị khóa ở ứng dụng này',
            'Nhờ người quản trị Dấu chân carbon mở lại ở mục Tài khoản.',
          ]
        : session.duoc_tao_quan_tri
          ? ['Chưa có tài khoản quản trị', 'Chọn người quản trị đầu tiên để bắt đầu dùng.']
          : [
              'Chưa có tài khoản quản trị',
              'Chỉ quản trị viên của bộ ứng dụng được chọn người quản trị đầu tiên. Hãy liên hệ họ rồi thử lại.',
            ]
      // The promise stays pending while this stands on the page. Trying again resolves it without
      // checking anything, so the caller has to read the sign-in state anew.
      show(
        'noi-dung',
        () =>
          html`<div class="k-state">
            <span class="k-icon" aria-hidden="true">🔒</span><strong>${what}</strong><span>${todo}</span>
            <span class="k-bar justify-content-center">
              ${
                first && session.duoc_tao_quan_tri
                  ? html`<button type="button" class="btn btn-primary" @click=${() => taoQuanTriDauTien(session, done)}>
                      Tạo tài khoản quản trị đầu tiên
                    </button>`
                  : nothing
              }
              <button type="button" class="btn btn-outline-secondary" @click=${() => done()}>↻ Thử lại</button>
              ${busyButton('Đăng xuất', () => carbonApi.phien.dangXuat(), { look: 'btn btn-outline-secondary', busy: 'Đang thoát…' })}
            </span>
          </div>`,
      )
    }),

  /** The password of the suite. True when it was changed. */
  moDoiMatKhau: () => openPassword({ auth, db, getCurrentUser: () => me.record ?? null }),
}
publish({ DN: signIn })
