// A time of day, typed as 605 and shown as 06:05: `timeField({ id: 'start', value: '06:05', change })`.
import { html, nothing } from 'lit-html'
import { completeTime, maskTime } from '#utils/dates'
import { unlessTyped } from './unless-typed'

/** While typing. Only at the end of the text: a correction in the middle keeps its place. */
export function shapeTime(input: HTMLInputElement) {
  const atEnd = input.selectionStart === null || input.selectionStart === input.value.length
  if (!atEnd) return
  const shaped = maskTime(input.value)
  if (shaped !== input.value) input.value = shaped
}

/** When the field is left: the whole time, or what was typed, marked, when it is none. */
export function settleTime(input: HTMLInputElement) {
  const time = completeTime(input.value)
  const wrong = !time && !!input.value.trim()
  input.classList.toggle('is-invalid', wrong)
  input.toggleAttribute('aria-invalid', wrong)
  if (!wrong) input.value = time
  return time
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
      field.change?.(time)
    }}
  />`
