// What a table shows of its rows: search, filters, day, order and page.
import { dayOf, instantOf, showDay, type StoredDate } from '#utils/dates'
import { fieldAt } from '#utils/documents/field-at'
import { readNumber } from '#utils/numbers'
import { compareText, unaccented } from '#utils/text'

export interface TableColumn {
  key: string
  type?: string
  searchable?: boolean
  badgeMap?: Record<string, { label?: string }>
}

export interface TableFilter<Row> {
  key: string
  filterFn?: (row: Row, chosen: string) => boolean
}

export interface TableChoice {
  search: string
  filters: Record<string, string>
  /** `YYYY-MM-DD` */
  day: string
  sort: { key: string; down: boolean } | undefined
}

/** What the search looks at in a column; days also as people read them. */
function searchedText(value: unknown, { type, badgeMap }: TableColumn) {
  if (value === null || value === undefined) return ''
  const text = typeof value === 'object' ? '' : String(value)
  if (type === 'date') return unaccented(`${showDay(value as StoredDate)} ${text}`)
  return unaccented(`${text} ${badgeMap?.[text]?.label ?? ''}`)
}

/** Rows are folded once and looked through at every letter; a new list needs a new search. */
export function rowSearch<Row extends object>(columns: readonly TableColumn[]) {
  const marked = columns.filter(({ searchable }) => searchable)
  const searched = marked.length ? marked : columns.filter(({ type }) => type !== 'actions' && type !== 'badge')
  const folded = new WeakMap<Row, string[]>()
  return (row: Row, term: string) => {
    let texts = folded.get(row)
    if (!texts) folded.set(row, (texts = searched.map((column) => searchedText(fieldAt(row, column.key), column))))
    return texts.some((text) => text.includes(term))
  }
}

export function chosenRows<Row extends object>(
  rows: readonly Row[],
  { search, filters, day, sort }: TableChoice,
  columns: readonly TableColumn[],
  { filters: known = [], dateKey = '', found = rowSearch<Row>(columns) }: TableRules<Row> = {},
): Row[] {
  const term = unaccented(search)
  const tests: ((row: Row) => boolean)[] = []
  if (term) tests.push((row) => found(row, term))
  for (const { key, filterFn } of known) {
    const chosen = filters[key]
    if (!chosen) continue
    tests.push((row) => (filterFn ? filterFn(row, chosen) : String(fieldAt(row, key) || '') === chosen))
  }
  if (day && dateKey) tests.push((row) => dayOf(fieldAt(row, dateKey) as StoredDate) === day)
  const left = rows.filter((row) => tests.every((test) => test(row)))
  if (!sort) return left
  const order = orderOf(columns.find(({ key }) => key === sort.key)?.type)
  const sign = sort.down ? -1 : 1
  return left.sort((a, b) => sign * order(fieldAt(a, sort.key), fieldAt(b, sort.key)))
}

export interface TableRules<Row> {
  filters?: readonly TableFilter<Row>[]
  /** The field that the chosen day is compared with. */
  dateKey?: string
  found?: (row: Row, term: string) => boolean
}

function orderOf(type: string | undefined) {
  const by = (read: (value: unknown) => number) => (a: unknown, b: unknown) => read(a) - read(b)
  if (type === 'number' || type === 'percent') return by((value) => readNumber(value) ?? 0)
  if (type === 'date') return by((value) => instantOf(value as StoredDate)?.getTime() ?? 0)
  return compareText
}

/** The page that can be shown, with its rows and the five page numbers around it. A size of 0 shows all rows. */
export function pageOfRows<Row>(rows: readonly Row[], wanted: number, size: number) {
  if (size <= 0) return { page: 1, pages: 1, numbers: [1], shown: rows }
  const pages = Math.max(1, Math.ceil(rows.length / size))
  const page = Math.min(Math.max(1, wanted), pages)
  const last = Math.min(pages, Math.max(1, page - 2) + 4)
  const first = Math.max(1, last - 4)
  const numbers = Array.from({ length: last - first + 1 }, (_, at) => first + at)
  return { page, pages, numbers, shown: rows.slice((page - 1) * size, page * size) }
}
