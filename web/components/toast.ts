// Short messages of the page, named `showToast` for everybody.
import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'
import { placeBeside } from './mount'

interface Toast {
  message: string
  type: MessageType
  button?: ToastButton
}
/** Leads somewhere and takes the message away. `tab` stands in `data-tab` for the page's own handler. */
interface ToastButton {
  label: string
  tab?: string
  run?: () => unknown
}

const looks = {
  success: { icon: '✅', look: 'toast show border-success' },
  error: { icon: '❌', look: 'toast show border-danger' },
  warning: { icon: '⚠️', look: 'toast show border-warning' },
  info: { icon: 'ℹ️', look: 'toast show border-info' },
}
const rules = {
  single: false,
  id: '',
  ms: { success: 4000, info: 4000, warning: 0, error: 0 } as Record<MessageType, number>,
}
let toasts: Toast[] = []
let shownIn: Element | undefined
/** A page that was replaced takes its messages with it. */
const isGone = () => shownIn?.isConnected === false

/** For pages with rules of their own: one toast at a time (with this id), other times in ms (0: until it is closed). */
export function toastRules({
  single = false,
  id = '',
  ms = {},
}: {
  single?: boolean
  id?: string
  ms?: Partial<Record<MessageType, number>>
}) {
  Object.assign(rules, { single, id })
  Object.assign(rules.ms, ms)
}

/** Shows a message as plain text; `time` in ms, else the page's for this type. */
export function showToast(message: unknown, type: MessageType = 'success', time?: number, button?: ToastButton) {
  const toast: Toast = { message: String(message ?? ''), type: type in looks ? type : 'info', button }
  const same = (other: Toast) => other.message === toast.message && other.type === toast.type
  toasts = [...(rules.single || isGone() ? [] : toasts.filter((other) => !same(other))), toast]
  draw()
  const ms = time ?? rules.ms[toast.type]
  if (ms) setTimeout(() => close(toast), ms)
}

function close(toast: Toast) {
  if (isGone()) return
  toasts = toasts.filter((other) => other !== toast)
  draw()
}

// Drawn by itself: a message must also show when a view of the page fails, and redraws nothing else.
function draw() {
  if (typeof document === 'undefined') return // rules that run on the server
  const place = placeBeside('toasts')
  shownIn = place
  place.className = 'k-toasts'
  place.setAttribute('aria-live', 'polite')
  render(
    repeat(
      toasts,
      (toast) => toast,
      (toast) =>
        html`<div
          id=${rules.id || nothing}
          class=${looks[toast.type].look}
          role=${toast.type === 'error' ? 'alert' : 'status'}
          @click=${() => getSelection()?.isCollapsed !== false && close(toast)}
        >
          <div class="d-flex align-items-start toast-body">
            ${
              /^\p{Extended_Pictographic}/u.test(toast.message) // brings its own
                ? nothing
                : html`<span class="me-2" aria-hidden="true">${looks[toast.type].icon}</span>`
            }
            <span class="flex-fill k-lines">${toast.message}</span>
            ${
              toast.button &&
              html`<button
                type="button"
                class="btn btn-sm btn-outline-secondary ms-2"
                data-tab=${toast.button.tab ?? nothing}
                @click=${() => {
                  toast.button?.run?.()
                  close(toast)
                }}
              >
                ${toast.button.label}
              </button>`
            }
            <button type="button" class="btn-close ms-2" aria-label="Đóng" @click=${() => close(toast)}></button>
          </div>
        </div>`,
    ),
    place,
  )
}

/** What a person reads when a part of the page does not come: no network, or a newer build has taken its place. */
export const PART_MISSING = 'Không mở được phần này. Kiểm tra mạng rồi thử lại; nếu vẫn lỗi, hãy tải lại trang.'
export const isPartMissing = (error: unknown) => /dynamically imported/.test(String((error as Error)?.message))

// Buttons load their forms when they are pressed, and most of them wait for nothing.
if (typeof document !== 'undefined')
  addEventListener('unhandledrejection', ({ reason }) => {
    if (isPartMissing(reason)) showToast(PART_MISSING, 'error')
  })

publish({ showToast })
