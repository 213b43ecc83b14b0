// The corrective action that a record has led to: how far it is, and the way to it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { CorrectiveAction } from '#records/corrective-actions'
import { isPending } from './core/corrections-rules'
import { corrections } from './assurance-books'
import { correctionState } from './corrections'

async function open(id: string | undefined) {
  const [{ openCAR }] = await Promise.all([import('./correction-form'), corrections.byId(id) ?? corrections.load()])
  openCAR(id)
}

/** `corrected`: the result for which it was raised does not call for it any more. */
export const sheetLink = (sheet: CorrectiveAction | undefined, corrected = false) =>
  sheet
    ? html`${button(html`🚨 ${sheet.carCode}`, () => open(sheet.id), {
        look: 'btn btn-sm btn-outline-secondary',
        title: 'Mở phiếu',
      })}
      ${correctionState(sheet)}
      ${
        corrected && isPending(sheet)
          ? html`<span class="k-st warn text-wrap">Kết quả đã sửa sau khi lập phiếu: xem lại phiếu</span>`
          : nothing
      }`
    : nothing
