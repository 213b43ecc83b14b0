// One line above the page while the device's clock is wrong: days and times come from the server then.
import { html, render } from 'lit-html'
import { showDayTime } from '#utils/dates'
import { rightNow } from '#utils/server-clock'

/** Minutes that nobody minds. */
const MINDED = 5

function lengthOf(minutes: number) {
  const days = Math.round(minutes / 1440)
  if (days >= 2) return `${days} ngày`
  const hours = Math.round(minutes / 60)
  return hours >= 2 ? `${hours} giờ` : `${Math.round(minutes)} phút`
}

let line: HTMLElement | undefined

/** Shows the line, or takes it away. */
export function showClock() {
  const ahead = (Date.now() - rightNow()) / 60_000
  if (Math.abs(ahead) < MINDED) {
    line?.remove()
    return
  }
  if (!line) {
    line = document.createElement('div')
    line.id = 'clock-line'
    line.className = 'k-offline'
    line.setAttribute('role', 'status')
    setInterval(showClock, 60_000)
  }
  if (!line.isConnected) document.body.prepend(line)
  const way = ahead > 0 ? 'nhanh' : 'chậm'
  render(
    html`<span aria-hidden="true">🕒</span>
      <span
        >Đồng hồ máy này ${way} ${lengthOf(Math.abs(ahead))}. Trang đang dùng giờ máy chủ:
        ${showDayTime(new Date(rightNow()))}.</span
      >`,
    line,
  )
}
