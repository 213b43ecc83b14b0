// How the link to the pumps stands: a banner when it is lost, the time of the last synchronisation, and a badge.
import { html, nothing } from 'lit-html'
import { instantOf, showDayTime, showShortDay, timeOf } from '#utils/dates'
import { isStationUnread, page } from '#nhienlieu/page'

/** The summary's words; '' when the link stands. */
function lostLink() {
  const { ok, nguon, luc, loi } = page.tomTat.ketNoi ?? {}
  if (ok !== false) return ''
  const source = nguon === 'ips' ? '(IPS gửi thẳng)' : 'SmartGas'
  const since = instantOf(luc) ? ` (lúc ${showDayTime(luc)})` : ''
  const last = 'Số liệu đang hiển thị là bản đồng bộ gần nhất, có thể chưa cập nhật.'
  return `Mất kết nối với trạm bơm ${source}${since}. ${last}${loi ? ` Chi tiết: ${loi}` : ''}`
}

export function linkState() {
  const { capNhat } = page.tomTat
  if (isStationUnread()) return nothing // which is said above
  const lost = lostLink()
  const known = Object.keys(page.tomTat).length > 0
  const [look, state] = !known
    ? ['k-st bad', 'Chưa có dữ liệu từ trạm bơm']
    : lost
      ? ['k-st bad', 'Mất kết nối trạm bơm']
      : ['k-st ok', 'Trạm bơm kết nối tốt']
  return html`${lost ? html`<div class="alert alert-warning m-0" id="banhCanhBao" role="alert">⚠️ ${lost}</div>` : nothing}
    <div class="d-flex flex-wrap gap-2 align-items-center">
      <span class=${look}>${state}</span>
      <span class="text-secondary"
        >${
          capNhat
            ? `Đồng bộ lúc ${timeOf(capNhat)} ${showShortDay(capNhat)} · tự cập nhật mỗi giờ 5–22h`
            : 'Chưa đồng bộ lần nào'
        }</span
      >
    </div>`
}
