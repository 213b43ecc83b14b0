// What the three views have in common.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/dialog'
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

/** A row that opens the lot's dossier on this tab; the button is there for the keyboard. */
export const lotRow = (code: string, dossierTab: string, cells: (button: unknown) => unknown, look?: string) =>
  html`<tr role="button" style=${look ?? nothing} @click=${() => SanluongVcTong.goLo(code, dossierTab)}>
    ${cells(html`<button type="button" class="btn btn-link p-0 fw-bold" title="Mở hồ sơ lô">${code}</button>`)}
  </tr>`
