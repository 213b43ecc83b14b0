// Buttons side by side, one of them pressed: which view of a screen is shown.
import { html, nothing } from 'lit-html'
import { keepInSight } from '#components/page/frame'

/** On a phone more of them than this fill half the screen before anything is shown: they stand in one row to swipe. */
const ROWS_HOLD = 3

/** `viewSwitch('Cách xem', [['table', '☰ Bảng'], ['tree', '🌳 Cây']], view, (key) => …)` */
export const viewSwitch = <Key extends string | number>(
  label: string,
  views: readonly (readonly [key: Key, title: unknown, ...rest: unknown[]])[],
  chosen: Key,
  choose: (key: Key) => unknown,
) =>
  html`<div
    class=${views.length > ROWS_HOLD ? 'btn-group k-swipe' : 'btn-group flex-wrap'}
    role="group"
    aria-label=${label}
    ${views.length > ROWS_HOLD ? keepInSight() : nothing}
  >
    ${views.map(
      ([key, title]) =>
        html`<button
          type="button"
          class=${key === chosen ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
          aria-pressed=${key === chosen}
          @click=${() => choose(key)}
        >
          ${title}
        </button>`,
    )}
  </div>`
