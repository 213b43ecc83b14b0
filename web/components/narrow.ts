// Is the screen a phone's? `narrow.matches` in a view: it is drawn again when the phone is turned.
import { html } from 'lit-html'
import { redraw } from './screens'

export const narrow = matchMedia('(max-width: 767.98px)')
narrow.addEventListener('change', redraw)

/** Where tables are cards: also a standing tablet. */
export const upright = matchMedia('(max-width: 991.98px)')
upright.addEventListener('change', redraw)

/** How a screen is meant: folded on a phone, where the work comes first. */
export const guidance = (text: unknown) =>
  narrow.matches
    ? html`<details>
        <summary>ℹ️ Hướng dẫn</summary>
        ${text}
      </details>`
    : text
