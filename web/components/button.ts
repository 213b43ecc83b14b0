// An ordinary button, which opens, chooses or goes somewhere. What saves is a `busyButton`.
import { html, nothing } from 'lit-html'

export interface ButtonOptions {
  look?: string
  id?: string
  /** Also its name, where the label is a sign. */
  title?: string
  disabled?: boolean
}

export const button = (
  label: unknown,
  press: (event: Event) => unknown,
  { look = 'btn btn-outline-secondary', id, title, disabled = false }: ButtonOptions = {},
) =>
  html`<button
    type="button"
    class=${look}
    id=${id ?? nothing}
    title=${title || nothing}
    aria-label=${title && !/\p{L}/u.test(String(label)) ? title : nothing}
    ?disabled=${disabled}
    @click=${press}
  >
    ${label}
  </button>`
