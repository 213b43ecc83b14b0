// A time of day, typed as 605 and shown as 06:05: `timeField({ id: 'start', value: '06:05', change })`.
import { html, nothing } from 'lit-html'
import { completeTime, maskTime } from '#utils/dates'
import { markField, nameOf, type Objection, refusalOf } from './field-marks'
import './retype'
import { unlessTyped } from './unless-typed'

const shapedTexts = new WeakMap<HTMLInputElement, string>()
const digits = (text: string) => text.replace(/\D/g, '')

/**
 * The mask makes a time of everything: "2400" becomes 20:00, "1175" 11:07. A field whose digits it dropped or moved is
 * marked when it is left, until it is left once more.
 */
function noteSlip(input: HTMLInputElement, typed: string, shaped: string) {
  const before = shapedTexts.get(input)
  const goesOn = !!before && typed.startsWith(before)
  shapedTexts.set(input, shaped)
  const slipped = ![digits(typed), `0${digits(typed)}`].includes(digits(shaped))
  if (slipped) {
    input.dataset.slip = 'typed'
    input.addEventListener('blur', showSlip) // after the field's own handlers, which write the whole time
  } else if (!goesOn) delete input.dataset.slip
}

/** Asked about before it is saved. */
export const timeSlip = (input: HTMLInputElement): Objection | undefined =>
  input.dataset.slip && input.value
    ? { text: `${nameOf(input) ?? 'Giờ'}: không có giờ như vừa gõ, máy đọc là ${input.value}`, unlikely: true }
    : undefined

function showSlip({ target }: Event) {
  const input = target as HTMLInputElement
  if (!input.dataset.slip) return
  if (input.dataset.slip === 'typed' && input.value) {
    input.setAttribute('data-slip', 'shown') // the whole name, by which the build keeps its rule
    input.title = `Máy đọc là ${input.value}. Kiểm tra lại.`
    if (!refusalOf(input)) markField(input, timeSlip(input)) // a table's save asks, too
  } else {
    if (!refusalOf(input)) markField(input)
    delete input.dataset.slip
    input.removeAttribute('title')
  }
}

/** While typing. Only at the end of the text: a correction in the middle keeps its place. */
export function shapeTime(input: HTMLInputElement, mask = maskTime) {
  const typed = input.value.replace(/o/gi, '0') // "18O5" without its letter would be 18:50
  const atEnd = input.selectionStart === null || input.selectionStart === typed.length
  if (!atEnd) return
  const shaped = mask(typed)
  noteSlip(input, typed, shaped)
  if (shaped !== input.value) input.value = shaped
}

/** When the field is left: the whole time, or what was typed, marked, when it is none. */
function settleTime(input: HTMLInputElement) {
  const time = completeTime(input.value)
  const wrong = !time && !!input.value.trim()
  if (!wrong) input.value = time
  markField(input, wrong ? { text: 'Không đọc được giờ này' } : timeSlip(input))
  return wrong ? undefined : time
}

export interface TimeField {
  id?: string
  name?: string
  value?: string | null
  /** When the field is left: `HH:MM`, or '' for none. */
  change?: (time: string) => void
  label?: string
  placeholder?: string
  disabled?: boolean
  readonly?: boolean
}

export const timeField = (field: TimeField) =>
  html`<input
    class="form-control time24"
    inputmode="numeric"
    maxlength="5"
    autocomplete="off"
    id=${field.id ?? nothing}
    name=${field.name ?? nothing}
    aria-label=${field.label ?? nothing}
    placeholder=${field.placeholder ?? 'HH:MM'}
    ?disabled=${field.disabled}
    ?readonly=${field.readonly}
    .value=${unlessTyped(field.value)}
    @input=${({ target }: Event) => shapeTime(target as HTMLInputElement)}
    @change=${({ target }: Event) => {
      const time = settleTime(target as HTMLInputElement)
      if (time !== undefined) field.change?.(time)
    }}
  />`
