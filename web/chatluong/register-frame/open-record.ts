// The open record of a register: what is typed into it, and what colleagues have stored since.
import type { RegisterRecord } from '#records/laboratory-registers'
import { copyOf } from './register-book'

export interface OpenRecord<Row extends RegisterRecord> {
  /** '' while it is not stored. */
  id: string
  row: Row
  /** What stood in the form when it was opened or last saved. */
  shown: Row
  /** It came into being since it was opened. */
  created: boolean
}

/** A copy for the form. Records from earlier years lack some of the texts and lists that forms rest on. */
export function formCopy<Row extends RegisterRecord>(stored: Row, first: Row, complete?: (row: Row) => void) {
  const copy = copyOf(stored)
  const emptyOf = (value: unknown) => (Array.isArray(value) ? [] : typeof value === 'string' ? '' : null)
  for (const [field, value] of Object.entries(first) as [keyof Row, unknown][]) copy[field] ??= emptyOf(value) as never
  complete?.(copy)
  return copy
}

export const opened = <Row extends RegisterRecord>(row: Row, id = ''): OpenRecord<Row> => ({
  id,
  row,
  shown: copyOf(row),
  created: false,
})

/** Without what is empty: a form may add an empty list to an older record. */
const content = (value: unknown) =>
  JSON.stringify(value, (_key, one) =>
    one === '' || one === null || (typeof one === 'object' && !Object.keys(one).length) ? undefined : one,
  )

export const isTyped = <Row extends RegisterRecord>({ row, shown }: OpenRecord<Row>, field: string) =>
  content(row[field as keyof Row]) !== content(shown[field as keyof Row])
export const hasTyped = <Row extends RegisterRecord>(open: OpenRecord<Row>) =>
  Object.keys({ ...open.shown, ...open.row }).some((field) => isTyped(open, field))

/** What is stored by now goes into the form, but not over what was typed there since it was `written`. */
export function takeOver<Row extends RegisterRecord>(open: OpenRecord<Row>, stored: Row, written = open.shown) {
  open.shown = copyOf(written)
  for (const field of Object.keys({ ...open.row, ...stored }) as (keyof Row & string)[]) {
    if (isTyped(open, field) || content(open.row[field]) === content(stored[field])) continue
    open.row[field] = stored[field]
    open.shown[field] = copyOf({ value: stored[field] }).value
  }
}
