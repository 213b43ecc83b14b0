// How a balance and what changes it look in all tables of the wallets.
import { html } from 'lit-html'
import { coDau, fmtL } from '#nhienlieu/core/format'

/** Below zero in another colour, beyond the limit with a sign as well. */
export const soDu = (litres: number, beyond?: boolean) =>
  beyond
    ? html`<span class="text-danger" title="Vượt hạn mức ứng trước">⚠ ${fmtL(litres)}</span>`
    : litres < 0
      ? html`<span style="color:var(--k-warn)">${fmtL(litres)}</span>`
      : fmtL(litres)

export const thayDoi = (litres: number) =>
  html`<span class=${litres < 0 ? 'text-danger' : 'text-success'}>${coDau(litres)}</span>`
