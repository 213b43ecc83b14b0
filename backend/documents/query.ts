// Structured queries: what they match, in which order, and the parts that an index can serve.
import type { Fields, Query, StoredDocument, Value } from './contract'
import { collectionPath, documentPath, relativePath } from './paths'
import {
  cleanValue,
  compare,
  comparePaths,
  equal,
  fieldAt,
  invalid,
  isNaNumber,
  joinPath,
  insistOneMember,
  parsePath,
  typeRank,
} from './values'

type Test = (document: StoredDocument) => boolean

export interface Order {
  /** The field's path as text; `__name__` is the document itself. */
  field: string
  path: string[]
  descending: boolean
}

/** A condition on one field that an index can serve. */
export interface Condition {
  field: string
  path: string[]
  operator: '<' | '<=' | '>' | '>=' | '=' | 'contains'
  value: Value
}

export interface Cursor {
  values: Value[]
  before: boolean
}

export interface CompiledQuery {
  /** The collection's path; for a group of collections its last name, and the document under which they lie. */
  collection: string
  group: boolean
  parent: string
  filter: Test
  /** The filter as alternatives, each a list of conditions that all must hold. Conditions may be missing here. */
  branches: Condition[][]
  orders: Order[]
  start?: Cursor
  end?: Cursor
  offset: number
  limit: number
  /** Filter, fields to order by, and cursors. */
  holds: Test
  compare: (a: StoredDocument, b: StoredDocument) => number
  /** Whether every document of the collection is a result, apart from offset and limit. */
  everything: boolean
}

interface FieldReference {
  fieldPath: string
}
interface FilterMessage {
  compositeFilter?: { op: string; filters?: FilterMessage[] }
  fieldFilter?: { field: FieldReference; op: string; value: Value }
  unaryFilter?: { field: FieldReference; op: string }
}
interface CursorMessage {
  values?: Value[]
  before?: boolean
}
interface QueryMessage {
  from?: { collectionId?: string; allDescendants?: boolean }[]
  where?: FilterMessage
  orderBy?: { field: FieldReference; direction?: string }[]
  startAt?: CursorMessage
  endAt?: CursorMessage
  offset?: number
  limit?: number | { value?: number }
}

const name = '__name__'
const nothing: Value = { nullValue: null }
const operators: Record<string, '<' | '<=' | '>' | '>=' | '='> = {
  LESS_THAN: '<',
  LESS_THAN_OR_EQUAL: '<=',
  GREATER_THAN: '>',
  GREATER_THAN_OR_EQUAL: '>=',
  EQUAL: '=',
}
const unaries: Record<string, [op: string, value: Value]> = {
  IS_NULL: ['EQUAL', nothing],
  IS_NAN: ['EQUAL', { doubleValue: 'NaN' }],
  IS_NOT_NULL: ['NOT_EQUAL', nothing],
  IS_NOT_NAN: ['NOT_EQUAL', { doubleValue: 'NaN' }],
}
const mostAlternatives = 30
const mostExcluded = 10
/** Each field of an order is read of every document, and may want an index. No list sorts by more than three. */
const mostOrders = 10
/** With those that hold others together. */
const mostFilters = 100

interface Part {
  test: Test
  branches: Condition[][]
}

/** A reference is compared by its path alone, wherever the database is. */
const cleanNamed = (value: Value): Value => {
  if (!('referenceValue' in value)) throw invalid('A document id is compared with documents only')
  return { referenceValue: documentPath(value.referenceValue) }
}

const reader = (path: string[]): ((document: StoredDocument) => Value | undefined) =>
  path[0] === name
    ? (document) => ({ referenceValue: document.path })
    : (document: { fields: Fields }) => fieldAt(document.fields, path)

function compileField(filter: NonNullable<FilterMessage['fieldFilter']>, unequal: Set<string>): Part {
  const path = parsePath(filter.field.fieldPath)
  const field = joinPath(path)
  const read = reader(path)
  const named = field === name
  const listed = (most = mostAlternatives) => {
    const values = 'arrayValue' in filter.value ? (filter.value.arrayValue.values ?? []) : []
    if (!values.length) throw invalid(`'${filter.op}' needs a list with at least one value`)
    if (values.length > most) throw invalid(`'${filter.op}' takes at most ${most} values`)
    return values.map((value) => (named ? cleanNamed(value) : cleanValue(value)))
  }
  /**
   * No list finds null or NaN, and no range NaN, as in the hosted service; `unaryFilter` does. Trap: the SDK finds them
   * among the documents that the page holds, and then waits for the server to agree. Store no NaN.
   */
  const findable = (values: Value[]) => values.filter((value) => typeRank(value) !== 0 && !isNaNumber(value))
  const operator = operators[filter.op]
  if (operator) {
    const value = named ? cleanNamed(filter.value) : cleanValue(filter.value)
    const type = typeRank(value)
    if (operator !== '=') unequal.add(field)
    const holds = (order: number) =>
      operator === '='
        ? order === 0
        : (order < 0 && operator[0] === '<') || (order > 0 && operator[0] === '>') || (!order && operator.length === 2)
    return {
      test: (document) => {
        const now = read(document)
        return !!now && typeRank(now) === type && holds(compare(now, value)) && (operator === '=' || !isNaNumber(now))
      },
      branches: [[{ field, path, operator, value }]],
    }
  }
  switch (filter.op) {
    case 'IN': {
      const values = findable(listed())
      return {
        test: (document) => {
          const now = read(document)
          return !!now && values.some((value) => equal(now, value))
        },
        branches: values.map((value) => [{ field, path, operator: '=', value }]),
      }
    }
    case 'NOT_EQUAL':
    case 'NOT_IN': {
      const only = () => [named ? cleanNamed(filter.value) : cleanValue(filter.value)]
      const values = filter.op === 'NOT_IN' ? listed(mostExcluded) : only()
      unequal.add(field)
      const never = filter.op === 'NOT_IN' && values.some((value) => typeRank(value) === 0)
      return {
        test: (document) => {
          const now = read(document)
          return !never && !!now && typeRank(now) !== 0 && !values.some((value) => equal(now, value))
        },
        branches: [[]],
      }
    }
    case 'ARRAY_CONTAINS':
    case 'ARRAY_CONTAINS_ANY': {
      const values = filter.op === 'ARRAY_CONTAINS' ? [cleanValue(filter.value)] : findable(listed())
      return {
        test: (document) => {
          const now = read(document)
          const items = now && 'arrayValue' in now ? (now.arrayValue.values ?? []) : []
          return items.some((item) => values.some((value) => equal(item, value)))
        },
        branches: values.map((value) => [{ field, path, operator: 'contains', value }]),
      }
    }
  }
  throw invalid(`Unknown operator: ${filter.op}`)
}

/** `left`: how many filters the query may still have. */
function compileFilter(filter: FilterMessage, unequal: Set<string>, left = { filters: mostFilters }): Part {
  const { compositeFilter: composite, unaryFilter: unary, fieldFilter } = filter
  insistOneMember(filter, 'A filter')
  if (!left.filters--) throw invalid(`A query has at most ${mostFilters} filters`)
  if (fieldFilter) return compileField(fieldFilter, unequal)
  if (unary) {
    const [op, value] = unaries[unary.op] ?? []
    if (!op) throw invalid(`Unknown operator: ${unary.op}`)
    return compileField({ field: unary.field, op, value: value! }, unequal)
  }
  if (!composite?.filters?.length) throw invalid('An empty filter')
  if (composite.op !== 'OR' && composite.op !== 'AND') throw invalid(`Unknown operator: ${composite.op}`)
  const parts = composite.filters.map((part) => compileFilter(part, unequal, left))
  if (composite.op === 'OR')
    return {
      test: (document) => parts.some((part) => part.test(document)),
      branches: limited(parts.flatMap((part) => part.branches)),
    }
  return {
    test: (document) => parts.every((part) => part.test(document)),
    branches: parts.reduce<Condition[][]>(
      (all, part) => limited(all.flatMap((one) => part.branches.map((other) => [...one, ...other]))),
      [[]],
    ),
  }
}

function limited(branches: Condition[][]) {
  if (branches.some((branch) => branch.filter(({ operator }) => operator === 'contains').length > 1))
    throw invalid("Only one 'array-contains' may stand in a query's alternative")
  if (branches.length > mostAlternatives)
    throw invalid(`'in' and 'or' together give ${branches.length} alternatives; the most are ${mostAlternatives}`)
  return branches
}

function compileOrders(message: QueryMessage, unequal: Set<string>): Order[] {
  if ((message.orderBy?.length ?? 0) + unequal.size > mostOrders)
    throw invalid(`A query is ordered by at most ${mostOrders} fields`)
  const orders = (message.orderBy ?? []).map(({ field, direction }): Order => {
    const path = parsePath(field.fieldPath)
    return { field: joinPath(path), path, descending: direction === 'DESCENDING' }
  })
  const descending = orders.at(-1)?.descending ?? false
  const implicit = [...unequal].filter((field) => field !== name).sort()
  for (const field of [...implicit, name])
    if (!orders.some((order) => order.field === field)) orders.push({ field, path: parsePath(field), descending })
  return orders
}

function compile({ parent, structuredQuery }: Query): CompiledQuery {
  const message = structuredQuery as QueryMessage
  const from = message.from?.[0]
  if (!from?.collectionId || message.from!.length > 1) throw invalid('A query names one collection')
  const under = relativePath(parent)
  if (under) documentPath(under)
  const group = !!from.allDescendants
  const collection = collectionPath(group || !under ? from.collectionId : `${under}/${from.collectionId}`)
  if (from.collectionId.includes('/')) throw invalid('A collection id holds no "/"')

  const unequal = new Set<string>()
  const { test, branches } = message.where
    ? compileFilter(message.where, unequal)
    : { test: () => true, branches: [[]] }
  limited(branches)
  const orders = compileOrders(message, unequal)
  const readers = orders.map((order) => reader(order.path))
  const cursor = (given?: CursorMessage): Cursor | undefined => {
    if (!given?.values?.length) return undefined
    if (given.values.length > orders.length) throw invalid('The cursor has more values than the query has orders')
    const values = given.values.map((value, i) => (orders[i]!.field === name ? cleanNamed(value) : cleanValue(value)))
    return { values, before: !!given.before }
  }
  const start = cursor(message.startAt)
  const end = cursor(message.endAt)
  /** Below zero: the document stands before the cursor. */
  const place = (document: StoredDocument, { values }: Cursor) => {
    for (let i = 0; i < values.length; i++) {
      const order = compare(readers[i]!(document)!, values[i]!)
      if (order) return orders[i]!.descending ? -order : order
    }
    return 0
  }
  const limit = typeof message.limit === 'object' ? message.limit?.value : message.limit
  // With a text the search would never know that it is at its end.
  for (const one of [limit ?? 0, message.offset ?? 0])
    if (!Number.isSafeInteger(one) || one < 0) throw invalid('Limit and offset are whole numbers, and not negative')
  const existing = readers.filter((_, i) => orders[i]!.field !== name)

  return {
    collection,
    group,
    parent: under,
    filter: test,
    branches,
    orders,
    start,
    end,
    offset: message.offset ?? 0,
    limit: limit ?? Infinity,
    everything: !message.where && !existing.length && !start && !end,
    holds: (document) => {
      if (!existing.every((read) => read(document)) || !test(document)) return false
      if (start) {
        const order = place(document, start)
        if (order < 0 || (!order && !start.before)) return false
      }
      if (end) {
        const order = place(document, end)
        if (order > 0 || (!order && end.before)) return false
      }
      return true
    },
    compare: (a, b) => {
      for (let i = 0; i < orders.length; i++) {
        const order =
          orders[i]!.field === name ? comparePaths(a.path, b.path) : compare(readers[i]!(a)!, readers[i]!(b)!)
        if (order) return orders[i]!.descending ? -order : order
      }
      return 0
    },
  }
}

const compiled = new WeakMap<object, Map<string, CompiledQuery>>()

/** Listeners ask with the same query again and again; it is read once. */
export function compileQuery(query: Query): CompiledQuery {
  let parents = compiled.get(query.structuredQuery)
  if (!parents) compiled.set(query.structuredQuery, (parents = new Map()))
  let result = parents.get(query.parent)
  if (!result) parents.set(query.parent, (result = compile(query)))
  return result
}

/** Whether a document with this path is one of those that the query looks at. */
export function covers(query: CompiledQuery, path: string): boolean {
  const end = path.lastIndexOf('/')
  if (!query.group) return end === query.collection.length && path.startsWith(query.collection)
  const start = path.lastIndexOf('/', end - 1) + 1
  return path.slice(start, end) === query.collection && (!query.parent || path.startsWith(`${query.parent}/`))
}
