// An ordinary button, which opens, chooses or goes somewhere. What saves is a `busyButton`.
import { html, nothing } from 'lit-html'

export interface ButtonOptions {
  look?: string
  id?: string
  /** Also its name, where the label is a sign. */
  title?: string
  disabled?: boolean
  /** Whoever may only read the page does not see it. */
  writes?: boolean
}

export const button = (
  label: unknown,
  press: (event: PointerEvent) => unknown,
  { look = 'btn btn-outline-secondary', id, title, disabled = false, writes = false }: ButtonOptions = {},
) =>
  html`<button
    type="button"
    class=${look}
    id=${id ?? nothing}
    title=${title || nothing}
    aria-label=${title && !/\p{L}/u.test(String(label)) ? title : nothing}
    ?disabled=${disabled}
    ?data-write=${writes}
    @click=${press}
  >
    ${label}
  </button>`
