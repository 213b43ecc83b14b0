// A line's quantity with its buttons, in the cart and in the editor of an order.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

export interface QuantityLine {
  name: string
  unit?: string
  quantity: number
  set: (typed: unknown) => void
  remove: () => void
  /** On the button that removes. */
  sign?: string
}

export const quantityLine = ({ name, unit, quantity, set, remove, sign = '×' }: QuantityLine) =>
  html`<div class="d-flex align-items-center gap-2 py-1 border-bottom">
    <span class="flex-fill" style="min-width:0"
      >${name}${unit ? html` <small class="text-secondary">(${unit})</small>` : ''}</span
    >
    <div class="input-group flex-nowrap" style="width:8.5rem">
      <button
        type="button"
        class="btn btn-outline-secondary"
        aria-label="Bớt ${name}"
        ?disabled=${quantity <= 1}
        @click=${() => set(quantity - 1)}
      >
        -
      </button>
      <input
        class="form-control text-center px-1"
        type="number"
        min="1"
        inputmode="numeric"
        aria-label="Số lượng ${name}"
        .value=${live(String(quantity))}
        @change=${({ target }: Event) => set((target as HTMLInputElement).value)}
        @keydown=${(event: KeyboardEvent) => {
          if (event.key !== 'Enter') return
          event.preventDefault()
          ;(event.target as HTMLInputElement).blur()
        }}
      />
      <button
        type="button"
        class="btn btn-outline-secondary"
        aria-label="Thêm ${name}"
        @click=${() => set(quantity + 1)}
      >
        +
      </button>
    </div>
    <button type="button" class="btn btn-link text-danger" aria-label="Bỏ ${name}" @click=${remove}>${sign}</button>
  </div>`
