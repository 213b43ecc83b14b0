// The buttons of the map's tool bar.
import { html, nothing } from 'lit-html'

export interface BarButton {
  id: string
  label: unknown
  /** A layer that is shown. */
  on?: boolean
  press: () => unknown
  title?: string
  disabled?: boolean
}

/** A button of the map's tool bar. */
export const barButton = ({ id, label, on = false, press, title, disabled }: BarButton) =>
  html`<button
    type="button"
    id=${id}
    class=${on ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    aria-pressed=${on}
    title=${title ?? nothing}
    ?disabled=${disabled}
    @click=${press}
  >
    ${label}
  </button>`
