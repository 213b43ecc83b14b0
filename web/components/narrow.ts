// Is the screen a phone's? `narrow.matches` in a view: it is drawn again when the phone is turned.
import { html } from 'lit-html'
import { redraw } from './screens'

const screen = globalThis.matchMedia?.('(max-width: 767.98px)') // none where only rules run
screen?.addEventListener('change', redraw)
export const narrow: { readonly matches: boolean } = screen ?? { matches: false }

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
