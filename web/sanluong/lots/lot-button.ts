import { html } from 'lit-html'
import { openLoDossier } from '#sanluong/dossier-opening'

/** A lot in a list: a press opens its dossier. */
export const lotButton = (code: string, label: unknown = code) =>
  html`<button
    type="button"
    class="btn btn-link p-0 text-start"
    title="Mở hồ sơ lô"
    @click=${(event: Event) => {
      event.stopPropagation()
      openLoDossier(code)
    }}
  >
    ${label}
  </button>`
