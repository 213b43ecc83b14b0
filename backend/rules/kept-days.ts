// The laboratory's test sheets by their day, kept in memory as they were read: every verdict, certificate, packing and buyers'
// question asks for those of a hundred days, and to read them anew took the server longer than all the rest.
import type { Data } from '#backend/contract'
import { Admin, type Condition } from '#backend/documents/admin'
import type { Store } from '#backend/documents/contract'
import { TESTS_SVR } from '#records/laboratory'

/** Which collections are kept, and the field with their day. */
const KEPT: Record<string, string> = { [TESTS_SVR]: 'testDate' }
/** Of one collection; a day's sheets take some 100 kB. */
const MOST_DAYS = 500

interface Book {
  /** Tests begin with other data. */
  of: string
  /** By collection and day. */
  days: Map<string, Map<string, Data[]>>
}
const books = new WeakMap<Store, Book>()

function open(store: Store) {
  const book: Book = { of: store.id, days: new Map() }
  books.set(store, book)
  store.onKept((changes) => {
    for (const { path, before, after } of changes) {
      const collection = path.slice(0, path.lastIndexOf('/'))
      const days = book.days.get(collection)
      if (!days?.size) continue
      for (const one of [before, after]) {
        const day = one?.fields[KEPT[collection]!]
        if (day && 'stringValue' in day) days.delete(day.stringValue)
      }
    }
  })
  return book
}

function daysOf(store: Store, collection: string) {
  const book = books.get(store) ?? open(store)
  if (book.of !== store.id) book.days.clear()
  book.of = store.id
  let days = book.days.get(collection)
  if (!days) book.days.set(collection, (days = new Map()))
  return days
}

const read = (store: Store, collection: string, where: Condition): Data[] =>
  new Admin(store).list(collection, { where: [where] }).map(({ id, data }) => ({ ...data, id }))

/** All documents that hold this, with their ids. Those of a kept collection are everybody's: nobody changes them. */
export function documentsWith(store: Store, collection: string, ...where: Condition): Data[] {
  const [field, operator, wanted] = where
  const named = operator === '==' ? [wanted] : operator === 'in' ? (wanted as unknown[]) : []
  const isKept = KEPT[collection] === field && named.length > 0 && named.every((day) => typeof day === 'string')
  if (!isKept) return read(store, collection, where)
  const days = daysOf(store, collection)
  const fresh = named.filter((day) => !days.has(day as string)) as string[]
  for (const day of fresh) days.set(day, [])
  if (fresh.length)
    for (const one of read(store, collection, [field, 'in', fresh])) days.get(String(one[field]))?.push(one)
  const found = [...new Set(named as string[])].flatMap((day) => days.get(day)!)
  for (const day of days.keys()) if (days.size > MOST_DAYS) days.delete(day)
  return found
}
