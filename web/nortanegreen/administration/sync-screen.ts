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
const bao = { ketQua: null as unknown, loi: '', dangVao: false }
function baoKetQua(content: unknown) {
  bao.ketQua = content
  redraw()
}
const that = (what: string, error: unknown) => {
  console.error(error)
  baoKetQua(parts.ghiChu(html`<b>${what}</b> ${reasonOf(error)}`, 'loi'))
}
const dat = (content: unknown) => html`<div class="alert alert-success">${content}</div>`
const demLech = ({ them, sua, xoa }: SyncDifference) =>
  `${tools.so(them)} thêm, ${tools.so(sua)} sửa, ${tools.so(xoa)} xóa`

async function dangNhap(ctx: ScreenContext) {
  const [email, password] = [typed('db-email'), document.querySelector<HTMLInputElement>('#db-mk')?.value ?? '']
  bao.loi = email && password ? '' : 'Nhập đủ email và mật khẩu'
  if (bao.loi || bao.dangVao) return redraw()
  bao.dangVao = true
  redraw()
  try {
    await carbonApi.dongBo!.dangNhap(email, password)
    await ctx.veLai()
  } catch (error) {
    bao.loi = reasonOf(error)
  }
  bao.dangVao = false
  redraw()
}

async function dayLen(ctx: ScreenContext, ep = false): Promise<void> {
  const lech = ctx.dongBoLech
  if (!ep && lech?.co_lech) {
    const person = lech.nguoi_sua_cuoi ? html` (người sửa cuối: <b>${lech.nguoi_sua_cuoi}</b>)` : nothing
    ep = await forms.xacNhan(
      'Đẩy lên NortaneGreen',
      html`Bản trên NortaneGreen đang khác bản trên máy này: <b>${demLech(lech)}</b>${person}.<br /><br />Đẩy lên sẽ
        <b>ghi đè</b> những thay đổi đó. Nếu chưa xem qua thì nên Kéo về trước để đối chiếu.`,
      { nhanDongY: 'Vẫn đẩy lên và ghi đè', nguyHiem: true },
    )
    if (!ep) return
  }
  try {
    const { da_day, so_ban_ghi, xung_dot } = await ctx.cho(() => carbonApi.dongBo!.dayLen(ctx.duAnId!, { ep }))
    if (!da_day)
      return baoKetQua(
        parts.ghiChu(
          html`<b>Chưa đẩy lên.</b> ${xung_dot?.ly_do}<br />${xung_dot?.huong_dan}
            <button type="button" class="btn btn-sm btn-outline-danger" @click=${() => void dayLen(ctx, true)}>
              Vẫn đẩy lên và ghi đè
            </button>`,
          'canh-bao',
        ),
      )
    await ctx.veLai()
    baoKetQua(
      dat(html`<b>Đã đẩy lên NortaneGreen</b> ${tools.so(so_ban_ghi)} bản ghi. Cả đội mở NortaneGreen là thấy ngay.`),
    )
  } catch (error) {
    that('Đẩy lên thất bại:', error)
  }
}

async function keoVe(ctx: ScreenContext) {
  const lech = ctx.dongBoLech
  const sure = await forms.xacNhan(
    'Kéo về máy này',
    html`Số liệu kỳ này trên máy sẽ bị ${lech?.co_lech ? html`<b>thay hết</b>` : 'thay hết'} bằng bản trên
      NortaneGreen${lech?.co_lech ? `: ${demLech(lech)}` : ''}.<br /><br />Thay đổi chưa đẩy lên của bạn sẽ mất.`,
    { nhanDongY: 'Kéo về và thay hết', nguyHiem: true },
  )
  if (!sure) return
  try {
    const { so_ban_ghi } = await ctx.cho(() => carbonApi.dongBo!.keoVe(ctx.duAnId!))
    await ctx.tinhLai(false) // draws the screen, too
    baoKetQua(
      dat(
        html`<b>Đã kéo về</b> ${tools.so(so_ban_ghi)} bản ghi từ NortaneGreen. Kết quả CFP đã tính lại theo số liệu mới.`,
      ),
    )
  } catch (error) {
    that('Kéo về thất bại:', error)
  }
}

async function dangXuat(ctx: ScreenContext) {
  try {
    await carbonApi.dongBo!.dangXuat()
    await ctx.veLai()
  } catch (error) {
    that('Đăng xuất thất bại:', error)
  }
}

const moWeb = (address: string) => (event: Event) => {
  event.preventDefault()
  carbonApi.tep.moThuMuc(address).catch((error: unknown) => that('Không mở được:', error))
}

const cuaVao = (ctx: ScreenContext) =>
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
          disabled: bao.dangVao,
        })}
        <span class="text-danger" id="db-loi" role="alert">${bao.loi}</span>
      </span>
    </div>`,
  )

function trao(ctx: ScreenContext) {
  const { dongBoLech: lech, dongBoLoi: loi, dongBoTrangThai: state } = ctx
  return parts.the(
    'Kỳ báo cáo đang mở',
    html`${
        loi
          ? parts.ghiChu(html`<b>Chưa so sánh được hai bản:</b> ${loi}`, 'loi')
          : html`<p>
              ${
                lech?.co_lech
                  ? html`Bản trên NortaneGreen đang khác bản trên máy này: <b>${demLech(lech)}</b>.`
                  : 'Bản trên NortaneGreen giống bản trên máy này.'
              }
            </p>`
      }
      <p class="text-secondary">Chuyển cả kỳ: ${Object.values(TABLE_LABELS).join(', ')}.</p>
      <span class="k-bar align-items-center">
        <button type="button" class="btn btn-primary" id="db-day" @click=${() => void dayLen(ctx)}>Đẩy lên</button>
        <button type="button" class="btn btn-outline-secondary" id="db-keo" @click=${() => void keoVe(ctx)}>
          Kéo về
        </button>
        <button type="button" class="btn btn-outline-secondary" id="db-ra" @click=${() => void dangXuat(ctx)}>
          Đăng xuất
        </button>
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
    Object.assign(ctx, { dongBoTrangThai: state, dongBoLech: null, dongBoLoi: null })
    Object.assign(bao, { ketQua: null, loi: '' })
    if (!state.da_dang_nhap) return
    try {
      ctx.dongBoLech = await carbonApi.dongBo!.soLech(ctx.duAnId!)
    } catch (error) {
      ctx.dongBoLoi = reasonOf(error)
    }
  },
  ve: (ctx) =>
    html`${ctx.dongBoTrangThai?.da_dang_nhap ? trao(ctx) : cuaVao(ctx)}
      <div id="db-ket-qua">${bao.ketQua}</div>`,
}

publish({ MH_DB: { dongBo } })
