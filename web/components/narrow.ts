// Is the screen a phone's? `narrow.matches` in a view: it is drawn again when the phone is turned.
import { html } from 'lit-html'
import { redraw } from './screens'

function upTo(width: string): { readonly matches: boolean } {
  const screen = globalThis.matchMedia?.(`(max-width: ${width})`) // none where only rules run
  screen?.addEventListener('change', redraw)
  return screen ?? { matches: false }
}
export const narrow = upTo('767.98px')
/** Where tables are cards: also a standing tablet. */
export const upright = upTo('991.98px')

/** How a screen is meant: folded on a phone, where the work comes first. */
export const guidance = (text: unknown) =>
  narrow.matches
    ? html`<details>
        <summary>ℹ️ Hướng dẫn</summary>
        ${text}
      </details>`
    : text
