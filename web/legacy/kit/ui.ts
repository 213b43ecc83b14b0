// `UI`: dialogs, overlays, tabs, tables and forms of this page, by element id. Texts are escaped, markup is taken as it is.
import { Validation } from '#legacy/utilities/validation'
import type {} from '#utils/modules'

const { sanitizeHTML } = Validation

const byId = (id: string) => document.getElementById(id)
/**
 * An element that is no form counts as missing, so the form functions then do nothing or answer
 * with an empty result.
 */
const formById = (id: string) => {
  const form = byId(id)
  return form instanceof HTMLFormElement ? form : null
}
function lockScroll(locked: boolean) {
  // The empty string drops the inline value and lets the style sheet decide again.
  document.body.style.overflow = locked ? 'hidden' : ''
  document.body.classList.toggle('low-dialog', locked) // the assistant's button would lie above it
}

// ---- dialogs that the page declares

function showModal(id: string) {
  const modal = byId(id)
  if (!modal) return
  // Visibility is held twice, as a class and as an inline style; `hideModal` sets both back, so
  // keep the two functions in step.
  modal.classList.remove('hidden')
  modal.style.display = 'flex'
  lockScroll(true)
  // Waits 100 ms before focusing the first enabled field that is not hidden. A dialog without such
  // a field leaves the focus where it was.
  setTimeout(
    () =>
      modal.querySelector<HTMLElement>('input:enabled:not([type="hidden"]), select:enabled, textarea:enabled')?.focus(),
    100,
  )
}

function hideModal(id: string) {
  const modal = byId(id)
  if (!modal) return
  modal.classList.add('hidden')
  modal.style.display = 'none'
  lockScroll(false)
}

// ---- dialogs built on demand

export interface ModalOptions {
  id?: string
  /**
   * Plain text: it is escaped, unlike content and footer.
   */
  title?: string
  /** Markup. */
  content?: string
  /**
   * Any other word gives the width of "md".
   */
  size?: 'sm' | 'md' | 'lg' | (string & {})
  /**
   * When false there is no close button and a click beside the panel does nothing; the caller must
   * remove the dialog.
   */
  closable?: boolean
  /** Markup of the buttons. */
  footer?: string | null
  /** The dialog was closed by its close button or a click beside it. */
  onClose?: (() => unknown) | null
}
/** Also of the dialogs that the page declares. */
export const BACKDROP =
  'position:fixed;inset:0;width:auto;height:auto;z-index:1000;align-items:center;justify-content:center;padding:.5rem;background:rgba(0,0,0,.5)'
/** The style sheet defines these for its own dialogs only. */
export const PANEL =
  'width:100%;max-height:90vh;--bs-modal-bg:#fff;--bs-modal-border-width:1px;--bs-modal-border-color:var(--k-line);--bs-modal-border-radius:.5rem;--bs-modal-inner-border-radius:.5rem;--bs-modal-padding:1rem;--bs-modal-header-padding:.6rem 1rem;--bs-modal-header-border-width:1px;--bs-modal-header-border-color:var(--k-line);--bs-modal-title-line-height:1.5;--bs-modal-footer-gap:.5rem;--bs-modal-footer-border-width:1px;--bs-modal-footer-border-color:var(--k-line)'
const WIDTHS: Record<string, number> = { sm: 400, md: 500, lg: 800 }

/**
 * Removes first and calls back afterwards, so a dialog that the callback opens keeps its own
 * scroll lock.
 */
function closeModal(modal: Element, onClose?: (() => unknown) | null) {
  modal.remove()
  void onClose?.()
}

/** Answers the backdrop: whoever removes it closes the dialog. */
function createModal(options: ModalOptions = {}): HTMLElement {
  const { id = 'dynamic-modal', title = '', content = '', size = 'md', closable = true, footer, onClose } = options
  // Object.hasOwn makes a size such as "constructor" fall back to 500 instead of finding an
  // inherited member.
  const width = (Object.hasOwn(WIDTHS, size) && WIDTHS[size]) || WIDTHS.md
  const backdrop = document.createElement('div')
  backdrop.id = id
  backdrop.className = 'modal-backdrop'
  backdrop.style.cssText = `${BACKDROP};display:flex`
  // Content and footer go in as markup, so callers must escape any foreign text in them.
  backdrop.innerHTML = `<div class="modal-content" role="dialog" aria-modal="true" style="${PANEL};max-width:${width}px">
    <div class="modal-header"><h2 class="modal-title h5">${sanitizeHTML(title)}</h2>${
      closable
        ? '<button type="button" class="modal-close-btn btn btn-link fs-4 lh-1 p-1 ms-auto text-decoration-none" aria-label="Đóng">×</button>'
        : ''
    }</div>
    <div class="modal-body" style="overflow-y:auto;max-height:calc(90vh - 140px)">${content}</div>
    ${footer ? `<div class="modal-footer">${footer}</div>` : ''}
  </div>`
  // Replaces the element's own `remove`, so that whoever takes the dialog away also releases the
  // scrolling. The check makes a second call harmless: it cannot unlock the page under a dialog
  // opened since.
  const remove = () => {
    if (backdrop.isConnected) lockScroll(false)
    // Calling `backdrop.remove()` here would call this same function without end.
    Element.prototype.remove.call(backdrop)
  }
  backdrop.remove = remove
  backdrop.firstElementChild!.setAttribute('aria-label', title)

  if (closable) {
    // Whoever marks a text and lets go beside the panel does not want to lose what he typed.
    let began: EventTarget | null = backdrop
    // Presses inside the panel bubble up to here, so `began` holds the element where the press
    // started.
    backdrop.addEventListener('pointerdown', ({ target }) => (began = target))
    backdrop.addEventListener('click', ({ target }) => {
      // Both ends must lie on the backdrop. A press in a field that is released outside yields a
      // click on the backdrop, but `began` is still the field.
      if (target === backdrop && began === backdrop) closeModal(backdrop, onClose)
      // Back to the start value, so that a click without a press before it, such as `click()` from
      // code, still closes.
      began = backdrop
    })
    backdrop.querySelector('.modal-close-btn')!.addEventListener('click', () => closeModal(backdrop, onClose))
  }
  document.body.append(backdrop)
  lockScroll(true)
  return backdrop
}

const COLOURS: Record<string, string> = {
  warning: 'background:var(--k-warn);color:#fff',
  danger: 'background:var(--k-bad);color:#fff',
  info: 'background:var(--k-info);color:#fff',
}
/**
 * The name becomes the class by which `message` finds the button. Only the caption is escaped;
 * name and colour must be fixed texts.
 */
const button = (name: string, caption: string, colour = '') =>
  `<button type="button" class="btn ${colour ? '' : 'btn-outline-secondary'} ${name}" style="${colour}">${sanitizeHTML(caption)}</button>`

/** Asks or tells something; each class of a button stands for an answer, closing for `closed`. */
function message<Answer>(
  { title, text, footer, more = '' }: { title: string; text: string; footer: string; more?: string },
  answers: Record<string, (modal: HTMLElement) => Answer>,
  closed: Answer,
  begin?: (modal: HTMLElement, answer: (value: Answer) => void) => void,
): Promise<Answer> {
  // The dialog is built inside the promise's executor, which runs at once, so it is on the page
  // when the function returns.
  return new Promise((settle) => {
    const content = `<p class="k-lines">${sanitizeHTML(text)}</p>${more}`
    // `onClose` runs only for the close button and a click beside the panel. The answer buttons
    // remove the dialog directly and so never settle with `closed`.
    const modal = createModal({ title, content, footer, size: 'sm', onClose: () => settle(closed) })
    const answer = (value: Answer) => {
      modal.remove()
      settle(value)
    }
    // Each class in `answers` must exist in the footer, or this throws. The value is read from the
    // dialog before `answer` removes it.
    for (const [name, value] of Object.entries(answers))
      modal.querySelector(`.${name}`)!.addEventListener('click', () => answer(value(modal)))
    // Without `begin` the first footer button gets the focus. In `confirm` that is the cancel
    // button, so pressing Enter straight away refuses.
    if (begin) begin(modal, answer)
    else modal.querySelector<HTMLElement>('.modal-footer button')?.focus()
  })
}

interface ConfirmOptions {
  title?: string
  confirmText?: string
  cancelText?: string
  type?: 'warning' | 'danger' | 'info'
}
const confirm = (text: string, options: ConfirmOptions = {}) => {
  const { title = 'Xác nhận', confirmText = 'Đồng ý', cancelText = 'Hủy', type = 'warning' } = options
  // A type without a colour is drawn as a warning.
  const footer = button('cancel-btn', cancelText) + button('confirm-btn', confirmText, COLOURS[type] ?? COLOURS.warning)
  return message<boolean>({ title, text, footer }, { 'cancel-btn': () => false, 'confirm-btn': () => true }, false)
}

const alert = (text: string, { title = 'Thông báo', buttonText = 'OK' } = {}) =>
  message<void>(
    { title, text, footer: button('ok-btn', buttonText, COLOURS.info) },
    { 'ok-btn': () => undefined },
    undefined,
  )

interface PromptOptions {
  title?: string
  defaultValue?: string
  placeholder?: string
  type?: string
}
const prompt = (text: string, options: PromptOptions = {}) => {
  const { title = 'Nhập liệu', defaultValue = '', placeholder = '', type = 'text' } = options
  const field = (modal: HTMLElement) => modal.querySelector<HTMLInputElement>('.prompt-input')!
  // Null means cancelled or closed, while OK on an empty field gives an empty string; callers must
  // tell the two apart.
  return message<string | null>(
    {
      title,
      text,
      more: `<input class="prompt-input form-control" type="${sanitizeHTML(type)}" placeholder="${sanitizeHTML(placeholder)}"
        autocomplete="${type === 'password' ? 'new-password' : 'off'}" aria-label="${sanitizeHTML(text)}">`,
      footer: button('cancel-btn', 'Hủy') + button('ok-btn', 'OK', COLOURS.info),
    },
    { 'cancel-btn': () => null, 'ok-btn': (modal) => field(modal).value },
    null,
    (modal, answer) => {
      const input = field(modal)
      // Set as a property and not in the markup, so quotes, angle brackets and spaces arrive
      // unchanged.
      input.value = defaultValue
      input.addEventListener('keydown', (event) => {
        // While an input method is composing, Enter accepts the composed word and must not answer
        // the dialog.
        if (event.key !== 'Enter' || event.isComposing) return
        event.preventDefault()
        answer(input.value)
      })
      input.focus()
      // Marks the default value, so typing replaces it.
      input.select()
    },
  )
}

// ---- busy

const ring = (size: number) =>
  `<span class="spinner-border" style="width:${size}px;height:${size}px;border-width:${size > 20 ? 4 : 2}px" aria-hidden="true"></span>`

/** Covers the page, or one container; answers what removes the overlay again. */
function showLoading(text = 'Đang xử lý...', containerId?: string | null) {
  // An id that finds nothing covers the whole page instead.
  const container = containerId ? byId(containerId) : null
  const overlay = document.createElement('div')
  overlay.id = `loading-${Date.now()}`
  overlay.setAttribute('role', 'status')
  // Over the page it takes 9999 and lies above the dialogs, which use 1000; inside a container 100
  // is enough.
  overlay.style.cssText = `position:${container ? 'absolute' : 'fixed'};inset:0;z-index:${container ? 100 : 9999};display:flex;flex-direction:column;align-items:center;justify-content:center;gap:.75rem;background:rgba(255,255,255,.9)`
  overlay.innerHTML = `${ring(40)}<div>${sanitizeHTML(text)}</div>`
  // Makes the container the frame for the absolutely placed overlay, which would otherwise stretch
  // over some outer element.
  if (container) container.style.position = 'relative'
  ;(container ?? document.body).append(overlay)
  // Holds the element itself, not its id, so it removes only its own overlay and may be called
  // again without effect.
  return () => overlay.remove()
}

function setButtonLoading(element: HTMLButtonElement | null | undefined, busy: boolean) {
  if (!element) return
  element.disabled = busy
  // The stored markup is also the sign that the button is busy already. It is compared with
  // undefined because a button without words stores an empty string.
  const before = element.dataset.originalText
  if (busy && before === undefined) {
    element.dataset.originalText = element.innerHTML
    element.innerHTML = `${ring(14)} Đang xử lý...`
  } else if (!busy && before !== undefined) {
    element.innerHTML = before
    // Without this the next busy period would keep the old words and show no spinner.
    delete element.dataset.originalText
  }
}

// ---- tabs and menus

function initTabs(containerId: string, onChange?: ((tab: string) => unknown) | null) {
  const container = byId(containerId)
  // The tabs are collected once, so those added later need another call; an unknown container
  // gives an empty list and nothing is wired.
  const tabs = [...(container?.querySelectorAll<HTMLElement>('[data-tab]') ?? [])]
  for (const tab of tabs)
    tab.addEventListener('click', () => {
      const chosen = tab.dataset.tab!
      for (const one of tabs) one.classList.toggle('active', one === tab)
      // Panels are looked up at each click, so panels drawn after the start are switched too.
      for (const panel of container!.querySelectorAll<HTMLElement>('[data-tab-content]')) {
        const shown = panel.dataset.tabContent === chosen
        panel.classList.toggle('active', shown)
        panel.style.display = shown ? 'block' : 'none'
      }
      // Called after the switch, so the callback finds the chosen panel visible and can measure or
      // fill it.
      void onChange?.(chosen)
    })
}

/**
 * Works by clicking the tab, so the panels and `onChange` follow as for a person. It needs
 * `initTabs` first; an unknown tab changes nothing.
 */
function setActiveTab(containerId: string, tab: string) {
  const tabs = byId(containerId)?.querySelectorAll<HTMLElement>('[data-tab]') ?? []
  ;[...tabs].find((one) => one.dataset.tab === tab)?.click()
}

/**
 * Shared by all menus of the page: at most one outside-click watcher exists, and this ends it.
 */
let stopWatchingClicks = () => {}
function toggleDropdown(id: string) {
  const menu = byId(id)
  if (!menu) return
  // Read before the loop closes every open menu; afterwards it would always be false and a second
  // click could not close the menu.
  const wasOpen = menu.classList.contains('open')
  for (const open of document.querySelectorAll('.dropdown.open')) open.classList.remove('open')
  stopWatchingClicks()
  if (wasOpen) return
  menu.classList.add('open')
  const outside = ({ target }: Event) => {
    if (menu.contains(target as Node)) return
    menu.classList.remove('open')
    stopWatchingClicks()
  }
  const timer = setTimeout(() => document.addEventListener('click', outside)) // not the click that opened it
  // Clears the timer as well: a menu closed before the timer fires would otherwise still get its
  // listener.
  stopWatchingClicks = () => {
    clearTimeout(timer)
    document.removeEventListener('click', outside)
  }
}

// ---- tables

export interface Column<Row> {
  key: string
  label: string
  /** Markup of the cell. */
  render?: (value: any, row: Row, at: number) => string
}
interface Pagination {
  /**
   * Counted from 1.
   */
  currentPage: number
  totalPages: number
  /** Name of a page-wide function that takes the page's number. */
  onPageChange: string
}
export interface TableOptions<Row> {
  columns?: readonly Column<Row>[]
  data?: readonly Row[]
  emptyMessage?: string
  onRowClick?: ((row: Row, at: number) => unknown) | null
  /**
   * Puts a checkbox before each row, carrying the row's `id` or, without one, its place in the
   * data.
   */
  selectable?: boolean
  pagination?: Pagination | null
}

/**
 * Shows the first and last page and the current one with its neighbours; a page exactly two away
 * becomes dots and the rest vanish. Page 5 of 10 gives 1 ... 4 5 6 ... 10.
 */
function renderPagination({ currentPage, totalPages }: Pagination) {
  const step = (page: number, label: string, disabled: boolean, chosen = false) =>
    `<button type="button" class="btn btn-sm ${chosen ? 'btn-primary' : 'btn-outline-secondary'}" data-page="${page}"${
      disabled ? ' disabled' : ''
    }${chosen ? ' aria-current="page"' : ''}>${label}</button>`
  const pages = Array.from({ length: totalPages }, (_, at) => at + 1).map((page) => {
    const away = Math.abs(page - currentPage)
    // The ends are tested before the dots: on page 3, page 1 is two away but still gets its
    // button.
    if (page === 1 || page === totalPages || away <= 1) return step(page, String(page), false, !away)
    return away === 2 ? '<span>...</span>' : ''
  })
  // At either end the arrow is disabled and a disabled button sends no click, so page 0 or one
  // past the last is not requested.
  return `<nav class="k-bar mt-2" aria-label="Trang">${[
    step(currentPage - 1, '←', currentPage <= 1),
    ...pages,
    step(currentPage + 1, '→', currentPage >= totalPages),
  ].join('')}</nav>`
}

/** A page-wide function by its name, perhaps with the object that has it: "Personnel.filter". */
function callByName(name: string, argument: unknown) {
  const path = name.split('.')
  const last = path.pop()!
  // Walks from the global object: "Personnel.filter" yields Personnel as the owner, and calling
  // through it keeps `this`. If a part of the path is missing, nothing happens.
  const owner = path.reduce<any>((object, part) => object?.[part], globalThis)
  void owner?.[last]?.(argument)
}

/**
 * Draws the whole table anew on each call. The listeners sit on the drawn elements and go with
 * them, so repeated calls do not pile them up.
 */
function renderTable<Row extends object>(containerId: string, options: TableOptions<Row> = {}) {
  const container = byId(containerId)
  if (!container) return
  const { columns = [], data = [], emptyMessage = 'Không có dữ liệu', onRowClick, selectable, pagination } = options
  // Returns before the pager is drawn, so an empty page offers no way to turn back.
  if (!data.length) {
    container.innerHTML = `<div class="k-state"><span class="k-icon" aria-hidden="true">📋</span><p>${sanitizeHTML(emptyMessage)}</p></div>`
    return
  }
  const cell = ({ key, label, render }: Column<Row>, row: Row, at: number, column: number) => {
    const value = (row as Record<string, unknown>)[key]
    // What `render` returns goes in as markup and must escape its own values. Without it only null
    // and undefined become a dash; 0 stays 0.
    return `<td${column ? ` data-label="${sanitizeHTML(label)}"` : ''}>${render ? render(value, row, at) : sanitizeHTML(value ?? '-')}</td>`
  }
  const tick = (name: string, label: string, id?: unknown) =>
    `<input type="checkbox" class="${name} form-check-input" aria-label="${label}"${id === undefined ? '' : ` data-id="${sanitizeHTML(id)}"`}>`
  const line = (row: Row, at: number) =>
    `<tr data-index="${at}"${onRowClick ? ' class="clickable-row" style="cursor:pointer"' : ''}>${
      selectable ? `<td>${tick('row-checkbox', 'Chọn', (row as { id?: unknown }).id ?? at)}</td>` : ''
    }${columns.map((column, place) => cell(column, row, at, place)).join('')}</tr>`
  container.innerHTML = `<div class="k-scroll"><table class="table table-hover k-table${selectable ? '' : ' k-stack'}"><thead><tr>${
    selectable ? `<th style="width:2.5rem">${tick('select-all', 'Chọn tất cả')}</th>` : ''
  }${columns.map(({ label }) => `<th>${sanitizeHTML(label)}</th>`).join('')}</tr></thead><tbody>${data
    .map(line)
    .join('')}</tbody></table></div>${pagination ? renderPagination(pagination) : ''}`

  // Rows are drawn in the order of the data, so a row's place among them is also its index there.
  if (onRowClick)
    for (const [at, row] of container.querySelectorAll('.clickable-row').entries())
      row.addEventListener('click', ({ target }) => {
        // Ticking a box must not open its row. Other controls in a cell do run the row unless they
        // stop the click.
        if (!(target as Element).matches('input[type="checkbox"]')) void onRowClick(data[at]!, at)
      })
  // Setting `checked` from code sends no change event, so listeners on single boxes do not hear of
  // this.
  container.querySelector<HTMLInputElement>('.select-all')?.addEventListener('change', ({ target }) => {
    for (const box of container.querySelectorAll<HTMLInputElement>('.row-checkbox'))
      box.checked = (target as HTMLInputElement).checked
  })
  if (pagination)
    for (const step of container.querySelectorAll<HTMLElement>('[data-page]'))
      step.addEventListener('click', () => callByName(pagination.onPageChange, Number(step.dataset.page)))
}

// ---- forms

function resetForm(id: string) {
  const form = formById(id)
  if (!form) return
  // Returns the fields to the values in their markup, which need not be empty.
  form.reset()
  Validation.clearFormErrors(id)
}

/** A name that several fields share gives the list of their values. */
function getFormData(id: string) {
  const values: Record<string, FormDataEntryValue | FormDataEntryValue[]> = {}
  const form = formById(id)
  // FormData leaves out unchecked boxes and disabled fields, so their names are absent from the
  // result, not false or empty.
  for (const [name, value] of form ? new FormData(form) : []) {
    // An empty first value counts as present, since only undefined means none. The values "", "b",
    // "c" grow from "" to ["", "b"] to ["", "b", "c"].
    const before = Object.hasOwn(values, name) ? values[name]! : undefined
    values[name] = before === undefined ? value : [before, value].flat()
  }
  return values
}

function setFormData(id: string, data: Record<string, unknown> | null | undefined) {
  const fields = [...(formById(id)?.elements ?? [])] as HTMLInputElement[]
  // Only names in the data are touched; other fields keep what they hold.
  for (const [name, value] of Object.entries(data ?? {})) {
    const named = fields.filter((field) => field.name === name)
    // Compared as text, so the number 2 checks the button with value "2" and unchecks the others
    // of that name.
    for (const field of named.filter(({ type }) => type === 'radio')) field.checked = field.value === String(value)
    const [first] = named
    // Of several fields that share a name only the first is filled, apart from radio buttons,
    // which are settled above.
    if (!first || first.type === 'radio') continue
    if (first.type === 'checkbox') first.checked = !!value
    else first.value = value ? String(value) : ''
  }
}

// ---- hover labels

type Side = 'top' | 'bottom' | 'left' | 'right'
const GAP_PX = 8

/**
 * Assigns the handler properties instead of adding listeners, so a later call for the same element
 * replaces its label text and side.
 */
function tooltip(element: HTMLElement | null, text: string, position: Side = 'top') {
  if (!element) return
  let label: HTMLElement | undefined
  element.onpointerenter = () => {
    label?.remove()
    label = document.createElement('div')
    label.className = 'ui-tooltip'
    label.textContent = text
    label.style.cssText =
      'position:absolute;z-index:9999;padding:.25rem .5rem;font-size:12px;white-space:nowrap;pointer-events:none;color:#fff;background:#333;border-radius:.25rem'
    // Must come before measuring: outside the document the label's width and height are 0.
    document.body.append(label)
    const box = element.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height } = label
    // Centres the label on both axes; each side then overrides one. For an element at left 100,
    // width 80, and a label 40 wide, left is 100 + (80 - 40) / 2 = 120.
    const middle = { left: box.left + (box.width - width) / 2, top: box.top + (box.height - height) / 2 }
    const places: Record<Side, { left: number; top: number }> = {
      top: { ...middle, top: box.top - height - GAP_PX },
      bottom: { ...middle, top: box.bottom + GAP_PX },
      left: { ...middle, left: box.left - width - GAP_PX },
      right: { ...middle, left: box.right + GAP_PX },
    }
    const { left, top } = places[position] ?? places.top
    // The rectangle is measured from the visible window, while the label is placed on the page, so
    // the scrolled distance is added.
    label.style.left = `${left + scrollX}px`
    label.style.top = `${top + scrollY}px`
  }
  element.onpointerleave = () => label?.remove()
}

/**
 * `confirm`, `alert` and `prompt` bear the browser's names but answer with promises: without
 * await, the result of `confirm` is always truthy.
 */
export const UI = {
  showModal,
  hideModal,
  createModal,
  confirm,
  alert,
  prompt,
  showLoading,
  setButtonLoading,
  initTabs,
  setActiveTab,
  renderTable,
  toggleDropdown,
  resetForm,
  getFormData,
  setFormData,
  tooltip,
}

declare module '#utils/modules' {
  // Merges into the shared interface, so other files see `modules.UI` with its full type. This
  // declares only the type and puts no object there.
  interface Modules {
    UI: typeof UI
  }
}
