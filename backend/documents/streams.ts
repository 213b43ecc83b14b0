// What pages ask of the documents: listeners, writes and single calls. Messages are the protocol's own JSON; how they
// travel is not known here.
import { createHmac } from 'node:crypto'
import { briefly, onDisk } from '#backend/disk'
import { Pace } from '#backend/pace'
import { atPace, forgetBusy } from '#backend/turns'
import type { Judge } from '#backend/rules/index'
import type { Caller } from '#backend/services'
import { StoreError, type Change, type Commit, type Fields, type Query } from './contract'
import type { Store, StoredDocument, Value, Write } from './contract'
import { documentPath, relative } from './paths'
import { compileQuery } from './query'
import { parsePath, timeText } from './values'

export type Message = Record<string, unknown>
export type Send = (message: Message) => void

/** One stream of a page. After an error it hears nothing more. */
export interface Stream {
  receive: (message: Message) => void
  close: () => void
}

export interface Access {
  verify: (token: string | null) => Caller | null
  judge: (caller: Caller | null) => Judge
  /** Whether this is somebody of the company or of a partner; anybody else may have made the account a moment ago. */
  known: (caller: Caller | null) => boolean
}

/** The numbers of the errors, and the HTTP status of each. */
const errors: Record<string, [code: number, status: number]> = {
  INVALID_ARGUMENT: [3, 400],
  NOT_FOUND: [5, 404],
  ALREADY_EXISTS: [6, 409],
  PERMISSION_DENIED: [7, 403],
  RESOURCE_EXHAUSTED: [8, 429],
  FAILED_PRECONDITION: [9, 400],
  ABORTED: [10, 409],
  UNIMPLEMENTED: [12, 501],
  UNAVAILABLE: [14, 503],
  UNAUTHENTICATED: [16, 401],
}

/** The largest request that the hosted service takes, in bytes. */
const largestRequest = 11_534_336
/** What all accounts of nobody together, and each of them, may store: bytes at once, and milliseconds for each more. */
const strangersTogether = new Pace(1 << 20, 3)
const eachStranger = new Pace(1 << 16, 60)
/** The least that a document costs. */
const leastSize = 1024

/** Writes at once, and documents read at once; fields and figures of one question. */
const mostWrites = 5000
const mostRead = 1000
const mostAsked = 100

/** Queries that are known by their text, and the longest such text. */
const mostShared = 5000
const longestShared = 10_000
/** Lists that one page may follow at the same time. */
const mostTargets = 1000
/** How long a listener goes on before its token is looked at again, in milliseconds. */
const trusted = 1000

/** The error as the protocol says it, with its HTTP status. */
export function explain(error: unknown): { code: number; http: number; status: string; message: string } {
  let known = error
  if (!(error instanceof StoreError)) {
    console.error('Documents:', briefly(error))
    // A full disk or a locked file passes: pages keep the write and try again. A fault in the program does not, and
    // would block the page's queue for ever.
    const database = /sqlite/i.test(String((error as { code?: unknown }).code ?? (error as Error).name))
    known = new StoreError(database ? 'UNAVAILABLE' : 'INVALID_ARGUMENT', 'The back end could not do this')
  }
  const { status, message } = known as StoreError
  const [code, http] = errors[status] ?? [2, 500]
  return { code, http, status, message }
}

function checkNumber(things: readonly unknown[] | undefined, most: number) {
  if ((things?.length ?? 0) > most) throw new StoreError('INVALID_ARGUMENT', `At most ${most} at once`)
}

function checkRequest(writes: Write[]) {
  checkNumber(writes, mostWrites)
  const text = JSON.stringify(writes)
  if (text.length > largestRequest / 4 && Buffer.byteLength(text) > largestRequest)
    throw new StoreError('INVALID_ARGUMENT', `Request payload size exceeds the limit: ${largestRequest} bytes.`)
}

/** Somebody who is nobody here wants to store this. */
function checkStranger(stranger: string, writes: Write[]) {
  const size = Math.max(Buffer.byteLength(JSON.stringify(writes)), writes.length * leastSize)
  if (!eachStranger.take(stranger, size) || !strangersTogether.take('', size))
    throw new StoreError('RESOURCE_EXHAUSTED', 'This account cannot store so much')
}

/** References are kept without the name of the database. What holds none stays the same object. */
function named(value: Value, root: string): Value {
  if ('referenceValue' in value) return { referenceValue: root + relative(value.referenceValue) }
  if ('mapValue' in value) {
    const { fields = {} } = value.mapValue
    const all = namedFields(fields, root)
    return all === fields ? value : { mapValue: { fields: all } }
  }
  if ('arrayValue' in value) {
    const { values = [] } = value.arrayValue
    const all = values.map((one) => named(one, root))
    return all.every((one, i) => one === values[i]) ? value : { arrayValue: { values: all } }
  }
  return value
}
function namedFields(fields: Fields, root: string): Fields {
  let changed: Fields | undefined
  for (const name in fields) {
    const value = named(fields[name]!, root)
    if (value !== fields[name]) (changed ??= { ...fields })[name] = value
  }
  return changed ?? fields
}

const messages = new WeakMap<StoredDocument, { name: string }>()

/** `paths`: names from the outside in; a map shows what is asked for of it. */
function only(fields: Fields, paths: string[][]): Fields {
  const shown: Fields = {}
  for (const [name, value] of Object.entries(fields)) {
    const inside = paths.filter(([first]) => first === name).map(([, ...rest]) => rest)
    if (inside.some((rest) => !rest.length)) shown[name] = value
    else if (inside.length && 'mapValue' in value)
      shown[name] = { mapValue: { fields: only(value.mapValue.fields ?? {}, inside) } }
  }
  return shown
}

/** A query may ask for some fields of its results only. */
function selected({ select }: Query['structuredQuery']) {
  const { fields } = (select ?? {}) as { fields?: { fieldPath: string }[] }
  checkNumber(fields, mostAsked)
  const paths = fields?.map(({ fieldPath }) => parsePath(fieldPath))
  return (document: StoredDocument) => (paths ? { ...document, fields: only(document.fields, paths) } : document)
}

/** The same object for everybody who is told of this version, so that its text is made once. */
function toMessage(document: StoredDocument, root: string) {
  const { path, fields, created, updated } = document
  const name = root + path
  let message = messages.get(document)
  if (message?.name === name) return message
  const times = { createTime: timeText(created), updateTime: timeText(updated) }
  message = { name, fields: namedFields(fields, root), ...times } as { name: string }
  messages.set(document, message)
  return message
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

/** What changed, by collection. */
type Places = ReadonlyMap<string, readonly Change[]>

function placesOf(changes: ReadonlyMap<string, Change>): Places {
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

class Listen implements Stream {
  private root = ''
  private readonly targets = new Map<number, Target>()
  private caller: Caller | null = null
  private checked = 0
  private closed = false

  constructor(
    private readonly host: Documents,
    private readonly token: string | null,
    private readonly send: Send,
  ) {}

  close() {
    this.closed = true
    this.host.forget(this)
  }

  private fail(error: unknown) {
    const { code, status, message } = explain(error)
    this.send({ error: { code, status, message } })
    this.close()
  }

  private stamp() {
    return this.host.stamp(this.caller)
  }

  private judge() {
    if (Math.abs(Date.now() - this.checked) > trusted) {
      this.caller = this.host.caller(this.token)
      this.checked = Date.now()
    }
    return this.host.access.judge(this.caller)
  }

  receive(message: Message) {
    if (this.closed) return
    if (message.database) this.root = `${String(message.database)}/documents/`
    try {
      if (message.removeTarget !== undefined) {
        const id = Number(message.removeTarget)
        if (this.targets.delete(id)) this.end(id)
      }
      if (message.addTarget) {
        this.host.flush() // a new target starts with the present state
        const judge = this.judge()
        this.host.atPace(this.caller, () => this.add(message.addTarget as AddTarget, judge))
      }
    } catch (error) {
      this.fail(error)
    }
  }

  private end(id: number, error?: unknown) {
    this.targets.delete(id)
    const { code, message } = error ? explain(error) : {}
    this.send({
      targetChange: { targetChangeType: 'REMOVE', targetIds: [id], ...(error ? { cause: { code, message } } : {}) },
    })
  }

  private add({ targetId: id, query, documents, resumeToken, readTime }: AddTarget, judge: Judge) {
    this.send({ targetChange: { targetChangeType: 'ADD', targetIds: [id] } })
    try {
      if (this.targets.size >= mostTargets) throw new StoreError('RESOURCE_EXHAUSTED', 'Too many lists at once')
      const target: Target = { id, watched: new Set() }
      if (documents?.documents.length === 1 && !query) target.path = documentPath(documents.documents[0])
      else if (query && !documents)
        target.query = { parent: relative(query.parent), structuredQuery: query.structuredQuery }
      else throw new StoreError('INVALID_ARGUMENT', 'A target names one document or a query')
      if (query?.structuredQuery.limit !== undefined) target.members = new Map()
      const since = resumeToken ? this.host.since(resumeToken, this.caller) : null
      if (!this.resume(target, judge, since)) this.fill(target, judge, !!(resumeToken || readTime))
      this.targets.set(id, target)
      const stamp = this.stamp()
      this.send({ targetChange: { targetChangeType: 'CURRENT', targetIds: [id], ...stamp } })
      this.send({ targetChange: stamp })
    } catch (error) {
      this.end(id, error)
    }
  }

  /** Everything that the target holds. */
  private fill(target: Target, judge: Judge, reset: boolean) {
    const results = this.results(target, judge)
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
    if (!deleted) return false
    this.tellSince(id, query, deleted, store.changedSince(query, since), results, judge)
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
    const { store } = this.host
    const { id, query } = target
    const { limit, offset } = compileQuery(query)
    const deleted = store.deletedSince(query, since)
    if (!deleted) return false
    const changed = store.changedSince(query, since)
    const places = changed.length + deleted.length
    if (offset || places >= limit) return false

    const results = this.results(target, judge)
    const wider = store.run({ ...query, structuredQuery: { ...query.structuredQuery, limit: limit + places } })
    const same = wider.filter(({ updated }) => updated <= since)
    this.tellSince(id, query, deleted, [...changed, ...same.slice(limit - places)], results, judge)
    return true
  }

  /** What the target holds now; fails if the page may not read all of it. */
  private results(target: Target, judge: Judge): StoredDocument[] {
    const { store } = this.host
    const { path, query } = target
    let results: StoredDocument[]
    if (query) {
      judge.checkQuery(query)
      results = this.host.run((target.query = this.host.same(query)))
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
    if (!this.targets.size) return
    const news = new Map<string, News>()
    const note = (path: string, document: StoredDocument | null, way: 'joined' | 'left', id: number) => {
      let one = news.get(path)
      if (!one) news.set(path, (one = { document, joined: [], left: [] }))
      one[way].push(id)
    }
    try {
      const judge = this.judge()
      for (const target of this.targets.values()) {
        try {
          // What decided whether the page may read this has changed: it is asked again.
          if ([...target.watched].some((path) => changes.has(path))) this.results({ ...target }, judge)
          this.compare(target, changes, places, judge, (path, document, way) => note(path, document, way, target.id))
          for (const path of judge.known.keys()) target.watched.add(path)
        } catch (error) {
          this.end(target.id, error)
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

  private compare(
    target: Target,
    changes: ReadonlyMap<string, Change>,
    places: Places,
    judge: Judge,
    note: (path: string, document: StoredDocument | null, way: 'joined' | 'left') => void,
  ) {
    const { store } = this.host
    const { path: single, query, members } = target
    if (!query) {
      const change = changes.get(single!)
      if (!change) return
      judge.checkRead(single!, change.after)
      note(single!, change.after, change.after ? 'joined' : 'left')
    } else if (members) {
      const touched = changesFor(query, places).some(
        ({ path, after }) => members.has(path) || (after && this.host.matches(query, after)),
      )
      if (!touched) return
      const results = this.results(target, judge)
      for (const document of results)
        if (members.get(document.path) !== document.updated) note(document.path, document, 'joined')
      for (const path of members.keys()) if (!target.members!.has(path)) note(path, store.read(path), 'left')
    } else {
      for (const { path, before, after } of changesFor(query, places))
        if (after && this.host.matches(query, after)) {
          judge.checkRead(path, after)
          note(path, after, 'joined')
        } else if (before && this.host.matches(query, before)) note(path, after, 'left')
    }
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

class Writing implements Stream {
  private count = 0
  private closed = false
  /** Answers go out in the order of the writes. */
  private answered: Promise<void> = Promise.resolve()

  constructor(
    private readonly host: Documents,
    private readonly token: string | null,
    private readonly send: Send,
  ) {}

  close() {
    this.closed = true
  }

  private fail(error: unknown) {
    const { code, status, message } = explain(error)
    this.send({ error: { code, status, message } })
    this.close()
  }

  receive(message: Message) {
    if (this.closed) return // what follows a refused write is sent again, on a new stream
    const streamToken = Buffer.from(String(++this.count)).toString('base64')
    try {
      if (!message.writes) {
        this.host.caller(this.token)
        this.send({ streamId: 's1', streamToken })
        return
      }
      const { time, writeResults } = this.host.commit(message.writes as Write[], this.token)
      const answer = { streamToken, writeResults, commitTime: timeText(time) }
      this.answered = Promise.all([this.answered, onDisk()]).then(
        () => this.send(answer),
        (error: unknown) => this.fail(new StoreError('UNAVAILABLE', String(error))),
      )
    } catch (error) {
      this.close()
      void this.answered.then(() => this.fail(error))
    }
  }
}

export class Documents {
  private readonly listening = new Set<Listen>()
  private readonly stop: () => void
  private changes = new Map<string, Change>()
  /** Many pages ask the same: by its text, the one object that stands for a query … */
  private readonly queries = new Map<string, Query>()
  /** … and what it was answered, until something changes. */
  private readonly answers = new Map<Query, StoredDocument[]>()
  private readonly matched = new WeakMap<StoredDocument, Map<Query, boolean>>()

  constructor(
    readonly store: Store,
    readonly access: Access,
  ) {
    this.stop = store.onCommit(({ changes }) => {
      this.answers.clear()
      if (!this.listening.size) return
      if (!this.changes.size) setImmediate(() => this.flush())
      for (const { path, before, after } of changes) {
        const earlier = this.changes.get(path)
        // What came and went within one turn is still told: the page that wrote it waits for that.
        this.changes.set(path, { path, before: earlier?.before ?? before, after })
      }
    })
  }

  /** Who the token stands for; nobody without one. A token that is not good any more is an error. */
  caller(token: string | null): Caller | null {
    const caller = token ? this.access.verify(token) : null
    if (token && !caller) throw new StoreError('UNAUTHENTICATED', 'The token is not valid')
    return caller
  }

  same(query: Query): Query {
    const text = JSON.stringify(query)
    const known = this.queries.get(text)
    if (known || text.length > longestShared) return known ?? query
    if (this.queries.size >= mostShared) this.queries.delete(this.queries.keys().next().value!)
    this.queries.set(text, query)
    return query
  }

  run(query: Query): StoredDocument[] {
    let results = this.answers.get(query)
    if (results) return results
    if (!this.answers.size) setTimeout(() => this.answers.clear(), trusted).unref()
    this.answers.set(query, (results = this.store.run(query)))
    return results
  }

  matches(query: Query, document: StoredDocument): boolean {
    let known = this.matched.get(document)
    if (!known) this.matched.set(document, (known = new Map()))
    let answer = known.get(query)
    if (answer === undefined) known.set(query, (answer = this.store.matches(query, document)))
    return answer
  }

  /** Tells the listeners what happened since the last time. */
  flush() {
    const { changes } = this
    if (!changes.size) return
    this.changes = new Map()
    const places = placesOf(changes)
    for (const one of this.listening) one.changed(changes, places)
  }

  private sign(time: number, caller: Caller | null) {
    const { id, secret } = this.store
    const signature = createHmac('sha256', secret).update(`${id} ${time} ${caller?.uid ?? ''}`)
    return Buffer.from(`${id} ${time} ${signature.digest('base64url')}`).toString('base64')
  }

  /** The moment up to which a page knows everything, and the token for this caller to go on from there. */
  stamp(caller: Caller | null) {
    const time = this.store.now()
    return { resumeToken: this.sign(time, caller), readTime: timeText(time) }
  }

  /** The time in a token; null if it was given to somebody else, or belongs to other data. */
  since(token: string, caller: Caller | null): number | null {
    const time = Number(Buffer.from(token, 'base64').toString().split(' ')[1])
    return Number.isSafeInteger(time) && token === this.sign(time, caller) ? time : null
  }

  /** Whoever has kept everybody waiting for long waits himself; pages try again by themselves. */
  atPace<Result>(caller: Caller | null, work: () => Result): Result {
    const refuse = () => new StoreError('RESOURCE_EXHAUSTED', 'This account has asked for too much at once')
    return atPace(caller?.uid ?? '', work, refuse)
  }

  listen(token: string | null, send: Send): Stream {
    const stream = new Listen(this, token, send)
    this.listening.add(stream)
    return stream
  }

  forget(stream: Listen) {
    this.listening.delete(stream)
  }

  write(token: string | null, send: Send): Stream {
    return new Writing(this, token, send)
  }

  commit(writes: Write[], token: string | null): Commit {
    const caller = this.caller(token)
    checkRequest(writes)
    const judge = this.access.judge(caller)
    const check = (changes: Change[]) => {
      judge.checkWrites(changes)
      if (!this.access.known(caller)) checkStranger(caller?.uid ?? '', writes)
    }
    return this.atPace(caller, () =>
      this.store.commit(writes, check, (path, document) => judge.checkRead(path, document)),
    )
  }

  /** After the store was emptied: pages drop what they have. */
  refresh() {
    this.changes.clear()
    this.answers.clear()
    forgetBusy()
    for (const one of this.listening) one.refresh()
  }

  /** Calls that are answered once. `parent` is the document under which a query looks, '' at the top. */
  call(method: string, database: string, parent: string, body: Message, token: string | null): unknown {
    if (method === 'commit') {
      const { time, writeResults } = this.commit((body.writes ?? []) as Write[], token)
      return { writeResults, commitTime: timeText(time) }
    }
    const caller = this.caller(token)
    return this.atPace(caller, () => this.read(method, database, parent, body, this.access.judge(caller)))
  }

  private read(method: string, database: string, parent: string, body: Message, judge: Judge): unknown {
    const { store } = this
    const root = `${database}/documents/`
    switch (method) {
      case 'batchGet':
        checkNumber(body.documents as string[] | undefined, mostRead)
        return ((body.documents ?? []) as string[]).map((name) => {
          const path = documentPath(name)
          const document = store.read(path)
          judge.checkRead(path, document)
          const answer = document ? { found: toMessage(judge.shown(document), root) } : { missing: root + path }
          return { ...answer, readTime: timeText(store.now()) }
        })
      case 'runQuery': {
        const query = { parent, structuredQuery: body.structuredQuery as Message }
        judge.checkQuery(query)
        const results = store.run(query)
        const readTime = timeText(store.now())
        if (!results.length) return [{ readTime }]
        const shown = selected(query.structuredQuery)
        return results.map((document) => ({ document: toMessage(shown(judge.shown(document)), root), readTime }))
      }
      case 'runAggregationQuery': {
        const { structuredQuery, aggregations } = body.structuredAggregationQuery as {
          structuredQuery: Message
          aggregations: Message[]
        }
        const query = { parent, structuredQuery }
        checkNumber(aggregations, mostAsked)
        judge.checkQuery(query)
        const aggregateFields = store.aggregate(query, aggregations)
        return [{ result: { aggregateFields }, readTime: timeText(store.now()) }]
      }
    }
    throw new StoreError('UNIMPLEMENTED', `Unknown method: ${method}`)
  }

  close() {
    this.stop()
    for (const one of this.listening) one.close()
  }
}
