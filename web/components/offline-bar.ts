// Says on phone pages that the network is gone, and what waits to be sent. Work goes on.
import { html, nothing } from 'lit-html'
import { showDayTime } from '#utils/dates'
import { redraw } from './screens'

/** Directly under the top bar; nothing while there is a network and nothing waits. `see` opens the list. */
export function offlineBar(waiting = 0, { thing = 'phiếu', see }: { thing?: string; see?: () => void } = {}) {
  addEventListener('online', redraw) // once: the same listener is not added twice
  addEventListener('offline', redraw)
  if (navigator.onLine && !waiting) return nothing
  const rest = waiting ? `${waiting} ${thing} chờ gửi` : ''
  const text = navigator.onLine ? `Đang gửi. Còn ${rest}` : rest ? `Mất mạng. ${rest}` : 'Mất mạng. Vẫn làm việc được'
  return html`<div class="k-offline" role="status">
    <span aria-hidden="true">${navigator.onLine ? '📤' : '📴'}</span><span class="flex-fill">${text}</span>
    ${see && waiting ? html`<button type="button" class="btn btn-link link-light" @click=${see}>Xem</button>` : nothing}
  </div>`
}

/** Above figures that the device read earlier (`utils/last-read`); nothing above those of the server. */
export const fromDevice = (asOf: number | undefined) =>
  asOf
    ? html`<p class="alert alert-light border py-2 mb-2" role="status">
        📴 Số liệu lưu trên máy lúc <b>${showDayTime(new Date(asOf))}</b>. Vẫn nhập được; có mạng sẽ tự tải số mới.
      </p>`
    : nothing
