// A plain table in which a column is one entry: `table({ columns, rows, none: 'Chưa có quỹ nào.' })`. With search, order,
// pages or Excel it is a `dataTable`.
import { html, nothing } from 'lit-html'
import { showNumber } from '#utils/numbers'
import { empty } from '#components/screens'
import { capped, type Unrolled } from './unroll'

export interface PlainColumn<Row> {
  label: unknown
  show: (row: Row, place: number) => unknown
  /** Stands under its own digits; a plain number is written as everywhere: 1444 as "1.444". */
  number?: boolean
  /** A text that runs over several lines. */
  long?: boolean
  /** A name that breaks where room is short: on a phone the few columns behind it stay in sight. */
  breaks?: boolean
  /** At the right edge: the buttons of a row. */
  end?: boolean
  /** What a row adds to the sum in the foot, which is that of all rows, drawn or not; or that sum, where it is known. */
  sum?: number | ((row: Row) => unknown)
  phone?: PhonePlace
}

/**
 * Where a value stands in the card that a row is on a phone: beside the row's name, with no more than the unit from its
 * label; further below without a label, because it speaks for itself; or nowhere. The others have their labels. The name is
 * the first column, unless another one says `name`; a tick box in front of it says `tick`.
 */
export type PhonePlace = 'first' | 'bare' | 'none' | 'name' | 'tick'

interface PlainTable<Row> {
  /** A column that not everybody sees: `mayWrite() && { … }`. */
  columns: readonly (PlainColumn<Row> | false | undefined)[]
  rows: readonly Row[]
  /** What stands there without rows: a text, or a template of one's own. */
  none?: unknown
  /** By which rows are known again after a reading; else by themselves. */
  key?: (row: Row) => unknown
  rowClass?: (row: Row, place: number) => unknown
  /** A press anywhere on the row does what the button in it does. */
  press?: (row: Row) => unknown
  /** Only the first rows, and how many more there are: "… và 12 dòng nữa", or the words of `rest`. */
  most?: number
  /** The same, with more rows as somebody scrolls: `const more = unroll()` beside the list's state. */
  more?: Unrolled
  rest?: string | ((rest: number) => string)
  /** The rows scroll in a box of this height, under their heads. */
  height?: string
  /** On a phone each row is a card: its first column, then the values with their labels. */
  stack?: boolean
  /** The foot begins with the number of rows: "343 lô". */
  count?: string
  /** What the foot counts and sums, where `rows` are only some of it. */
  all?: readonly Row[]
  /** Element id of the rows, where others know them by name. */
  bodyId?: string
}

const lookOf = ({ number, long, breaks, end, phone }: PlainColumn<never>) =>
  [number ? 'k-num' : long ? 'k-wrap' : breaks ? 'text-wrap' : end ? 'text-end no-print' : '', phoneClass(phone)]
    .join(' ')
    .trim()

/** The class of its cells, and what stands there as their label. */
export const phoneClass = (phone: PhonePlace | undefined) => (phone && phoneLooks[phone]) ?? ''
const phoneLooks: Partial<Record<PhonePlace, string>> = {
  first: 'k-lead',
  none: 'k-off',
  name: 'k-called',
  tick: 'k-tickbox',
}

export function phoneLabel(label: unknown, phone: PhonePlace | undefined) {
  if (phone === 'first') return /\(([^()]+)\)$/.exec(String(label))?.[1] ?? nothing
  return phone ? nothing : label
}

/** The class of a table whose rows are cards on a phone; '' for others. A first value makes them cards by itself. */
export function cardsClass(columns: readonly { phone?: PhonePlace }[], stack = false) {
  const has = (wanted: PhonePlace) => columns.some(({ phone }) => phone === wanted)
  if (has('first')) return has('name') ? 'k-stack k-led k-named' : 'k-stack k-led'
  return stack ? 'k-stack' : ''
}

/** Many columns stand closer together, so that a desk's screen holds all of them. */
export const tightClass = ({ length }: readonly unknown[]) => (length > 9 ? 'k-tight' : '')

export function table<Row>(options: PlainTable<Row>) {
  const {
    rows,
    none = nothing,
    key,
    rowClass,
    press,
    most = Infinity,
    more,
    rest,
    height,
    stack,
    count,
    all = rows,
    bodyId,
  } = options
  if (!rows.length) return typeof none === 'string' ? empty(none) : none
  const columns = options.columns.filter((column) => !!column)
  const looks = columns.map(lookOf)
  const stacked = cardsClass(columns, stack)
  const line = (row: Row, place: number) =>
    html`<tr class="${rowClass?.(row, place) ?? ''} ${press ? 'k-press' : ''}" @click=${press && (() => press(row))}>
      ${columns.map((column, at) => {
        const given = column.show(row, place)
        const value = column.number && typeof given === 'number' ? showNumber(given) : given
        const named = stacked && at && !column.end && (value || value === 0) && value !== nothing
        const label = named ? phoneLabel(column.label, column.phone) : nothing
        // Without blanks: an empty cell leaves no gap in a card.
        return html`<td class=${looks[at]} data-label=${label}>${value}</td>`
      })}
    </tr>`
  return html`<div class="k-scroll" style=${height ? `max-height:${height}` : nothing}>
    <table class="table table-hover k-table m-0 ${stacked} ${tightClass(columns)}">
      <thead>
        <tr>
          ${columns.map((column) => html`<th class=${column.long ? '' : lookOf(column)}>${column.label}</th>`)}
        </tr>
      </thead>
      <tbody id=${bodyId ?? nothing}>
        ${more ? more(rows, columns.length, line, rest) : capped(rows, most, columns.length, line, rest, key)}
      </tbody>
      ${
        count
          ? html`<tfoot>
              <tr>
                ${columns.map(({ label, sum, phone }, at) => {
                  const named = stacked && sum !== undefined ? phoneLabel(label, phone) : nothing
                  const value = at ? sumOf(all, sum) : `${showNumber(all.length)} ${count}`
                  return html`<th class=${looks[at]} data-label=${named}>${value}</th>`
                })}
              </tr>
            </tfoot>`
          : nothing
      }
    </table>
  </div>`
}

const sumOf = <Row>(rows: readonly Row[], sum: PlainColumn<Row>['sum']) =>
  typeof sum === 'function'
    ? showNumber(rows.reduce((total, row) => total + (Number(sum(row)) || 0), 0))
    : sum === undefined
      ? nothing
      : showNumber(sum)
