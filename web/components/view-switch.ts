// Buttons side by side, one of them pressed: which view of a screen is shown.
import { html } from 'lit-html'

/** `viewSwitch('Cách xem', [['table', '☰ Bảng'], ['tree', '🌳 Cây']], view, (key) => …)` */
export const viewSwitch = <Key extends string | number>(
  label: string,
  views: readonly (readonly [key: Key, title: unknown, ...rest: unknown[]])[],
  chosen: Key,
  choose: (key: Key) => unknown,
) =>
  html`<div class="btn-group flex-wrap" role="group" aria-label=${label}>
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
