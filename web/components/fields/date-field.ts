// A date field that reads DD/MM/YYYY in every browser: `dateField({ id: 'from', value: '2025-10-14', change })`.
import { html, noChange, nothing } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'
import { dayOf, thisMonth, today } from '#utils/dates'
import { isHalf, markField, type Objection, refusalOf } from './field-marks'
import { unlessTyped, wasTold } from './unless-typed'

export interface DateField {
  id?: string
  name?: string
  /** `YYYY-MM-DD`, or as older records write a day; for `month` `YYYY-MM`. */
  value?: string | null
  /** '' for an emptied field. Half a date, or one that is refused, is marked and not told: nothing is saved then. */
  change?: (value: string) => void
  /** Where no `<label for>` stands beside it. */
  label?: string
  min?: string
  max?: string
  /** What has happened: not after today. */
  past?: boolean
  /** What a declaration says (`bounds` of `components/forms/stands`). */
  judge?: (value: string) => Objection | undefined
  required?: boolean
  disabled?: boolean
  invalid?: boolean
  month?: boolean
}

/** The browser reads its calendar for the first such field: a phone would halt for it in the frame that shows the page. */
if (globalThis.document) setTimeout(() => (document.createElement('input').type = 'date'))

const latest = ({ max, past, month }: DateField) => max ?? (past ? (month ? thisMonth() : today()) : undefined)

function objectionTo(value: string, field: DateField): Objection | undefined {
  const [least, most] = [field.min || '1900', latest(field) || '2101']
  const year = Number(value.slice(0, 4))
  if (year < 1900 || year > 2100) return { text: 'Năm từ 1900 đến 2100' }
  const show = (end: string) => end.split('-').reverse().join('/')
  if (value < least) return { text: `Không trước ${show(least)}` }
  if (value > most) return { text: `Không sau ${show(most)}` }
  return field.judge?.(value)
}

/** Fields with half a date, of which nobody was told. */
const halves = new WeakSet<HTMLInputElement>()

function change(input: HTMLInputElement, field: DateField) {
  if (isHalf(input)) return halves.add(input)
  if (input.value[0] === '0') return // the year is still being typed: 0002, 0020 …
  halves.delete(input)
  markField(input, input.value ? objectionTo(input.value, field) : undefined)
  if (refusalOf(input) || !field.change) return
  field.change(input.value)
  wasTold(input)
}
const tell = (input: HTMLInputElement) => {
  for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }))
}

/** When the field is left: 26 is 2026, and what is no date is marked. */
function settleDate(input: HTMLInputElement, field: DateField) {
  if (isHalf(input)) return markField(input, { text: 'Ngày chưa đủ, hoặc lịch không có' })
  const { value } = input
  if (!value && halves.has(input)) return tell(input) // emptied part by part: browsers tell only the first one
  if (value[0] !== '0') return
  if (!/^00[1-9]/.test(value)) return markField(input, { text: 'Năm từ 1900 đến 2100' })
  const day = `20${value.slice(2)}`
  const most = latest(field)
  input.value = most && day > most ? `19${value.slice(2)}` : day
  tell(input)
}

export const dateField = (field: DateField) =>
  html`<span class="k-date"
    ><input
      class=${field.invalid ? 'form-control is-invalid' : 'form-control'}
      type=${field.month ? 'month' : 'date'}
      id=${field.id ?? nothing}
      name=${field.name ?? nothing}
      aria-label=${field.label ?? nothing}
      min=${field.min ?? nothing}
      max=${latest(field) ?? nothing}
      ?required=${field.required}
      ?disabled=${field.disabled}
      .value=${unlessTyped(field.month ? field.value : dayOf(field.value))}
      @input=${({ target }: Event) => showDate(target as HTMLInputElement)}
      @change=${({ target }: Event) => change(target as HTMLInputElement, field)}
      @blur=${({ target }: Event) => settleDate(target as HTMLInputElement, field)}
      @keydown=${({ target, key }: KeyboardEvent) => key === 'Enter' && settleDate(target as HTMLInputElement, field)}
      ${shown()}
  /></span>`

/** What covers the browser's own order of day and month; also for a field whose value was set by hand. */
export function showDate(input: HTMLInputElement) {
  const text = isHalf(input) ? 'Chưa đủ ngày' : input.value.split('-').reverse().join('/')
  input.parentElement!.dataset.show = text || (input.type === 'month' ? 'Chọn tháng' : 'Chọn ngày')
}

const shown = directive(
  class extends Directive {
    render() {
      return noChange
    }
    override update({ element }: ElementPart) {
      showDate(element as HTMLInputElement)
      return noChange
    }
  },
)
