// Says on phone pages that the network is gone, and what waits to be sent. Work goes on, unless the device keeps nothing.
import { html, nothing } from 'lit-html'
import { showDayTime } from '#utils/dates'
import { keepsNothing } from '#utils/db'
import { networkIsAway } from '#utils/network'
import { onChanged } from '#utils/news'
import { sum } from '#utils/numbers'
import { redraw } from '#components/screens'

onChanged('network', redraw)

/** What a page keeps on the device in a way of its own: how much of it waits. */
export const alsoWaits: (() => number)[] = []

interface Bar {
  thing?: string
  /** Opens the list. */
  see?: () => void
  /** What people of this page can do meanwhile. */
  rest?: string
}

const LOSES = 'Máy này không giữ được gì: chỉ lưu được khi có mạng. Đợi báo đã lưu rồi mới rời trang.'

/** Directly under the top bar; nothing while there is a network and nothing waits. */
export function offlineBar(
  own = 0,
  { thing = 'phiếu', see, rest: meanwhile = 'Số liệu đang hiện có thể đã cũ hoặc thiếu' }: Bar = {},
) {
  addEventListener('online', redraw) // once: the same listener is not added twice
  addEventListener('offline', redraw)
  const waiting = own + sum(alsoWaits.map((count) => count()))
  const isThere = !networkIsAway()
  const loses = keepsNothing()
  if (isThere && !waiting && !loses) return nothing
  const rest = waiting ? `${waiting} ${thing} chờ gửi` : ''
  const line = isThere ? rest && `Đang gửi. Còn ${rest}` : `Mất mạng. ${rest || (loses ? '' : meanwhile)}`
  const text = loses ? `${line} ${LOSES}` : line
  return html`<div class="k-offline" role="status">
    <span aria-hidden="true">${isThere ? (rest ? '📤' : '⚠️') : '📴'}</span><span class="flex-fill">${text}</span>
    ${see && own ? html`<button type="button" class="btn btn-link link-light" @click=${see}>Xem</button>` : nothing}
  </div>`
}

/** Above figures that the device read earlier (`utils/lists/last-read`); nothing above those of the server. */
export const fromDeviceNote = (asOf: number | undefined, rest = 'Vẫn nhập được; có mạng sẽ tự tải số mới.') =>
  asOf
    ? html`<p class="alert alert-light border py-2 mb-2" role="status">
        📴 Số liệu lưu trên máy lúc <b>${showDayTime(new Date(asOf))}</b>. ${rest}
      </p>`
    : nothing
