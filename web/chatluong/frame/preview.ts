// A report before it is printed: a whole page of markup in a frame of its own, which runs no scripts.
import { html, render } from 'lit-html'

/** What report builders add to pages that open by themselves: a print button, and the style that hides it on paper. */
const ownButton =
  /<div[^>]*style="[^"]*text-align:\s*center;[^"]*padding:\s*10px[^"]*"[^>]*>\s*<button[^>]*print\(\)[^>]*>[^<]*<\/button>\s*<\/div>\s*<style>[\s\S]*?<\/style>/gi

let overlay: HTMLElement | undefined
let before: Element | null = null

function close() {
  document.removeEventListener('keydown', escape, true)
  overlay?.remove()
  overlay = undefined
  ;(before as HTMLElement | null)?.focus?.()
}
function escape(event: KeyboardEvent) {
  if (event.key !== 'Escape') return
  event.stopPropagation()
  close()
}

/** Shows the report; its texts must be escaped already. A preview that is still open makes way. */
export function showReportPreview(report: string) {
  close()
  before = document.activeElement
  overlay = document.createElement('div')
  overlay.id = 'reportPreview'
  overlay.setAttribute('role', 'dialog')
  overlay.setAttribute('aria-label', 'Xem trước khi in')
  overlay.style.cssText =
    'position:fixed;inset:0;z-index:10001;background:rgba(0,0,0,.5);display:flex;flex-direction:column;align-items:center;gap:.5rem;padding:.5rem'
  overlay.addEventListener('click', ({ target }) => {
    if (target === overlay) close()
  })
  const print = () => {
    const frame = overlay?.querySelector('iframe')?.contentWindow
    frame?.focus()
    frame?.print()
  }
  render(
    html`<div class="k-bar">
        <button type="button" class="btn btn-primary" @click=${print}>🖨 In</button>
        <button type="button" class="btn btn-light" @click=${close}>✕ Đóng</button>
      </div>
      <iframe
        title="Báo cáo"
        sandbox="allow-same-origin allow-modals"
        class="bg-white rounded shadow border-0 flex-fill"
        style="width:100%;max-width:960px"
        .srcdoc=${report.replace(ownButton, '')}
      ></iframe>`,
    overlay,
  )
  document.body.append(overlay)
  document.addEventListener('keydown', escape, true)
  overlay.querySelector('button')?.focus()
}
