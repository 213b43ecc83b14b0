// A line's quantity with its buttons, in the cart and in the editor of an order.
import { html } from 'lit-html'
import { refusalOf } from '#components/fields/field-marks'
import { settleNumber } from '#components/fields/number-field'
import { bounds } from '#components/forms/stands'
import { unlessTyped } from '#components/fields/unless-typed'
import { ORDER_LINES } from '#records/supplies'

/** For a field with a quantity: "1.500" is over a thousand. */
export const QUANTITY = { amount: true, ...bounds(ORDER_LINES, 'quantity') }

/**
 * The line keeps no quantity of its own. `set` receives the new total, not the difference, and the
 * caller has to store it and draw again.
 */
export interface QuantityLine {
  name: string
  unit?: string
  quantity: number
  set: (quantity: number) => void
  remove: () => void
  /** On the button that removes. */
  sign?: string
}

/**
 * From 3, the minus button calls `set(2)`; at 1 it is disabled, so a line goes away only through
 * the remove button. A field left empty gets the old quantity back before `settleNumber` reads it,
 * so clearing it does not count as zero. Input that yields null or is refused never reaches `set`,
 * and the stored quantity stays. Enter is stopped from submitting a surrounding form; leaving the
 * field by `blur` makes the browser fire `change`, so typing and Enter end in the same handler.
 */
export const quantityLine = ({ name, unit, quantity, set, remove, sign = '×' }: QuantityLine) =>
  html`<div class="d-flex align-items-center gap-2 py-1 border-bottom">
    <span class="flex-fill" style="min-width:0"
      >${name}${unit ? html` <small class="text-secondary">(${unit})</small>` : ''}</span
    >
    <div class="input-group has-validation" style="width:8.5rem">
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
        inputmode="numeric"
        autocomplete="off"
        aria-label="Số lượng ${name}"
        .value=${unlessTyped(String(quantity))}
        @change=${({ target }: Event) => {
          const input = target as HTMLInputElement
          if (!input.value.trim()) input.value = String(quantity)
          const typed = settleNumber(input, QUANTITY)
          if (typed !== null && !refusalOf(input)) set(typed)
        }}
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
