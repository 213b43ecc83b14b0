// A plain table in which a column is one entry: `table({ columns, rows, none: 'Chưa có quỹ nào.' })`. With search, order,
// pages or Excel it is a `dataTable`.
import { html, nothing } from 'lit-html'
import { capped } from './data-table'
import { empty } from './screens'

export interface PlainColumn<Row> {
  label: unknown
  show: (row: Row, place: number) => unknown
  /** Stands under its own digits. */
  number?: boolean
  /** A text that runs over several lines. */
  long?: boolean
}

interface PlainTable<Row> {
  columns: readonly PlainColumn<Row>[]
  rows: readonly Row[]
  /** What stands there without rows: a text, or a template of one's own. */
  none: unknown
  /** Only the first rows, and how many more there are: "… và 12 dòng nữa", or the words of `rest`. */
  most?: number
  rest?: string | ((rest: number) => string)
  /** On a phone each row is a card: its first column, then the values with their labels. */
  stack?: boolean
}

export function table<Row>({ columns, rows, none, most = Infinity, rest, stack }: PlainTable<Row>) {
  if (!rows.length) return typeof none === 'string' ? empty(none) : none
  const look = ({ number, long }: PlainColumn<Row>) => (number ? 'k-num' : long ? 'k-wrap' : '')
  const line = (row: Row, place: number) =>
    html`<tr>
      ${columns.map(
        (column, at) =>
          html`<td class=${look(column)} data-label=${stack && at ? column.label : nothing}>
            ${column.show(row, place)}
          </td>`,
      )}
    </tr>`
  return html`<div class="k-scroll">
    <table class="table table-hover k-table m-0 ${stack ? 'k-stack' : ''}">
      <thead>
        <tr>
          ${columns.map(({ label, number }) => html`<th class=${number ? 'k-num' : ''}>${label}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${capped(rows, most, columns.length, line, rest)}
      </tbody>
    </table>
  </div>`
}
