// A plain table in which a column is one entry: `table({ columns, rows, none: 'Chưa có quỹ nào.' })`. With search, order,
// pages or Excel it is a `dataTable`.
import { html, nothing } from 'lit-html'
import { empty } from './screens'
import { capped, type Unrolled } from './unroll'

export interface PlainColumn<Row> {
  label: unknown
  show: (row: Row, place: number) => unknown
  /** Stands under its own digits. */
  number?: boolean
  /** A text that runs over several lines. */
  long?: boolean
  /** A name that breaks where room is short: on a phone the few columns behind it stay in sight. */
  breaks?: boolean
  /** At the right edge: the buttons of a row. */
  end?: boolean
}

interface PlainTable<Row> {
  /** A column that not everybody sees: `mayWrite() && { … }`. */
  columns: readonly (PlainColumn<Row> | false | undefined)[]
  rows: readonly Row[]
  /** What stands there without rows: a text, or a template of one's own. */
  none?: unknown
  /** By which rows are known again after a reading; else by themselves. */
  key?: (row: Row) => unknown
  rowClass?: (row: Row, place: number) => unknown
  /** Only the first rows, and how many more there are: "… và 12 dòng nữa", or the words of `rest`. */
  most?: number
  /** The same, with more rows as somebody scrolls: `const more = unroll()` beside the list's state. */
  more?: Unrolled
  rest?: string | ((rest: number) => string)
  /** The rows scroll in a box of this height, under their heads. */
  height?: string
  /** On a phone each row is a card: its first column, then the values with their labels. */
  stack?: boolean
}

const lookOf = ({ number, long, breaks, end }: PlainColumn<never>) =>
  number ? 'k-num' : long ? 'k-wrap' : breaks ? 'text-wrap' : end ? 'text-end' : ''

export function table<Row>(options: PlainTable<Row>) {
  const { rows, none = nothing, key, rowClass, most = Infinity, more, rest, height, stack } = options
  if (!rows.length) return typeof none === 'string' ? empty(none) : none
  const columns = options.columns.filter((column) => !!column)
  const line = (row: Row, place: number) =>
    html`<tr class=${rowClass?.(row, place) ?? nothing}>
      ${columns.map((column, at) => {
        const value = column.show(row, place)
        const named = stack && at && !column.end && (value || value === 0) && value !== nothing
        return html`<td class=${lookOf(column)} data-label=${named ? column.label : nothing}>${value}</td>`
      })}
    </tr>`
  return html`<div class="k-scroll" style=${height ? `max-height:${height}` : nothing}>
    <table class="table table-hover k-table m-0 ${stack ? 'k-stack' : ''}">
      <thead>
        <tr>
          ${columns.map((column) => html`<th class=${column.long ? '' : lookOf(column)}>${column.label}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${more ? more(rows, columns.length, line, rest) : capped(rows, most, columns.length, line, rest, key)}
      </tbody>
    </table>
  </div>`
}
