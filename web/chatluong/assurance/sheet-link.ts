// The corrective action that a record has led to: how far it is, and the way to it.
import { html, nothing } from 'lit-html'
import type { CorrectiveAction } from '#records/corrective-actions'
import { corrections } from './assurance-books'
import { stateOf } from './corrections'

async function open(id: string | undefined) {
  const [{ openCAR }] = await Promise.all([import('./correction-form'), corrections.byId(id) ?? corrections.load()])
  openCAR(id)
}

export const sheetLink = (sheet: CorrectiveAction | undefined) =>
  sheet
    ? html`<button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          title="Mở phiếu"
          @click=${() => open(sheet.id)}
        >
          🚨 ${sheet.carCode}
        </button>
        ${stateOf(sheet)}`
    : nothing
