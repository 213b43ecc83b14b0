// The tabs of the fuel page.
import { html } from 'lit-html'
import type { Tab } from '#components/page/tab-files'
import { fmtL } from '#nhienlieu/core/format'
import { tongHopVi } from '#nhienlieu/core/wallets'
import { page } from '#nhienlieu/page'
import { me } from '#utils/me'
import { sum } from '#utils/numbers'

/**
 * Lists the fuel page's tabs with who gets them, which carry a badge, and which depend on the
 * chosen days. Rights and badges are functions, so they answer from `me` and `page` at the time of
 * the call rather than when the module loads. `period` is read by the page's frame, which puts the
 * period bar above the tabs that have it.
 */
interface FuelTab extends Tab {
  /** It shows the days that are chosen above it. */
  period?: true
}

/**
 * Zero gives an empty string, so no badge appears; the hint becomes the tooltip.
 */
const count = (number: number, hint: string) =>
  number ? html`<span class="badge text-bg-danger" title=${hint}>${number}</span>` : ''
/**
 * `nVuot` comes from the summary of the wallets currently in `page.dsVi`, so the badge follows
 * that list.
 */
function beyondLimit() {
  const { nVuot } = tongHopVi(page.dsVi)
  return count(nVuot, `${nVuot} ví vượt hạn mức ứng trước`)
}
/**
 * The badge counts the fills and the tooltip adds their litres: fills of 10, 20 and 5.5 show 3,
 * with 35.5 passed to `fmtL`.
 */
function waiting() {
  const { length } = page.choGan
  return count(length, `${length} lượt (${fmtL(sum(page.choGan.map(({ lit }) => lit)))} L) chưa trừ được ví`)
}

const seesAll = () => me.sees('fuel.see')
const seesStation = () => me.sees('fuel.see.station')

/**
 * The keys 'tongquan' and 'vi' are also the fallbacks when a requested tab is not offered, in that
 * order. 'vi' has no `for` condition, which makes it the last resort for someone without rights to
 * the station.
 */
export const tabs: readonly FuelTab[] = [
  {
    key: 'tongquan',
    label: '📊 Tổng quan',
    for: seesStation,
    period: true,
    file: () => import('#nhienlieu/station/overview-tab'),
  },
  { key: 'vi', label: '👛 Ví của tôi', file: () => import('#nhienlieu/wallets/own-tab') },
  {
    key: 'cap',
    label: '➕ Cấp nhiên liệu',
    for: () => me.may('fuel.manage'),
    file: () => import('#nhienlieu/wallets/allocation'),
  },
  {
    key: 'taikhoan',
    label: '👥 Tài khoản',
    for: seesAll,
    badge: beyondLimit,
    file: () => import('#nhienlieu/accounts/accounts'),
  },
  { key: 'socai', label: '📒 Sổ cái', for: seesAll, period: true, file: () => import('#nhienlieu/wallets/ledger') },
  {
    key: 'luot',
    label: '🧾 Lượt đổ',
    for: seesStation,
    period: true,
    badge: waiting,
    file: () => import('#nhienlieu/fills/fills'),
  },
  { key: 'cot', label: '⛽ Cột bơm', for: seesStation, period: true, file: () => import('#nhienlieu/cards/columns') },
  {
    key: 'nhom',
    label: '🪪 Nhóm & thẻ',
    for: seesStation,
    period: true,
    file: () => import('#nhienlieu/cards/groups'),
  },
  { key: 'kho', label: '🛢️ Kho', for: seesStation, period: true, file: () => import('#nhienlieu/station/stock') },
  {
    key: 'thietlap',
    label: '⚙️ Thiết lập',
    for: () => me.may('fuel'),
    file: () => import('#nhienlieu/accounts/settings'),
  },
]
