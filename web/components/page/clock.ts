// The device's clock on every page: compared with the server's at the start and whenever the page comes to the front. While
// it is wrong, one line above the page says so: days and times come from the server then.
import { html, render } from 'lit-html'
import { showDayTime } from '#utils/dates'
import { keepOnDevice } from '#utils/device-store'
import { CLOCK_KEY, compareClocks, CLOCK_TOLERANCE, onClockChange, rightNow } from '#utils/server/server-clock'

/** Milliseconds between two questions. */
const GAP_MS = 60_000
/** Minutes that nobody minds. */
const TOLERATED_MINUTES = 5

let asked = -GAP_MS
async function ask() {
  const sent = performance.now()
  if (sent - asked < GAP_MS || document.hidden) return
  asked = sent
  const { headers } = await fetch('/version.json', { method: 'HEAD', cache: 'no-store', credentials: 'omit' })
  const said = Date.parse(headers.get('date') ?? '')
  const way = performance.now() - sent
  if (!said || way > CLOCK_TOLERANCE) return
  compareClocks(said + way / 2 - Date.now())
  const offset = rightNow() - Date.now()
  keepOnDevice(CLOCK_KEY, offset ? { offset, at: rightNow() } : undefined)
}

function lengthOf(minutes: number) {
  const days = Math.round(minutes / 1440)
  if (days >= 2) return `${days} ngày`
  const hours = Math.round(minutes / 60)
  return hours >= 2 ? `${hours} giờ` : `${Math.round(minutes)} phút`
}

let line: HTMLElement | undefined

function show() {
  const ahead = (Date.now() - rightNow()) / 60_000
  if (Math.abs(ahead) < TOLERATED_MINUTES) return line?.remove()
  if (!line) {
    line = document.createElement('div')
    line.id = 'clock-line'
    line.className = 'k-offline'
    line.setAttribute('role', 'status')
    setInterval(show, 60_000)
  }
  if (!line.isConnected) document.body.prepend(line)
  const text = `Đồng hồ máy này ${ahead > 0 ? 'nhanh' : 'chậm'} ${lengthOf(Math.abs(ahead))}. Trang đang dùng giờ máy chủ:`
  render(html`<span aria-hidden="true">🕒</span><span>${text} ${showDayTime(new Date(rightNow()))}.</span>`, line)
}

export function watchClock() {
  const look = () => void ask().catch(() => {}) // without a network the device's clock must do
  onClockChange(show)
  show()
  look()
  document.addEventListener('visibilitychange', look)
  addEventListener('online', look)
}
