// The wallets on the overview: what they hold, who draws ahead, and what waits for a holder.
import { html, nothing } from 'lit-html'
import { goToTab } from '#components/page/frame'
import { tiles } from '#components/tables/tiles'
import { me } from '#utils/me'
import { sum } from '#utils/numbers'
import { tongHopVi } from '#nhienlieu/core/wallets'
import { page } from '#nhienlieu/page'
import { areWalletsUnread, walletTrouble } from './load'

/**
 * The checks run from known to unknown. A stored start date ends the matter with no band at all,
 * so the two bands below can only appear while no date is held.
 */
function startBand() {
  const { cfgVi, cfgViHong } = page
  if (cfgVi.ngayBatDau) return nothing
  // This has to come before the last band: settings that could not be read hold no start date
  // either, and people would be told that deduction is switched off when nobody knows.
  if (cfgViHong)
    return html`<div class="alert alert-warning m-0">
      Không đọc được thiết lập ví. Kiểm tra mạng rồi <a href="">tải lại trang</a>.
    </div>`
  return html`<div class="alert alert-info m-0">
    <b>Chưa bật trừ ví tự động.</b> Lượt đổ ở trụ chưa trừ vào ví ai.
    ${
      me.may('fuel')
        ? html`Vào tab <b>Thiết lập</b> chọn ngày bắt đầu khi đã phát thẻ và nạp số dư đầu kỳ.`
        : 'Quản trị hệ thống sẽ bật khi đã phát thẻ cho người dùng.'
    }
  </div>`
}

/**
 * Needs the right fuel.see and draws nothing without it. The sums come from one pass of tongHopVi
 * over the wallets. Its ung goes into the tile with the sign turned, so a total of -120 reads as
 * 120 litres, and the tile colours appear only when their counts are above zero.
 */
export function veTomTatVi() {
  if (!me.sees('fuel.see')) return nothing
  const { dsVi, choGan } = page
  const { tong, ung, nUng, nVuot, coThe } = tongHopVi(dsVi)
  // Gives back a handler, so that the tab changes on a click and not while the tiles are being
  // drawn.
  const open = (key: string, filter?: string) => () => void goToTab(key, filter)
  return html`${walletTrouble('dsVi', 'choGan')} ${startBand()}
  ${tiles(
    [
      {
        label: 'Tổng số dư các ví',
        value: tong,
        decimals: 0,
        unit: 'lít',
        note: `${dsVi.length} ví · ${coThe} ví đã gắn thẻ`,
        onClick: open('taikhoan'),
      },
      {
        label: 'Đang ứng trước',
        value: -ung,
        decimals: 0,
        unit: 'lít',
        note: nUng ? `${nUng} người đang âm ví` : 'Không ai ứng trước',
        colour: nUng ? 'var(--k-warn)' : undefined,
        onClick: open('taikhoan', 'ung'),
      },
      {
        label: 'Vượt hạn mức ứng trước',
        value: nVuot,
        unit: 'người',
        note: nVuot ? 'Cần cấp bổ sung hoặc kiểm tra' : 'Không có',
        colour: nVuot ? 'var(--k-bad)' : undefined,
        onClick: open('taikhoan', 'vuot'),
      },
      {
        label: 'Lượt đổ chờ gán ví',
        value: sum(choGan.map(({ lit }) => lit)),
        decimals: 0,
        unit: 'lít',
        note: choGan.length ? `${choGan.length} lượt thẻ chưa gắn người` : 'Mọi lượt đã trừ vào ví',
        colour: choGan.length ? 'var(--k-warn)' : undefined,
        onClick: open('luot'),
      },
    ],
    'Ví nhiên liệu',
    { read: !areWalletsUnread() },
  )}`
}
