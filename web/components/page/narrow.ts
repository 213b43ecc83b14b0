// Is the screen a phone's? `narrow.matches` in a view: it is drawn again when the phone is turned.
import { html } from 'lit-html'
import { phone, upTo } from './phone'
import { redraw } from '#components/screens'

function followed(screen: ReturnType<typeof upTo>) {
  screen.addEventListener?.('change', redraw)
  return screen
}
export const narrow = followed(phone)
/** Where tables are cards: also a standing tablet. */
export const upright = followed(upTo('991.98px'))

/** How a screen is meant: folded on a phone, where the work comes first. */
export const guidance = (text: unknown) =>
  narrow.matches
    ? html`<details>
        <summary>ℹ️ Hướng dẫn</summary>
        ${text}
      </details>`
    : text
