// Finds a query's documents in one collection: makes SQLite indexes for the shapes of query that come up, lets SQL
// narrow and sort, and asks the compiled query about every document that SQL offers.
import { MissingIndex, type StoredDocument, type Value, type WantedIndex } from './contract'
import type { CompiledQuery, Condition, Cursor, Order } from './query'
import type { Database, Row } from './database'
import { split } from './paths'
import { encode, fieldAt, joinPath, parsePath, rank, storedText } from './values'

export interface Collection {
  id: number
  path: string
}

interface Column {
  field: string
  descending: boolean
}
interface Index {
  name: string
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
/** An index takes a millisecond for so many pages of the file, and is made at once where that is less than so many in all. */
const quick = 1000
const patience = 50
/** Each index makes every write a little slower. */
const mostIndexes = 30
/** Wider questions are none that a list asks. */
const mostColumns = 8
/** Days without use after which an index may go for another one, and after which it goes anyhow. */
const idle = 2
const forgotten = 40

const dayNow = () => Math.floor(Date.now() / 86_400_000)

const last = '\u{10ffff}'
const name = '__name__'
const names: Index = { name: 'docs_name', columns: [{ field: name, descending: false }], used: 0 }
const everything: Index = { ...names, partial: true }

/** The SQL for a field's value; undefined for names that a JSON path cannot hold. */
function expression(field: string): string | undefined {
  if (field === name) return 'name'
  const path = parsePath(field)
  // eslint-disable-next-line no-control-regex
  if (path.some((part) => /["\\\0-\x1f\ud800-\udfff]/.test(part))) return undefined
  return `data->>'$.${path.map((part) => `"${part.replaceAll("'", "''")}"`).join('.')}'`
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
  private readonly kinds = new Map<number, Map<string, { path: string[]; bits: number }>>()
  /** Collections that were larger than this once. */
  private readonly large: Record<number, Set<number>> = { [small]: new Set(), [medium]: new Set() }
  /** Documents that must be written before others are: hundreds of questions of one commit need no new count. */
  private readonly missing: Record<number, Map<number, number>> = { [small]: new Map(), [medium]: new Map() }
  private readonly complained = new Set<string>()
  /** Milliseconds that searches took for want of an index, by collection and columns. */
  private readonly looked = new Map<string, number>()
  /** The search that is under way lacks this one. */
  private lacking = ''

  constructor(private readonly database: Database) {
    if (!database.reading) {
      database.run(`create table if not exists indexes(id integer primary key, coll integer, columns text)`)
      database.run(`create table if not exists kinds(coll integer, field text, bits integer, primary key(coll, field))`)
      if (!database.all(`select 1 from pragma_table_info('indexes') where name='used'`).length)
        database.run(`alter table indexes add column used integer not null default ${dayNow()}`)
    }
    for (const [id, coll, columns, used] of database.all('select id, coll, columns, used from indexes'))
      this.remember(Number(coll), {
        name: `ix_${id}`,
        columns: JSON.parse(String(columns)) as Column[],
        used: Number(used),
      })
    for (const [coll, field, bits] of database.all('select coll, field, bits from kinds'))
      this.kindsOf(Number(coll)).set(String(field), { path: parsePath(String(field)), bits: Number(bits) })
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
    let read = 0
    for (const row of rows) {
      if (bound && ++read % 32 === 0 && performance.now() > bound.until) throw new TooLong()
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
      kind.bits = bits
      this.database.run('insert or replace into kinds values(?, ?, ?)', collection, field, bits)
    }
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
    const hasMap = !!entry && index.name !== names.name
    if (hasMap) index = { ...index, partial: true }
    /** What no index answers may hold one step of SQL up for long. */
    const steps = !bound || bound.until === Infinity || !this.isAbove(medium, collection.id)

    const base: Part =
      index.name === names.name
        ? { where: ['coll=?'], values: [collection.id] }
        : { where: [`coll=${collection.id}`], values: [] }
    if (entry) {
      base.where.push(`instr(${hasMap ? expression(entry.map.field) : 'data'}, ?)`)
      base.values.push(entry.key)
    }
    for (const [field, value] of fixed) {
      base.where.push(`${expression(field)} ${value === null ? 'is null' : '=?'}`)
      if (value !== null) base.values.push(value)
    }
    for (const { operator, value } of conditions) {
      // An array has no index, but most documents do not even hold the text.
      if (!steps || operator !== 'contains' || (parameter(value) ?? undefined) === undefined) continue
      base.where.push('instr(data, ?)')
      base.values.push(JSON.stringify(encode(value)))
    }
    const sorted = !index.partial && orders.every((order) => this.sorts(collection.id, order.field))
    const parts = sorted ? this.ranges(collection, query, conditions, orders[0]!, base, steps) : [base]
    const order = orders.map((one) => `${expression(one.field)}${one.descending ? ' desc' : ''}`).join()
    const most = sorted ? want : Infinity
    const found: StoredDocument[] = []
    let read = 0
    const start = performance.now()
    for (const { where, values } of parts) {
      const sql = `select ${columns} from docs indexed by ${index.name} where ${where.join(' and ')}`
      const way = bound || most < Infinity ? 'each' : 'all'
      const rows = this.database[way](sorted ? `${sql} order by ${order}` : sql, ...values)
      for (const document of this.decoded(collection, rows, bound)) {
        read++
        if (query.holds(document) && found.push(document) >= most) break
      }
      if (found.length >= most) break
    }
    if (this.lacking) {
      this.looked.set(this.lacking, (this.looked.get(this.lacking) ?? 0) + performance.now() - start)
      this.lacking = ''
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
    base: Part,
    steps: boolean,
  ) {
    const part: Part = { where: [...base.where], values: [...base.values] }
    const field = expression(first.field)!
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
    if (steps && !bounded && query.limit < Infinity) part.where.push(`${field.replace('->>', '->')} is not null`)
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
    return field === name ? 0 : (this.kinds.get(collection)?.get(field)?.bits ?? others)
  }

  private lookFor(collection: Collection, fixed: string[], orders: Order[]) {
    const flip = orders[0]!.descending // an index is read from either end
    const wanted: Column[] = [
      ...fixed.map((field) => ({ field, descending: false })),
      ...orders.map(({ field, descending }) => ({ field, descending: descending !== flip })),
    ]
    const text = JSON.stringify(wanted)
    return { wanted, index: this.indexes.get(collection.id)?.find((one) => JSON.stringify(one.columns) === text) }
  }

  private use(index: Index) {
    const today = dayNow()
    if (index.used === today || this.database.reading) return
    index.used = today
    this.database.run('update indexes set used=? where id=?', today, idOf(index))
  }

  private presentIndex(collection: Collection, fixed: string[], orders: Order[], bound: Bound): Index | undefined {
    if (!fixed.length && orders[0]!.field === name) return names
    if (!this.isAbove(small, collection.id)) return undefined
    const { wanted, index } = this.lookFor(collection, fixed, orders)
    const isKnown = orders.every(({ field }) => field === name || this.kindsOf(collection.id).has(field))
    if (wanted.length <= mostColumns && !(index && isKnown))
      bound.wanted ??= { collection: collection.path, fixed, orders }
    if (index) this.use(index)
    return index
  }

  /**
   * An index reads the documents of all collections, and everybody waits: in years of data for longer than it takes to look
   * through some thousands now and then. It is made once that has cost as much. Nobody waits for a thread beside.
   */
  private isWorthIt(collection: number, wanted: Column[]) {
    if (!this.database.reading && this.isAbove(medium, collection)) return true
    const key = JSON.stringify([collection, wanted])
    const [pages] = this.database.get('pragma page_count')!
    const cost = Number(pages) / quick
    const is = cost < patience || (this.looked.get(key) ?? 0) >= cost
    if (!is) this.lacking = key
    return is
  }

  /** An index for these equalities and orders, made if need be; the one of the names has no name of its own. */
  indexFor(collection: Collection, fixed: string[], orders: Order[], isWanted = false): Index | undefined {
    if (!fixed.length && orders[0]!.field === name) return names
    if (!this.isAbove(small, collection.id)) return undefined
    const { wanted, index } = this.lookFor(collection, fixed, orders)
    const all = this.indexes.get(collection.id) ?? []
    const today = dayNow()
    const old = all.length < mostIndexes ? forgotten : idle
    const leaving = all.filter((one) => isOfEntry(one) || today - one.used >= old).sort((a, b) => a.used - b.used)
    const hasRoom =
      wanted.length <= mostColumns &&
      (all.length < mostIndexes || leaving.length > 0) &&
      (!!index || isWanted || this.isWorthIt(collection.id, wanted))
    const unknown = () => orders.some(({ field }) => field !== name && !this.kindsOf(collection.id).has(field))
    if (this.database.reading && (index ? unknown() : hasRoom))
      throw new MissingIndex({ collection: collection.path, fixed, orders })
    if (index) {
      this.use(index)
      this.learnKinds(collection.id, orders) // it may have been made for an equality
      return index
    }
    if (!hasRoom) {
      // One that begins with the same equalities at least narrows the search.
      const shared = ({ columns: own }: Index) => own.findIndex(({ field }) => !fixed.includes(field))
      const nearest = all.reduce((best, one) => (shared(one) > shared(best) ? one : best), names)
      return shared(nearest) > 0 ? { ...nearest, partial: true } : undefined
    }
    let made: Index | undefined
    this.database.transaction(() => {
      const isFull = all.length >= mostIndexes
      this.drop(
        collection.id,
        leaving.filter((one, at) => !isFull || !at || isOfEntry(one)),
      )
      made = this.create(collection.id, wanted, orders)
    })
    if (made) this.remember(collection.id, made)
    return made
  }

  private drop(collection: number, gone: Index[]) {
    if (!gone.length) return
    const { database } = this
    const left = (this.indexes.get(collection) ?? []).filter((one) => !gone.includes(one))
    for (const index of gone) {
      database.run(`drop index ${index.name}`)
      database.run('delete from indexes where id=?', idOf(index))
    }
    this.indexes.set(collection, left)
    const sorted = new Set(left.flatMap(({ columns: own }) => own.map(({ field }) => field)))
    for (const field of this.kindsOf(collection).keys())
      if (!sorted.has(field)) {
        this.kindsOf(collection).delete(field)
        database.run('delete from kinds where coll=? and field=?', collection, field)
      }
  }

  private create(collection: number, wanted: Column[], orders: Order[]): Index {
    const { database } = this
    const [[id] = []] = database.all(
      'insert into indexes(coll, columns, used) values(?, ?, ?) returning id',
      collection,
      JSON.stringify(wanted),
      dayNow(),
    )
    const index = { name: `ix_${id}`, columns: wanted, used: dayNow() }
    const terms = wanted.map(({ field, descending }) => `${expression(field)}${descending ? ' desc' : ''}`)
    database.run(`create index ${index.name} on docs(${terms.join()}) where coll=${collection}`)
    this.learnKinds(collection, orders)
    return index
  }

  /** Looks once through the stored values of the fields that a query sorts by; `note` keeps up from then on. */
  private learnKinds(collection: number, orders: Order[]) {
    const { database } = this
    for (const { field, path } of orders) {
      const kinds = this.kindsOf(collection)
      if (field === name || kinds.has(field)) continue
      let bits = 0
      const plain = expression(field)!
      const json = plain.replace('->>', '->')
      const rows = database.all(
        `select json_type(${json}) type, substr(${plain}, 1, 1)=? last from docs where coll=? group by 1, 2`,
        last,
        collection,
      )
      for (const [type, special] of rows)
        if (special || type === 'object' || type === 'array') bits |= others
        else if (type === 'true' || type === 'false') bits |= booleans
        else if (type === 'integer' || type === 'real') bits |= numbers
      kinds.set(field, { path, bits })
      database.run('insert or replace into kinds values(?, ?, ?)', collection, field, bits)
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

const idOf = (index: Index) => Number(index.name.slice(3))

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
