// Finds a query's documents in one collection: makes indexes for the shapes of query that come up, lets SQL narrow and
// sort, and asks the compiled query about every document that SQL offers.
import { isDiskFault } from '#backend/disk'
import { MissingIndex, type StoredDocument, type Value, type WantedIndex } from './contract'
import type { CompiledQuery, Condition, Cursor, Order } from './query'
import type { Database, Row } from './database'
import { type Column, dropKeys, expression, keysOf, makeKeys, through } from './keys'
import { split } from './paths'
import { encode, fieldAt, joinPath, parsePath, rank, storedText } from './values'

export interface Collection {
  id: number
  path: string
}

interface Index {
  /** Of its table of keys; 0: the documents' own names. */
  id: number
  columns: Column[]
  /** The day of its last use, counted since 1970. */
  used: number
  /** Serves only the first equalities of the query, and not its order. */
  partial?: boolean
}

// Which kinds of values a field holds, where they decide whether SQLite sorts them as the protocol does.
const booleans = 1
const numbers = 2
const others = 4

/** Collections up to this size are read whole: that is as fast as an index. */
const small = 300
/** What others wait for while SQL looks through it: some milliseconds. */
const medium = 3000
/** Each index makes every write a little slower. */
const mostIndexes = 30
/** Wider questions are none that a list asks. */
const mostColumns = 8
/** Days without use after which an index may go for another one, and after which it goes anyhow. */
const idle = 2
const forgotten = 40

const keyOf = (collection: number, columns: Column[]) => JSON.stringify([collection, columns])

const dayNow = () => Math.floor(Date.now() / 86_400_000)

const last = '\u{10ffff}'
const name = '__name__'
const names: Index = { id: 0, columns: [{ field: name, descending: false }], used: 0 }
const everything: Index = { ...names, partial: true }

/** The SQL for a field's value in a search by this index. */
function valueBy({ id, columns: own }: Index, field: string): string | undefined {
  const at = id ? own.findIndex((one) => one.field === field) : -1
  return at < 0 ? expression(field) : `c${at}`
}

/** What is looked for in the text of a whole map or list. */
interface Entry {
  map: Order
  key: string
}
/**
 * An entry that a person or program named, as the bales of a lot by tank: an index for each would soon be hundreds. One of
 * the whole map finds whoever has the entry.
 */
function entryOf(field: string): Entry | undefined {
  const path = parsePath(field)
  const key = path.at(-1)!
  if (path.length < 2 || (/^[a-z_]+$/i.test(key) && key.length < ID)) return undefined
  const map = path.slice(0, -1)
  return { map: { field: joinPath(map), path: map, descending: false }, key: `${JSON.stringify(key)}:` }
}
/** Letters of an id that a page made. */
const ID = 20
/** The same for a list: an index of its text finds whoever holds the value. */
function listHolding(conditions: readonly Condition[]): Entry | undefined {
  const one = conditions.find(
    ({ field, operator, value }) =>
      operator === 'contains' && (parameter(value) ?? undefined) !== undefined && expression(field),
  )
  return (
    one && {
      map: { field: one.field, path: parsePath(one.field), descending: false },
      key: JSON.stringify(encode(one.value)),
    }
  )
}
const isOfEntry = ({ columns }: Index) => columns.some(({ field }) => entryOf(field))

/** What SQL compares with; undefined where its own equality is not the protocol's. */
function parameter(value: Value): string | number | null | undefined {
  const plain = encode(value)
  if (typeof plain === 'boolean') return Number(plain)
  if (typeof plain === 'number') return Math.abs(plain) <= Number.MAX_SAFE_INTEGER ? plain : undefined
  if (typeof plain === 'string') return /^\u{10ffff}[in]/u.test(plain) ? undefined : plain
  return plain === null ? null : undefined
}

interface Part {
  where: string[]
  values: (string | number)[]
}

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

/** The search would keep others waiting for too long. */
export class TooLong extends Error {}

/** A search that makes no index. */
export interface Bound {
  /** `TooLong` after this moment, by `performance.now()`; in a thread beside nobody waits. */
  until: number
  /** The index that would have helped. */
  wanted?: WantedIndex
}

export class Planner {
  private readonly indexes = new Map<number, Index[]>()
  private readonly kinds = new Map<number, Map<string, Kinds>>()
  /** Collections that were larger than this once. */
  private readonly large: Record<number, Set<number>> = { [small]: new Set(), [medium]: new Set() }
  /** Documents that must be written before others are: hundreds of questions of one commit need no new count. */
  private readonly missing: Record<number, Map<number, number>> = { [small]: new Map(), [medium]: new Map() }
  /** Kinds that the present transaction changes, and what they were before. */
  private readonly noted: [Kinds, number][] = []
  private readonly complained = new Set<string>()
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

  /** In order, without offset and limit applied to the whole: enough documents for both. */
  search(collection: Collection, query: CompiledQuery): StoredDocument[] {
    const want = query.offset + query.limit
    if (query.branches.length === 1) return this.branch(collection, query, query.branches[0]!, want)!
    const found = new Map<string, StoredDocument>()
    for (const branch of query.branches)
      for (const document of this.branch(collection, query, branch, want)!) found.set(document.path, document)
    return [...found.values()].sort(query.compare).slice(0, want)
  }

  /** The same with the indexes that are there. */
  searchAsIs(collection: Collection, query: CompiledQuery, bound: Bound): StoredDocument[] {
    const want = query.offset + query.limit
    const found = new Map<string, StoredDocument>()
    for (const conditions of query.branches) {
      const part = this.branch(collection, query, conditions, want, bound)
      if (!part) return this.sieve(collection, query, bound)
      for (const document of part) found.set(document.path, document)
    }
    const all = [...found.values()]
    return query.branches.length === 1 ? all : all.sort(query.compare).slice(0, want)
  }

  /** Looks once at all documents, whatever the alternatives. */
  private sieve(collection: Collection, query: CompiledQuery, bound: Bound): StoredDocument[] {
    if (bound.until < Infinity && this.isAbove(medium, collection.id)) throw new TooLong()
    const values: (string | number)[] = []
    const alternatives = query.branches.map((conditions) => {
      const tests = conditions.flatMap(({ field, operator, value }) => {
        const [given, sql] = [parameter(value), expression(field)]
        if (given === undefined || !sql || field === name || (operator !== '=' && operator !== 'contains')) return []
        if (operator === 'contains') {
          if (given === null) return []
          values.push(JSON.stringify(encode(value)))
          return ['instr(data, ?)']
        }
        if (given === null) return [`${sql} is null`]
        values.push(given)
        return [`${sql}=?`]
      })
      return tests.join(' and ') || '1'
    })
    const there = query.orders.flatMap(({ field }) => {
      const sql = field === name ? undefined : expression(field)
      return sql ? [`${sql.replace('->>', '->')} is not null`] : []
    })
    const where = ['coll=?', ...there, `(${alternatives.join(' or ') || '0'})`].join(' and ')
    const found: StoredDocument[] = []
    const rows = this.database.each(
      `select ${columns} from docs indexed by docs_name where ${where}`,
      collection.id,
      ...values,
    )
    for (const document of this.decoded(collection, rows, bound)) if (query.holds(document)) found.push(document)
    return found.sort(query.compare).slice(0, query.offset + query.limit)
  }

  private *decoded(collection: Collection, rows: Iterable<Row>, bound?: Bound) {
    for (const row of rows) {
      if (bound && performance.now() > bound.until) throw new TooLong() // some hold a day's readings, a minute each
      yield this.database.decode(collection.path, row)
    }
  }

  clear() {
    for (const known of [...Object.values(this.large), ...Object.values(this.missing)]) known.clear()
  }

  count(collection: number): number {
    return Number(this.database.get('select count(*) from docs where coll=?', collection)![0])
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

  /** Null: there is no index for it, and none may be made. */
  private branch(
    collection: Collection,
    query: CompiledQuery,
    conditions: Condition[],
    want: number,
    bound?: Bound,
  ): StoredDocument[] | null {
    const named = conditions.find((condition) => condition.field === name && condition.operator === '=')
    if (named) {
      const path = (named.value as { referenceValue: string }).referenceValue
      const [parent, id] = split(path)
      const row = parent === collection.path ? this.database.document(collection.id, id) : undefined
      const document = row && this.database.decode(collection.path, row)
      return document && query.holds(document) ? [document] : []
    }

    const fixed = new Map<string, string | number | null>()
    for (const { field, operator, value } of conditions) {
      const given = operator === '=' ? parameter(value) : undefined
      if (given !== undefined && expression(field)) fixed.set(field, given)
    }
    let orders = query.orders.filter((order) => !fixed.has(order.field))
    orders = orders.slice(0, orders.findIndex((order) => order.field === name) + 1)
    let equal = [...fixed.keys()].sort()
    // Whatever is asked of an entry, who lacks it is not meant.
    const [inMap] = [...conditions, ...query.orders].flatMap(({ field }) => entryOf(field) ?? [])
    const entry = inMap ?? (!fixed.size && query.orders[0]!.field === name ? listHolding(conditions) : undefined)
    if (entry) [equal, orders] = [[], [entry.map, { field: name, path: [name], descending: false }]]
    const usable = orders.every((order) => expression(order.field))
    let index: Index | undefined
    if (!bound) index = (usable && this.indexFor(collection, equal, orders)) || everything
    else if (usable) index = this.presentIndex(collection, equal, orders, bound)
    // One pass over everything answers all alternatives.
    if (!index || (bound && index === names && query.branches.length > 1)) return null
    const hasMap = !!entry && index.id > 0
    if (hasMap) index = { ...index, partial: true }
    /** What no index answers may hold one step of SQL up for long. */
    const steps = !bound || bound.until === Infinity || !this.isAbove(medium, collection.id)

    const value = (field: string) => valueBy(index, field)
    const base: Part = index.id ? { where: ['1'], values: [] } : { where: ['coll=?'], values: [collection.id] }
    if (entry) {
      base.where.push(`instr(${hasMap ? value(entry.map.field) : 'data'}, ?)`)
      base.values.push(entry.key)
    }
    for (const [field, given] of fixed) {
      base.where.push(`${value(field)} ${given === null ? 'is null' : '=?'}`)
      if (given !== null) base.values.push(given)
    }
    for (const { operator, value: given } of conditions) {
      // An array has no index, but most documents do not even hold the text.
      if (!steps || operator !== 'contains' || (parameter(given) ?? undefined) === undefined) continue
      base.where.push('instr(data, ?)')
      base.values.push(JSON.stringify(encode(given)))
    }
    const sorted = !index.partial && orders.every((order) => this.sorts(collection.id, order.field))
    const parts = sorted
      ? this.ranges(collection, query, conditions, orders[0]!, value(orders[0]!.field)!, base, steps)
      : [base]
    const order = orders.map((one) => `${value(one.field)}${one.descending ? ' desc' : ''}`).join()
    const most = sorted ? want : Infinity
    const found: StoredDocument[] = []
    let read = 0
    const keys = keysOf(index.id)
    const from = index.id
      ? `${keys} indexed by ${keys}_order cross join docs on docs.id=doc`
      : 'docs indexed by docs_name'
    for (const { where, values } of parts) {
      const sql = `select ${columns} from ${from} where ${where.join(' and ')}`
      const way = bound || most < Infinity ? 'each' : 'all'
      const rows = this.database[way](sorted ? `${sql} order by ${order}` : sql, ...values)
      for (const document of this.decoded(collection, rows, bound)) {
        read++
        if (query.holds(document) && found.push(document) >= most) break
      }
      if (found.length >= most) break
    }
    if (read > 10_000 && read > 20 * found.length) this.complain(collection.path, query, read, found.length)
    return sorted ? found : found.sort(query.compare).slice(0, want)
  }

  /** A long search stops everybody else for its time: whoever wrote the query should know. */
  private complain(collection: string, { branches, orders }: CompiledQuery, read: number, found: number) {
    const conditions = branches[0]!.map(({ field, operator }) => `${field} ${operator}`)
    const shape = `${collection}: ${[...conditions, ...orders.map(({ field }) => `by ${field}`)].join(', ')}`
    if (this.complained.has(shape)) return
    this.complained.add(shape)
    console.warn(`Slow query, ${read} documents read for ${found} results. ${shape}`)
  }

  /** The first order's field bounded by ranges and cursors; several parts where one range cannot hold all. */
  private ranges(
    collection: Collection,
    query: CompiledQuery,
    conditions: Condition[],
    first: Order,
    field: string,
    base: Part,
    steps: boolean,
  ) {
    const part: Part = { where: [...base.where], values: [...base.values] }
    const add = (operator: string, value: string | number) => {
      part.where.push(`${field}${operator}?`)
      part.values.push(value)
    }
    const ofName = (value: Value) => {
      const [parent, id] = split((value as { referenceValue: string }).referenceValue)
      return parent === collection.path ? id : undefined
    }
    let bounded = first.field === name
    for (const { field: other, operator, value } of conditions) {
      if (other !== first.field || operator === '=' || operator === 'contains') continue
      const given = first.field === name ? ofName(value) : parameter(value)
      if (given === undefined || given === null) continue
      add(operator, given)
      bounded = true
      if (first.field === name) continue
      // Only values of the same type match; the other end of the range is where the next type begins.
      const [low, high] = borders(value)
      if (operator[0] === '>' && high !== undefined) add('<', high)
      if (operator[0] === '<' && low !== undefined) add('>=', low)
    }
    // Documents without the field stand at the low end of the index, and may be many.
    if (steps && !bounded && query.limit < Infinity)
      part.where.push(`${expression(first.field)!.replace('->>', '->')} is not null`)
    const parts = [part]
    if (query.orders[0] === first) {
      const bound = (cursor: Cursor | undefined) => {
        const value = cursor?.values[0]
        // For SQLite true is 1.
        if (!value || bitsOf(value) + this.bits(collection.id, first.field) === (booleans | numbers)) return undefined
        return (first.field === name ? ofName(value) : parameter(value)) ?? undefined
      }
      const low = bound(first.descending ? query.end : query.start)
      const high = bound(first.descending ? query.start : query.end)
      if (low !== undefined) add('>=', low)
      if (high !== undefined) {
        // Null stands below every bound, but SQL's comparison never holds for it.
        if (!bounded && low === undefined) {
          const empty: Part = { where: [...base.where, `${field} is null`], values: [...base.values] }
          if (first.descending) parts.push(empty)
          else parts.unshift(empty)
        }
        add('<=', high)
      }
    }
    return parts
  }

  /** Whether SQLite's order of the field is the protocol's. */
  private sorts(collection: number, field: string) {
    const bits = this.bits(collection, field)
    return !(bits & others) && bits !== (booleans | numbers)
  }

  private bits(collection: number, field: string) {
    return field === name ? 0 : (this.knownKinds(collection, field) ?? others)
  }

  private knownKinds(collection: number, field: string) {
    const kinds = this.kinds.get(collection)?.get(field)
    return kinds?.sure ? kinds.bits : undefined
  }
  private knowsKinds(collection: number, orders: Order[]) {
    return orders.every(({ field }) => field === name || this.knownKinds(collection, field) !== undefined)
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

  private presentIndex(collection: Collection, fixed: string[], orders: Order[], bound: Bound): Index | undefined {
    if (!fixed.length && orders[0]!.field === name) return names
    if (!this.isAbove(small, collection.id)) return undefined
    const { wanted, index } = this.lookFor(collection, fixed, orders)
    if (wanted.length <= mostColumns && !(index && this.knowsKinds(collection.id, orders)))
      bound.wanted ??= { collection: collection.path, fixed, orders }
    if (index) this.use(index)
    return index
  }

  /** An index for these equalities and orders, made if need be; the one of the names has no table of its own. */
  private indexFor(collection: Collection, fixed: string[], orders: Order[]): Index | undefined {
    try {
      return finish(this.prepare(collection, fixed, orders))
    } catch (error) {
      if (!isDiskFault(error)) throw error
      return undefined // looked up without one
    }
  }

  /** The same in steps, with other work between. */
  *prepare(collection: Collection, fixed: string[], orders: Order[]): Generator<undefined, Index | undefined> {
    if (!fixed.length && orders[0]!.field === name) return names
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
      const nearest = all.reduce((best, one) => (shared(one) > shared(best) ? one : best), names)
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
      if (field === name || this.knownKinds(collection, field) !== undefined) continue
      const kinds = this.kindsOf(collection).get(field) ?? { path, bits: 0, sure: false }
      this.kindsOf(collection).set(field, kinds)
      const plain = expression(field)!
      const sql = `select distinct json_type(${plain.replace('->>', '->')}) type, substr(${plain}, 1, 1)=? last
        from docs indexed by docs_name where coll=? and name>? and name<=?`
      yield* through(database, collection, (from, to) => {
        for (const [type, special] of database.all(sql, last, collection, from, to))
          if (special || type === 'object' || type === 'array') kinds.bits |= others
          else if (type === 'true' || type === 'false') kinds.bits |= booleans
          else if (type === 'integer' || type === 'real') kinds.bits |= numbers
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

  private isAbove(size: number, collection: number) {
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

const columns = 'name, data, ct, ut'

function bitsOf(value: Value): number {
  const type = rank(value)
  if (type === 0 || type === 3) return 0
  if (type === 1) return booleans
  const plain = encode(value)
  return typeof plain === 'number' ? numbers : typeof plain === 'string' && !plain.startsWith(last) ? 0 : others
}

/** Where the stored values of the same type begin and end. */
function borders(value: Value): [low?: string | number, high?: string | number] {
  switch (rank(value)) {
    case 1:
      return [0, 1.5]
    case 2:
      return [undefined, '']
    case 3:
      return ['\u0001', '\u0002']
    case 4:
      return [storedText(''), last]
  }
  return []
}
