// Above the menu: what this person has entered on the device and only its own page can send. One tap opens it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { auth } from '#utils/backend'
import { deviceText } from '#utils/device-store'
import { leftForPages, type LeftWork } from '#utils/unsent'

let left: LeftWork[] = []

export async function look() {
  const uid = auth.currentUser?.uid
  left = uid ? await leftForPages(uid) : []
  redraw()
}
// Whoever comes back from that page may find the portal as he left it.
addEventListener('pageshow', ({ persisted }) => persisted && void look().catch(console.warn))

/** What goes by itself, with the line within seconds: without this word the list would pass for everything. */
const others = () => (navigator.onLine ? 0 : Number(deviceText('fieldEntries')) || 0)

export const leftWork = () =>
  left.length
    ? html`<div class="alert alert-warning" role="status">
        📤 Bạn đã nhập trên máy này, máy chủ chưa có:
        <ul class="mb-0 ps-3">
          ${left.map(({ address, text }) => html`<li><a href=${address}>${text}</a></li>`)}
        </ul>
        Có mạng thì bấm vào từng dòng để gửi hoặc lưu.${others() ? ` ${others()} mục khác sẽ tự gửi.` : nothing}
      </div>`
    : nothing
