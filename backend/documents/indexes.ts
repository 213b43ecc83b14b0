// The indexes of each collection, made for the questions that come up: which there are, when one goes for another, and of
// which kinds the values are that they sort.
import { isDiskFault } from '#backend/disk'
import { MissingIndex, type StoredDocument, type Value, type WantedIndex } from './contract'
import type { Order } from './query'
import type { Database } from './database'
import { type Column, dropKeys, fieldSql, makeKeys, stepThrough } from './keys'
import { encode, fieldAt, joinPath, parsePath, typeRank } from './values'

export interface Collection {
  id: number
  path: string
}

export interface Index {
  /** Of its table of keys; 0: the documents' own names. */
  id: number
  columns: Column[]
  /** The day of its last use, counted since 1970. */
  used: number
  /** Serves only the first equalities of the query, and not its order. */
  partial?: boolean
}

// Which kinds of values a field holds, where they decide whether SQLite sorts them as the protocol does.
export const HAS_BOOLEANS = 1
export const HAS_NUMBERS = 2
const others = 4

/** Collections up to this size are read whole: that is as fast as an index. */
const small = 300
/** What others wait for while SQL looks through it: some milliseconds. */
export const MEDIUM_SIZE = 3000
/** Each index makes every write a little slower. */
const mostIndexes = 30
/** Wider questions are none that a list asks. */
const mostColumns = 8
/** Days without use after which an index may go for another one, and after which it goes anyhow. */
const idle = 2
const forgotten = 40

const keyOf = (collection: number, columns: Column[]) => JSON.stringify([collection, columns])

const dayNow = () => Math.floor(Date.now() / 86_400_000)

export const LAST_TEXT = '\u{10ffff}'
export const NAME_FIELD = '__name__'
export const nameIndex: Index = { id: 0, columns: [{ field: NAME_FIELD, descending: false }], used: 0 }

/** What is looked for in the text of a whole map or list. */
export interface Entry {
  map: Order
  key: string
}
/**
 * An entry that a person or program named, as the bales of a lot by tank: an index for each would soon be hundreds. One of
 * the whole map finds whoever has the entry.
 */
export function entryOf(field: string): Entry | undefined {
  const path = parsePath(field)
  const key = path.at(-1)!
  if (path.length < 2 || (/^[a-z_]+$/i.test(key) && key.length < ID_LENGTH)) return undefined
  const map = path.slice(0, -1)
  return { map: { field: joinPath(map), path: map, descending: false }, key: `${JSON.stringify(key)}:` }
}
/** Letters of an id that a page made. */
const ID_LENGTH = 20
const isOfEntry = ({ columns }: Index) => columns.some(({ field }) => entryOf(field))

/** `sure`: all documents have been looked at. */
interface Kinds {
  path: string[]
  bits: number
  sure: boolean
}

/** Does at once what others do in steps. */
function finish<Result>(steps: Generator<undefined, Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

export class Indexes {
  private readonly indexes = new Map<number, Index[]>()
  private readonly kinds = new Map<number, Map<string, Kinds>>()
  /** Collections that were larger than this once. */
  private readonly large: Record<number, Set<number>> = { [small]: new Set(), [MEDIUM_SIZE]: new Set() }
  /** Documents that must be written before others are: hundreds of questions of one commit need no new count. */
  private readonly missing: Record<number, Map<number, number>> = { [small]: new Map(), [MEDIUM_SIZE]: new Map() }
  /** Kinds that the present transaction changes, and what they were before. */
  private readonly noted: [Kinds, number][] = []
  /** Indexes that are being made, by collection and columns. */
  private readonly making = new Map<string, Generator<undefined, void>>()

  constructor(private readonly database: Database) {
    if (!database.reading) {
      database.run(`create table if not exists keys(id integer primary key, coll integer, columns text, used integer)`)
      database.run(`create table if not exists kinds(coll integer, field text, bits integer, primary key(coll, field))`)
    }
    if (!this.hasTable('keys')) return // an older copy, which is only read
    for (const [id, coll, columns, used] of database.all('select id, coll, columns, used from keys where used>0'))
      this.remember(Number(coll), {
        id: Number(id),
        columns: JSON.parse(String(columns)) as Column[],
        used: Number(used),
      })
    for (const [coll, field, bits] of database.all('select coll, field, bits from kinds'))
      this.kindsOf(Number(coll)).set(String(field), { path: parsePath(String(field)), bits: Number(bits), sure: true })
  }

  private hasTable(table: string) {
    return this.database.all('select 1 from sqlite_master where name=?', table).length > 0
  }

  /** Brings in order what was left behind; its first step comes before any question. */
  *tidy(): Generator<undefined, void> {
    const { database } = this
    // Whatever ended the process while they were made.
    for (const [id, coll] of database.all('select id, coll from keys where used=0'))
      dropKeys(database, Number(coll), Number(id))
    if (!this.hasTable('indexes')) return
    // SQLite's own indexes on the documents, which an earlier version has made. The new one takes the room of the old.
    for (const [id, coll, columns] of database.all('select id, coll, columns from indexes')) {
      database.transaction(() => {
        database.run(`drop index ix_${id}`)
        database.run('delete from indexes where id=?', id!)
      })
      yield
      const wanted = JSON.parse(String(columns)) as Column[]
      if (!this.known(Number(coll), wanted)) yield* this.make(Number(coll), wanted, [])
    }
    database.run('drop table indexes')
  }

  clear() {
    for (const known of [...Object.values(this.large), ...Object.values(this.missing)]) known.clear()
  }

  /** Keeps in mind which kinds of values the sorted fields hold. Called for every document that is written. */
  note(collection: number, fields: StoredDocument['fields']) {
    for (const missing of Object.values(this.missing)) {
      const left = missing.get(collection)
      if (left) missing.set(collection, left - 1)
    }
    const kinds = this.kinds.get(collection)
    if (!kinds) return
    for (const [field, kind] of kinds) {
      const value = fieldAt(fields, kind.path)
      const bits = value ? kind.bits | bitsOf(value) : kind.bits
      if (bits === kind.bits) continue
      this.noted.push([kind, kind.bits])
      kind.bits = bits
      if (kind.sure) this.database.run('insert or replace into kinds values(?, ?, ?)', collection, field, bits)
    }
  }

  /** The transaction has ended. Where it was undone, what was noted in it does not stand in the file. */
  noteEnd(isKept: boolean) {
    for (const [kind, bits] of this.noted.splice(0).reverse()) if (!isKept) kind.bits = bits
  }

  /** Whether SQLite's order of the field is the protocol's. */
  sorts(collection: number, field: string) {
    const bits = this.bits(collection, field)
    return !(bits & others) && bits !== (HAS_BOOLEANS | HAS_NUMBERS)
  }

  bits(collection: number, field: string) {
    return field === NAME_FIELD ? 0 : (this.knownKinds(collection, field) ?? others)
  }

  private knownKinds(collection: number, field: string) {
    const kinds = this.kinds.get(collection)?.get(field)
    return kinds?.sure ? kinds.bits : undefined
  }
  private knowsKinds(collection: number, orders: Order[]) {
    return orders.every(({ field }) => field === NAME_FIELD || this.knownKinds(collection, field) !== undefined)
  }

  private known(collection: number, wanted: Column[]): Index | undefined {
    const text = JSON.stringify(wanted)
    return this.indexes.get(collection)?.find((one) => JSON.stringify(one.columns) === text)
  }

  private lookFor(collection: Collection, fixed: string[], orders: Order[]) {
    const flip = orders[0]!.descending // an index is read from either end
    const wanted: Column[] = [
      ...fixed.map((field) => ({ field, descending: false })),
      ...orders.map(({ field, descending }) => ({ field, descending: descending !== flip })),
    ]
    return { wanted, index: this.known(collection.id, wanted) }
  }

  private use(index: Index) {
    const today = dayNow()
    if (index.used === today || this.database.reading) return
    index.used = today
    try {
      this.database.run('update keys set used=? where id=?', today, index.id)
    } catch (error) {
      if (!isDiskFault(error)) throw error // people go on reading
    }
  }

  presentIndex(
    collection: Collection,
    fixed: string[],
    orders: Order[],
    asked: { wanted?: WantedIndex },
  ): Index | undefined {
    if (!fixed.length && orders[0]!.field === NAME_FIELD) return nameIndex
    if (!this.isAbove(small, collection.id)) return undefined
    const { wanted, index } = this.lookFor(collection, fixed, orders)
    if (wanted.length <= mostColumns && !(index && this.knowsKinds(collection.id, orders)))
      asked.wanted ??= { collection: collection.path, fixed, orders }
    if (index) this.use(index)
    return index
  }

  /** An index for these equalities and orders, made if need be; the one of the names has no table of its own. */
  indexFor(collection: Collection, fixed: string[], orders: Order[]): Index | undefined {
    try {
      return finish(this.prepare(collection, fixed, orders))
    } catch (error) {
      if (!isDiskFault(error)) throw error
      return undefined // looked up without one
    }
  }

  /** The same in steps, with other work between. */
  *prepare(collection: Collection, fixed: string[], orders: Order[]): Generator<undefined, Index | undefined> {
    if (!fixed.length && orders[0]!.field === NAME_FIELD) return nameIndex
    if (!this.isAbove(small, collection.id)) return undefined
    const { wanted, index } = this.lookFor(collection, fixed, orders)
    const all = this.indexes.get(collection.id) ?? []
    const today = dayNow()
    const old = all.length < mostIndexes ? forgotten : idle
    const leaving = all.filter((one) => isOfEntry(one) || today - one.used >= old).sort((a, b) => a.used - b.used)
    const hasRoom = wanted.length <= mostColumns && (all.length < mostIndexes || leaving.length > 0)
    if (this.database.reading && (index ? !this.knowsKinds(collection.id, orders) : hasRoom))
      throw new MissingIndex({ collection: collection.path, fixed, orders })
    if (index) {
      this.use(index)
      yield* this.learnKinds(collection.id, orders) // it may have been made for an equality
      return index
    }
    if (!hasRoom) {
      // One that begins with the same equalities at least narrows the search.
      const shared = ({ columns: own }: Index) => own.findIndex(({ field }) => !fixed.includes(field))
      const nearest = all.reduce((best, one) => (shared(one) > shared(best) ? one : best), nameIndex)
      return shared(nearest) > 0 ? { ...nearest, partial: true } : undefined
    }
    if (!this.making.has(keyOf(collection.id, wanted))) {
      const isFull = all.length >= mostIndexes
      this.drop(
        collection.id,
        leaving.filter((one, at) => !isFull || !at || isOfEntry(one)),
      )
    }
    yield* this.make(collection.id, wanted, orders)
    return this.known(collection.id, wanted)
  }

  /** Who cannot wait finishes what another one has begun. */
  private *make(collection: number, wanted: Column[], orders: Order[]): Generator<undefined, void> {
    const key = keyOf(collection, wanted)
    const making = this.making.get(key) ?? this.fill(collection, wanted, orders)
    this.making.set(key, making)
    try {
      yield* making
    } finally {
      this.making.delete(key)
    }
  }

  private drop(collection: number, gone: Index[]) {
    if (!gone.length) return
    const { database } = this
    const left = (this.indexes.get(collection) ?? []).filter((one) => !gone.includes(one))
    for (const { id } of gone) dropKeys(database, collection, id)
    this.indexes.set(collection, left)
    const sorted = new Set(left.flatMap(({ columns: own }) => own.map(({ field }) => field)))
    for (const [field, { sure }] of this.kindsOf(collection))
      if (sure && !sorted.has(field)) {
        this.kindsOf(collection).delete(field)
        database.run('delete from kinds where coll=? and field=?', collection, field)
      }
  }

  private *fill(collection: number, wanted: Column[], orders: Order[]): Generator<undefined, void> {
    yield* this.learnKinds(collection, orders)
    const id = yield* makeKeys(this.database, collection, wanted)
    const used = dayNow()
    this.database.run('update keys set used=? where id=?', used, id)
    this.remember(collection, { id, columns: wanted, used })
  }

  /** Looks once through the stored values of the fields that a query sorts by; `note` keeps up from the beginning on. */
  private *learnKinds(collection: number, orders: Order[]): Generator<undefined, void> {
    const { database } = this
    for (const { field, path } of orders) {
      if (field === NAME_FIELD || this.knownKinds(collection, field) !== undefined) continue
      const kinds = this.kindsOf(collection).get(field) ?? { path, bits: 0, sure: false }
      this.kindsOf(collection).set(field, kinds)
      const plain = fieldSql(field)!
      const sql = `select distinct json_type(${plain.replace('->>', '->')}) type, substr(${plain}, 1, 1)=? last
        from docs indexed by docs_name where coll=? and name>? and name<=?`
      yield* stepThrough(database, collection, (from, to) => {
        for (const [type, special] of database.all(sql, LAST_TEXT, collection, from, to))
          if (special || type === 'object' || type === 'array') kinds.bits |= others
          else if (type === 'true' || type === 'false') kinds.bits |= HAS_BOOLEANS
          else if (type === 'integer' || type === 'real') kinds.bits |= HAS_NUMBERS
      })
      kinds.sure = true
      database.run('insert or replace into kinds values(?, ?, ?)', collection, field, kinds.bits)
    }
  }

  private remember(collection: number, index: Index) {
    const all = this.indexes.get(collection)
    if (all) all.push(index)
    else this.indexes.set(collection, [index])
  }

  private kindsOf(collection: number) {
    let kinds = this.kinds.get(collection)
    if (!kinds) this.kinds.set(collection, (kinds = new Map()))
    return kinds
  }

  isAbove(size: number, collection: number) {
    const known = this.large[size]!
    if (known.has(collection)) return true
    if (this.missing[size]!.get(collection)) return false
    const [[count] = []] = this.database.all(
      'select count(*) from (select 1 from docs where coll=? limit ?)',
      collection,
      size + 1,
    )
    if (Number(count) > size) known.add(collection)
    else this.missing[size]!.set(collection, size + 1 - Number(count))
    return known.has(collection)
  }
}

export function bitsOf(value: Value): number {
  const type = typeRank(value)
  if (type === 0 || type === 3) return 0
  if (type === 1) return HAS_BOOLEANS
  const plain = encode(value)
  return typeof plain === 'number'
    ? HAS_NUMBERS
    : typeof plain === 'string' && !plain.startsWith(LAST_TEXT)
      ? 0
      : others
}
