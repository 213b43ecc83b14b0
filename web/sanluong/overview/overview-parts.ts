// What the three views have in common.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { SanluongVcTong } from './overview'

export const cardHead = (count: unknown, before: unknown = nothing) =>
  html`<div class="card-header k-bar align-items-center">
    ${before}<span id="vcCount" role="status">${count}</span>
    <div class="k-push">
      ${busyButton('📥 Xuất Excel', () => SanluongVcTong.exportXlsx(), {
        look: 'btn btn-outline-secondary btn-sm',
        busy: 'Đang xuất…',
      })}
    </div>
  </div>`

/** The lot's code, which opens its dossier on this tab; a press elsewhere on the row reaches it, too. */
export const codeButton = (code: string) =>
  html`<button type="button" class="btn btn-link p-0 fw-bold" title="Mở hồ sơ lô">${code}</button>`

export const lotRow = (code: string, dossierTab: string, cells: (button: unknown) => unknown, look?: string) =>
  html`<tr class="k-press" style=${look ?? nothing} @click=${() => SanluongVcTong.goLo(code, dossierTab)}>
    ${cells(codeButton(code))}
  </tr>`
