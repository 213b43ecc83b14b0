// The fields in which bales are counted, on the cards of tanks and compartments.
import { html } from 'lit-html'
import { unlessTyped } from '#components/fields/unless-typed'
import { refusedCells } from '#sanxuat/processing/day-entries'
import { typedCounts } from './balance-save'

/** Typed in, or left by Enter. The browser tells of no change where the same count is typed once more, which was not saved before. */
const touched = new WeakSet<HTMLInputElement>()

/** Enter goes on to the next count. */
function onward(event: KeyboardEvent) {
  if (event.key !== 'Enter') return
  event.preventDefault()
  const field = event.target as HTMLInputElement
  touched.add(field)
  const fields = [
    ...document.querySelectorAll<HTMLInputElement>(
      `#${CSS.escape(field.closest('.k-counts')!.id)} input[data-count]:not(:disabled)`,
    ),
  ]
  const next = fields[fields.indexOf(field) + (event.shiftKey ? -1 : 1)]
  if (next) next.focus()
  else field.blur()
}

interface Count {
  value: unknown
  label: string
  title?: string
  disabled?: boolean
  /** Typed, and not stored: the server refused it. */
  isOpen?: boolean
  /** False: not saved, and the field says so. Null: it shows the stored count again. */
  save: (typed: string) => unknown
}
export function countField({ value, label, title, disabled, isOpen, save }: Count) {
  async function store(field: HTMLInputElement) {
    touched.delete(field)
    const saved = await save(field.value)
    field.classList.toggle('is-invalid', saved === false)
    if (saved === null) field.value = String(value ?? '')
    // Back to it, unless the next count is being typed by now.
    if (saved === false && !touched.has(document.activeElement as HTMLInputElement)) field.focus()
  }
  return html`<input
    class=${isOpen ? 'form-control form-control-sm text-end is-invalid' : 'form-control form-control-sm text-end'}
    style="width:5rem"
    inputmode="numeric"
    autocomplete="off"
    placeholder="bành"
    data-count
    aria-label=${label}
    title=${title ?? label}
    ?disabled=${disabled}
    .value=${unlessTyped(value ?? '')}
    @focus=${({ target }: Event) => (target as HTMLInputElement).select()}
    @keydown=${onward}
    @input=${({ target }: Event) => touched.add(target as HTMLInputElement)}
    @change=${({ target }: Event) => store(target as HTMLInputElement)}
    @blur=${({ target }: Event) => {
      const field = target as HTMLInputElement
      if (touched.delete(field) && field.classList.contains('is-invalid')) void store(field)
    }}
  />`
}

/** What stands in the field of a count: what was typed there, until it is stored. */
export function openCount(row: string, shift: string, stored: unknown) {
  const value = typedCounts().value(row, shift, stored)
  return { value, isOpen: value !== stored }
}

/** Why counts have come back into their fields. */
export const refusedCounts = () =>
  refusedCells(typedCounts).map((why) => html`<p class="alert alert-danger m-0" role="alert">${why}</p>`)

export const selectField = (
  label: string,
  options: unknown,
  save: (value: string) => unknown,
  disabled: boolean,
  bad = false,
) =>
  html`<select
    class=${bad ? 'form-select form-select-sm w-auto is-invalid' : 'form-select form-select-sm w-auto'}
    title=${label}
    aria-label=${label}
    ?disabled=${disabled}
    @change=${({ target }: Event) => void save((target as HTMLSelectElement).value)}
  >
    ${options}
  </select>`
