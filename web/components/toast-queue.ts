// `Toast`: messages for pages and modules without a `showToast` of their own. A few stand in the corner, others wait.
import { html, nothing, render } from 'lit-html'
import { publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'
import { placeBeside } from './mount'

interface Options {
  title?: string
  /** Milliseconds; 0 keeps the message until it is closed. */
  duration?: number
  closable?: boolean
  showProgress?: boolean
  onClick?: () => void
}

const AT_ONCE = 4
const LEAVING = 300
const TIMES: Record<string, number> = { success: 4000, info: 4000, warning: 8000, error: 12_000 }
const ICONS: Record<string, string> = { success: '✅', error: '❌', warning: '⚠️', info: 'ℹ️' }
const LOOKS: Record<string, string> = { success: 'success', error: 'danger', warning: 'warning' }

let container: HTMLElement | undefined
const waiting: [message: string, type: string, options: Options][] = []

function place() {
  if (!container?.isConnected) {
    const corner = placeBeside('toasts')
    corner.className = 'k-toasts'
    corner.setAttribute('aria-live', 'polite')
    container = document.createElement('div')
    container.className = 'd-grid gap-2'
    corner.append(container)
  }
  return container
}

/** Shows the message as plain text and answers its element; undefined when it has to wait. */
function show(message: unknown, type: MessageType | (string & {}) = 'info', options: Options = {}) {
  const box = place()
  if (box.childElementCount >= AT_ONCE) {
    waiting.push([String(message ?? ''), type, options])
    return undefined
  }
  const { title, duration = TIMES[type] ?? 3000, closable = true, showProgress = true, onClick } = options
  const element = document.createElement('div')
  element.className = `toast show border-${LOOKS[type] ?? 'info'}`
  element.setAttribute('role', type === 'error' ? 'alert' : 'status')
  let leaving = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const leave = () => {
    if (leaving) return
    leaving = true
    clearTimeout(timer)
    element.style.transition = `opacity ${LEAVING}ms`
    element.style.opacity = '0'
    setTimeout(() => {
      element.remove()
      const next = box.childElementCount < AT_ONCE && waiting.shift()
      if (next) show(...next)
    }, LEAVING)
  }
  const close = (event: Event) => {
    event.stopPropagation()
    leave()
  }
  render(
    html`<div class="d-flex align-items-start toast-body">
        <span class="me-2" aria-hidden="true">${ICONS[type] ?? ICONS.info}</span>
        <span class="flex-fill k-text"
          >${title ? html`<strong class="d-block">${title}</strong>` : nothing}${message}</span
        >
        ${
          closable
            ? html`<button type="button" class="btn-close ms-2" aria-label="Đóng" @click=${close}></button>`
            : nothing
        }
      </div>
      ${showProgress && duration > 0 ? html`<div class="bg-secondary" style="height:3px"></div>` : nothing}`,
    element,
  )
  if (onClick) {
    element.style.cursor = 'pointer'
    element.addEventListener('click', onClick)
  }
  box.append(element)
  if (duration > 0) {
    const strip = element
      .querySelector('.bg-secondary')
      ?.animate?.([{ width: '100%' }, { width: '0' }], { duration, fill: 'forwards' })
    timer = setTimeout(leave, duration)
    element.addEventListener('pointerenter', () => {
      clearTimeout(timer)
      strip?.pause()
    })
    element.addEventListener('pointerleave', () => {
      if (leaving) return
      clearTimeout(timer)
      strip?.play()
      timer = setTimeout(leave, duration / 2)
    })
  }
  return element
}

export const Toast = {
  show,
  success: (message: unknown) => show(message, 'success'),
  error: (message: unknown) => show(message, 'error'),
  warning: (message: unknown) => show(message, 'warning'),
}

export const showNotification = (message: unknown, type?: MessageType) => show(message, type)

publish({ Toast, showNotification })
declare module '#utils/modules' {
  interface Modules {
    Toast: typeof Toast
    showNotification: typeof showNotification
  }
}
