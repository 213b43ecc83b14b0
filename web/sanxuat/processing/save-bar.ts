// The bar below an entry table: what the last save left undone, what is typed and not stored, and the button.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { holdView } from '#sanxuat/view-held'
import { type DayEntries, refusedCells } from './day-entries'

interface SaveBar {
  typed: DayEntries
  /** How the table is filled in; on phones it lies folded above the bar, which would cover the rows. */
  hint: unknown
  troubles: readonly string[]
  /** "3 ô chưa lưu" */
  changes: number
  unit?: string
  wrong: number
  /** What is still being read: nothing can be saved before. */
  reading?: string
  ready: boolean
  /** The button, and the name by which tests and scripts find it. */
  label: string
  action: string
  save: () => Promise<unknown>
}

export const saveBar = ({
  typed,
  hint,
  troubles: left,
  changes,
  unit = 'ô',
  wrong,
  reading,
  ready,
  label,
  action,
  save,
}: SaveBar) => {
  const troubles = [...refusedCells(typed), ...left]
  return html`<details class="d-lg-none small text-secondary">
      <summary>Cách nhập bảng này</summary>
      ${hint}
    </details>
    <div class="k-save card flex-row">
      ${
        troubles.length
          ? html`<ul class="alert alert-danger w-100 m-0 ps-4 py-2" role="alert">
              ${troubles.map((what) => html`<li>${what}</li>`)}
            </ul>`
          : nothing
      }
      <small class="d-none d-lg-block text-secondary" style="flex:1 1 24rem">${hint}</small>
      ${changes ? html`<span class="k-st info">${changes} ${unit} chưa lưu</span>` : nothing}
      ${wrong ? html`<span class="k-st bad">${wrong} ô chưa đọc được</span>` : nothing}
      ${reading ? html`<span class="text-secondary">${reading}</span>` : nothing}
      <span data-write data-action=${action}>${busyButton(label, () => holdView(save), { disabled: !ready })}</span>
    </div>`
}
