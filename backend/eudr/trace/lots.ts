// What a code on a label may mean among the finished lots. Anybody may ask, and reading the lots of ten years anew for each
// question would hold all others up for seconds: what they are found by is kept, and brought up to date at each question.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Store } from '#backend/documents/contract'
import { type Condition, toQuery } from '#backend/documents/admin'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { codeKey, normCode } from '#utils/text'
import { type Documents, readOne } from './records'
import { isLive, sourcePlots } from './source'

/** What lots of one origin have in common: ten years of lots name the same few thousand lists of plots. */
interface Origin {
  codes: readonly string[]
  /** As `normCode` writes them. */
  keys: ReadonlySet<string>
}
export interface Labelled extends Pick<FinishedLot, 'id' | 'tollPartnerId'> {
  key: string
  origin: Origin
}
interface Book {
  /** The set of data: a test begins with another one. */
  of: string
  /** Everything written up to this moment is known. */
  at: number
  lots: Map<string, Labelled>
  origins: Map<string, Origin>
  whole: boolean
  reading?: Promise<void>
}
const books = new WeakMap<Store, Book>()
/** Lots read in one go: others wait for 10 ms. */
const BATCH_SIZE = 150

function put({ lots, origins }: Book, id: string, lot: FinishedLot | undefined) {
  if (!lot || !isLive(lot)) return void lots.delete(id)
  const codes = sourcePlots(lot)
  const text = JSON.stringify(codes)
  const origin = origins.get(text) ?? { codes, keys: new Set(codes.map(normCode)) }
  origins.set(text, origin)
  lots.set(id, { id, key: codeKey(lot.code), tollPartnerId: lot.tollPartnerId, origin })
}

function* reading(documents: Documents, book: Book) {
  for (let last = ''; ;) {
    const where: Condition[] = last ? [['__name__', '>', last]] : []
    const part = documents.list<Omit<FinishedLot, 'id'>>(FINISHED_LOTS, { where, limit: BATCH_SIZE })
    for (const { id, data } of part) put(book, id, { ...data, id })
    if (part.length < BATCH_SIZE) return
    last = part.at(-1)!.id
    yield
  }
}

function begin({ store }: Documents): Book {
  const book = { of: store.id, at: store.now(), lots: new Map(), origins: new Map(), whole: false }
  books.set(store, book)
  return book
}

async function readInParts(documents: Documents, book: Book) {
  for (const _ of reading(documents, book)) await breathe()
  book.whole = true
}

/** Before the first question: others are answered in between. */
export function readLots(documents: Documents) {
  const { store } = documents
  let book = books.get(store)
  if (book?.of !== store.id) {
    book = begin(documents)
    book.reading = readInParts(documents, book)
    book.reading.catch(() => books.delete(store)) // the next question tries again
  }
  return book.reading
}

/** False: too much has been written since. */
function renew(documents: Documents, book: Book) {
  const { store } = documents
  const [now, all] = [store.now(), toQuery(FINISHED_LOTS, {})]
  const [written, deleted] = [store.changedSince(all, book.at), store.deletedSince(all, book.at)]
  if (!written || !deleted) return false
  for (const path of [...written.map((lot) => lot.path), ...deleted]) {
    const id = path.slice(path.lastIndexOf('/') + 1)
    put(book, id, readOne<Omit<FinishedLot, 'id'>>(documents, FINISHED_LOTS, id))
  }
  book.at = now
  return true
}

/** All lots that are not deleted, as they stand now. */
export function lotsNow(documents: Documents): Labelled[] {
  let book = books.get(documents.store)
  if (!book?.whole || book.of !== documents.store.id || !renew(documents, book)) {
    book = begin(documents)
    for (const _ of reading(documents, book));
    book.whole = true
  }
  return [...book.lots.values()]
}
