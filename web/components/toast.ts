// Short messages of the page: `showToast`, and `Toast` for those with a title or a click of their own. An error stays until
// it is closed, another form or tab opens, or something has gone well since; the others go by themselves.
import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'
import { isPartMissing, reasonOf } from '#utils/reason'
import { placeBeside } from './page/mount'

/** Leads somewhere and takes the message away. `tab` stands in `data-tab` for the page's own handler. */
interface ToastButton {
  label: string
  tab?: string
  run?: () => unknown
}
interface Options {
  title?: string
  /** Milliseconds; 0 keeps the message until it is closed. */
  duration?: number
  closable?: boolean
  /** A strip shows the time that is left. */
  showProgress?: boolean
  onClick?: () => void
  button?: ToastButton
}
interface Message extends Options {
  text: string
  type: MessageType
  duration: number
  by: Press
  inTurn: boolean
  timer?: ReturnType<typeof setTimeout>
  leaving?: boolean
}

const looks = {
  success: { icon: '✅', look: 'toast show border-success', ms: 4000 },
  info: { icon: 'ℹ️', look: 'toast show border-info', ms: 4000 },
  warning: { icon: '⚠️', look: 'toast show border-warning', ms: 8000 },
  error: { icon: '❌', look: 'toast show border-danger', ms: 0 },
}
/** So many of `Toast` stand there at once; the rest waits. */
const MAX_SHOWN = 4
const isFull = () => messages.filter(({ inTurn }) => inTurn).length >= MAX_SHOWN
const FADING_MS = 300

let messages: Message[] = []
let waiting: [text: unknown, type: string, options: Options][] = []
let shownIn: Element | undefined

/** Shows a message as plain text; `time` in ms, else as its type asks. 0 keeps it until it is closed. */
export function showToast(message: unknown, type: MessageType, time?: number, button?: ToastButton) {
  add(message, type ?? 'success', { duration: time, button }) // the console may leave it out
}

/** Answers the message's element; undefined when it has to wait. */
function showNext(text: unknown, type: MessageType | (string & {}) = 'info', options: Options = {}) {
  startAnew()
  if (isFull()) return void waiting.push([text, type, options])
  add(text, type, { showProgress: true, ...options }, true)
  return shownIn?.lastElementChild as HTMLElement | undefined
}

/** A page that was replaced takes its messages with it. */
const isGone = () => !!shownIn && shownIn !== document.getElementById('toasts')
function startAnew() {
  if (isGone()) [messages, waiting] = [[], []]
}

/** Where a complaint may stand instead: they say whether they took it. `asToast` shows it after all. */
export const complaintPlaces: ((text: string, asToast: () => void) => boolean)[] = []

function add(text: unknown, kind: string, options: Options, inTurn = false) {
  startAnew()
  const type = kind in looks ? (kind as MessageType) : 'info'
  const message: Message = {
    ...options,
    text: reasonOf(text ?? ''),
    type,
    duration: options.duration ?? looks[type].ms,
    by: latest,
    inTurn,
  }
  const plain = /error|warning/.test(type) && options.duration === undefined && !options.button && !options.title
  if (plain && complaintPlaces.some((take) => take(said(message), () => put(message)))) return
  put(message)
}

/** Only the newest is seen there: a warning under it waits for its time to be read. */
const isPhone = () => typeof document !== 'undefined' && matchMedia('(max-width: 767.98px)').matches

function put(message: Message) {
  messages = messages.filter(
    (one) => !isAgain(latest, one.by) && !(one.text === message.text && one.type === message.type),
  )
  if (message.type === 'success') forgetMessages()
  if (isPhone()) for (const { type, timer } of messages) if (type === 'warning') clearTimeout(timer)
  messages.push(message)
  draw()
  countDown(message, message.duration)
}

const bringsSign = (text: string) => /^\p{Extended_Pictographic}/u.test(text)
const said = ({ text, type }: Message) => (bringsSign(text) ? text : `${type === 'error' ? '✕' : '⚠️'} ${text}`)

function countDown(message: Message, ms: number) {
  clearTimeout(message.timer)
  if (ms && !message.leaving) message.timer = setTimeout(() => leave(message), ms)
}

function leave(message: Message) {
  if (message.leaving || isGone()) return
  message.leaving = true
  draw()
  setTimeout(() => remove((one) => one === message), FADING_MS)
}

function remove(gone: (message: Message) => boolean) {
  const rest = messages.filter((one) => !gone(one))
  if (rest.length === messages.length || isGone()) return
  const covered = rest.at(-1)
  if (covered?.type === 'warning' && covered !== messages.at(-1) && isPhone()) countDown(covered, covered.duration)
  messages = rest
  draw()
  const next = !isFull() && waiting.shift()
  if (next) showNext(...next)
}

// ---- what somebody did since

interface Press {
  count: number
  button?: Element | null
  label?: string
}
let latest: Press = { count: 0 }
/** The same button once more; a dialog that was opened anew has another one with the same words. */
const isAgain = (press: Press, earlier: Press) =>
  press.count > earlier.count &&
  !!press.button &&
  (press.button === earlier.button || (!earlier.button?.isConnected && press.label === earlier.label))

/** For a button that works: call the answer when all went well, and what its earlier presses complained of goes. */
export function beginPress() {
  const press = latest
  return () => remove(({ by }) => isAgain(press, by))
}

/** What messages that begin so complained of is over. */
export const takeBackMessages = (text: string) => remove((one) => one.text.startsWith(text))

/** Another form or tab opens, or something went well: what was said before the press that led there goes. */
export const forgetMessages = () => remove(({ by, duration }) => !duration && by.count < latest.count)

// ---- drawing

function place() {
  const box = placeBeside('toasts')
  box.className = 'k-toasts'
  box.setAttribute('aria-live', 'polite')
  return (shownIn = box)
}

// Drawn by itself: a message must also show when a view of the page fails, and redraws nothing else.
function draw() {
  if (typeof document === 'undefined') return // rules that run on the server
  render(
    repeat(messages, (one) => one, view),
    place(),
  )
  settleMessages()
}

function view(message: Message) {
  const { text, type, title, duration, closable = true, showProgress, onClick, button, leaving } = message
  const close = (event: Event) => {
    event.stopPropagation()
    leave(message)
  }
  const press = () => (onClick ? onClick() : closable && getSelection()?.isCollapsed !== false && leave(message))
  return html`<div
    class=${looks[type].look}
    role=${type === 'error' ? 'alert' : 'status'}
    style=${leaving ? `opacity:0;transition:opacity ${FADING_MS}ms` : nothing}
    @click=${press}
    @pointerenter=${() => clearTimeout(message.timer)}
    @pointerleave=${() => countDown(message, duration / 2)}
  >
    <div class="d-flex align-items-start toast-body">
      ${bringsSign(text) ? nothing : html`<span class="me-2" aria-hidden="true">${looks[type].icon}</span>`}
      <span class="flex-fill k-lines">${title ? html`<strong class="d-block">${title}</strong>` : nothing}${text}</span>
      ${
        button &&
        html`<button
          type="button"
          class="btn btn-sm btn-outline-secondary ms-2"
          data-tab=${button.tab ?? nothing}
          @click=${(event: Event) => {
            button.run?.()
            close(event)
          }}
        >
          ${button.label}
        </button>`
      }
      ${closable ? html`<button type="button" class="btn-close ms-2" aria-label="Đóng" @click=${close}></button>` : nothing}
    </div>
    ${showProgress && duration ? html`<div class="k-left" style="animation-duration:${duration}ms"></div>` : nothing}
  </div>`
}

/** Of messages over the dialog that have gone by themselves: it stays where it is, so that nothing moves under a finger. */
let passed = 0

/**
 * Messages keep no button from being pressed: above a dialog all have room of their own, and on a phone under the top bar those
 * that stay. Else the page can be scrolled past them.
 */
export function settleMessages() {
  const box = shownIn as HTMLElement | undefined
  if (!box) return
  const stays = messages.some(({ duration, leaving }) => !duration && !leaving)
  const dialog = document.querySelector('#dialogs .modal')
  const above = !!dialog || isPhone()
  const bar = !dialog && isPhone() && document.querySelector('.k-top')
  box.classList.toggle('k-above', above)
  box.classList.toggle('k-passing', above && !stays)
  box.style.top = bar ? `${Math.max(0, bar.getBoundingClientRect().bottom)}px` : ''
  if (!dialog) passed = 0
  else if (!stays && messages.some(({ leaving }) => !leaving)) passed = Math.max(passed, box.offsetHeight)
  document.documentElement.style.setProperty('--k-said', `${stays ? Math.max(passed, box.offsetHeight) : passed}px`)
}

if (typeof document !== 'undefined') {
  addEventListener(
    'click',
    ({ target }) => {
      const button = (target as Element | null)?.closest?.('button, a, label, summary, [role=button]')
      if (button && !button.closest('#toasts'))
        latest = {
          count: latest.count + 1,
          button,
          label: button.getAttribute('aria-label') ?? button.textContent.trim(),
        }
    },
    true,
  )
  addEventListener('popstate', () => (latest = { count: latest.count + 1 }))
  const moved = () => {
    if (messages.length) settleMessages()
  }
  addEventListener('scroll', moved, { passive: true })
  addEventListener('resize', moved)
  // Buttons load their forms when they are pressed, and most of them wait for nothing.
  addEventListener('unhandledrejection', ({ reason }) => {
    if (isPartMissing(reason)) showToast(reason, 'error')
  })
}

export const Toast = {
  show: showNext,
  success: (message: unknown) => showNext(message, 'success'),
  error: (message: unknown) => showNext(message, 'error'),
  warning: (message: unknown) => showNext(message, 'warning'),
}
export const showNotification = (message: unknown, type?: MessageType) => showNext(message, type)

publish({ showToast, Toast, showNotification })
declare module '#utils/modules' {
  interface Modules {
    Toast: typeof Toast
    showNotification: typeof showNotification
  }
}
