// Dates are typed as they are written here: 05122026 and 5/12/26 become 05/12/2026, whatever language the browser speaks.
// To all code such a field is like the browser's own: its `value` is `YYYY-MM-DD`, or `YYYY-MM`, and '' for half a date.
import { html } from 'lit-html'
import { dayOf } from '#utils/dates'
import { textShownIn } from './field-marks'

interface Form {
  /** Of a date that is written in full. */
  length: number
  parts: number
  read: (text: string) => string
}
const DAY: Form = {
  length: 10,
  parts: 3,
  read: (text) => dayOf(text.trim().replace(/^(\d\d)(\d\d)(\d{4}|\d\d)$/, '$1/$2/$3')),
}
const MONTH: Form = {
  length: 7,
  parts: 2,
  read: (text) => dayOf(/^\d{4}-/.test(text) ? `${text}-01` : `01/${text.trim()}`).slice(0, 7),
}
const tell = (field: Element) => {
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
}
const asWritten = (date: string) => date.split('-').reverse().join('/')

/** For `ref` in a field, before its `.value`. */
export const readsDays = (field?: Element) => field && readsDates(field as HTMLInputElement, DAY)
export const readsMonths = (field?: Element) => field && readsDates(field as HTMLInputElement, MONTH)

function readsDates(field: HTMLInputElement, { length, parts, read }: Form) {
  if (Object.hasOwn(field, 'value')) return
  const shown = () => textShownIn(field)
  const show = (text: string) => Reflect.set(Object.getPrototypeOf(field) as object, 'value', text, field)
  /** The text that the page knows. */
  let told = ''
  const say = () => {
    told = shown()
    tell(field)
  }
  Object.defineProperty(field, 'value', {
    get: () => (shown().length === length ? read(shown()) : ''),
    set(value: string) {
      const text = asWritten(read(value)) || value
      if (text === shown()) return
      show(text)
      told = text
    },
  })

  /** Marks day, month or year: what is typed takes its place. */
  function choosePart(at: number) {
    const end = shown().indexOf('/', at)
    field.setSelectionRange(shown().lastIndexOf('/', at - 1) + 1, end < 0 ? shown().length : end)
  }
  /** From a part that is typed to the one behind it. */
  function leadOn() {
    const at = field.selectionStart ?? 0
    const typed = shown().slice(0, at).split('/')
    if (!typed.at(-1) || typed.length === parts) return
    if (at === shown().length) show(`${shown()}/`)
    choosePart(at + 1)
  }

  function follow() {
    const at = field.selectionStart ?? 0
    const typed = shown().slice(0, at).split('/')
    const [part, left] = [typed.at(-1)!, parts - typed.length]
    if (/^\d\d$/.test(part)) return leadOn()
    // No month begins with 5, and no day.
    if (!left || !/^\d$/.test(part) || part <= (left === 1 ? '1' : '3')) return
    show(`${shown().slice(0, at - 1)}0${shown().slice(at - 1)}`)
    field.setSelectionRange(at + 1, at + 1)
    leadOn()
  }

  field.addEventListener('focus', () => choosePart(0))
  field.addEventListener(
    'click',
    () => field.selectionStart === field.selectionEnd && choosePart(field.selectionStart!),
  )
  field.addEventListener('beforeinput', (event) => {
    const { data } = event
    // Behind a whole date the next one begins.
    if (/^\d$/.test(data ?? '') && field.selectionStart === length) field.select()
    const pasted = data && data.length > 1 && read(data)
    if (!pasted && !/^[-/., ]$/.test(data ?? '')) return
    event.preventDefault()
    if (!pasted) return leadOn()
    show(asWritten(pasted))
    say()
  })
  field.addEventListener('input', (event) => {
    if (!event.isTrusted) return
    if (!(event as InputEvent).inputType.startsWith('delete')) follow()
    if (field.value && shown() !== told) say()
  })
  // The browser's own comes once more when the field is left.
  field.addEventListener('change', (event) => event.isTrusted && event.stopImmediatePropagation())
  const leave = () => {
    const date = read(shown())
    const isLate = /\D\d\d$/.test(shown()) && field.max && date > field.max
    if (date) show(asWritten(isLate ? date.replace('20', '19') : date))
    if (shown() !== told) say()
  }
  field.addEventListener('blur', leave)
  field.addEventListener('keydown', ({ key }) => key === 'Enter' && leave())
}

/** Beside the field: opens the browser's calendar. On phones it covers the field, whose keyboard nobody needs. */
export const calendarButton = (month = false) =>
  html`<button
    type="button"
    class="k-pick"
    tabindex="-1"
    aria-label="Mở lịch"
    @click=${(event: MouseEvent) => openCalendar(event, month ? 'month' : 'date')}
  ></button>`

function openCalendar({ currentTarget, pointerType }: MouseEvent & { pointerType?: string }, type: 'date' | 'month') {
  const button = currentTarget as Element
  const field = button.previousElementSibling as HTMLInputElement
  const calendar = document.createElement('input')
  const { min, max, value } = field
  Object.assign(calendar, { type, min, max, value, tabIndex: -1, className: 'k-picked' })
  calendar.addEventListener('change', () => {
    field.value = calendar.value
    tell(field)
  })
  button.after(calendar)
  addEventListener('pointerdown', () => calendar.remove(), { capture: true, once: true })
  if (pointerType === 'mouse') field.focus()
  calendar.getBoundingClientRect() // it opens where the field stands by now
  if ('showPicker' in calendar) calendar.showPicker()
  else (calendar as HTMLInputElement).click()
}
