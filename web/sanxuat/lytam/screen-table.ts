// The books' tables on the screen, by columns like those of the printed forms: `screenTable(columns, rows, { last: 'Cộng' })`.
// On a phone each row is a card.
import { html, nothing } from 'lit-html'
import { type PhonePlace, phoneClass, tightClass } from '#components/tables/plain-table'
import { type Column, columnHeading } from './print/columns'

export interface ScreenColumn<Row> extends Column<Row> {
  /** What a row is about, which stays in view, or the figure for which people look. */
  phone?: PhonePlace
  /** In front of the value on a phone, where the head is too long. */
  short?: string
  /** A text that runs over several lines. */
  long?: boolean
  /** A name that breaks where room is short. */
  breaks?: boolean
  /** Does the value keep to its limit? Null where nobody can tell. */
  passes?: (row: Row) => boolean | null
}
/** Columns under a common heading. */
export interface ScreenColumnGroup<Row> {
  head: string
  columns: readonly ScreenColumn<Row>[]
}

interface Options<Row> {
  /** The label of the sums. */
  last: string
  /** The text above the table has the sums already: cards do without them. */
  said?: boolean
  buttons?: (row: Row) => unknown
}

const verdicts = (passes: boolean | null | undefined) =>
  passes === true ? 'text-success' : passes === false ? 'text-danger fw-semibold' : ''

export function screenTable<Row>(
  columns: readonly (ScreenColumn<Row> | ScreenColumnGroup<Row>)[],
  rows: readonly Row[],
  { last, said, buttons }: Options<Row>,
) {
  const all = columns.flatMap((one): ScreenColumn<Row>[] =>
    'columns' in one
      ? one.columns.map((column) => ({ ...column, short: column.short ?? `${one.head} ${String(column.head)}` }))
      : [one],
  )
  const groups = columns.some((one) => 'columns' in one)
  const named = all.findIndex(({ phone }) => phone === 'name') > 0
  const look = ({ look: side, long, breaks, phone }: ScreenColumn<Row>) =>
    [
      side === 'r' && 'k-num',
      long && 'k-wrap',
      breaks && 'text-wrap',
      phone === 'name' && 'k-name fw-semibold',
      phoneClass(phone),
    ]
      .filter(Boolean)
      .join(' ')
  const label = ({ head, short = String(head), phone }: ScreenColumn<Row>, value: unknown) =>
    phone === 'name' || phone === 'bare' || !short || value === '' || value == null || value === nothing
      ? nothing
      : short.replace('\n', ' ')
  const headOf = (column: ScreenColumn<Row>, rowspan = 1) =>
    html`<th rowspan=${rowspan} class=${column.long ? '' : look(column)}>${columnHeading(column.head)}</th>`
  const end = (rowspan = 1) => (buttons ? html`<th rowspan=${rowspan} class="k-end k-acts"></th>` : nothing)
  return html`<div class="card k-scroll">
    <table class="table table-hover k-table k-stack k-led m-0 ${named ? 'k-named' : ''} ${tightClass(all)}">
      <thead class=${groups ? 'k-heads' : nothing}>
        <tr>
          ${columns.map((one) =>
            'columns' in one
              ? html`<th class="text-center" colspan=${one.columns.length}>${one.head}</th>`
              : headOf(one, groups ? 2 : 1),
          )}${end(groups ? 2 : 1)}
        </tr>
        ${
          groups
            ? html`<tr>
                ${columns.flatMap((one) => ('columns' in one ? one.columns.map((column) => headOf(column)) : []))}
              </tr>`
            : nothing
        }
      </thead>
      <tbody>
        ${rows.map(
          (row, place) =>
            html`<tr>
              ${all.map((column) => {
                const [value, passes] = [column.cell(row, place), column.passes?.(row)]
                const shown = passes === false ? [value, ' ✕'] : value
                const classes = `${look(column)} ${verdicts(passes)}`
                // Without blanks: an empty cell leaves no gap in a card.
                return html`<td class=${classes} data-label=${label(column, value)}>${shown}</td>`
              })}${buttons ? html`<td class="k-end k-acts text-end">${buttons(row)}</td>` : nothing}
            </tr>`,
        )}
      </tbody>
      <tfoot class=${said ? 'k-off' : nothing}>
        <tr>
          ${all.map((column, at) =>
            at
              ? html`<td class=${look(column)} data-label=${label(column, column.total)}>${column.total}</td>`
              : html`<td>${last}</td>`,
          )}${buttons ? html`<td></td>` : nothing}
        </tr>
      </tfoot>
    </table>
  </div>`
}
