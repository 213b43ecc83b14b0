// A date field that reads DD/MM/YYYY in every browser: `dateField({ id: 'from', value: '2025-10-14', change })`.
import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { dayOf, thisMonth, today } from '#utils/dates'
import { calendarButton, readsDays, readsMonths } from './date-text'
import { isHalfDate, markField, type Objection, refusalOf } from './field-marks'
import { unlessTyped, noteValueTold } from './unless-typed'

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

function change(input: HTMLInputElement, field: DateField) {
  const half = isHalfDate(input) ? { text: 'Ngày chưa đủ, hoặc lịch không có' } : undefined
  markField(input, half ?? (input.value ? objectionTo(input.value, field) : undefined))
  if (refusalOf(input) || !field.change) return
  field.change(input.value)
  noteValueTold(input)
}

export const dateField = (field: DateField) =>
  html`<span class="k-date"
    ><input
      ${ref(field.month ? readsMonths : readsDays)}
      class=${field.invalid ? 'form-control is-invalid' : 'form-control'}
      id=${field.id ?? nothing}
      name=${field.name ?? nothing}
      placeholder=${field.month ? 'mm/yyyy' : 'dd/mm/yyyy'}
      autocomplete="off"
      aria-label=${field.label ?? nothing}
      min=${field.min ?? nothing}
      max=${latest(field) ?? nothing}
      ?required=${field.required}
      ?disabled=${field.disabled}
      .value=${unlessTyped(field.month ? field.value : dayOf(field.value))}
      @change=${({ target }: Event) => change(target as HTMLInputElement, field)}
    />${calendarButton(field.month)}</span
  >`
