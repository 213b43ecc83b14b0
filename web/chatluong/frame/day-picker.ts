// A date field with a calendar that marks some days: `dayPicker({ id: 'day', value, marked: () => days, hint: 'Có dữ liệu', change })`
import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { readsDays } from '#components/fields/date-text'
import { addDays, addMonths, monthOf, shortWeekday, showDay, showMonth, today, weekStart } from '#utils/dates'
import { drawNow } from '#components/screens'

export interface DayPicker {
  id: string
  /** `YYYY-MM-DD`; also the field's own value. */
  value: string
  change: (day: string) => void
  /** Asked when the calendar opens. */
  marked: () => ReadonlySet<string>
  /** What a marked day has. */
  hint: string
  /** Where no `<label for>` stands beside it. */
  label?: string
  /** The field may be emptied. */
  optional?: boolean
}

let open: { id: string; day: string; marked: ReadonlySet<string>; shift: number } | undefined

const field = (id: string) => document.getElementById(id)
const close = () => {
  document.removeEventListener('pointerdown', beside, true)
  open = undefined
}
function beside({ target }: Event) {
  if (
    !open ||
    field(open.id)
      ?.closest('.k-days')
      ?.contains(target as Node)
  )
    return
  close()
  drawNow()
}

function show({ id, value, marked }: DayPicker) {
  if (open?.id === id) return leave(id)
  close()
  const left = field(id)!.getBoundingClientRect().left
  const width = 20 * Number.parseFloat(getComputedStyle(document.documentElement).fontSize) + 8
  open = { id, day: value || today(), marked: marked(), shift: Math.min(0, innerWidth - width - left) }
  document.addEventListener('pointerdown', beside, true)
  turn(open.day)
}
function leave(id: string) {
  close()
  drawNow()
  field(id)?.focus()
}
function turn(day: string) {
  if (!open) return
  open.day = day
  drawNow()
  field(open.id)?.closest('.k-days')?.querySelector<HTMLElement>(`[data-day="${day}"]`)?.focus()
}

function keys(event: KeyboardEvent, id: string) {
  const { day } = open!
  const steps: Partial<Record<string, string>> = {
    ArrowLeft: addDays(day, -1),
    ArrowRight: addDays(day, 1),
    ArrowUp: addDays(day, -7),
    ArrowDown: addDays(day, 7),
    PageUp: addMonths(day, -1),
    PageDown: addMonths(day, 1),
  }
  const next = steps[event.key]
  if (next) turn(next)
  else if (event.key === 'Escape') leave(id)
  else return
  event.preventDefault()
}

function calendar({ id, value, hint, change, optional }: DayPicker) {
  const { day, marked, shift } = open!
  const month = monthOf(day)
  const first = weekStart(`${month}-01`)
  const days = Array.from({ length: 42 }, (_, at) => addDays(first, at))
  const choose = (chosen: string) => {
    leave(id)
    change(chosen)
  }
  const foot = (chosen: string, text: string) =>
    html`<button type="button" class="btn btn-link" @click=${() => choose(chosen)}>${text}</button>`
  const step = (months: number, text: string, label: string) =>
    html`<button
      type="button"
      class="btn btn-outline-secondary btn-sm"
      aria-label=${label}
      @click=${() => turn(addMonths(day, months))}
    >
      ${text}
    </button>`
  return html`<div
    class="k-calendar"
    id="${id}-days"
    role="dialog"
    aria-label="Chọn ngày"
    style="left:${shift}px"
    @keydown=${(event: KeyboardEvent) => keys(event, id)}
  >
    <div class="d-flex align-items-center justify-content-between mb-1">
      <span>${step(-12, '«', 'Năm trước')} ${step(-1, '‹', 'Tháng trước')}</span>
      <strong aria-live="polite">${showMonth(month)}</strong>
      <span>${step(1, '›', 'Tháng sau')} ${step(12, '»', 'Năm sau')}</span>
    </div>
    <div class="k-month">
      ${days.slice(0, 7).map((one) => html`<small class="text-secondary">${shortWeekday(one)}</small>`)}
      ${days.map((one) =>
        monthOf(one) === month
          ? html`<button
              type="button"
              class="${marked.has(one) ? 'has-data' : ''} ${one === today() ? 'now' : ''}"
              data-day=${one}
              tabindex=${one === day ? 0 : -1}
              title=${marked.has(one) ? hint : nothing}
              aria-label="${showDay(one)}${marked.has(one) ? `, ${hint}` : ''}"
              aria-pressed=${one === value}
              @click=${() => choose(one)}
            >
              ${Number(one.slice(8))}
            </button>`
          : html`<span></span>`,
      )}
    </div>
    <div class="d-flex justify-content-between">
      ${foot(today(), 'Hôm nay')} ${optional ? foot('', 'Bỏ chọn') : nothing}
    </div>
  </div>`
}

export const dayPicker = (options: DayPicker) => {
  const { id, value, label, change } = options
  const isOpen = open?.id === id
  return html`<div class="k-days">
    <input
      ${ref(readsDays)}
      class="form-control"
      readonly
      id=${id}
      placeholder="Chọn ngày"
      aria-label=${label ?? nothing}
      role="combobox"
      aria-haspopup="dialog"
      aria-expanded=${isOpen}
      aria-controls="${id}-days"
      .value=${value}
      @click=${() => show(options)}
      @keydown=${(event: KeyboardEvent) => {
        if (isOpen || !['Enter', ' ', 'ArrowDown'].includes(event.key)) return
        event.preventDefault()
        show(options)
      }}
      @change=${({ target }: Event) => change((target as HTMLInputElement).value)}
    />
    ${isOpen ? calendar(options) : nothing}
  </div>`
}
