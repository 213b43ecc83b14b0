// A number as people here type it: comma or point while typing, "1.234,5" when the field is left, so that the person
// sees what was understood.
import { html, nothing } from 'lit-html'
import { readAmount, readNumber, showNumber } from '#utils/numbers'
import { notify } from '#utils/notify'
import { unlessTyped } from './unless-typed'

export interface NumberForm {
  /** Fixed decimals. */
  decimals?: number
  /** Weights, counts, money: "1.500" is 1500. Without it "1.500" is one and a half, unless there are no decimals. */
  amount?: boolean
  /** A number that can be read, but cannot be. */
  wrong?: (value: number) => boolean
}

const grouped = ({ decimals, amount }: NumberForm) => (amount ?? decimals === 0) && (decimals ?? 0) < 3

export const readTyped = (text: string, form: NumberForm = {}) => (grouped(form) ? readAmount : readNumber)(text)

/** The text of a number in a field; `readTyped` reads the same number from it. */
export function typedNumber(value: unknown, form: NumberForm = {}) {
  const number = readNumber(value)
  if (number === null) return ''
  // Without fixed decimals a point between thousands would be read as the decimal sign.
  if (form.decimals === undefined) return String(number).replace('.', ',')
  return showNumber(number, form.decimals)
}

export function markField(input: HTMLElement, wrong: boolean) {
  input.classList.toggle('is-invalid', wrong)
  input.toggleAttribute('aria-invalid', wrong)
}

/** When the field is left: the number in our own form, or what was typed, marked, when it is none. */
export function settleNumber(input: HTMLInputElement, form: NumberForm = {}) {
  const number = readTyped(input.value, form)
  const unread = number === null && !!input.value.trim()
  markField(input, unread || (number !== null && !!form.wrong?.(number)))
  if (unread) return null
  input.value = typedNumber(number, form)
  return readTyped(input.value, form) // with the decimals that the person now sees
}

export interface NumberField extends NumberForm {
  id?: string
  name?: string
  value?: unknown
  /** When the field is left; null for an empty field, or one without a number. */
  change?: (value: number | null) => void
  label?: string
  unit?: unknown
  /** What it takes, "từ 0 đến 300 ha": shown while the field is marked. */
  range?: string
  placeholder?: string
  disabled?: boolean
  readonly?: boolean
}

export function numberField(field: NumberField) {
  const input = html`<input
    class="form-control text-end"
    inputmode="decimal"
    autocomplete="off"
    id=${field.id ?? nothing}
    name=${field.name ?? nothing}
    aria-label=${field.label ?? nothing}
    placeholder=${field.placeholder ?? nothing}
    ?disabled=${field.disabled}
    ?readonly=${field.readonly}
    .value=${unlessTyped(typedNumber(field.value, field))}
    @change=${({ target }: Event) => {
      const number = settleNumber(target as HTMLInputElement, field)
      field.change?.(number)
    }}
  />`
  const range = field.range ? html`<div class="invalid-feedback" role="alert">Một số ${field.range}</div>` : nothing
  return field.unit
    ? html`<div class="input-group has-validation">
        ${input}<span class="input-group-text">${field.unit}</span>${range}
      </div>`
    : html`${input}${range}`
}

/** Asked before saving the fields of an element: a number that was not understood must not pass for an empty field. */
export function misread(form: string) {
  const field = document.getElementById(form)?.querySelector<HTMLElement>('.is-invalid')
  field?.focus()
  if (field) notify('Có ô chưa phải là số — sửa lại rồi lưu.', 'warning')
  return !!field
}
