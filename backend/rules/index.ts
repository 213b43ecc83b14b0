// Who may read and write which documents. Each field of work has a file in this folder that exports its `rules`;
// they are gathered at the start. What no rule names is closed.
import { readdirSync } from 'node:fs'
import { pathToFileURL } from 'node:url'
import type { Change, Query, Store, StoredDocument } from '#backend/documents/contract'
import { StoreError } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import type { Caller, Data } from '#backend/services'

/** What a rule decides on. Predicates that several rules need stand in `./people`. */
export interface Ask {
  caller: Caller | null
  id: string
  /** Ids of the documents above, by the names in the rule's key: `categoryPersonnel/{uid}/private` gives `uid`. */
  above: Record<string, string>
  /** The document as it is; null when there is none. */
  doc: Data | null
  /** What a write makes of it; null for a deletion. Reads have none. */
  next: Data | null
  /** A document of the store, by its path. */
  get: (path: string) => Data | null
  /** The same as it will be after the whole commit. */
  after: (path: string) => Data | null
}

export interface QueryAsk extends Pick<Ask, 'caller' | 'get'> {
  /** The value that the query demands of a field; undefined where it demands none. */
  equals: (field: string) => unknown
}

export interface Rule {
  read: (ask: Ask) => boolean
  write: (ask: Ask) => boolean
  /**
   * What a query must hold before anything is looked up. Without it the documents found decide alone, and a refusal or
   * an empty answer tells whether others match.
   */
  query?: (ask: QueryAsk) => boolean
  /** Auditors write nowhere, whatever `write` says, except where this is set. */
  auditorsToo?: boolean
}

/** By collection: `notes`, `categoryPersonnel/{uid}/private`. */
export type Rules = Record<string, Rule>

interface Entry {
  rule: Rule
  names: string[]
}

/** Loads every file of a folder of the back end, but not its index and its tests. */
export async function loadFolder(folder: string): Promise<Record<string, unknown>[]> {
  const files = readdirSync(folder).filter((name) => /^(?!index\.).*(?<!\.test)\.ts$/.test(name))
  return Promise.all(
    files.sort().map((name) => import(pathToFileURL(`${folder}/${name}`).href) as Promise<Record<string, unknown>>),
  )
}

// Ids and their names become a star: `a/{x}/b`, `a/17/b`.
const pattern = (collection: string) =>
  collection
    .split('/')
    .map((part, i) => (i % 2 ? '*' : part))
    .join('/')

let loaded: Promise<Map<string, Entry>> | undefined
/** Collections without a rule that were asked for: each is reported once. */
const unknown = new Set<string>()

async function load() {
  const entries = new Map<string, Entry>()
  for (const file of await loadFolder(import.meta.dirname))
    for (const [collection, rule] of Object.entries((file.rules ?? {}) as Rules)) {
      const key = pattern(collection)
      if (entries.has(key)) throw new Error(`Two access rules for ${collection}`)
      const names = collection.split('/').filter((_, i) => i % 2)
      entries.set(key, { rule, names: names.map((name) => name.slice(1, -1)) })
    }
  return entries
}

const refused = (path: string) => new StoreError('PERMISSION_DENIED', `Missing or insufficient permissions: ${path}`)

interface Filter {
  fieldFilter?: { field: { fieldPath: string }; op: string; value: object }
  compositeFilter?: { op: string; filters?: Filter[] }
}

/** Finds the value that every result of a query has in a field. */
const demanded = (filter: Filter | undefined) => {
  const { fieldFilter, compositeFilter } = filter ?? {}
  const parts = compositeFilter?.op === 'AND' ? (compositeFilter.filters ?? []) : []
  return (field: string): unknown => {
    if (fieldFilter?.op === 'EQUAL' && fieldFilter.field.fieldPath === field)
      return fromFields({ value: fieldFilter.value } as Parameters<typeof fromFields>[0]).value
    return parts.map((part) => demanded(part)(field)).find((value) => value !== undefined)
  }
}

/** The rules, asked by one caller in one moment. */
export class Judge {
  /** The documents that decided, beside those that were asked for. */
  readonly known = new Map<string, Data | null>()
  /** Whether a rule looked at more than who asks. */
  private looked = false
  /** What the commit makes of each document that it writes. */
  private readonly written = new Map<string, StoredDocument | null>()

  constructor(
    private readonly entries: Map<string, Entry>,
    private readonly store: Store,
    private readonly caller: Caller | null,
  ) {}

  private readonly get = (path: string): Data | null => {
    let data = this.known.get(path)
    if (data === undefined) {
      let document: StoredDocument | null = null
      try {
        document = this.store.read(path)
      } catch (error) {
        if (!(error instanceof StoreError)) throw error // not a path: no such document
      }
      this.known.set(path, (data = document && fromFields(document.fields)))
    }
    return data
  }

  private readonly after = (path: string): Data | null => {
    const document = this.written.get(path)
    return document === undefined ? this.get(path) : document && fromFields(document.fields)
  }

  private ask(way: 'read' | 'write', path: string, now: StoredDocument | null, next: StoredDocument | null): boolean {
    const { caller, get, after: getAfter } = this
    const parts = path.split('/')
    const id = parts.pop()!
    const entry = this.find(parts.join('/'))
    if (!entry) return false
    const { rule, names } = entry
    if (way === 'write' && !rule.auditorsToo && this.isAuditor()) return false
    const look = () => {
      this.looked = true
    }
    let doc: Data | null | undefined
    let after: Data | null | undefined
    try {
      return !!rule[way]({
        caller,
        get,
        after: getAfter,
        get id() {
          look()
          return id
        },
        get above() {
          look()
          return Object.fromEntries(names.map((name, i) => [name, parts[i * 2 + 1]!]))
        },
        get doc() {
          look()
          return (doc ??= now && fromFields(now.fields))
        },
        get next() {
          return (after ??= next && fromFields(next.fields))
        },
      })
    } catch (error) {
      console.error(`The access rule of ${path} failed:`, error)
      return false
    }
  }

  private find(collection: string): Entry | undefined {
    const key = pattern(collection)
    const entry = this.entries.get(key)
    if (!entry && !unknown.has(key)) {
      unknown.add(key)
      console.warn(`No file in backend/rules names the collection ${key}: it is closed.`)
    }
    return entry
  }

  private isAuditor() {
    const role = this.caller && this.get(`categoryPersonnel/${this.caller.uid}`)?.role
    return typeof role === 'string' && role.toLowerCase() === 'auditor'
  }

  mayRead(path: string, document: StoredDocument | null): boolean {
    return this.ask('read', path, document, null)
  }

  /** Whether the caller may read all of a collection, whatever the documents hold. */
  private mayReadAll(collection: string): boolean {
    this.looked = false
    return this.ask('read', `${collection}/*`, null, null) && !this.looked
  }

  /** One document that may not be read refuses the whole query. The results are only fetched where they matter. */
  checkQuery({ parent, structuredQuery }: Query, results: () => StoredDocument[]) {
    const from = (structuredQuery.from as { collectionId?: string; allDescendants?: boolean }[] | undefined)?.[0]
    const name = from?.collectionId ?? ''
    const collection = parent ? `${parent}/${name}` : name
    const looksAt = from?.allDescendants
      ? [...this.entries.keys()].filter((key) => key.split('/').at(-1) === name)
      : this.find(collection)
        ? [collection]
        : []
    if (!looksAt.length) throw refused(collection)
    const equals = demanded(structuredQuery.where as Filter | undefined)
    for (const one of looksAt) {
      const demands = this.find(one)?.rule.query
      if (demands && !demands({ caller: this.caller, get: this.get, equals })) throw refused(collection)
    }
    if (looksAt.every((one) => this.mayReadAll(one))) return
    for (const document of results()) if (!this.mayRead(document.path, document)) throw refused(collection)
  }

  checkRead(path: string, document: StoredDocument | null) {
    if (!this.mayRead(path, document)) throw refused(path)
  }

  checkWrites(changes: Change[]) {
    for (const { path, after } of changes) this.written.set(path, after)
    for (const { path, before, after } of changes) if (!this.ask('write', path, before, after)) throw refused(path)
  }
}

/** Gives a judge for each question; the rules are loaded once. */
export async function openRules(store: Store): Promise<(caller: Caller | null) => Judge> {
  const entries = await (loaded ??= load())
  return (caller) => new Judge(entries, store, caller)
}
