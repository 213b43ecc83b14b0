// A table of rows that are typed in a dialog: history, trainings, salary.
import { html } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import type { Dialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'

/**
 * Draws an editable table from a list of columns and writes what is typed straight into the
 * caller's rows. `rowTable` picks the input for each cell from its column, and the caller later
 * finds the edits in the very objects it handed over and saves them itself. Adding and removing
 * rows changes the caller's array, marks the dialog as changed and redraws it; typing in a cell
 * only sets the value.
 */
export interface RowColumn<Row> {
  name: keyof Row & string
  label: string
  /** A line of text unless given. */
  kind?: 'date' | 'number'
  /** A day on which something has happened. */
  past?: boolean
  /**
   * Reaches number fields only.
   */
  decimals?: number
  /** The options of a select. */
  options?: (value: never) => unknown
  /** What a chosen option stores, where it is no text. */
  read?: (chosen: string) => unknown
  /**
   * Shown only in plain text inputs; dates, numbers and selects ignore it.
   */
  hint?: string
  /** In `rem`. */
  width?: number
}

export interface RowTable<Row> {
  title: unknown
  /**
   * The live array, not a copy: rows are pushed into it and spliced out of it.
   */
  rows: Row[]
  columns: readonly RowColumn<Row>[]
  create: () => Row
  add: string
  disabled: boolean
}

export function rowTable<Row extends object>(dialog: Dialog, table: RowTable<Row>) {
  const { title, rows, columns, create, add, disabled } = table
  // Wraps a change of the row count as a click handler. The redraw comes last, so that it already
  // shows the new rows.
  const change = (work: () => void) => () => {
    work()
    dialog.changed = true
    redraw()
  }
  // The kind is looked at before the options, so a date or number column never becomes a select.
  const cell = (row: Row, { name, label, kind, past, decimals, options, read, hint }: RowColumn<Row>) => {
    const value = row[name]
    // Changes the row in place. A new object would break the link to the caller's data and to the
    // drawn line, which is keyed by the row.
    const set = (next: unknown) => Object.assign(row, { [name]: next })
    if (kind === 'date') return dateField({ label, value: value as string, past, disabled, change: set })
    if (kind === 'number') return numberField({ label, value, decimals, disabled, change: set })
    const type = ({ target }: Event) => {
      const text = (target as HTMLInputElement).value
      // Select and text input both deliver text. `read` converts it where something else is
      // stored, as when the choice 'false' becomes the boolean false.
      set(read ? read(text) : text)
    }
    if (options)
      return html`<select class="form-select" aria-label=${label} ?disabled=${disabled} @change=${type}>
        ${options(value as never)}
      </select>`
    return html`<input
      class="form-control"
      aria-label=${label}
      placeholder=${hint ?? ''}
      ?disabled=${disabled}
      .value=${unlessTyped(value as string)}
      @input=${type}
    />`
  }
  // Rows have no id, so the row object itself is the key and the other inputs stay in place when
  // one row goes. The position is looked up at the click: once A is removed from A, B, C, B is at
  // 0. A disabled table has no buttons for adding or removing.
  return html`<section class="mt-4">
    <div class="k-bar align-items-center mb-1">
      <h3 class="h6 m-0">${title}</h3>
      ${
        disabled
          ? ''
          : html`<button
              type="button"
              class="btn btn-sm btn-outline-secondary k-push"
              @click=${change(() => rows.push(create()))}
            >
              + ${add}
            </button>`
      }
    </div>
    ${
      rows.length
        ? html`<div class="k-scroll">
            <table class="table k-table k-edit k-stack k-fields mb-0">
              <thead>
                <tr>
                  ${columns.map(({ label, width = 9 }) => html`<th style="min-width:${width}rem">${label}</th>`)}
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  rows,
                  (row) => row,
                  (row) =>
                    html`<tr>
                      ${columns.map((column) => html`<td class=${(column.width ?? 9) > 9 ? 'k-whole' : 'k-two'} data-label=${column.label}>${cell(row, column)}</td>`)}
                      <td class="text-end">
                        ${
                          disabled
                            ? ''
                            : button(
                                '✕',
                                change(() => rows.splice(rows.indexOf(row), 1)),
                                { look: 'btn btn-link text-danger px-2', title: 'Xóa dòng' },
                              )
                        }
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary small mb-0">Chưa có dòng nào.</p>`
    }
  </section>`
}
