// Finds a query's documents in one collection: lets SQL narrow and sort by an index, and asks the compiled query about every
// document that SQL offers.
import type { StoredDocument, Value, WantedIndex } from './contract'
import type { CompiledQuery, Condition, Cursor, Order } from './query'
import type { Database, Row } from './database'
import { bitsOf, HAS_BOOLEANS, type Collection, type Entry, entryOf, type Index, type Indexes } from './indexes'
import { LAST_TEXT, MEDIUM_SIZE, NAME_FIELD, nameIndex, HAS_NUMBERS } from './indexes'
import { fieldSql, keysOf } from './keys'
import { splitPath } from './paths'
import { encode, parsePath, typeRank, storedText } from './values'

const everything: Index = { ...nameIndex, partial: true }

/** The SQL for a field's value in a search by this index. */
function valueBy({ id, columns: own }: Index, field: string): string | undefined {
  const at = id ? own.findIndex((one) => one.field === field) : -1
  return at < 0 ? fieldSql(field) : `c${at}`
}

/** The same for a list: an index of its text finds whoever holds the value. */
function listHolding(conditions: readonly Condition[]): Entry | undefined {
  const one = conditions.find(
    ({ field, operator, value }) =>
      operator === 'contains' && (parameter(value) ?? undefined) !== undefined && fieldSql(field),
  )
  return (
    one && {
      map: { field: one.field, path: parsePath(one.field), descending: false },
      key: JSON.stringify(encode(one.value)),
    }
  )
}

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
  private readonly complained = new Set<string>()

  constructor(
    private readonly database: Database,
    private readonly indexes: Indexes,
  ) {}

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
    if (bound.until < Infinity && this.indexes.isAbove(MEDIUM_SIZE, collection.id)) throw new TooLong()
    const values: (string | number)[] = []
    const alternatives = query.branches.map((conditions) => {
      const tests = conditions.flatMap(({ field, operator, value }) => {
        const [given, sql] = [parameter(value), fieldSql(field)]
        if (given === undefined || !sql || field === NAME_FIELD || (operator !== '=' && operator !== 'contains'))
          return []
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
      const sql = field === NAME_FIELD ? undefined : fieldSql(field)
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

  count(collection: number): number {
    return Number(this.database.get('select count(*) from docs where coll=?', collection)![0])
  }

  /** Null: there is no index for it, and none may be made. */
  private branch(
    collection: Collection,
    query: CompiledQuery,
    conditions: Condition[],
    want: number,
    bound?: Bound,
  ): StoredDocument[] | null {
    const named = conditions.find((condition) => condition.field === NAME_FIELD && condition.operator === '=')
    if (named) {
      const path = (named.value as { referenceValue: string }).referenceValue
      const [parent, id] = splitPath(path)
      const row = parent === collection.path ? this.database.document(collection.id, id) : undefined
      const document = row && this.database.decode(collection.path, row)
      return document && query.holds(document) ? [document] : []
    }

    const fixed = new Map<string, string | number | null>()
    for (const { field, operator, value } of conditions) {
      const given = operator === '=' ? parameter(value) : undefined
      if (given !== undefined && fieldSql(field)) fixed.set(field, given)
    }
    let orders = query.orders.filter((order) => !fixed.has(order.field))
    orders = orders.slice(0, orders.findIndex((order) => order.field === NAME_FIELD) + 1)
    let equal = [...fixed.keys()].sort()
    // Whatever is asked of an entry, who lacks it is not meant.
    const [inMap] = [...conditions, ...query.orders].flatMap(({ field }) => entryOf(field) ?? [])
    const entry = inMap ?? (!fixed.size && query.orders[0]!.field === NAME_FIELD ? listHolding(conditions) : undefined)
    if (entry) [equal, orders] = [[], [entry.map, { field: NAME_FIELD, path: [NAME_FIELD], descending: false }]]
    const usable = orders.every((order) => fieldSql(order.field))
    let index: Index | undefined
    if (!bound) index = (usable && this.indexes.indexFor(collection, equal, orders)) || everything
    else if (usable) index = this.indexes.presentIndex(collection, equal, orders, bound)
    // One pass over everything answers all alternatives.
    if (!index || (bound && index === nameIndex && query.branches.length > 1)) return null
    const hasMap = !!entry && index.id > 0
    if (hasMap) index = { ...index, partial: true }
    /** What no index answers may hold one step of SQL up for long. */
    const steps = !bound || bound.until === Infinity || !this.indexes.isAbove(MEDIUM_SIZE, collection.id)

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
    const sorted = !index.partial && orders.every((order) => this.indexes.sorts(collection.id, order.field))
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
      const [parent, id] = splitPath((value as { referenceValue: string }).referenceValue)
      return parent === collection.path ? id : undefined
    }
    let bounded = first.field === NAME_FIELD
    for (const { field: other, operator, value } of conditions) {
      if (other !== first.field || operator === '=' || operator === 'contains') continue
      const given = first.field === NAME_FIELD ? ofName(value) : parameter(value)
      if (given === undefined || given === null) continue
      add(operator, given)
      bounded = true
      if (first.field === NAME_FIELD) continue
      // Only values of the same type match; the other end of the range is where the next type begins.
      const [low, high] = borders(value)
      if (operator[0] === '>' && high !== undefined) add('<', high)
      if (operator[0] === '<' && low !== undefined) add('>=', low)
    }
    // Documents without the field stand at the low end of the index, and may be many.
    if (steps && !bounded && query.limit < Infinity)
      part.where.push(`${fieldSql(first.field)!.replace('->>', '->')} is not null`)
    const parts = [part]
    if (query.orders[0] === first) {
      const bound = (cursor: Cursor | undefined) => {
        const value = cursor?.values[0]
        // For SQLite true is 1.
        if (!value || bitsOf(value) + this.indexes.bits(collection.id, first.field) === (HAS_BOOLEANS | HAS_NUMBERS))
          return undefined
        return (first.field === NAME_FIELD ? ofName(value) : parameter(value)) ?? undefined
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
}

const columns = 'name, data, ct, ut'

/** Where the stored values of the same type begin and end. */
function borders(value: Value): [low?: string | number, high?: string | number] {
  switch (typeRank(value)) {
    case 1:
      return [0, 1.5]
    case 2:
      return [undefined, '']
    case 3:
      return ['\u0001', '\u0002']
    case 4:
      return [storedText(''), LAST_TEXT]
  }
  return []
}
