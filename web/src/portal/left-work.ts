// Above the menu: what this person has entered on the device and only its own page can send or store. One tap opens it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { auth } from '#utils/server/backend'
import { showDay } from '#utils/dates'
import { deviceText } from '#utils/device-store'
import { typedDays } from '#utils/offline/typed-days'
import { countInLaboratory, waitingIn } from '#utils/offline/unsent'

interface LeftWork {
  address: string
  text: string
}

/** What this person has entered and only its own page can send, or store. */
async function leftForPages(uid: string): Promise<LeftWork[]> {
  const left: LeftWork[] = []
  for (const [store, owner, what] of [
    ['queue', 'userId', 'lượt điểm danh'],
    ['patrolQueue', 'patrolBy', 'lượt kiểm tra'],
  ] as const) {
    const own = (await waitingIn('diemdanh_offline', store)).filter((item) => item[owner] === uid)
    if (own.length) left.push({ address: '/app-diemdanh', text: `${own.length} ${what} chờ gửi` })
  }
  const inLaboratory = countInLaboratory(uid)
  if (inLaboratory) left.push({ address: '/app-chatluong', text: `${inLaboratory} phiếu kiểm nghiệm chờ gửi` })
  const days = new Map((await typedDays(uid)).map((one) => [`${one.factory}|${one.day}`, one]))
  for (const { factory, day } of days.values())
    left.push({ address: `/app-sanxuat?nm=${factory}&tab=2`, text: `Số nhà máy ngày ${showDay(day)} chưa lưu` })
  return left
}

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
