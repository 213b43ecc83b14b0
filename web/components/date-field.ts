// A date field that reads DD/MM/YYYY in every browser: `dateField({ id: 'from', value: '2025-10-14', change })`.
import { html, noChange, nothing } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'
import { unlessTyped } from './unless-typed'

export interface DateField {
  id?: string
  name?: string
  /** `YYYY-MM-DD`, for `month` `YYYY-MM`. */
  value?: string | null
  change?: (value: string) => void
  /** Where no `<label for>` stands beside it. */
  label?: string
  min?: string
  max?: string
  required?: boolean
  disabled?: boolean
  invalid?: boolean
  month?: boolean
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
      max=${field.max ?? nothing}
      ?required=${field.required}
      ?disabled=${field.disabled}
      .value=${unlessTyped(field.value)}
      @input=${({ target }: Event) => showDate(target as HTMLInputElement)}
      @change=${({ target }: Event) => {
        const { value } = target as HTMLInputElement
        if (value[0] !== '0') field.change?.(value) // else the year is still being typed: 0002, 0020 …
      }}
      ${shown()}
  /></span>`

/** What covers the browser's own order of day and month; also for a field whose value was set by hand. */
export function showDate(input: HTMLInputElement) {
  const text = input.value.split('-').reverse().join('/')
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
