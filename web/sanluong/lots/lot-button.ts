// A lot in a list: a press opens its dossier.
import { html } from 'lit-html'
import { later } from '#utils/modules'

/** The dossier rests on most of the page: a list need not wait for that. */
const { openLoDossier } = later(() => import('#sanluong/dossier-opening'), 'openLoDossier')

export const lotButton = (code: string, label: unknown = code) =>
  html`<button
    type="button"
    class="btn btn-link p-0 text-start"
    title="Mở hồ sơ lô"
    @click=${(event: Event) => {
      event.stopPropagation()
      void openLoDossier(code)
    }}
  >
    ${label}
  </button>`
