// What pages' queries are answered. Many ask the same: it is looked up once. One process answers everybody, so what takes
// long is looked up in a thread beside, and the question is taken up again when the answer is there.
import { isDiskFault } from '#backend/disk'
import type { Threads } from '#backend/threads/index'
import { spendBeside } from '#backend/turns'
import { Admin } from './admin'
import { aggregate, summedFields } from './aggregate'
import type { Query, Store, StoredDocument, Value, WantedIndex } from './contract'
import { Kept } from './database'
import { longFigures, longSearch } from './long-search'
import { compileQuery, covers, type CompiledQuery } from './query'
import { Wishes } from './wishes'

/** Queries that are known by their text, and the longest such text. */
const mostShared = 5000
const longestShared = 10_000
/** How long an answer is good while nothing changes, in milliseconds: a fault in this reckoning would pass. */
const trusted = 1000
/** Documents that a long search brings beyond the limit, in place of those that go meanwhile. */
const spare = 50

/** The answer is not there yet: `whenFound` waits for it. */
export class NotYet extends Error {
  constructor(readonly query: Query) {
    super('This takes a moment')
  }
}

export class Searches {
  /** By its text, the one object that stands for a query … */
  private readonly queries = new Map<string, Query>()
  /** … and what it was answered, until something changes. */
  private readonly answers = new Map<Query, StoredDocument[]>()
  private readonly matched = new WeakMap<StoredDocument, Map<Query, boolean>>()
  private readonly running = new Map<Query, Promise<void>>()
  /** One long search at a time for each account: the others' come between. */
  private readonly last = new Map<string, Promise<void>>()
  /** What would have helped a search that took long. */
  private readonly missing = new WeakMap<Query, WantedIndex>()
  private readonly wishes: Wishes

  /** Without threads, as in memory, everything is looked up at once. */
  constructor(
    private readonly store: Store,
    private readonly threads: Threads | null,
  ) {
    this.wishes = new Wishes((wanted) => store.makeIndex(wanted))
  }

  private get host() {
    return { documents: new Admin(this.store), threads: this.threads }
  }

  /** Something has changed. */
  forget() {
    this.answers.clear()
  }

  same(query: Query): Query {
    const text = JSON.stringify(query)
    const known = this.queries.get(text)
    if (known || text.length > longestShared) return known ?? query
    if (this.queries.size >= mostShared) this.queries.delete(this.queries.keys().next().value!)
    this.queries.set(text, query)
    return query
  }

  matches(query: Query, document: StoredDocument): boolean {
    let known = this.matched.get(document)
    if (!known) this.matched.set(document, (known = new Map()))
    let answer = known.get(query)
    if (answer === undefined) known.set(query, (answer = this.store.matches(query, document)))
    return answer
  }

  private keep(query: Query, found: StoredDocument[]) {
    if (!this.answers.size) setTimeout(() => this.answers.clear(), trusted).unref()
    this.answers.set(query, found)
    return found
  }

  /** Null where others would have to wait. */
  soon(query: Query): StoredDocument[] | null {
    const known = this.answers.get(query)
    if (known) return known
    if (!this.threads) return this.keep(query, this.store.run(query))
    const { found, wanted } = this.store.soon(query)
    if (wanted && !found) this.missing.set(query, wanted)
    if (wanted && found?.length) this.wishes.note(wanted)
    return found && this.keep(query, found)
  }

  run(query: Query): StoredDocument[] {
    const found = this.soon(query)
    if (!found) throw new NotYet(query)
    return found
  }

  /** Does the work; what is not there yet is looked up, and the work done again. */
  async whenFound<Result>(uid: string, work: () => Result): Promise<Result> {
    for (;;) {
      try {
        return work()
      } catch (error) {
        if (!(error instanceof NotYet)) throw error
        await this.find(error.query, uid)
      }
    }
  }

  /** After this `run` has the answer, until the next turn. */
  find(query: Query, uid: string): Promise<void> {
    let running = this.running.get(query)
    if (running) return running
    running = this.inTurn(uid, async () => {
      const found = await this.findNow(query)
      const wanted = found.length ? this.missing.get(query) : undefined
      if (wanted) this.wishes.note(wanted)
      this.keep(query, found)
    }).finally(() => this.running.delete(query))
    this.running.set(query, running)
    return running
  }

  /** The thread sees the documents as they stood when it began: what changes meanwhile is brought in here. */
  private async findNow(query: Query): Promise<StoredDocument[]> {
    const compiled = compileQuery(query)
    const { offset, limit } = compiled
    const wider = { ...query.structuredQuery, offset: 0, ...(limit < Infinity && { limit: offset + limit + spare }) }
    for (;;) {
      const changed = new Map<string, StoredDocument | null>()
      const stop = this.store.onCommit(({ changes }) => {
        for (const { path, after } of changes) if (covers(compiled, path)) changed.set(path, after)
      })
      const found: StoredDocument[] = []
      try {
        await longSearch(this.host, { ...query, structuredQuery: wider }, (part) => {
          for (const row of part) found.push(new Kept(...row))
        })
      } catch (error) {
        if (!isDiskFault(error)) throw error
        return this.store.runAsIs(query) // no thread can open the file any more
      } finally {
        stop()
      }
      const isAll = found.length < offset + limit + spare
      const now = changed.size ? brought(compiled, found, changed, isAll) : found
      if (isAll || now.length >= offset + limit) return now.slice(offset, offset + limit)
    }
  }

  /** Counts and sums. */
  async figures(query: Query, aggregations: Record<string, unknown>[], uid: string): Promise<Record<string, Value>> {
    const { store } = this
    if (!this.threads || (!summedFields(aggregations).length && compileQuery(query).everything))
      return store.aggregate(query, aggregations)
    const { found } = store.soon(query)
    if (found) return aggregate(aggregations, found)
    return this.inTurn(uid, () => longFigures(this.host, [query, aggregations]))
  }

  private inTurn<Result>(uid: string, work: () => Promise<Result>): Promise<Result> {
    const search = async () => {
      const start = performance.now()
      try {
        return await work()
      } finally {
        spendBeside(uid, performance.now() - start)
      }
    }
    const result = (this.last.get(uid) ?? Promise.resolve()).then(search)
    const ended = result.then(
      () => {},
      () => {},
    )
    this.last.set(uid, ended)
    void ended.then(() => this.last.get(uid) === ended && this.last.delete(uid))
    return result
  }
}

/** `isAll`: there are no documents behind the last one; else nobody knows what comes there. */
function brought(
  query: CompiledQuery,
  found: StoredDocument[],
  changed: Map<string, StoredDocument | null>,
  isAll: boolean,
): StoredDocument[] {
  const last = isAll ? undefined : found.at(-1)
  const now = found.filter(({ path }) => !changed.has(path))
  for (const document of changed.values()) {
    if (!document || !query.holds(document) || (last && query.compare(document, last) > 0)) continue
    // Thousands that did not change are not even read for this.
    let [from, to] = [0, now.length]
    while (from < to) {
      const middle = (from + to) >> 1
      if (query.compare(now[middle]!, document) < 0) from = middle + 1
      else to = middle
    }
    now.splice(from, 0, document)
  }
  return now
}
