// Is the screen a phone's? `narrow.matches` in a view: it is drawn again when the phone is turned.
import { html } from 'lit-html'
import { phoneScreen, screenUpTo } from './phone'
import { redraw } from '#components/screens'

function followed(screen: ReturnType<typeof screenUpTo>) {
  screen.addEventListener?.('change', redraw)
  return screen
}
export const narrow = followed(phoneScreen)
/** Where tables are cards: also a standing tablet. */
export const uprightScreen = followed(screenUpTo('991.98px'))

/** How a screen is meant: folded on a phone, where the work comes first. */
export const usageNote = (text: unknown) =>
  narrow.matches
    ? html`<details>
        <summary>ℹ️ Hướng dẫn</summary>
        ${text}
      </details>`
    : text
