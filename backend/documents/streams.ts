// What pages ask of the documents: listeners, writes and single calls. Messages are the protocol's own JSON; how they
// travel is not known here.
import { createHmac } from 'node:crypto'
import { onDisk } from '#backend/disk'
import { Pace } from '#backend/pace'
import { LongList, SHORT } from '#backend/http'
import type { Judge } from '#backend/rules/judge'
import type { Caller } from '#backend/services'
import type { Threads } from '#backend/threads/index'
import { atPace, forgetBusy, hasTime, spendRoom, spendTime } from '#backend/turns'
import { summedFields } from './aggregate'
import { checkNumber, explain, type Message, mostAsked, selected, type Send, type Stream, toMessage } from './answers'
import { StoreError, tooMuch, type Change, type Commit, type Store, type StoredDocument, type Write } from './contract'
import { Kept } from './database'
import { type Host, Listen, placesOf } from './listen'
import { documentPath } from './paths'
import { Searches } from './searches'
import { SentAgain } from './sent-again'
import { timeText } from './values'

export interface Access {
  verify: (token: string | null) => Caller | null
  judge: (caller: Caller | null) => Judge
  /** Or is this a stranger, who stores little? */
  isKnown: (caller: Caller | null) => boolean
}

/** The largest request that the hosted service takes, in bytes. */
export const largestRequest = 11_534_336
/** Signs of a request of this size, if every value is as short as can be: none that a page sends has more. */
export const mostValues = 1_250_000
/** What all accounts of nobody together, and each of them, may store: bytes at once, and milliseconds for each more. */
const strangersTogether = new Pace(1 << 20, 3)
const eachStranger = new Pace(1 << 16, 60)
const MB = 1 << 20
/** Megabytes of one person's writes, who could fill the disk of everybody: 4 GB at once, then some 15 MB every minute. */
export const writeRoom = new Pace(4000, 4000)
/** The least that a document costs. */
const leastSize = 1024

/** Writes at once, and documents read at once. */
const mostWrites = 2500
const mostRead = 1000
/** Letters of the documents that are read by their names at once. */
const longestRead = 1 << 23
const lengthOf = (document: StoredDocument | null) => (document instanceof Kept ? document.text.length : 0)

/** What one account's open lists may take of a moment in which something changes: milliseconds. A page takes one or two. */
const fairShare = 50

/** Answers how many letters it has. */
function checkRequest(writes: Write[]) {
  checkNumber(writes, mostWrites)
  const text = JSON.stringify(writes)
  if (text.length > largestRequest / 4 && Buffer.byteLength(text) > largestRequest)
    throw new StoreError('INVALID_ARGUMENT', `Request payload size exceeds the limit: ${largestRequest} bytes.`)
  return text.length
}

/** Somebody who is nobody here wants to store this. */
function checkStranger(stranger: string, writes: Write[]) {
  const size = Math.max(Buffer.byteLength(JSON.stringify(writes)), writes.length * leastSize)
  if (!eachStranger.take(stranger, size) || !strangersTogether.take('', size))
    throw new StoreError('RESOURCE_EXHAUSTED', 'This account cannot store so much')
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
      if (message.tooLarge) throw new StoreError('INVALID_ARGUMENT', 'The request is too large')
      if (!message.writes) {
        this.host.caller(this.token)
        this.send({ streamId: 's1', streamToken })
        return
      }
      const { time, writeResults } = this.host.save(message.writes as Write[], this.token)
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

export class Documents implements Host {
  private readonly listening = new Set<Listen>()
  private readonly stop: () => void
  private changes = new Map<string, Change>()
  readonly searches: Searches
  private readonly sentAgain: SentAgain

  constructor(
    readonly store: Store,
    readonly access: Access,
    threads: Threads | null = null,
  ) {
    this.searches = new Searches(store, threads)
    this.sentAgain = new SentAgain(store)
    this.stop = store.onCommit(({ changes }) => {
      this.searches.forget()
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

  judge(caller: Caller | null): Judge {
    return this.access.judge(caller)
  }

  /** Tells the listeners what happened since the last time. */
  flush() {
    const { changes } = this
    if (!changes.size) return
    this.changes = new Map()
    const places = placesOf(changes)
    const spent = new Map<string, number>()
    for (const one of this.listening) {
      const start = performance.now()
      one.changed(changes, places)
      spent.set(one.uid, (spent.get(one.uid) ?? 0) + performance.now() - start)
    }
    for (const [uid, time] of spent) if (time > fairShare) this.charge(uid, time - fairShare)
  }

  /** Whoever follows so much that each change keeps everybody waiting is told less. */
  private charge(uid: string, time: number) {
    spendTime(uid, time)
    if (hasTime(uid)) return
    for (const one of this.listening) if (one.uid === uid) one.fail(tooMuch())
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
    return atPace(caller?.uid ?? '', work, tooMuch)
  }

  sendsOut(caller: Caller | null, documents: readonly StoredDocument[]) {
    spendRoom(
      caller?.uid ?? '',
      documents.reduce((sum, one) => sum + lengthOf(one), 0),
    )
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
    const letters = checkRequest(writes)
    const sender = caller?.uid ?? ''
    if (!writeRoom.has(sender, 0)) throw tooMuch()
    const judge = this.access.judge(caller)
    const check = (changes: Change[]) => {
      judge.checkWrites(changes)
      if (!this.access.isKnown(caller)) checkStranger(sender, writes)
    }
    const done = this.atPace(caller, () =>
      this.store.commit(writes, check, (path, document) => judge.checkRead(path, document), caller?.uid),
    )
    writeRoom.spend(sender, letters / MB)
    return done
  }

  /** What a page keeps until it hears that it is stored. */
  save(writes: Write[], token: string | null) {
    return this.sentAgain.once(this.caller(token)?.uid ?? '', writes, () => this.commit(writes, token))
  }

  /** After the store was emptied: pages drop what they have. */
  refresh() {
    this.changes.clear()
    this.searches.forget()
    forgetBusy()
    writeRoom.clear()
    for (const one of this.listening) one.refresh()
  }

  /** Calls that are answered once. `parent` is the document under which a query looks, '' at the top. */
  async call(method: string, database: string, parent: string, body: Message, token: string | null): Promise<unknown> {
    if (method === 'commit') {
      const { time, writeResults } = this.commit((body.writes ?? []) as Write[], token)
      return { writeResults, commitTime: timeText(time) }
    }
    const caller = this.caller(token)
    const judge = this.judge(caller)
    const uid = caller?.uid ?? ''
    const root = `${database}/documents/`
    const moment = () => ({ readTime: timeText(this.store.now()) })
    switch (method) {
      case 'batchGet': {
        const names = (body.documents ?? []) as string[]
        checkNumber(names, mostRead)
        return this.atPace(caller, () =>
          this.readAll(names, caller, judge, root).map((one) => ({ ...one, ...moment() })),
        )
      }
      case 'runQuery': {
        const query = this.searches.same({ parent, structuredQuery: body.structuredQuery as Message })
        const shown = selected(query.structuredQuery)
        return this.searches.whenFound(uid, () =>
          this.atPace(caller, () => {
            judge.checkQuery(query)
            const results = this.searches.run(query)
            this.sendsOut(caller, results)
            const { readTime } = moment()
            if (!results.length) return [{ readTime }]
            const entryOf = (document: StoredDocument) => ({
              document: toMessage(judge.shown(document), root, shown),
              readTime,
            })
            // Of a long list many may have heard at once: the others do not wait until all of theirs are made.
            return results.length > SHORT ? new LongList(results, entryOf) : results.map(entryOf)
          }),
        )
      }
      case 'runAggregationQuery': {
        const { structuredQuery, aggregations } = body.structuredAggregationQuery as {
          structuredQuery: Message
          aggregations: Message[]
        }
        const query = { parent, structuredQuery }
        checkNumber(aggregations, mostAsked)
        this.atPace(caller, () => judge.checkQuery(query, summedFields(aggregations)))
        const aggregateFields = await this.searches.figures(query, aggregations, uid)
        return [{ result: { aggregateFields }, ...moment() }]
      }
    }
    throw new StoreError('UNIMPLEMENTED', `Unknown method: ${method}`)
  }

  private readAll(names: string[], caller: Caller | null, judge: Judge, root: string) {
    const found: StoredDocument[] = []
    let length = 0
    const answers = [...new Set(names.map(documentPath))].map((path) => {
      const document = this.store.read(path)
      judge.checkRead(path, document)
      if (!document) return { missing: root + path }
      if ((length += lengthOf(document)) > longestRead) throw new StoreError('INVALID_ARGUMENT', 'Too much at once')
      found.push(document)
      return { found: toMessage(judge.shown(document), root) }
    })
    this.sendsOut(caller, found)
    return answers
  }

  close() {
    this.stop()
    for (const one of this.listening) one.close()
  }
}
