// A small button beside an entry table, found by its name from tests and scripts; who only watches does not see it.
import { html, nothing } from 'lit-html'

export const toolButton = (
  name: string,
  label: string,
  run: () => unknown,
  title?: string,
  look = 'btn-outline-secondary',
) =>
  html`<button
    type="button"
    class="btn btn-sm ${look}"
    data-write
    data-action=${name}
    title=${title ?? nothing}
    @click=${run}
  >
    ${label}
  </button>`
