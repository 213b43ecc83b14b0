// How a balance and what changes it look in all tables of the wallets.
import { html } from 'lit-html'
import { coDau } from '#nhienlieu/core/format'
import { showNumber } from '#utils/numbers'

/** Always two decimals, so that they stand below each other. */
const shown = (litres: number) => showNumber(litres, 2)

/** Below zero in another colour, beyond the limit with a sign as well. */
export const soDu = (litres: number, beyond?: boolean) =>
  beyond
    ? html`<span class="text-danger" title="Vượt hạn mức ứng trước">⚠ ${shown(litres)}</span>`
    : litres < 0
      ? html`<span style="color:var(--k-warn)">${shown(litres)}</span>`
      : shown(litres)

export const thayDoi = (litres: number) =>
  html`<span class=${litres < 0 ? 'text-danger' : 'text-success'}>${coDau(litres, 2)}</span>`
