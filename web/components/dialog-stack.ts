// The stack of open dialogs: which lies on top, where the focus is, and what Esc, Back and Tab do there.
import { html, nothing } from 'lit-html'
import { afterFrame } from '#utils/page/idle'
import { askBeforeLeaving } from '#utils/page/leaving'
import { onBack } from './page/back-button'
import { placeBeside } from './page/mount'
import { phoneScreen } from './page/phone'
import { drawDialogs, forget, showLater } from './page/drawing'
import { redraw } from './screens'
import { complaintPlaces, settleMessages } from './toast'

export interface Dialog {
  /** Closes at once, without a question. */
  close: () => void
  /** As Esc does: asks first when something was typed. */
  leave: () => Promise<void>
  /** What the main button does. */
  save: () => Promise<void>
  /** Something was typed or changed; set it for changes that come without a field (a row added by a button). */
  changed: boolean
  readonly saving: boolean
  /** What is wrong, beside the buttons: "Còn 2 chỗ cần sửa". */
  problem: string
  readonly element: HTMLElement
}

export interface OpenDialog extends Dialog {
  saving: boolean
  /** Something is typed that closing would lose. */
  holds: () => boolean
  opener: Element | null
  level: number
  /** What the dialog is, until somebody has pressed something in it. */
  twin?: string
  /** It has no main button, which Enter would press. */
  isRead?: boolean
  /** Back closes it no more. */
  release?: () => void
  /** Complaints of its save in words of its own: each says itself as a message of the page. */
  told: (() => void)[]
}
export const dialogStack: OpenDialog[] = []
let count = 0

export function beginDialog(closed?: () => void): OpenDialog {
  const element = document.createElement('div')
  element.id = `dialog-${++count}`
  const dialog: OpenDialog = {
    element,
    opener: document.activeElement,
    level: dialogStack.length,
    changed: false,
    saving: false,
    holds: () => false,
    problem: '',
    told: [],
    close: () => removeDialog(dialog, closed),
    leave: async () => dialog.close(),
    save: async () => {},
  }
  return dialog
}

/** A save that fails speaks beside its button, whatever way its code takes to say so. */
complaintPlaces.push((text, asToast) => {
  const dialog = dialogStack.at(-1)
  if (!dialog?.saving) return false
  dialog.problem = dialog.told.length ? `${dialog.problem}\n${text}` : text
  dialog.told.push(asToast)
  redraw()
  return true
})
export const isDialogOpen = () => dialogStack.length > 0
export const topDialog = () => dialogStack.at(-1)?.element

askBeforeLeaving(() => dialogStack.some((dialog) => dialog.element.isConnected && dialog.holds()))
export const dialogLook = ({ level }: OpenDialog) => (level ? 'modal d-block k-2' : 'modal d-block')

/** Stands before the dialog, so that Shift+Tab from its first field comes here, and goes on to its last one. */
export const backdrop = ({ level, element }: OpenDialog) =>
  html`<div
    class=${level ? 'modal-backdrop show k-2' : 'modal-backdrop show'}
    style=${level > 1 ? 'z-index:1065' : nothing /* from the third on the classes lie level */}
    tabindex="0"
    @focus=${() => focusLast(element)}
  ></div>`

export function putDialog(dialog: OpenDialog, view: () => unknown) {
  document.addEventListener('keydown', escape)
  document.addEventListener('focusin', hold)
  document.addEventListener('blur', goOn, true)
  // The page under them was replaced: nobody can close those any more.
  for (const gone of dialogStack.filter(({ element }) => !element.isConnected)) {
    dialogStack.splice(dialogStack.indexOf(gone), 1)
    gone.release?.()
  }
  dialog.level = dialogStack.length
  holdPage(true) // it reads the layout, which has nothing new yet
  placeBeside('dialogs').append(dialog.element)
  dialogStack.push(dialog)
  dialog.release = onBack(() => dialog.leave())
  showLater(dialog.element.id, view)
  drawDialogs() // also what other views draw into it
  focusIn(dialog, phoneScreen.matches)
  settle()
}

export function removeDialog(dialog: OpenDialog, closed?: () => void) {
  const place = dialogStack.indexOf(dialog)
  if (place < 0) return
  dialogStack.splice(place, 1)
  dialog.release?.()
  forget(dialog.element.id)
  dialog.element.remove()
  settle()
  if (place === dialogStack.length) {
    const back = dialog.opener as HTMLElement | null
    if (back?.isConnected && back !== document.body) back.focus()
    else if (dialogStack.length) focusIn(dialogStack.at(-1)!)
  }
  closed?.()
  redraw()
}

/**
 * What lies under the top dialog cannot be reached: the backdrop is before it, `hold` keeps the focus, and readers pass it
 * over. Not by `inert`: the browser reckons the styles of the whole page anew for it, at each opening and closing.
 */
function settle() {
  const page = document.getElementById('page')
  if (page) passOver(page, dialogStack.length > 0)
  dialogStack.forEach((dialog, at) => passOver(dialog.element, at < dialogStack.length - 1))
  holdPage(dialogStack.length > 0)
  settleMessages()
}
const passOver = (element: Element, isBelow: boolean) =>
  isBelow ? element.setAttribute('aria-hidden', 'true') : element.removeAttribute('aria-hidden')

/** The page behind does not scroll. The room of its bar stays: else every line would be laid out anew, and move. */
function holdPage(isHeld: boolean) {
  const { documentElement: root, body } = document
  const { style } = body
  if (isHeld === (style.overflow === 'hidden')) return
  if (!isHeld && parseFloat(style.paddingRight)) {
    // The bar returns for certain at first: to see whether one is needed, the browser lays out the whole page without it.
    style.overflow = 'hidden scroll'
    style.paddingRight = ''
    root.getBoundingClientRect()
  }
  style.paddingRight = isHeld ? `${innerWidth - root.clientWidth}px` : ''
  style.overflow = isHeld ? 'hidden' : ''
}

const fields = 'input:not([type=hidden]):not([disabled]), select:not([disabled]), textarea:not([disabled])'

/** Whatever takes the focus has everything laid out first. A list to be read waits for the frame, which does so anyway. */
function focusIn(dialog: OpenDialog, soon = false) {
  const { element, isRead } = dialog
  const button = () => element.querySelector<HTMLElement>('.modal-footer button, button')
  const field =
    element.querySelector<HTMLElement>('[autofocus]') ??
    element.querySelector<HTMLElement>(`.modal-body :is(${fields})`)
  if (field || !isRead) return soon ? focusSoon(dialog) : (field ?? button())?.focus()
  ;(document.activeElement as HTMLElement | null)?.blur() // a letter that comes meanwhile belongs to no field below
  afterFrame(() => {
    if (dialogStack.at(-1) === dialog && !element.contains(document.activeElement)) button()?.focus()
  })
}

/** A phone lays out a new form in the frame that shows it, and not before. Whoever types sooner types into it all the same. */
function focusSoon(dialog: OpenDialog) {
  const take = () => {
    removeEventListener('keydown', take, true)
    if (dialogStack.at(-1) === dialog && !dialog.element.contains(document.activeElement)) focusIn(dialog)
  }
  addEventListener('keydown', take, true)
  afterFrame(take)
}

function focusLast(element: HTMLElement) {
  const all = element.querySelectorAll<HTMLElement>(
    '.modal :is(a, button, input, select, textarea, summary, [tabindex])',
  )
  for (const one of [...all].reverse()) {
    if (one.tabIndex < 0) continue
    one.focus() // does nothing where it is hidden or disabled
    if (document.activeElement === one) return
  }
}

// A menu or a list inside a dialog that takes Esc for itself says `preventDefault()`.
function escape(event: KeyboardEvent) {
  const top = dialogStack.at(-1)
  if (event.key !== 'Escape' || !top || event.defaultPrevented || event.isComposing) return
  event.preventDefault()
  void top.leave()
}

function hold({ target, relatedTarget: from }: FocusEvent) {
  const top = dialogStack.at(-1)
  if (!top || top.element.contains(target as Node) || !(target as Element).closest('#page, #dialogs')) return
  if (top.element.contains(from as Node | null)) (from as HTMLElement).focus()
  else focusIn(top)
}

/** While a field that is left tells its `change`, nothing has the focus: a question then leads back to where the person was going. */
function goOn({ target, relatedTarget }: FocusEvent) {
  const top = dialogStack.at(-1)
  if (top?.opener !== document.body || top.element.contains(target as Node)) return
  top.opener = (relatedTarget ?? target) as Element
}
