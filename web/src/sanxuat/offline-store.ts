// What is entered without a network waits in a store that the pages of one browser share. Where another tab keeps it for
// itself, people must know that this one loses what it cannot send.
import { onLog } from 'firebase/app'
import { html, render } from 'lit-html'
import { publish } from '#utils/modules'

const ID = 'sxNoOfflineBanner'
const WARNING =
  '⚠️ Tab này KHÔNG lưu tạm được khi mất mạng — app Chất lượng hoặc EUDR đang mở ở tab khác. Đóng tab đó rồi bấm Tải lại.'

/** Stays until the page is loaded again. */
function _sxBaoMatLuuOffline() {
  if (document.getElementById(ID)) return
  const banner = document.createElement('div')
  banner.id = ID
  banner.className = 'alert alert-warning k-bar align-items-center m-2'
  banner.setAttribute('role', 'alert')
  banner.style.cssText =
    'position:fixed;top:0;left:50%;transform:translateX(-50%);width:max-content;max-width:96vw;z-index:1090'
  render(
    html`<span class="flex-fill" style="flex-basis:14rem">${WARNING}</span>
      <button type="button" class="btn btn-outline-secondary" @click=${() => location.reload()}>Tải lại</button>`,
    banner,
  )
  document.body.append(banner)
}

// The client says it nowhere else.
onLog(
  ({ message }) => {
    if (/Falling back to memory cache.*exclusive access/s.test(message)) _sxBaoMatLuuOffline()
  },
  { level: 'warn' },
)

publish({ _sxBaoMatLuuOffline })
