// Which minutes wait for this person's signature: a box above all tabs, a count on the tab, and messages to this device.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { goToTab } from '#components/page/frame'
import { narrow } from '#components/page/narrow'
import { redraw, show } from '#components/screens'
import { whenStill } from '#components/page/when-still'
import { showToast } from '#components/toast'
import { toNameHT, waiting } from '#giamsatmu/page'
import { SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { showDay } from '#utils/dates'
import { collection, db, onSnapshot, query, where } from '#utils/db'
import { me } from '#utils/me'
import { openPush, type PushClient, saveLastToken, takePushToken } from '#utils/account/push'
import { unsignedRows } from './core/rights'

let list: { id: string; data: SupervisionMinutes }[] = []
let stop: (() => void) | undefined

/** Do rows of this person still wait for a signature? */
export const bbNhacKyConThieu = (minutes: SupervisionMinutes, uid = me.id) => unsignedRows(minutes, uid).length > 0

/** Follows the minutes that wait for signatures, until the page closes. */
export function bbNhacKyTheoDoi() {
  if (stop || !me.id) return
  stop = onSnapshot(
    query(collection(db, SUPERVISION_MINUTES), where('trangThai', '==', 'choKy')),
    ({ docs }) => {
      list = docs
        .map((one) => ({ id: one.id, data: one.data() as SupervisionMinutes }))
        .filter(({ data }) => bbNhacKyConThieu(data))
        .sort((a, b) => (a.data.ngay < b.data.ngay ? 1 : a.data.ngay > b.data.ngay ? -1 : 0))
      bbNhacKyVe()
    },
    (error) => console.warn('[nhắc ký]', error),
  )
}

/** On a phone the box and the choice of the place fill the screen: the minutes come into sight. */
export async function bbNhacKyMo(id: string) {
  const opened = await goToTab('bb', id)
  if (!opened || !narrow.matches) return
  document.querySelector('#bbNhacKy details')?.removeAttribute('open')
  document.getElementById('bbInfo')?.scrollIntoView({ block: 'start' })
}

export function bbNhacKyVe() {
  waiting.toSign = list.length
  const box = document.getElementById('bbNhacKy')
  const settle = () => {
    if (box) box.hidden = !list.length
    show('bbNhacKy', reminders)
  }
  if (box?.hidden && list.length) whenStill('bbNhacKy', settle)
  else settle()
  redraw()
}

function line({ id, data }: (typeof list)[number]) {
  const { maBienBan, ngay, toGiamSatTen, doiTen, diemGiao, toTruongTen } = data
  const place = [doiTen, diemGiao && toNameHT(diemGiao)].filter(Boolean).join(' – ')
  const about = [showDay(ngay), toGiamSatTen, place].filter(Boolean).join(' · ')
  return html`<div class="col d-flex align-items-center gap-2">
    <span class="flex-fill"><strong>${maBienBan || id}</strong><br />${about} · tổ trưởng ${toTruongTen}</span>
    ${busyButton('✍ Mở để ký', () => bbNhacKyMo(id), { look: 'btn btn-sm btn-primary', busy: 'Đang mở…' })}
  </div>`
}

/** The others can be unfolded, on a phone all of them: the tabs below stay in sight. */
const MAX_SHOWN = 4
const lines = (some: typeof list) => html`<div class="row row-cols-1 row-cols-lg-2 gx-5 gy-1">${some.map(line)}</div>`
const title = () => html`<strong>🔔 ${list.length} biên bản giám sát đang chờ anh/chị ký</strong>`
const reminders = () =>
  html`<div class="alert alert-warning m-3 mb-2 py-1 py-md-2 no-print">
    ${
      narrow.matches
        ? html`<details>
            <summary>${title()}</summary>
            ${lines(list)}
          </details>`
        : html`${title()} ${lines(list.slice(0, MAX_SHOWN))}
          ${
            list.length > MAX_SHOWN
              ? html`<details>
                  <summary>… và ${list.length - MAX_SHOWN} biên bản nữa</summary>
                  ${lines(list.slice(MAX_SHOWN))}
                </details>`
              : nothing
          }`
    }
    ${
      canOffer
        ? html`<p class="mt-2 mb-0">
            <button type="button" class="btn btn-sm btn-outline-secondary" @click=${() => bbBatThongBao()}>
              🔔 Bật thông báo trên máy này
            </button>
            để được nhắc ngay cả khi không mở app.
          </p>`
        : nothing
    }
  </div>`

// ---- push messages

let canOffer = false
let following: PushClient | undefined

/** The page's messaging client; nothing where push cannot work. */
export const pushClient = () =>
  openPush().catch((error: unknown) => {
    console.warn('[FCM] init:', error)
    return null
  })

/** Push can be offered while the browser has not been asked. */
export async function offerPush() {
  const isOpen = () => 'Notification' in globalThis && Notification.permission === 'default'
  canOffer = isOpen() && !!(await pushClient())
  redraw()
}

/** Registers this device; with `ask` it asks the browser first and reports how it went. */
export async function bbBatThongBao(ask = true) {
  const client = await pushClient()
  if (!client || !me.id || !('Notification' in globalThis)) return
  try {
    let { permission } = Notification
    if (permission === 'default' && ask) permission = await Notification.requestPermission()
    if (permission !== 'granted') {
      if (ask && permission === 'denied')
        showToast('Trình duyệt đang chặn thông báo — bật lại trong cài đặt trang', 'error')
      return
    }
    const token = await takePushToken(client)
    if (token) {
      await saveLastToken(me.id, { token, userName: me.name, app: 'giamsatmu', platform: 'web' })
      if (ask) showToast('Đã bật thông báo nhắc ký trên máy này', 'success')
    }
    if (following !== client)
      client.onMessage(({ data, notification }) => {
        const title = data?.title || notification?.title || 'Thông báo'
        const body = data?.body || notification?.body
        showToast(body ? `${title}: ${body}` : title, 'success')
      })
    following = client
  } catch (error) {
    console.warn('[FCM] bật thông báo:', (error as { code?: string }).code, error)
    if (ask) showToast('Chưa bật được thông báo trên máy này', 'error')
  } finally {
    await offerPush()
  }
}
