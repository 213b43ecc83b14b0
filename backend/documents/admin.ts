// The server's own access to the documents, in plain values and without access rules: for server functions, jobs and
// the sample company. Everything is synchronous: what one function reads and writes without `await` is one transaction.
import { randomBytes } from 'node:crypto'
import type { Data } from '#backend/contract'
import { typedData } from '#backend/rules/kinds'
import type { Collections } from '#records/collections'
import type { Commit, Query, Store, StoredDocument, Write } from './contract'
import { Reference, setWrite, toValue, updateWrite } from './plain'
import { invalid, timeText } from './values'

/** Changes with every write; null stands for a document that is not there. */
export type Version = number | null

export interface Found<T = Data> {
  id: string
  path: string
  data: T
  version: number
}

/** With a `version` the whole commit is refused (`FAILED_PRECONDITION`) if the document has another one by now. */
export type Operation =
  | { set: string; data: object; merge?: boolean; version?: Version }
  | { update: string; data: object; version?: Version }
  | { delete: string; version?: Version }
  | { check: string; version: Version }

export type Operator = '==' | '!=' | '<' | '<=' | '>' | '>=' | 'in' | 'not-in' | 'array-contains' | 'array-contains-any'

export type Condition = [field: string, operator: Operator, value: unknown]

export interface ListOptions {
  /** `[['station', '==', 'T1'], ['at', '>=', day]]`; fields inside maps by their path, the document's id as `__name__`. */
  where?: Condition[]
  /** `'at'`, `['at', 'desc']` or a list of such pairs. */
  orderBy?: string | [field: string, direction: 'asc' | 'desc'] | [field: string, direction: 'asc' | 'desc'][]
  limit?: number
  /** All collections of this name, wherever they lie. */
  group?: boolean
}

const operators: Record<Operator, string> = {
  '==': 'EQUAL',
  '!=': 'NOT_EQUAL',
  '<': 'LESS_THAN',
  '<=': 'LESS_THAN_OR_EQUAL',
  '>': 'GREATER_THAN',
  '>=': 'GREATER_THAN_OR_EQUAL',
  in: 'IN',
  'not-in': 'NOT_IN',
  'array-contains': 'ARRAY_CONTAINS',
  'array-contains-any': 'ARRAY_CONTAINS_ANY',
}

const signs = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789'

/** An id for a new document, as the web SDK makes them. */
export function newId(): string {
  let id = ''
  while (id.length < 20) for (const byte of randomBytes(30)) if (byte < 248 && id.length < 20) id += signs[byte % 62]
  return id
}

export function toQuery(collection: string, { where = [], orderBy = [], limit, group }: ListOptions): Query {
  const at = collection.lastIndexOf('/')
  const value = (field: string, given: unknown) => {
    if (field !== '__name__') return toValue(given)
    const name = (id: unknown) =>
      id instanceof Reference ? id : new Reference(group ? String(id) : `${collection}/${id}`)
    return toValue(Array.isArray(given) ? given.map(name) : name(given))
  }
  const filters = where.map(([fieldPath, operator, given]) => ({
    fieldFilter: { field: { fieldPath }, op: operators[operator], value: value(fieldPath, given) },
  }))
  const orders = typeof orderBy === 'string' ? [[orderBy]] : typeof orderBy[0] === 'string' ? [orderBy] : orderBy
  return {
    parent: collection.slice(0, Math.max(at, 0)),
    structuredQuery: {
      from: [{ collectionId: collection.slice(at + 1), allDescendants: !!group }],
      ...(filters.length && { where: { compositeFilter: { op: 'AND', filters } } }),
      orderBy: (orders as string[][]).map(([fieldPath, direction]) => ({
        field: { fieldPath },
        direction: direction === 'desc' ? 'DESCENDING' : 'ASCENDING',
      })),
      ...(limit !== undefined && { limit }),
    },
  }
}

function toWrite(operation: Operation): Write {
  let write: Write
  if ('set' in operation) write = setWrite(operation.set, operation.data as Data, operation.merge)
  else if ('update' in operation) write = updateWrite(operation.update, operation.data as Data)
  else if ('delete' in operation) write = { delete: operation.delete }
  else write = { verify: operation.check }
  const { version } = operation
  if (version === undefined) return write
  if (version === null && 'update' in operation) throw invalid('A document that is not there cannot be updated')
  return { ...write, currentDocument: version === null ? { exists: false } : { updateTime: timeText(version) } }
}

/** By the types of its collection: one odd record of another program must not stop what is done for all. */
const found = <T>(document: StoredDocument): Found<T> => ({
  id: document.path.slice(document.path.lastIndexOf('/') + 1),
  path: document.path,
  data: typedData(document) as T,
  version: document.updated,
})

export class Admin {
  constructor(readonly store: Store) {}

  /** The document's data, or null. */
  get<T = Data>(path: string): T | null {
    return this.find<T>(path)?.data ?? null
  }
  /** The document with its version, for a later `commit` that must not overwrite what others did meanwhile. */
  find<T = Data>(path: string): Found<T> | null {
    const document = this.store.read(path)
    return document && found<T>(document)
  }
  list<Name extends keyof Collections>(collection: Name, options?: ListOptions): Found<Collections[Name]>[]
  list<T = Data>(collection: string, options?: ListOptions): Found<T>[]
  list(collection: string, options: ListOptions = {}) {
    return this.store.run(toQuery(collection, options)).map((document) => found(document))
  }
  /** Before timed work asks this of a large collection: else everybody waits while its index is made. */
  async ready(collection: string, options: ListOptions): Promise<void> {
    const { wanted } = this.store.soon(toQuery(collection, options))
    if (wanted) await this.store.makeIndex(wanted)
  }
  count(collection: string, options: ListOptions = {}): number {
    const { count } = this.store.aggregate(toQuery(collection, options), [{ alias: 'count', count: {} }])
    return Number((count as { integerValue: string }).integerValue)
  }

  set(path: string, data: object, { merge = false } = {}): Commit {
    return this.commit([{ set: path, data, merge }])
  }
  /** Replaces single fields; fails with `NOT_FOUND` if the document is not there. */
  update(path: string, data: object): Commit {
    return this.commit([{ update: path, data }])
  }
  delete(path: string): Commit {
    return this.commit([{ delete: path }])
  }
  /** All or nothing, in this order. Many documents in one commit are written much faster than one by one. */
  commit(operations: Operation[]): Commit {
    return this.store.commit(operations.map(toWrite))
  }
  /** The same for thousands of documents, without keeping others waiting while it is prepared. */
  commitLarge(operations: Operation[]): Promise<Commit> {
    function* writes() {
      for (const operation of operations) yield toWrite(operation)
    }
    return this.store.commitLarge(writes())
  }
  /** Stores a new document under an id of its own and returns the id. */
  add(collection: string, data: object): string {
    const id = newId()
    this.commit([{ set: `${collection}/${id}`, data, version: null }])
    return id
  }
}
