// Where only loading the page again helps. Stays until then.
import { onLog } from 'firebase/app'
import { html, render } from 'lit-html'
import { showDayTime } from '#utils/dates'
import { documentsLost } from '#utils/device-store'
import { onChanged } from '#utils/news'

/** Those that stay in sight stand one below the other. */
function inSight() {
  const known = document.getElementById('reloads')
  if (known) return known
  const box = document.createElement('div')
  box.id = 'reloads'
  box.className = 'sticky-top'
  document.body.prepend(box)
  return box
}

export function offerReload(id: string, text: string, isPressing = true) {
  if (document.getElementById(id)) return
  const banner = document.createElement('div')
  banner.id = id
  banner.className = 'k-offline'
  banner.setAttribute('role', 'alert')
  render(
    html`<span class="flex-fill">${text}</span>
      <button type="button" class="btn btn-light flex-shrink-0" @click=${() => location.reload()}>Tải lại</button>`,
    banner,
  )
  ;(isPressing ? inSight() : document.body).prepend(banner)
}

onChanged('restored', ({ lost: [from, until] }) =>
  offerReload(
    'restored',
    until
      ? `Máy chủ đã được khôi phục từ bản sao. Những gì đã nhập từ ${showDayTime(from)} đến ${showDayTime(until)} không còn: tải lại, xem danh sách và nhập lại.`
      : 'Máy chủ vừa được khôi phục từ bản sao. Số liệu đang hiện có thể không còn đúng.',
  ),
)
onChanged('outdated', () =>
  offerReload('outdated', 'Đã có bản cập nhật mới. Xong việc đang làm, hãy tải lại trang.', false),
)

const heard: [RegExp, () => void][] = []
/** Hears only the clients that the page has by now. */
const listen = () =>
  onLog(({ message }) => heard.forEach(([one, told]) => one.test(message) && told()), { level: 'warn' })
onChanged('documentsCame', listen)
/** Some troubles the client of the documents tells its log alone, and the log has one reader. */
export function whenLogged(words: RegExp, act: () => void) {
  heard.push([words, act])
  listen()
}

/** After a fault of its own the client answers nothing any more, and lists that others change stand still without a word. */
export function watchDocuments() {
  whenLogged(/INTERNAL UNHANDLED ERROR/, () => {
    documentsLost()
    offerReload('documentsLost', '⚠️ Trang này mất kết nối với dữ liệu: chưa lưu và chưa nhận được gì thêm.')
  })
  // On a full device it cannot even note what it asks for: such lists do not come.
  whenLogged(/IndexedDB transaction .* failed: Quota/, () => {
    if (document.getElementById('deviceFull')) return // one page logs it for each list
    documentsLost(true)
    offerReload(
      'deviceFull',
      '⚠️ Bộ nhớ máy đã đầy, trang có thể thiếu số liệu. Xóa bớt ảnh, video trên máy rồi tải lại.',
    )
  })
}
