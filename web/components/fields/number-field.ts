// A number as people here type it: comma or point while typing, "1.234,5" when the field is left, so that the person
// sees what was understood. What is none, or cannot be, is marked, and no save goes past it.
import { html, nothing } from 'lit-html'
import { faultOf } from '#utils/documents/declared'
import { readAmount, readNumber, showNumber } from '#utils/numbers'
import { markField, nameOf, type Objection, refusalOf } from './field-marks'
import { valueOnEntry } from './retype'
import { storedValue, unlessTyped } from './unless-typed'

export interface NumberForm {
  /** Fixed decimals. */
  decimals?: number
  /** Weights, counts, money: "1.500" is 1500. Without it "1.500" is one and a half, unless there are no decimals. */
  amount?: boolean
  /** Differences and corrections, degrees of a freezer: it may be below zero. */
  signed?: boolean
  /** What can be: from 0, and up to 100 for "%", where nothing else is said. */
  min?: number
  max?: number
  /** What usually is: anything else is asked about once, before it is saved. */
  usual?: readonly [least: number, most: number]
  unit?: unknown
  /** Others reckon with it: who empties a filled field is asked. */
  counts?: boolean
  /** In place of these bounds: what a declaration says (`bounds` of `components/forms/stands`). */
  judge?: (value: number) => Objection | undefined
}

const grouped = ({ decimals, amount }: NumberForm) => (amount ?? decimals === 0) && (decimals ?? 0) < 3

export const readTyped = (text: string, form: NumberForm = {}) => (grouped(form) ? readAmount : readNumber)(text)

/** The text of a number in a field; `readTyped` reads the same number from it. */
export function typedNumber(value: unknown, form: NumberForm = {}) {
  const number = readNumber(value)
  if (number === null) return ''
  // Without fixed decimals a point between thousands would be read as the decimal sign.
  if (form.decimals === undefined) {
    const text = String(number).replace('.', ',')
    return grouped(form) && readAmount(text) !== number ? `${text}0` : text // 12,125 kg, no 12.125
  }
  return showNumber(number, form.decimals)
}

/** What speaks against a number in this field. */
export function objectionTo(value: number, form: NumberForm, label = 'Số này'): Objection | undefined {
  if (form.judge) return form.judge(value)
  const { signed, min = signed ? undefined : 0, max = form.unit === '%' ? 100 : undefined, usual } = form
  const unit = typeof form.unit === 'string' ? form.unit : undefined
  return faultOf({ name: '', holds: { value: { is: 'number', label, unit, min, max, usual } } }, 'value', value)
}

const figures = (value: number) =>
  String(Math.abs(value))
    .replace('.', '')
    .replace(/^0+|0+$/g, '')

/**
 * The same figures with the comma elsewhere or a zero too many (7,15 and 715, 0,029 and 0,29, 1.500 and 15.000), or one
 * figure too many or too few (18.520 and 185.220). A single one says nothing: 5 and 50 are both usual.
 */
function isSlip(before: number, now: number) {
  const ratio = Math.abs(now / before)
  if (!(ratio > 5 || ratio < 0.2)) return false
  const [long, short] = [figures(before), figures(now)].sort((a, b) => b.length - a.length) as [string, string]
  if (long === short) return long.length > 1
  const without = (_: unknown, at: number) => long.slice(0, at) + long.slice(at + 1)
  return short.length > 2 && Array.from({ length: long.length }, without).includes(short)
}

/** What a finger makes of the number that stood there is asked about, also where any such number can be. Both as texts. */
export function slipFrom(stored: string, text: string, form: NumberForm, label = 'Số này'): Objection | undefined {
  if (!text)
    return form.counts && stored ? { text: `${label}: để trống, trước là ${stored}`, unlikely: true } : undefined
  const [before, now] = [readTyped(stored, form), readTyped(text, form)]
  if (before === null || now === null || !isSlip(before, now)) return undefined
  if (objectionTo(before, form, label)) return undefined // that one was the slip, and is corrected
  return { text: `${label}: ${text}, trước là ${stored}`, unlikely: true }
}

/** The texts that stood in a field: who puts one back corrects himself. */
const earlier = new WeakMap<HTMLInputElement, Set<string>>()

function slipIn(input: HTMLInputElement, form: NumberForm): Objection | undefined {
  const stored = valueOnEntry(input) ?? storedValue(input) ?? ''
  const known = earlier.get(input) ?? new Set()
  earlier.set(input, known.add(stored))
  if (known.has(input.value)) return undefined
  return slipFrom(stored, input.value, form, nameOf(input))
}

/** When the field is left: the number in our own form, or what was typed, marked, when it is none. */
export function settleNumber(input: HTMLInputElement, form: NumberForm = {}) {
  const number = readTyped(input.value, form)
  if (number === null && input.value.trim()) {
    markField(input, { text: 'Không đọc được số này' })
    return null
  }
  const shown = typedNumber(number, form)
  const objection = number === null ? undefined : objectionTo(number, form, nameOf(input))
  // 11,5 where whole numbers stand: beside a 12 nobody would understand what is wrong.
  if (!objection || readTyped(shown, form) === number) input.value = shown
  markField(input, objection ?? slipIn(input, form))
  return readTyped(input.value, form) // with the decimals that the person now sees
}

export interface NumberField extends NumberForm {
  id?: string
  name?: string
  value?: unknown
  /** When the field is left; null for an empty field. What is refused is not told: the old value stays, and nothing is saved. */
  change?: (value: number | null) => void
  label?: string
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
      if (!refusalOf(target as Element)) field.change?.(number)
    }}
  />`
  return field.unit
    ? html`<div class="input-group has-validation">${input}<span class="input-group-text">${field.unit}</span></div>`
    : input
}
