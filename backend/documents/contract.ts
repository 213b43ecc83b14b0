// The seam between the store (values, queries, SQLite) and the streams (listeners, writes, transport).
// The store knows nothing of HTTP; the streams know nothing of SQLite. Values are the protocol's own JSON.

export type Value =
  | { nullValue: null }
  | { booleanValue: boolean }
  | { integerValue: string }
  | { doubleValue: number | string }
  | { timestampValue: string }
  | { stringValue: string }
  | { bytesValue: string }
  | { referenceValue: string }
  | { geoPointValue: { latitude?: number; longitude?: number } }
  | { arrayValue: { values?: Value[] } }
  | { mapValue: { fields?: Fields } }
export type Fields = Record<string, Value>

/** `path` is relative to the database: `weighings/a`. Times are microseconds since 1970 and always rise. */
export interface StoredDocument {
  path: string
  fields: Fields
  created: number
  updated: number
}

/** A structured query of the protocol, as the SDK sends it, with the document under which it looks ('' at the top). */
export interface Query {
  parent: string
  structuredQuery: Record<string, unknown>
}

/** One write of a commit, as the SDK sends it: `update`, `delete` or `verify` with mask, transforms, precondition. */
export type Write = Record<string, unknown>

/** What a commit did to one document; null: it did not exist before, or does not exist any more. */
export interface Change {
  path: string
  before: StoredDocument | null
  after: StoredDocument | null
}

export interface Commit {
  time: number
  /** Access rules were asked: somebody wrote it, not the back end. */
  judged: boolean
  /** His account. */
  by?: string
  changes: Change[]
  /** One per write, in the protocol's form (`updateTime`, `transformResults`). */
  writeResults: Record<string, unknown>[]
}

export interface Store {
  /** Names this set of data; a page that holds another one's cache starts afresh. */
  readonly id: string
  /** Known to nobody outside: what pages bring back is signed with it. */
  readonly secret: string
  /** A time that is later than every commit so far. */
  now(): number
  /** When it was last in use before it was opened, to the minute; 0 if never. */
  readonly left: number
  /** A copy was put back: what people had entered between these two moments (ISO, with a blank between) is not in it. */
  readonly lost: string
  read(path: string): StoredDocument | null
  /** All results in order, limits and cursors applied. */
  run(query: Query): StoredDocument[]
  /** The same without keeping others waiting. */
  soon(query: Query): Soon
  /** The same in a thread beside, which makes no index. */
  runAsIs(query: Query): StoredDocument[]
  /** Whether the query, without its limit and cursors' neighbours, holds this document. */
  matches(query: Query, document: StoredDocument): boolean
  aggregate(query: Query, aggregations: Record<string, unknown>[]): Record<string, Value>
  /**
   * All writes or none, in their order. `check` sees every document that is set or deleted, also where that changes
   * nothing, before anything is kept, and may throw; reads inside it still show the old state. `mayKnow` throws unless the
   * caller may know what stands there: it is asked where the answer would tell.
   */
  commit(
    writes: Write[],
    check?: (changes: Change[]) => void,
    mayKnow?: (path: string, document: StoredDocument | null) => void,
    by?: string,
  ): Commit
  /**
   * The same for thousands of writes: others are answered while it is prepared. It is kept in one go, on what they have
   * written meanwhile.
   */
  commitLarge(writes: Iterable<Write>): Promise<Commit>
  /** Was there a document of this name, which has been deleted in the last weeks? */
  wasDeleted(path: string): boolean
  /** Deletions under the query's collection since then; null when they are not kept that far back, or are too many. */
  deletedSince(query: Query, time: number): string[] | null
  /** All documents of the query's collection written since then, whether the query holds them or not; null: too many. */
  changedSince(query: Query, time: number): StoredDocument[] | null
  /**
   * For whoever keeps what he has read: told at once, before anybody reads again, also of what the listeners of a commit write.
   * It writes nothing itself.
   */
  onKept(listener: (changes: readonly Change[]) => void): void
  /** Told after each commit, in order. Returns the way to stop it. */
  onCommit(listener: (commit: Commit) => void): () => void
  /**
   * From now on each change of a document that `wants` names is noted in the same transaction, until `followed` says that
   * everything was done that follows it. Gives what a killed process has left: from before the first of its changes to now.
   */
  follow(wants: (path: string) => boolean): Change[]
  followed(paths: string[]): void
  /** What a search lacked, made while others go on. */
  makeIndex(wanted: WantedIndex): Promise<void>
  clear(): void
  close(): void
}

/** `found` is null where the search takes long; `wanted`: the index that would help. */
export interface Soon {
  found: StoredDocument[] | null
  wanted?: WantedIndex
}

export interface WantedIndex {
  collection: string
  fixed: string[]
  orders: { field: string; path: string[]; descending: boolean }[]
}

/** Who only reads cannot make an index: it is made where the store writes, and the reading begins again. */
export class MissingIndex extends Error {
  constructor(readonly wanted: WantedIndex) {
    super(`${wanted.collection} has no index for this query yet`)
  }
}

/** An error with the code of the protocol: `NOT_FOUND`, `PERMISSION_DENIED`, `FAILED_PRECONDITION` … */
export class StoreError extends Error {
  constructor(
    readonly status: string,
    message: string,
  ) {
    super(message)
  }
}
/** Not for ever: pages keep what waits, and try again. */
export const tooMuch = () => new StoreError('RESOURCE_EXHAUSTED', 'This account has asked for too much at once')
