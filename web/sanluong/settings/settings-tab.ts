// The general settings: a bar of screens, each loaded at its first opening and read anew at every one.
import { keepInSight } from '#components/page/frame'
import { html } from 'lit-html'
import { partInAddress } from '#components/page/place'
import { drawNow } from '#components/screens'
import { openTab } from '#components/page/tab-files'
import { publish } from '#utils/modules'

/**
 * The order here is the order of the buttons. Each key also ends the id of the container for its
 * screen, `mtab-` and the key.
 */
const screens = {
  counts: { label: '📊 Tổng quan', load: () => import('./settings-counts') },
  donvi: { label: '🏭 Đơn vị & điểm tiếp nhận', load: () => import('./units') },
  vuonngoai: { label: '🌱 Vườn ngoài', load: () => import('#sanluong/outside/outside-gardens') },
  prefix: { label: '🔤 Tiền tố mã lô', load: () => import('./lot-prefixes') },
  heso: { label: '🧪 Hệ số & thùng', load: () => import('./coefficients') },
  taikhoan: { label: '👤 Tài khoản trạm cân', load: () => import('./weighing-accounts') },
  taikhoantm: { label: '🛒 Tài khoản thu mua', load: () => import('./purchase-accounts') },
  log: { label: '📜 Nhật ký sửa, xóa', load: () => import('./slip-log') },
}
type Screen = keyof typeof screens
const keys = Object.keys(screens) as Screen[]

/**
 * `chosen` has no value until this call returns, so `read` may be called only afterwards; calling
 * it earlier would throw. Without a usable part in the address the first screen is chosen.
 */
let chosen: Screen = partInAddress({ of: 'master', keys, read: () => chosen, open: switchMasterTab }) ?? 'counts'

export async function switchMasterTab(wanted: string) {
  // The name may come from outside as any text; an unknown one leads to `counts`.
  const key = keys.find((one) => one === wanted) ?? 'counts'
  // Set and drawn before the screen is loaded, so that its button is marked and its container
  // visible while the import is still running.
  chosen = key
  drawNow()
  await openTab(screens[key].load, `mtab-${key}`)
}

export const open = () => switchMasterTab(chosen)

/**
 * The containers of all screens stay in the page and the others are merely hidden, so changing the
 * screen does not remove them.
 */
export const view = () =>
  html`<nav class="k-tabs nav nav-pills" aria-label="Thiết lập chung" ${keepInSight()}>
      ${keys.map(
        (key) =>
          html`<button
            type="button"
            class=${key === chosen ? 'nav-link active' : 'nav-link'}
            aria-current=${key === chosen ? 'page' : 'false'}
            data-mtab=${key}
            @click=${() => switchMasterTab(key)}
          >
            ${screens[key].label}
          </button>`,
      )}
    </nav>
    ${keys.map((key) => html`<div class="d-grid gap-3" id="mtab-${key}" ?hidden=${key !== chosen}></div>`)}`

publish({ switchMasterTab })
