// A grid of tick boxes: who may do what, which team has which factor.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'

/**
 * Serves for a row as well as a column. The `id` goes to `has` and `tick`; among rows it is also
 * the key for `repeat`, so it must not occur twice.
 */
export interface TickLine {
  id: string
  label: string
}

export interface TickMatrix {
  rows: readonly TickLine[]
  columns: readonly TickLine[]
  /** The heading over the names of the rows. */
  corner?: unknown
  /**
   * Asked once for each cell at every draw: 20 rows by 5 columns make 100 calls.
   */
  has: (row: string, column: string) => boolean
  /**
   * Comes after the box has changed, with its new state. The grid stores nothing, so the caller
   * must keep it for `has`.
   */
  tick: (row: string, column: string, ticked: boolean) => void
  disabled?: boolean
}

/**
 * `live` compares with the box as it stands, not with the value drawn last: if a tick is not kept,
 * `has` still says false and the next draw unticks the box.
 */
export const tickMatrix = ({ rows, columns, corner, has, tick, disabled }: TickMatrix) =>
  html`<div class="k-scroll" style="max-height:70vh">
    <table class="k-sheet">
      <thead>
        <tr>
          <th class="k-fix text-start">${corner}</th>
          ${columns.map(({ label }) => html`<th>${label}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${repeat(
          rows,
          ({ id }) => id,
          ({ id, label }) =>
            html`<tr>
              <th scope="row" class="k-fix fw-normal">${label}</th>
              ${columns.map(
                (column) =>
                  html`<td class="text-center">
                    <input
                      class="form-check-input m-0"
                      type="checkbox"
                      aria-label="${label}: ${column.label}"
                      ?disabled=${disabled}
                      .checked=${live(has(id, column.id))}
                      @change=${({ target }: Event) => tick(id, column.id, (target as HTMLInputElement).checked)}
                    />
                  </td>`,
              )}
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
