// A page that follows documents and queries: it is told what they hold, and then what changes.
import type { Judge } from '#backend/rules/judge'
import type { Caller } from '#backend/services'
import { explain, type Message, type Send, type Stream, toMessage } from './answers'
import { StoreError, type Change, type Query, type Store, type StoredDocument } from './contract'
import { documentPath, relativePath } from './paths'
import { compileQuery } from './query'
import { NotYet, type Searches } from './searches'
import { timeText } from './values'

/** Lists that one page may follow at the same time. */
const mostTargets = 1000
/** How long a listener goes on before its token is looked at again, in milliseconds. */
const trusted = 1000

/** What the listeners of all pages share. */
export interface Host {
  readonly store: Store
  readonly searches: Searches
  caller: (token: string | null) => Caller | null
  judge: (caller: Caller | null) => Judge
  /** Fails for whoever has kept everybody waiting for long. */
  atPace: <Result>(caller: Caller | null, work: () => Result) => Result
  /** Long lists count, too. */
  sendsOut: (caller: Caller | null, documents: readonly StoredDocument[]) => void
  /** Tells all listeners what happened since the last time. */
  flush: () => void
  forget: (stream: Listen) => void
  stamp: (caller: Caller | null) => { resumeToken: string; readTime: string }
  since: (token: string, caller: Caller | null) => number | null
}

interface Target {
  id: number
  /** One document … */
  path?: string
  /** … or a query. */
  query?: Query
  /** With a limit: what the page has, by path, with its version. */
  members?: Map<string, number>
  /** Documents that decided whether this may be read. */
  watched: Set<string>
}

type LimitedTarget = Target & Required<Pick<Target, 'query' | 'members'>>

interface AddTarget {
  targetId: number
  query?: { parent: string; structuredQuery: Record<string, unknown> }
  documents?: { documents: string[] }
  resumeToken?: string
  readTime?: string
}

/** What all targets of a page are told of one document. */
interface News {
  document: StoredDocument | null
  joined: number[]
  left: number[]
}

type Note = (path: string, document: StoredDocument | null, way: 'joined' | 'left') => void

/** What changed, by collection. */
export type Places = ReadonlyMap<string, readonly Change[]>

export function placesOf(changes: ReadonlyMap<string, Change>): Places {
  const places = new Map<string, Change[]>()
  for (const change of changes.values()) {
    const collection = change.path.slice(0, change.path.lastIndexOf('/'))
    const here = places.get(collection)
    if (here) here.push(change)
    else places.set(collection, [change])
  }
  return places
}

/** Where the query looks: most lists of most pages have no part in thousands of changes elsewhere. */
function changesFor(query: Query, places: Places): readonly Change[] {
  const { group, collection } = compileQuery(query)
  if (!group) return places.get(collection) ?? []
  return [...places].flatMap(([path, changes]) => (`/${path}`.endsWith(`/${collection}`) ? changes : []))
}

export class Listen implements Stream {
  private root = ''
  private readonly targets = new Map<number, Target>()
  /** Those whose documents are still looked up. */
  private readonly coming = new Map<number, Target>()
  /** Those that hold what they held a moment ago: the search takes long. */
  private readonly late = new Set<Target>()
  private caller: Caller | null = null
  private checked = 0
  private closed = false

  constructor(
    private readonly host: Host,
    private readonly token: string | null,
    private readonly send: Send,
  ) {}

  close() {
    this.closed = true
    this.host.forget(this)
  }

  fail(error: unknown) {
    const { code, status, message } = explain(error)
    this.send({ error: { code, status, message } })
    this.close()
  }

  /** A page that does not know everything yet gets no token to go on from there. */
  private stamp() {
    const { readTime, ...token } = this.host.stamp(this.caller)
    return this.late.size ? { readTime } : { ...token, readTime }
  }

  get uid() {
    return this.caller?.uid ?? ''
  }

  private judge() {
    if (Math.abs(Date.now() - this.checked) > trusted) {
      this.caller = this.host.caller(this.token)
      this.checked = Date.now()
    }
    return this.host.judge(this.caller)
  }

  receive(message: Message) {
    if (this.closed) return
    if (message.database) this.root = `${String(message.database)}/documents/`
    try {
      if (message.removeTarget !== undefined) {
        const id = Number(message.removeTarget)
        if (this.targets.delete(id) || this.coming.delete(id)) this.end(id)
      }
      if (message.addTarget) this.add(message.addTarget as AddTarget)
    } catch (error) {
      this.fail(error)
    }
  }

  private end(id: number, error?: unknown) {
    this.targets.delete(id)
    this.coming.delete(id)
    const { code, message } = error ? explain(error) : {}
    this.send({
      targetChange: { targetChangeType: 'REMOVE', targetIds: [id], ...(error ? { cause: { code, message } } : {}) },
    })
  }

  private add(asked: AddTarget) {
    const { targetId: id, query, documents } = asked
    this.judge()
    this.send({ targetChange: { targetChangeType: 'ADD', targetIds: [id] } })
    const target: Target = { id, watched: new Set() }
    try {
      if (this.targets.size + this.coming.size >= mostTargets)
        throw new StoreError('RESOURCE_EXHAUSTED', 'Too many lists at once')
      if (documents?.documents.length === 1 && !query) target.path = documentPath(documents.documents[0])
      else if (query && !documents) {
        const { structuredQuery } = query
        target.query = this.host.searches.same({ parent: relativePath(query.parent), structuredQuery })
      } else throw new StoreError('INVALID_ARGUMENT', 'A target names one document or a query')
      if (query?.structuredQuery.limit !== undefined) target.members = new Map()
      this.coming.set(id, target)
    } catch (error) {
      return this.end(id, error)
    }
    // What fails here is no matter of this list, as with an account that has asked for too much: the page comes back by
    // itself. A list that is ended would stay so.
    this.begin(target, asked)
  }

  /** Does the work now or, where a long search is needed, when that is there; unless the page wants it no more. */
  private whenFound(wanted: () => boolean, work: () => void) {
    try {
      work()
    } catch (error) {
      if (!(error instanceof NotYet)) throw error
      const again = () => {
        if (!this.closed && wanted()) this.whenFound(wanted, work)
      }
      this.host.searches
        .find(error.query, this.uid)
        .then(again)
        .catch((fault: unknown) => this.closed || this.fail(fault))
    }
  }

  private begin(target: Target, { resumeToken, readTime }: AddTarget) {
    const { id } = target
    this.whenFound(
      () => this.coming.get(id) === target,
      () => {
        this.host.flush() // a new target starts with the present state
        const judge = this.judge()
        this.host.atPace(this.caller, () => {
          try {
            const since = resumeToken ? this.host.since(resumeToken, this.caller) : null
            if (!this.resume(target, judge, since)) this.fill(target, judge, !!(resumeToken || readTime))
            this.coming.delete(id)
            this.targets.set(id, target)
            const stamp = this.stamp()
            this.send({ targetChange: { targetChangeType: 'CURRENT', targetIds: [id], ...stamp } })
            this.send({ targetChange: stamp })
          } catch (error) {
            if (error instanceof NotYet) throw error
            this.end(id, error)
          }
        })
      },
    )
  }

  /** Everything that the target holds. */
  private fill(target: Target, judge: Judge, reset: boolean) {
    const results = this.results(target, judge)
    this.host.sendsOut(this.caller, results)
    if (reset) this.send({ targetChange: { targetChangeType: 'RESET', targetIds: [target.id] } })
    for (const document of results) this.tell(document.path, { document, joined: [target.id], left: [] }, judge)
    if (target.path && !results.length) this.tell(target.path, { document: null, joined: [], left: [target.id] }, judge)
  }

  /** Only what changed since then; false when that is not known. */
  private resume(target: Target, judge: Judge, since: number | null): boolean {
    const { store } = this.host
    const { id, query, members } = target
    if (since === null) return false
    if (members) return this.resumeLimited(target as LimitedTarget, judge, since)
    const results = this.results(target, judge)
    if (!query) {
      const document = results[0] ?? null
      if (!document) this.tell(target.path!, { document, joined: [], left: [id] }, judge)
      else if (document.updated > since) this.tell(document.path, { document, joined: [id], left: [] }, judge)
      return true
    }
    const deleted = store.deletedSince(query, since)
    const changed = store.changedSince(query, since)
    if (!deleted || !changed) return false
    this.tellSince(id, query, deleted, changed, results, judge)
    return true
  }

  /**
   * Nobody knows any more whether the page had what is gone: it is named only to who may read it anyway. Whoever holds more
   * than `count` then loads the list afresh.
   */
  private tellSince(
    id: number,
    query: Query,
    deleted: string[],
    changed: StoredDocument[],
    results: StoredDocument[],
    judge: Judge,
  ) {
    if (deleted.length && judge.readsAll(query))
      for (const path of deleted) this.tell(path, { document: null, joined: [], left: [id] }, judge)
    const held = new Set(results.map(({ path }) => path))
    for (const document of changed)
      if (held.has(document.path)) this.tell(document.path, { document, joined: [id], left: [] }, judge)
      else if (judge.mayRead(document.path, document))
        this.tell(document.path, { document, joined: [], left: [id] }, judge)
    this.send({ filter: { targetId: id, count: results.length } })
  }

  /**
   * With a limit, what did not change may have come in or gone out as well: only at the end of the list, and by no more
   * places than documents have changed.
   */
  private resumeLimited(target: LimitedTarget, judge: Judge, since: number): boolean {
    const { store, searches } = this.host
    const { id, query } = target
    const { limit, offset } = compileQuery(query)
    const deleted = store.deletedSince(query, since)
    const changed = store.changedSince(query, since)
    if (!deleted || !changed) return false
    const places = changed.length + deleted.length
    if (offset || places >= limit) return false

    const results = this.results(target, judge)
    const wider = searches.soon({ ...query, structuredQuery: { ...query.structuredQuery, limit: limit + places } })
    if (!wider) return false
    const same = wider.filter(({ updated }) => updated <= since)
    this.tellSince(id, query, deleted, [...changed, ...same.slice(limit - places)], results, judge)
    return true
  }

  private check({ path, query }: Target, judge: Judge) {
    if (query) judge.checkQuery(query)
    else judge.checkRead(path!, this.host.store.read(path!))
  }

  /** What the target holds now; fails if the page may not read all of it. */
  private results(target: Target, judge: Judge): StoredDocument[] {
    const { store } = this.host
    const { path, query } = target
    let results: StoredDocument[]
    if (query) {
      judge.checkQuery(query)
      results = this.host.searches.run(query)
      if (target.members) target.members = new Map(results.map((one) => [one.path, one.updated]))
    } else {
      const document = store.read(path!)
      judge.checkRead(path!, document)
      results = document ? [document] : []
    }
    target.watched = new Set(judge.known.keys())
    return results
  }

  private tell(path: string, { document, joined, left }: News, judge: Judge) {
    const name = this.root + path
    const gone = left.length ? { removedTargetIds: left } : {}
    if (document && (joined.length || judge.mayRead(path, document))) {
      const targetIds = joined.length ? { targetIds: joined } : {}
      this.send({ documentChange: { document: toMessage(judge.shown(document), this.root), ...targetIds, ...gone } })
    } else {
      const readTime = timeText(this.host.store.now())
      this.send({ [document ? 'documentRemove' : 'documentDelete']: { document: name, readTime, ...gone } })
    }
  }

  /** Passes on what happened since the last time, in one snapshot. */
  changed(changes: ReadonlyMap<string, Change>, places: Places) {
    this.snapshot([...this.targets.values()], (target, judge, note) => {
      // What decided whether the page may read this has changed: it is asked again.
      if ([...target.watched].some((path) => changes.has(path))) this.check(target, judge)
      this.compare(target, changes, places, judge, note)
    })
  }

  private snapshot(targets: Target[], compare: (target: Target, judge: Judge, note: Note) => void) {
    if (!targets.length) return
    const news = new Map<string, News>()
    try {
      const judge = this.judge()
      for (const target of targets) {
        try {
          compare(target, judge, (path, document, way) => {
            let one = news.get(path)
            if (!one) news.set(path, (one = { document, joined: [], left: [] }))
            one[way].push(target.id)
          })
          for (const path of judge.known.keys()) target.watched.add(path)
        } catch (error) {
          if (error instanceof NotYet) this.compareLater(target, error)
          else this.end(target.id, error)
        }
      }
      if (!news.size) return
      for (const [path, { document, ...one }] of news) {
        const joined = one.joined.filter((id) => this.targets.has(id))
        const left = one.left.filter((id) => this.targets.has(id))
        if (joined.length || left.length) this.tell(path, { document, joined, left }, judge)
      }
      this.send({ targetChange: this.stamp() })
    } catch (error) {
      this.fail(error)
    }
  }

  private compareLater(target: Target, { query }: NotYet) {
    this.late.add(target)
    const again = () => {
      this.late.delete(target)
      if (!this.closed && this.targets.get(target.id) === target)
        this.snapshot([target], (_, judge, note) => this.renew(target as LimitedTarget, judge, note))
      // Since news came without a token, the other tabs of this browser take all their lists for old ones.
      if (!this.closed && !this.late.size) this.send({ targetChange: this.stamp() })
    }
    this.host.searches
      .find(query, this.uid)
      .then(again)
      .catch((fault: unknown) => this.closed || this.fail(fault))
  }

  private compare(target: Target, changes: ReadonlyMap<string, Change>, places: Places, judge: Judge, note: Note) {
    const { path: single, query, members } = target
    if (!query) {
      const change = changes.get(single!)
      if (!change) return
      judge.checkRead(single!, change.after)
      note(single!, change.after, change.after ? 'joined' : 'left')
    } else if (members) {
      if (this.late.has(target)) return
      const touched = changesFor(query, places).some(
        ({ path, after }) => members.has(path) || (after && this.host.searches.matches(query, after)),
      )
      if (touched) this.renew(target as LimitedTarget, judge, note)
    } else {
      for (const { path, before, after } of changesFor(query, places))
        if (after && this.host.searches.matches(query, after)) {
          judge.checkRead(path, after)
          note(path, after, 'joined')
        } else if (before && this.host.searches.matches(query, before)) note(path, after, 'left')
    }
  }

  private renew(target: LimitedTarget, judge: Judge, note: Note) {
    const { members } = target
    for (const document of this.results(target, judge))
      if (members.get(document.path) !== document.updated) note(document.path, document, 'joined')
    for (const path of members.keys()) if (!target.members.has(path)) note(path, this.host.store.read(path), 'left')
  }

  /** The store was emptied. Rights are asked again when the records that decide them come back. */
  refresh() {
    try {
      const judge = this.judge()
      for (const target of this.targets.values()) {
        this.send({ targetChange: { targetChangeType: 'RESET', targetIds: [target.id] } })
        if (target.members) target.members = new Map()
        if (target.path) this.tell(target.path, { document: null, joined: [], left: [target.id] }, judge)
        this.send({ targetChange: { targetChangeType: 'CURRENT', targetIds: [target.id], ...this.stamp() } })
      }
      this.send({ targetChange: this.stamp() })
    } catch (error) {
      this.fail(error)
    }
  }
}
