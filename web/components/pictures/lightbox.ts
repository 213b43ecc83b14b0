// One photo over the whole page; a press on it comes closer, at the point that was pressed.
import { html, nothing, render } from 'lit-html'
import { publish } from '#utils/modules'
import { onBack } from '#components/page/back-button'
import { placeBeside } from '#components/page/mount'

/** Shows the photo; an empty address does nothing. `words` stand below it. */
export function lbOpen(url?: string | null, words?: unknown) {
  if (!url) return
  // One holder serves each photo: closing hides it but leaves it in the page, and the next call
  // finds it by its id.
  const holder = document.getElementById('imgLightbox') ?? document.createElement('div')
  const opener = document.activeElement as HTMLElement | null
  holder.id = 'imgLightbox'
  holder.className = 'k-lightbox show'
  holder.setAttribute('role', 'dialog')
  holder.setAttribute('aria-modal', 'true')
  holder.setAttribute('aria-label', 'Ảnh')
  const close = () => {
    release()
    // The `true` has to match the one given when the listener was added, or the browser would keep
    // it.
    document.removeEventListener('keydown', escape, true)
    holder.classList.remove('show')
    holder.hidden = true
    if (opener?.isConnected) opener.focus()
  }
  const escape = (event: KeyboardEvent) => {
    // Caught on the way down from the document and stopped there, so Escape closes the photo and
    // not also a dialog under it.
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    close()
  }
  const release = onBack(close)
  holder.hidden = false
  holder.onclick = close
  render(
    html`<button type="button" class="btn-close btn-close-white" aria-label="Đóng ảnh"></button>
      <img id="imgLightboxImg" alt="Ảnh phóng to" .src=${url} @click=${lbToggleZoom} />
      ${words ? html`<div class="k-lightbox-say">${words}</div>` : nothing}`,
    holder,
  )
  // The rendered image element is used again for the next photo and would keep its enlargement.
  // This also sets the 'scale(1)' that lbToggleZoom compares with.
  zoom(holder.querySelector('img')!, 1, '50% 50%')
  placeBeside('dialogs').append(holder)
  document.addEventListener('keydown', escape, true)
  holder.querySelector('button')!.focus()
}

function lbToggleZoom(event: MouseEvent) {
  event.stopPropagation() // a press on the dark ground closes
  const image = document.getElementById('imgLightboxImg') as HTMLImageElement
  if (image.style.transform !== 'scale(1)') return zoom(image, 1, image.style.transformOrigin)
  const box = image.getBoundingClientRect()
  // A press 150 px into a picture 600 px wide gives 25%. A width of 0 counts as 1, and the result
  // stays within 0 and 100.
  const percent = (at: number, size: number) => `${Math.min(100, Math.max(0, (100 * at) / (size || 1)))}%`
  zoom(image, 2.4, `${percent(event.clientX - box.left, box.width)} ${percent(event.clientY - box.top, box.height)}`)
}

function zoom(image: HTMLImageElement, scale: number, origin: string) {
  image.style.transformOrigin = origin
  image.style.transform = `scale(${scale})`
}

publish({ lbOpen, lbToggleZoom })
