// Around the footprint's screens: top bar, the choice of the period, and the menu beside them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { topBar } from '#components/page/frame'
import { redraw } from '#components/screens'
import { api } from '#nortanegreen/api/api'
import { NHAN_VAI_TRO } from '#nortanegreen/rights'
import { BT } from '#nortanegreen/ui/icons'
import { TP } from '#nortanegreen/ui/parts'
import { accountChip } from '#profile/account'
import { manHinh } from './screens'
import { chonDuAn, ctx, khung, lyDoKhoa, moManHinh, tinhLai } from './shell'

function veKhuNguoiDung() {
  const user = ctx.phien?.co_tai_khoan && ctx.phien.nguoi_dung
  return html`${
    user
      ? html`<span class="d-none d-lg-block">${NHAN_VAI_TRO[user.vai_tro] ?? user.vai_tro}</span> ${busyButton(
            'Đăng xuất',
            () => api.phien.dangXuat(),
            {
              look: 'btn btn-sm d-none d-md-inline-block',
              busy: 'Đang thoát…',
            },
          )}`
      : nothing
  }${accountChip()}`
}

const dungMenu = () =>
  html`<nav
    class="card nav nav-pills flex-column p-2"
    id="menu"
    aria-label="Các màn hình"
    ?inert=${khung.khoa}
    style=${khung.khoa ? 'opacity:.5' : nothing}
  >
    ${manHinh.map(({ ten, ky, nhom }, at) => {
      const current = at === ctx.manHinhHienTai && khung.tieuDe === ten
      return html`${
          nhom === manHinh[at - 1]?.nhom
            ? nothing
            : html`<h2 class="fs-6 fw-semibold text-secondary px-2 pt-2 mb-1">${nhom}</h2>`
        }
        <button
          type="button"
          class=${current ? 'nav-link text-start px-2 py-1 active' : 'nav-link text-start px-2 py-1'}
          aria-current=${current ? 'page' : nothing}
          data-man-hinh=${at}
          @click=${() => void moManHinh(at)}
        >
          ${BT.ve(ky)} ${ten}
        </button>`
    })}
  </nav>`

function thanhKy() {
  const reason = lyDoKhoa()
  return html`<div class="k-bar align-items-center mb-3">
    <button
      type="button"
      class="btn btn-outline-secondary d-lg-none"
      aria-expanded=${khung.menuMo ? 'true' : 'false'}
      aria-controls="menu"
      ?disabled=${khung.khoa}
      @click=${() => {
        khung.menuMo = !khung.menuMo
        redraw()
      }}
    >
      ☰<span class="visually-hidden">Các màn hình</span>
    </button>
    <select
      class="form-select"
      style="flex:1;min-width:12rem;max-width:26rem"
      id="chon-du-an"
      aria-label="Kỳ báo cáo"
      ?disabled=${khung.khoa}
      @change=${({ target }: Event) => void chonDuAn((target as HTMLSelectElement).value)}
    >
      ${
        khung.dsKy.length
          ? choices(
              khung.dsKy.map(({ id, nhan }) => ({ value: String(id), label: nhan })),
              String(ctx.duAnId ?? ''),
              ctx.duAnId ? undefined : '— chọn kỳ báo cáo —',
            )
          : html`<option value="">— chưa có kỳ báo cáo —</option>`
      }
    </select>
    <span class="k-bar k-push">
      ${khung.daDoi ? html`<span role="status">${TP.nhan('Số liệu đã đổi từ lần tính này', 'canh-bao')}</span>` : nothing}
      ${button('Tính lại', () => void tinhLai(), {
        id: 'tinh-lai',
        disabled: khung.khoa || !ctx.duAnId || khung.dangNap > 0,
      })}
      ${button('Lưu kết quả', () => void tinhLai(true), {
        look: 'btn btn-primary',
        id: 'luu-ket-qua',
        title: reason,
        disabled: khung.khoa || !ctx.duAnId || !!reason || khung.dangNap > 0,
      })}
    </span>
  </div>`
}

export const frame = () =>
  html`${topBar({ title: html`${BT.ve(khung.ky)} ${khung.tieuDe}`, subtitle: khung.phu, user: veKhuNguoiDung() })}
    <div class="k-main">
      ${thanhKy()}
      <div class="row g-3">
        <div
          class="no-print ${khung.menuMo ? 'col-12 col-lg-auto' : 'col-lg-auto d-none d-lg-block'}"
          style="min-width:15.5rem"
        >
          ${dungMenu()}
        </div>
        <main class="col-12 col-lg" style="min-width:0" id="noi-dung" aria-busy=${khung.dangNap > 0}></main>
      </div>
    </div>
    <div
      id="nap"
      class=${khung.dangNap ? 'hien d-grid' : 'd-none'}
      style="position:fixed;inset:0;z-index:1080;place-items:center"
    >
      ${khung.cham ? html`<span class="k-st info fs-5 shadow" role="status">Đang xử lý…</span>` : nothing}
    </div>`
