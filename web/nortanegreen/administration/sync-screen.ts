// The desktop edition's exchange with the shared data: pushes the open period to it, or replaces the local one by it.
// The web works on the shared data itself and does not list this screen.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { SyncDifference } from '#nortanegreen/api/contract'
import { TABLE_LABELS } from '#nortanegreen/store/entries'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { publish } from '#utils/modules'

/** What the last push, pull or sign-in came to. */
const outcome = { result: null as unknown, problem: '', isSigningIn: false }
/**
 * Keeps the message in the module's state, from which `ve` draws it, so it survives further
 * redraws until `nap` empties it.
 */
function showResult(content: unknown) {
  outcome.result = content
  redraw()
}
/**
 * The console gets the error itself with its stack, the person only the readable reason.
 */
const showFailure = (what: string, error: unknown) => {
  console.error(error)
  showResult(parts.ghiChu(html`<b>${what}</b> ${reasonOf(error)}`, 'loi'))
}
const success = (content: unknown) => html`<div class="alert alert-success">${content}</div>`
const countDifferences = ({ them, sua, xoa }: SyncDifference) =>
  `${tools.so(them)} thêm, ${tools.so(sua)} sửa, ${tools.so(xoa)} xóa`

/**
 * Checks the input, locks the button, signs in and loads the screen again, which then shows the
 * exchange instead of the form. A failure is told beside the button through `outcome.problem`, not
 * in the result area.
 */
async function dangNhap(ctx: ScreenContext) {
  // The password is taken straight from its field, so blanks at its ends count as typed.
  const [email, password] = [typed('db-email'), document.querySelector<HTMLInputElement>('#db-mk')?.value ?? '']
  outcome.problem = email && password ? '' : 'Nhập đủ email và mật khẩu'
  // Disabling the button is not enough: Enter in the password field calls this function too, so a
  // second attempt has to be stopped here while the first is running.
  if (outcome.problem || outcome.isSigningIn) return redraw()
  outcome.isSigningIn = true
  redraw()
  try {
    await carbonApi.dongBo!.dangNhap(email, password)
    await ctx.veLai()
  } catch (error) {
    outcome.problem = reasonOf(error)
  }
  // Reached after success and failure alike, because the catch does not return. The flag lives in
  // the module and `nap` does not reset it, so without this line the button would stay disabled.
  outcome.isSigningIn = false
  redraw()
}

/**
 * Pushes the open period. `ep` means overwriting what differs in the shared data. It is set by the
 * confirmation below, or by the button that a refused push offers; that button skips the question,
 * as the person has just read about the conflict.
 */
async function dayLen(ctx: ScreenContext, ep = false): Promise<void> {
  // These differences date from when the screen was loaded, and are null if the comparison failed.
  // They only decide whether to ask first; a conflict that they miss comes back from the push
  // itself.
  const differences = ctx.syncDifferences
  if (!ep && differences?.co_lech) {
    const person = differences.nguoi_sua_cuoi ? html` (người sửa cuối: <b>${differences.nguoi_sua_cuoi}</b>)` : nothing
    ep = await forms.xacNhan(
      'Đẩy lên NortaneGreen',
      html`Bản trên NortaneGreen đang khác bản trên máy này:
        <b>${countDifferences(differences)}</b>${person}.<br /><br />Đẩy lên sẽ <b>ghi đè</b> những thay đổi đó. Nếu
        chưa xem qua thì nên Kéo về trước để đối chiếu.`,
      { nhanDongY: 'Vẫn đẩy lên và ghi đè', nguyHiem: true },
    )
    if (!ep) return
  }
  try {
    const { da_day, so_ban_ghi, xung_dot } = await ctx.whileBusy(() => carbonApi.dongBo!.dayLen(ctx.duAnId!, { ep }))
    // A refused push is an ordinary answer and not an exception: nothing was transferred, so the
    // screen is not loaded again and only the reason and the way to force it are shown.
    if (!da_day)
      return showResult(
        parts.ghiChu(
          html`<b>Chưa đẩy lên.</b> ${xung_dot?.ly_do}<br />${xung_dot?.huong_dan}
            ${button('Vẫn đẩy lên và ghi đè', () => void dayLen(ctx, true), { look: 'btn btn-sm btn-outline-danger' })}`,
          'canh-bao',
        ),
      )
    // Must come before the message, since `nap` empties `outcome.result` and would wipe it out.
    await ctx.veLai()
    showResult(
      success(
        html`<b>Đã đẩy lên NortaneGreen</b> ${tools.so(so_ban_ghi)} bản ghi. Cả đội mở NortaneGreen là thấy ngay.`,
      ),
    )
  } catch (error) {
    showFailure('Đẩy lên thất bại:', error)
  }
}

/**
 * Replaces the local period by the shared one. It asks even when no difference is known, because
 * unpushed work would be lost; the differences only change the wording of the question.
 */
async function keoVe(ctx: ScreenContext) {
  const differences = ctx.syncDifferences
  const sure = await forms.xacNhan(
    'Kéo về máy này',
    html`Số liệu kỳ này trên máy sẽ bị ${differences?.co_lech ? html`<b>thay hết</b>` : 'thay hết'} bằng bản trên
      NortaneGreen${differences?.co_lech ? `: ${countDifferences(differences)}` : ''}.<br /><br />Thay đổi chưa đẩy lên
      của bạn sẽ mất.`,
    { nhanDongY: 'Kéo về và thay hết', nguyHiem: true },
  )
  if (!sure) return
  try {
    const { so_ban_ghi } = await ctx.whileBusy(() => carbonApi.dongBo!.keoVe(ctx.duAnId!))
    // The results on the screen still belong to the replaced data. They are computed anew before
    // the message, which tells the person that this has been done.
    await ctx.tinhLai(false) // draws the screen, too
    showResult(
      success(
        html`<b>Đã kéo về</b> ${tools.so(so_ban_ghi)} bản ghi từ NortaneGreen. Kết quả CFP đã tính lại theo số liệu mới.`,
      ),
    )
  } catch (error) {
    showFailure('Kéo về thất bại:', error)
  }
}

/**
 * Drawing again after the sign-out brings back the sign-in form. If it fails, the message goes to
 * the result area, which is drawn under either view.
 */
async function dangXuat(ctx: ScreenContext) {
  try {
    await carbonApi.dongBo!.dangXuat()
    await ctx.veLai()
  } catch (error) {
    showFailure('Đăng xuất thất bại:', error)
  }
}

/**
 * Makes a click handler for an address. The default is prevented so that the app's own window does
 * not follow the link, and the promise gets its own catch because a click handler awaits nothing.
 */
const moWeb = (address: string) => (event: Event) => {
  event.preventDefault()
  carbonApi.tep.moThuMuc(address).catch((error: unknown) => showFailure('Không mở được:', error))
}

/**
 * There is no form element, so Enter is handled on the password field itself. `dangNhap` finds
 * both inputs by their ids, which must stay the same in both places.
 */
const signInForm = (ctx: ScreenContext) =>
  parts.the(
    'Đăng nhập NortaneGreen',
    html`<div class="row g-3">
      <label class="col-md-6"
        ><span class="form-label d-block">Email</span
        ><input class="form-control" id="db-email" type="email" autocomplete="username"
      /></label>
      <label class="col-md-6"
        ><span class="form-label d-block">Mật khẩu</span
        ><input
          class="form-control"
          id="db-mk"
          type="password"
          autocomplete="current-password"
          @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && void dangNhap(ctx)}
      /></label>
      <span class="k-bar align-items-center">
        ${button('Đăng nhập', () => void dangNhap(ctx), {
          look: 'btn btn-primary',
          id: 'db-vao',
          disabled: outcome.isSigningIn,
        })}
        <span class="text-danger" id="db-loi" role="alert">${outcome.problem}</span>
      </span>
    </div>`,
  )

/**
 * After `nap`, a signed-in person has either the differences or the reason why they could not be
 * found. The sentence that both copies are alike is therefore reached only after a comparison.
 * Push and pull stay available even when the comparison failed.
 */
function exchange(ctx: ScreenContext) {
  const { syncDifferences: differences, syncProblem, syncState: state } = ctx
  return parts.the(
    'Kỳ báo cáo đang mở',
    html`${
        syncProblem
          ? parts.ghiChu(html`<b>Chưa so sánh được hai bản:</b> ${syncProblem}`, 'loi')
          : html`<p>
              ${
                differences?.co_lech
                  ? html`Bản trên NortaneGreen đang khác bản trên máy này: <b>${countDifferences(differences)}</b>.`
                  : 'Bản trên NortaneGreen giống bản trên máy này.'
              }
            </p>`
      }
      <p class="text-secondary">Chuyển cả kỳ: ${Object.values(TABLE_LABELS).join(', ')}.</p>
      <span class="k-bar align-items-center">
        ${button('Đẩy lên', () => void dayLen(ctx), { look: 'btn btn-primary', id: 'db-day' })}
        ${button('Kéo về', () => void keoVe(ctx), { id: 'db-keo' })}
        ${button('Đăng xuất', () => void dangXuat(ctx), { id: 'db-ra' })}
        ${
          state?.dia_chi
            ? html`<a href=${state.dia_chi} id="db-mo-web" @click=${moWeb(state.dia_chi)}>Mở NortaneGreen</a>`
            : nothing
        }
      </span>`,
  )
}

export const dongBo: Screen = {
  async nap(ctx) {
    const state = await carbonApi.dongBo!.trangThai(ctx.duAnId!)
    // Cleared before the comparison, so that differences or a problem from an earlier load do not
    // stand beside the new state.
    Object.assign(ctx, { syncState: state, syncDifferences: null, syncProblem: null })
    // `isSigningIn` is left out on purpose of this reset: `dangNhap` loads the screen while it is
    // still running and clears the flag itself at its end.
    Object.assign(outcome, { result: null, problem: '' })
    if (!state.da_dang_nhap) return
    // A failed comparison is kept as text so that the screen can still be drawn. A failure of the
    // state above is not caught, as without it there is no telling which view to show.
    try {
      ctx.syncDifferences = await carbonApi.dongBo!.soLech(ctx.duAnId!)
    } catch (error) {
      ctx.syncProblem = reasonOf(error)
    }
  },
  ve: (ctx) =>
    html`${ctx.syncState?.da_dang_nhap ? exchange(ctx) : signInForm(ctx)}
      <div id="db-ket-qua">${outcome.result}</div>`,
}

// Puts the screen under `MH_DB` in the shared registry, where other code can reach it without
// importing this module.
publish({ MH_DB: { dongBo } })
