// The tables of the printed forms, described by their columns.
import { html, nothing, type TemplateResult } from 'lit-html'
import { showRounded, showExact } from '#sanxuat/lytam/core/numbers'
import type { EnteredAmount } from '#records/latex-workbook'
import { sum } from '#utils/numbers'

export interface Column<Row> {
  /** "Xe\nsố" has two lines, and the ₃ of a text stands low. */
  head: string | TemplateResult
  cell: (row: Row, place: number) => unknown
  /** Right, centre; else left. */
  look?: 'r' | 'c'
  /** In the last row. */
  total?: unknown
}
/** Columns under a common heading. */
export interface ColumnGroup<Row> {
  head: string
  columns: readonly Column<Row>[]
}

/** A number as the forms write it, which their spreadsheets read back; without `decimals` as many as it has. */
const printedNumber = (value: EnteredAmount | undefined, decimals?: number) =>
  decimals === undefined ? showExact(value) : showRounded(value, decimals)

/** A column of numbers. */
export const numberColumn = <Row>(
  head: string,
  value: (row: Row) => EnteredAmount | undefined,
  decimals?: number,
  sums?: EnteredAmount,
): Column<Row> => ({
  head,
  look: 'r',
  cell: (row) => printedNumber(value(row), decimals),
  total: printedNumber(sums, decimals),
})

/** A sum for the last row; nothing when no row has a value. */
export const columnTotal = (values: readonly (EnteredAmount | undefined)[]): EnteredAmount =>
  values.some((value) => value != null) ? sum(values) : null

export const columnHeading = (words: string | TemplateResult) =>
  typeof words === 'string'
    ? words
        .split('\n')
        .map((line, place) => [
          place ? html`<br />` : nothing,
          line.split('₃').map((part, at) => [at ? html`<sub>3</sub>` : nothing, part]),
        ])
    : words

/** `last`: the label of a last row, over so many columns. */
export function printTable<Row>(
  columns: readonly (Column<Row> | ColumnGroup<Row>)[],
  rows: readonly Row[],
  last?: readonly [label: string, columns: number],
) {
  const groups = columns.filter((one) => 'columns' in one)
  const all = columns.flatMap((one) => ('columns' in one ? one.columns : [one]))
  const look = (column: Column<Row>) => column.look ?? nothing
  return html`<table>
    <thead>
      <tr>
        ${columns.map((one) =>
          'columns' in one
            ? html`<th colspan=${one.columns.length}>${columnHeading(one.head)}</th>`
            : html`<th rowspan=${groups.length ? 2 : 1}>${columnHeading(one.head)}</th>`,
        )}
      </tr>
      ${
        groups.length
          ? html`<tr>
              ${groups.flatMap((group) => group.columns.map(({ head }) => html`<th>${columnHeading(head)}</th>`))}
            </tr>`
          : nothing
      }
    </thead>
    <tbody>
      ${rows.map(
        (row, place) =>
          html`<tr>
            ${all.map((column) => html`<td class=${look(column)}>${column.cell(row, place)}</td>`)}
          </tr>`,
      )}
      ${
        last
          ? html`<tr class="b">
              <td colspan=${last[1]} class="c">${last[0]}</td>
              ${all.slice(last[1]).map((column) => html`<td class=${look(column)}>${column.total}</td>`)}
            </tr>`
          : nothing
      }
    </tbody>
  </table>`
}
