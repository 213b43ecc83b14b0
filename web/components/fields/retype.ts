// Numbers and times are typed anew, not mended: who taps, clicks or tabs into a filled field and types replaces its value.
// A second press sets the mark, for a correction. It holds for all fields of the page with the keyboard for numbers.
import { notify } from '#utils/notify'
import { readAmount, readNumber } from '#utils/numbers'
import { markField, refusalOf } from './field-marks'
import { pastedCells, pasteCells, sheetKeys } from './sheet-keys'

const numeric = 'input[inputmode=decimal], input[inputmode=numeric]'
const fieldOf = ({ target }: Event) =>
  target instanceof HTMLInputElement && target.matches(numeric) && !target.readOnly ? target : undefined

/** The field that this press enters, and the one that somebody has pressed or typed in since it has the focus. */
let entered: HTMLInputElement | undefined
let known: HTMLInputElement | undefined

const stood = new WeakMap<HTMLInputElement, string>()
/** What stood in a field when somebody came to it: what the page keeps may follow each key. */
export const valueOnEntry = (field: HTMLInputElement) => stood.get(field)
function come(event: Event) {
  const field = fieldOf(event)
  if (field && !refusalOf(field)) stood.set(field, field.value)
}

function begin(event: Event) {
  const field = fieldOf(event)
  entered = field === document.activeElement && field === known ? undefined : field
}

function end(event: Event) {
  const field = fieldOf(event)
  if (field && field === entered) {
    const { selectionStart: from, selectionEnd: to, value } = field
    // Somebody who dragged has marked what he wants.
    if (from === to) field.select()
    // Browsers unmark a marked text after the press: a refused field has its text marked already.
    else if (from === 0 && to === value.length)
      setTimeout(() => field.selectionStart === field.selectionEnd && field.value === value && field.select())
  }
  entered = undefined
  known = field
}
const forget = () => (known = undefined)
const typing = (event: Event) => (known = fieldOf(event))

/** A whole time takes no more signs: a digit at its end begins the next one, before that it takes the place of another. */
function over(event: Event) {
  const field = fieldOf(event)
  const { data } = event as InputEvent
  if (!field || !/^\d$/.test(data ?? '') || !/^\d\d:\d\d(:\d\d)?$/.test(field.value)) return
  const { selectionStart: at, selectionEnd, value, maxLength } = field
  if (at === null || at !== selectionEnd || value.length !== maxLength) return
  if (at === value.length) return field.select()
  const next = value[at] === ':' ? at + 1 : at
  field.setSelectionRange(next, next + 1)
}

const TABLES = 'table.k-edit, table.k-sheet'

/** In tables without keys of their own Enter leads on, too, instead of sending the form around them. */
function enter(event: KeyboardEvent) {
  if (event.key === 'Enter' && !event.defaultPrevented && fieldOf(event)?.closest(TABLES)) sheetKeys(event)
}
function paste(event: ClipboardEvent) {
  if ((event.target as Element).closest?.(TABLES)) pasteCells(event)
  // One field takes one cell: browsers put a blank between them, and 12 with 500 would be 12.500.
  if (event.defaultPrevented || !fieldOf(event) || !pastedCells(event.clipboardData?.getData('text') ?? '')) return
  event.preventDefault()
  notify('Vừa dán nhiều ô vào một ô số: chép từng ô một.', 'warning')
}

/** What was typed in a list of hours or minutes, and when. */
let inList = { list: null as HTMLSelectElement | null, digits: '', at: 0 }

/**
 * Hours and minutes in lists take 22:00 and 05:55 as typed: browsers step on to the next entry when a digit is repeated.
 * A colon, or a third digit, leads to the list beside.
 */
function typeInList(event: KeyboardEvent) {
  const { key, target, ctrlKey, altKey, metaKey } = event
  if (!/^[\d:]$/.test(key) || ctrlKey || altKey || metaKey || !(target instanceof HTMLSelectElement)) return
  const has = (list: HTMLSelectElement, value: string) => [...list.options].some((one) => one.value === value)
  if (![...target.options].every(({ value }) => !value || /^\d\d$/.test(value))) return
  event.preventDefault()
  let list = target
  let digits = inList.list === list && event.timeStamp - inList.at < 2000 ? inList.digits : ''
  if (key === ':' || digits.length === 2) {
    const lists = [...(list.parentElement?.querySelectorAll('select') ?? [])]
    list = lists[lists.indexOf(list) + 1] ?? list
    digits = ''
    list.focus()
  }
  if (key !== ':') {
    digits = has(list, (digits + key).padStart(2, '0')) ? digits + key : key
    list.value = digits.padStart(2, '0')
    for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }))
  }
  inList = { list, digits, at: event.timeStamp }
}

/** Fields for numbers that a form draws by itself: at least what is none does not pass. Sheets mark their own cells. */
function readByHand({ target }: Event) {
  if (!(target instanceof HTMLInputElement) || !target.matches('input[inputmode=decimal]')) return
  const { value } = target
  if (!value.trim() || readNumber(value) !== null || readAmount(value) !== null || target.closest('.k-sheet')) return
  markField(target, { text: 'Không đọc được số này' })
}

if (globalThis.document) {
  document.addEventListener('pointerdown', begin, true)
  document.addEventListener('click', end, true)
  document.addEventListener('focusin', come)
  document.addEventListener('focusout', forget, true)
  document.addEventListener('input', typing, true)
  document.addEventListener('beforeinput', over, true)
  document.addEventListener('keydown', enter)
  document.addEventListener('keydown', typeInList)
  document.addEventListener('paste', paste)
  document.addEventListener('change', readByHand)
}
