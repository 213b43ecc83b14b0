// Around the footprint's screens: top bar, the choice of the period, and the menu beside them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { topBar } from '#components/page/frame'
import { redraw } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import { ROLE_LABELS } from '#nortanegreen/rights'
import { icons } from '#nortanegreen/ui/icons'
import { parts } from '#nortanegreen/ui/parts'
import { accountChip } from '#profile/account'
import { manHinh } from './screens'
import { chonDuAn, pageContext, frameState, whyLocked, moManHinh, tinhLai } from './shell'

/**
 * Draws everything around a screen from two shared objects, `pageContext` for session, period and
 * current screen, and `frameState` for title, menu, lock and loading. `frame` puts together the
 * top bar, the period bar and the menu, and leaves an empty `main` for the screen itself. Clicks
 * call functions of the shell, apart from the menu toggle, which flips its own flag and redraws,
 * and the sign-out, which goes to the API. The role and sign-out button appear only if the session
 * has an account; the account chip is drawn either way.
 */
function veKhuNguoiDung() {
  const user = pageContext.phien?.co_tai_khoan && pageContext.phien.nguoi_dung
  return html`${
    user
      ? html`<span class="d-none d-lg-block">${ROLE_LABELS[user.vai_tro] ?? user.vai_tro}</span> ${busyButton(
            'Đăng xuất',
            () => carbonApi.phien.dangXuat(),
            {
              look: 'btn btn-sm d-none d-md-inline-block',
              busy: 'Đang thoát…',
            },
          )}`
      : nothing
  }${accountChip()}`
}

/**
 * A screen is known by its position in `manHinh`, which the button passes to `moManHinh`. A group
 * heading is drawn where `nhom` differs from the entry before, so the screens of a group must
 * stand together: groups A, A, B give two headings, but A, B, A would give three. An entry is
 * marked as current only if the title matches its name too, so under another title none is. While
 * the frame is locked, `inert` keeps the whole menu from clicks and focus.
 */
const dungMenu = () =>
  html`<nav
    class="card nav nav-pills flex-column p-2"
    id="menu"
    aria-label="Các màn hình"
    ?inert=${frameState.khoa}
    style=${frameState.khoa ? 'opacity:.5' : nothing}
  >
    ${manHinh.map(({ ten, ky, nhom }, at) => {
      const current = at === pageContext.manHinhHienTai && frameState.tieuDe === ten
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
          ${icons.ve(ky)} ${ten}
        </button>`
    })}
  </nav>`

function thanhKy() {
  // Read once per draw, so the save button's tooltip and its disabled state rest on the same
  // answer. A reason blocks saving but not recalculating; both need a chosen period, an unlocked
  // frame and no load in progress.
  const reason = whyLocked()
  // Period ids are turned into text because option values are strings: id 7 matches the option
  // '7'. Without a chosen period the list gets a prompt as well, and without any periods a single
  // empty option stands in its place.
  return html`<div class="k-bar align-items-center mb-3">
    <button
      type="button"
      class="btn btn-outline-secondary d-lg-none"
      aria-expanded=${frameState.menuMo ? 'true' : 'false'}
      aria-controls="menu"
      ?disabled=${frameState.khoa}
      @click=${() => {
        frameState.menuMo = !frameState.menuMo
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
      ?disabled=${frameState.khoa}
      @change=${({ target }: Event) => void chonDuAn((target as HTMLSelectElement).value)}
    >
      ${
        frameState.dsKy.length
          ? choices(
              frameState.dsKy.map(({ id, nhan }) => ({ value: String(id), label: nhan })),
              String(pageContext.duAnId ?? ''),
              pageContext.duAnId ? undefined : '— chọn kỳ báo cáo —',
            )
          : html`<option value="">— chưa có kỳ báo cáo —</option>`
      }
    </select>
    <span class="k-bar k-push">
      ${frameState.daDoi ? html`<span role="status">${parts.nhan('Số liệu đã đổi từ lần tính này', 'canh-bao')}</span>` : nothing}
      ${button('Tính lại', () => void tinhLai(), {
        id: 'tinh-lai',
        disabled: frameState.khoa || !pageContext.duAnId || frameState.dangNap > 0,
      })}
      ${button('Lưu kết quả', () => void tinhLai(true), {
        look: 'btn btn-primary',
        id: 'luu-ket-qua',
        title: reason,
        disabled: frameState.khoa || !pageContext.duAnId || !!reason || frameState.dangNap > 0,
      })}
    </span>
  </div>`
}

/**
 * `main` is left without bindings, so a redraw of the frame does not touch what a screen has put
 * inside. The fixed layer at the end covers the window while `dangNap` is above 0 and so catches
 * clicks, but its message appears only if `cham` is set too. On narrow windows the menu is hidden
 * unless `menuMo` is set; from the `lg` width on it is visible either way.
 */
export const frame = () =>
  html`${topBar({ title: html`${icons.ve(frameState.ky)} ${frameState.tieuDe}`, subtitle: frameState.phu, user: veKhuNguoiDung() })}
    <div class="k-main">
      ${thanhKy()}
      <div class="row g-3">
        <div
          class="no-print ${frameState.menuMo ? 'col-12 col-lg-auto' : 'col-lg-auto d-none d-lg-block'}"
          style="min-width:15.5rem"
        >
          ${dungMenu()}
        </div>
        <main class="col-12 col-lg" style="min-width:0" id="noi-dung" aria-busy=${frameState.dangNap > 0}></main>
      </div>
    </div>
    <div
      id="nap"
      class=${frameState.dangNap ? 'hien d-grid' : 'd-none'}
      style="position:fixed;inset:0;z-index:1080;place-items:center"
    >
      ${frameState.cham ? html`<span class="k-st info fs-5 shadow" role="status">Đang xử lý…</span>` : nothing}
    </div>`
