// The document store: commits, reads and queries on one SQLite file.
import { randomUUID } from 'node:crypto'
import { setImmediate as breathe, setTimeout as pause } from 'node:timers/promises'
import { briefly } from '#backend/disk'
import { aggregate, counts, summedFields } from './aggregate'
import { CompositeIndexes } from './composites'
import { StoreError } from './contract'
import type { Change, Commit, Query, Soon, Store, StoredDocument, Value, WantedIndex, Write } from './contract'
import { Database, Kept } from './database'
import { documentPath, splitPath } from './paths'
import { type Collection, Indexes } from './indexes'
import { type Bound, Planner, TooLong } from './planner'
import { compileQuery, covers, type CompiledQuery } from './query'
import { encodeFields, timeText } from './values'
import { applyWrite, checkSize, type Effort, mostEffort, writtenPath, unmetCondition } from './writes'

export interface StoreOptions {
  /** Deletions older than this many days are forgotten; pages that were away longer load their lists afresh. */
  keepDeletions?: number
  /** Where to write down the composite indexes that the hosted service needs for the queries that come in. */
  indexFile?: string
  /** Refuse a query whose index is not in that file (`FAILED_PRECONDITION`), as the hosted service does. */
  strictIndexes?: boolean
}

interface Draft {
  /** An earlier write of this commit said what it expects to find. */
  expected?: boolean
  before: StoredDocument | null
  after: StoredDocument | null
  /** The stored form of `after`. */
  json?: string
}

/** A commit in the making. */
interface Plan {
  clock: Value
  time: number
  drafts: Map<string, Draft>
  touched: Set<string>
  effort: Effort
  /** One per write. */
  results: { path?: string; transformResults?: Value[] }[]
}

const day = 86_400_000_000
/** Microseconds by which the time in the file is ahead of what pages have been told. */
const AHEAD_MICROSECONDS = 60_000_000
/** What others wait for one search, milliseconds. */
const SEARCH_MS = 15
/** The others' time between two steps of an index, milliseconds. */
const PAUSE_MS = 20
/** Who was away while more than this has changed reads the list afresh. */
const MOST_NEWS = 5000
/** Rules read whole documents, however little is changed in them: so much more than a letter of a list that is looked through. */
const RULE_EFFORT = 4
type MayKnow = Parameters<Store['commit']>[2]

const change = (path: string, { before, after }: Draft): Change => ({ path, before, after })

const lengthOf = (document: StoredDocument | null) => (document instanceof Kept ? document.text.length : 0)

/** So many letters more are changed, or judged as they stood. */
function spend({ effort }: Plan, letters: number) {
  effort.left -= RULE_EFFORT * Math.max(letters, 0)
  if (effort.left < 0) throw new StoreError('INVALID_ARGUMENT', 'One commit changes too many long documents')
}

/** Brings the result of all writes to one document into its stored form. */
function finish(path: string, draft: Draft) {
  const { before, after } = draft
  if (!after) return
  draft.json = JSON.stringify(encodeFields(after.fields))
  checkSize(path, after.fields, draft.json)
  // A write that changes nothing keeps the version: pages wait for no newer one.
  if (before && draft.json === JSON.stringify(encodeFields(before.fields))) draft.after = before
}

class DocumentStore implements Store {
  id = ''
  secret = ''
  private readonly indexes: Indexes
  private readonly planner: Planner
  private readonly composites?: CompositeIndexes
  private readonly collections = new Map<string, Collection>()
  private readonly groups = new Map<string, Collection[]>()
  private readonly listeners = new Set<(commit: Commit) => void>()
  private readonly keepers: ((changes: readonly Change[]) => void)[] = []
  private readonly waiting: Commit[] = []
  private telling = false
  private last = 0
  /** Pages hold moments up to this one, at the latest. It stands in the file: a clock may be behind at the next start. */
  private told = 0
  /** Deletions before this time are not kept. */
  private deletionsFrom = 0
  readonly left: number
  readonly lost: string
  private closed = false
  private isFollowed = (_path: string) => false

  constructor(
    private readonly database: Database,
    { keepDeletions = 30, indexFile, strictIndexes = false }: StoreOptions = {},
  ) {
    if (indexFile || strictIndexes) this.composites = new CompositeIndexes(indexFile, strictIndexes)
    this.indexes = new Indexes(database)
    this.planner = new Planner(database, this.indexes)
    for (const [id, path] of this.database.all('select id, path from colls')) this.remember(Number(id), String(path))
    const meta = new Map(this.database.all('select key, value from meta').map(([key, value]) => [key, value]))
    this.last = this.told = this.left = Number(meta.get('time') ?? 0)
    this.lost = String(meta.get('lost') ?? '')
    if (database.reading) return
    this.id = String(meta.get('id') ?? this.rename())
    this.secret = String(meta.get('secret') ?? randomUUID())
    if (!meta.has('secret')) this.unlessFull(() => this.setMeta('secret', this.secret))
    this.deletionsFrom = Math.max(Number(meta.get('deletionsFrom') ?? 0), this.now() - keepDeletions * day)
    this.unlessFull(() => {
      this.database.run('delete from tomb where at<?', this.deletionsFrom)
      this.setMeta('deletionsFrom', this.deletionsFrom)
    })
    this.inSteps(this.indexes.tidy()).catch((error: unknown) => {
      console.warn('Documents:', briefly(error)) // at the next start
    })
  }

  /** A note without which everything goes on: on a full disk people must still get in and make room. */
  private unlessFull(write: () => void) {
    try {
      write()
    } catch (error) {
      console.warn('Documents:', String(error))
    }
  }

  private setMeta(key: string, value: string | number) {
    this.database.run('insert or replace into meta values(?, ?)', key, value)
  }

  private rename() {
    const id = randomUUID()
    this.setMeta('id', id)
    return id
  }

  private remember(id: number, path: string): Collection {
    const collection = { id, path }
    this.collections.set(path, collection)
    const group = path.slice(path.lastIndexOf('/') + 1)
    const all = this.groups.get(group)
    if (all) all.push(collection)
    else this.groups.set(group, [collection])
    return collection
  }

  private forget(path: string) {
    this.collections.delete(path)
    const group = path.slice(path.lastIndexOf('/') + 1)
    this.groups.set(
      group,
      this.groups.get(group)!.filter((one) => one.path !== path),
    )
  }

  now() {
    this.last = Math.max(Date.now() * 1000, this.last + 1)
    if (this.last > this.told && !this.database.reading) {
      this.told = this.last + AHEAD_MICROSECONDS
      this.unlessFull(() => this.setMeta('time', this.told))
    }
    return this.last
  }

  read(path: string): StoredDocument | null {
    return this.load(documentPath(path))
  }

  private load(path: string): StoredDocument | null {
    const [parent, id] = splitPath(path)
    const collection = this.collections.get(parent)
    const row = collection && this.database.document(collection.id, id)
    return row ? this.database.decode(parent, row) : null
  }

  // ---- Queries

  /** The collections that a query looks at. */
  private under(query: CompiledQuery): Collection[] {
    if (!query.group) {
      const one = this.collections.get(query.collection)
      return one ? [one] : []
    }
    const all = this.groups.get(query.collection) ?? []
    return query.parent ? all.filter(({ path }) => path.startsWith(`${query.parent}/`)) : all
  }

  run(query: Query): StoredDocument[] {
    const compiled = compileQuery(query)
    this.composites?.meet(compiled)
    return this.search(compiled)
  }

  soon(query: Query): Soon {
    const compiled = compileQuery(query)
    this.composites?.meet(compiled)
    const bound: Bound = { until: performance.now() + SEARCH_MS }
    try {
      return { found: this.search(compiled, bound), wanted: bound.wanted }
    } catch (error) {
      if (!(error instanceof TooLong)) throw error
      return { found: null, wanted: bound.wanted }
    }
  }

  runAsIs(query: Query): StoredDocument[] {
    return this.search(compileQuery(query), { until: Infinity })
  }

  private search(compiled: CompiledQuery, bound?: Bound): StoredDocument[] {
    const collections = this.under(compiled)
    let found = collections.flatMap((collection) => {
      if (!bound) return this.planner.search(collection, compiled)
      if (performance.now() > bound.until) throw new TooLong()
      return this.planner.searchAsIs(collection, compiled, bound)
    })
    if (collections.length > 1) found = found.sort(compiled.compare)
    return found.slice(compiled.offset, compiled.offset + compiled.limit)
  }

  matches(query: Query, document: StoredDocument): boolean {
    const compiled = compileQuery(query)
    return covers(compiled, document.path) && compiled.holds(document)
  }

  aggregate(query: Query, aggregations: Record<string, unknown>[]): Record<string, Value> {
    const compiled = compileQuery(query)
    const summed = summedFields(aggregations)
    this.composites?.meet(compiled, summed)
    if (summed.length || !compiled.everything) return aggregate(aggregations, this.search(compiled))
    const total = this.under(compiled).reduce((count, { id }) => count + this.planner.count(id), 0)
    return counts(aggregations, Math.min(Math.max(total - compiled.offset, 0), compiled.limit))
  }

  async makeIndex({ collection, fixed, orders }: WantedIndex) {
    await this.inSteps(this.indexes.prepare(this.collections.get(collection)!, fixed, orders))
  }

  /** Others go on between them. */
  private async inSteps(steps: Generator) {
    while (!this.closed && !steps.next().done) await pause(PAUSE_MS)
  }

  wasDeleted(path: string): boolean {
    const [parent, name] = splitPath(path)
    const { id = -1 } = this.collections.get(parent) ?? {}
    return this.database.all('select 1 from tomb where coll=? and name=?', id, name).length > 0
  }

  deletedSince(query: Query, time: number): string[] | null {
    if (time < this.deletionsFrom) return null
    const news = this.under(compileQuery(query)).flatMap(({ id, path }) =>
      this.database
        .all('select name from tomb where coll=? and at>? limit ?', id, time, MOST_NEWS)
        .map(([name]) => `${path}/${name}`),
    )
    return news.length < MOST_NEWS ? news : null
  }

  changedSince(query: Query, time: number): StoredDocument[] | null {
    const sql = 'select name, data, ct, ut from docs indexed by docs_ut where coll=? and ut>? order by ut limit ?'
    const news = this.under(compileQuery(query)).flatMap(({ id, path }) =>
      this.database.all(sql, id, time, MOST_NEWS).map((row) => this.database.decode(path, row)),
    )
    return news.length < MOST_NEWS ? news : null
  }

  // ---- Commits

  commit(writes: Write[], check?: (changes: Change[]) => void, mayKnow?: MayKnow, by?: string): Commit {
    const plan = this.plan(check && mostEffort)
    if (check) this.lookUp(plan, writes)
    const last = new Map(writes.map((write, place) => [writtenPath(write), place]))
    for (const [place, write] of writes.entries()) {
      const path = writtenPath(write)
      const draft = this.draft(plan, write, undefined, mayKnow)
      if (last.get(path) !== place || !plan.touched.has(path)) continue
      finish(path, draft)
      spend(plan, (draft.json?.length ?? 0) - lengthOf(draft.before))
    }
    if (check) check([...plan.touched].map((path) => change(path, plan.drafts.get(path)!)))
    return this.complete(plan, !!check, by)
  }

  /** What will be changed or replaced: hundreds of long documents are refused before anybody reads what they hold. */
  private lookUp(plan: Plan, writes: Write[]) {
    for (const write of writes) {
      const path = writtenPath(write)
      if ('delete' in write || 'verify' in write || plan.drafts.has(path)) continue
      const before = this.load(path)
      plan.drafts.set(path, { before, after: before })
      spend(plan, lengthOf(before))
    }
  }

  async commitLarge(writes: Iterable<Write>): Promise<Commit> {
    const plan = this.plan()
    const given: Write[] = []
    const late = new Set<string>()
    const stop = this.onCommit(({ changes }) => {
      for (const { path } of changes) if (plan.drafts.has(path)) late.add(path)
    })
    try {
      let since = performance.now()
      for (const write of writes) {
        given.push(write)
        finish(writtenPath(write), this.draft(plan, write))
        if (performance.now() - since < 10) continue
        await breathe()
        since = performance.now()
      }
    } finally {
      stop()
    }
    for (const path of late) plan.drafts.delete(path)
    if (late.size)
      for (const [i, write] of given.entries())
        if (late.has(writtenPath(write))) finish(writtenPath(write), this.draft(plan, write, i))

    const time = this.now()
    for (const path of plan.touched) {
      const { before, after } = plan.drafts.get(path)!
      if (!after || after === before) continue
      if (after.created === plan.time) after.created = time
      after.updated = time
    }
    return this.complete({ ...plan, time })
  }

  /** The server's own commits are as large as they are. */
  private plan(left = Infinity): Plan {
    const clock = { timestampValue: timeText(Date.now() * 1000) }
    return { clock, time: this.now(), drafts: new Map(), touched: new Set(), effort: { left }, results: [] }
  }

  /** What the write makes of its document. */
  private draft(
    { clock, time, drafts, touched, effort, results }: Plan,
    write: Write,
    place = results.length,
    mayKnow?: MayKnow,
  ): Draft {
    const path = writtenPath(write)
    let draft = drafts.get(path)
    if (!draft) {
      const before = this.load(path)
      drafts.set(path, (draft = { before, after: before }))
    }
    const { exists } = (write.currentDocument ?? {}) as { exists?: boolean }
    const fault =
      exists && draft.expected && !draft.after
        ? new StoreError('INVALID_ARGUMENT', `The same commit deletes and then updates ${path}`)
        : unmetCondition(write, path, draft.after)
    draft.expected ||= !!write.currentDocument
    // Whether a precondition holds tells of the document.
    if (mayKnow && (fault || write.verify !== undefined)) mayKnow(path, draft.before)
    if (fault) throw fault
    const own = !!mayKnow && draft.after !== draft.before // a large commit of the server's may go through its writes twice
    const { fields, results: transformResults } = applyWrite(write, path, draft.after, clock, effort, own)
    results[place] = fields === undefined ? {} : { path, transformResults }
    if (fields === undefined) return draft
    touched.add(path)
    draft.after = fields && { path, fields, created: draft.after?.created ?? time, updated: time }
    return draft
  }

  private complete({ time, drafts, touched, results }: Plan, judged = false, by?: string): Commit {
    const changed = [...touched].filter((path) => drafts.get(path)!.after !== drafts.get(path)!.before)
    if (changed.length) this.keep(changed, drafts, time)
    const changes = changed.map((path) => change(path, drafts.get(path)!))
    for (const keeper of this.keepers) keeper(changes)

    const commit: Commit = {
      time,
      judged,
      by,
      changes,
      writeResults: results.map(({ path, transformResults }) => {
        const updated = path === undefined ? undefined : drafts.get(path)!.after?.updated
        return {
          ...(updated !== undefined && { updateTime: timeText(updated) }),
          ...(transformResults?.length && { transformResults }),
        }
      }),
    }
    if (changes.length) this.tell(commit)
    return commit
  }

  private keep(paths: string[], drafts: Map<string, Draft>, time: number) {
    const { database } = this
    const added: string[] = []
    try {
      database.transaction(() => {
        for (const path of paths) {
          const { before, after, json } = drafts.get(path)!
          const [parent, name] = splitPath(path)
          let collection = this.collections.get(parent)
          if (!collection) {
            collection = this.addCollection(parent)
            added.push(parent)
          }
          const { id } = collection
          if (this.isFollowed(path))
            database.run('insert or ignore into unfollowed values(?, ?)', path, JSON.stringify(before))
          if (!after) {
            database.run('delete from docs where coll=? and name=?', id, name)
            database.run('insert or replace into tomb values(?, ?, ?)', id, name, time)
            continue
          }
          if (before) {
            const sql = 'update docs set data=?, ct=?, ut=? where coll=? and name=?'
            database.run(sql, json!, after.created, time, id, name)
          } else {
            const sql = 'insert into docs(data, ct, ut, coll, name) values(?, ?, ?, ?, ?)'
            database.run(sql, json!, time, time, id, name)
            database.run('delete from tomb where coll=? and name=?', id, name)
          }
          this.indexes.note(id, after.fields)
        }
        this.setMeta('time', this.told)
      })
      this.indexes.noteEnd(true)
    } catch (error) {
      this.indexes.noteEnd(false)
      for (const path of added) this.forget(path)
      throw error
    }
  }

  private addCollection(path: string): Collection {
    const cid = path.slice(path.lastIndexOf('/') + 1)
    const [[id] = []] = this.database.all('insert into colls(path, cid) values(?, ?) returning id', path, cid)
    return this.remember(Number(id), path)
  }

  /** Listeners may commit themselves; everybody still hears of the commits in their order. */
  private tell(commit: Commit) {
    this.waiting.push(commit)
    if (this.telling) return
    this.telling = true
    for (let next = this.waiting.shift(); next; next = this.waiting.shift())
      for (const listener of this.listeners)
        try {
          listener(next)
        } catch (error) {
          console.error('A listener failed after a commit:', error)
        }
    this.telling = false
  }

  onKept(listener: (changes: readonly Change[]) => void) {
    this.keepers.push(listener)
  }

  onCommit(listener: (commit: Commit) => void) {
    this.listeners.add(listener)
    return () => {
      this.listeners.delete(listener)
    }
  }

  follow(wants: (path: string) => boolean) {
    this.isFollowed = wants
    return this.database.all('select path, before from unfollowed').map(([path, before]) => ({
      path: String(path),
      before: JSON.parse(String(before)) as StoredDocument | null,
      after: this.load(String(path)),
    }))
  }

  followed(paths: string[]) {
    this.database.transaction(() => {
      for (const path of paths) this.database.run('delete from unfollowed where path=?', path)
    })
  }

  clear() {
    this.database.transaction(() => {
      this.database.run('delete from docs')
      this.database.run('delete from unfollowed')
      this.indexes.clear()
      this.database.run('delete from tomb')
      this.id = this.rename()
    })
  }

  close() {
    this.closed = true
    this.listeners.clear()
    this.database.close()
  }
}

/** Opens or creates the store in this file. */
export const openStore = (file: string, options?: StoreOptions): Store => new DocumentStore(new Database(file), options)

/** For another thread of the process that has the store open: each `see` shows the documents as they stand when it begins. */
export function openReader(file: string) {
  const database = new Database(file, true)
  return {
    see: <Result>(work: (store: Store) => Result | Promise<Result>): Promise<Result> =>
      database.snapshot(() => work(new DocumentStore(database))),
    close: () => database.close(),
  }
}
