// Documents as rules, jobs and server functions read them alike.
import type { Find, Get } from '#backend/documents/typed'
import type { Backend } from '#backend/services'
import type { Ask } from './index'
import { documentsWith } from './kept-days'

/** Rules read through `ask`, jobs through `readerFor(documents)`. */
export type Reader = Pick<Ask, 'get' | 'earlier'>
export const readerFor = (documents: Pick<Backend['documents'], 'get' | 'store'>): Reader => ({
  get: ((path) => documents.get(path)) as Get,
  earlier: ((name, ...where) => documentsWith(documents.store, name, ...where)) as Find,
})

const VALUES_PER_QUERY = 30 // values of one `in`
/** Documents whose field has one of these values, however many there are. */
export function findByValues<Row>(
  { earlier }: Pick<Reader, 'earlier'>,
  name: string,
  field: string,
  values: readonly string[],
) {
  const found: Row[] = []
  for (let at = 0; at < values.length; at += VALUES_PER_QUERY)
    found.push(...(earlier(name, field, 'in', values.slice(at, at + VALUES_PER_QUERY)) as Row[]))
  return found
}
