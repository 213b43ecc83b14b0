// The transport of the pages' document streams: each stream is a channel of numbered arrays over plain requests.
// Bodies are `LENGTH\nJSON`, with the length in UTF-16 units.
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Writable } from 'node:stream'
import { constants, createGzip } from 'node:zlib'
import { readBody, readJson, senderOf, TooLarge } from '#backend/http'
import { hasTime, spendTime } from '#backend/turns'
import type { Message, Send, Stream } from './answers'
import { type Documents, mostValues } from './streams'

/** How long a channel waits for its page after the connection broke; then it is freed. Milliseconds. */
const patience = 60_000
const keepAlive = 30_000
/** Characters of one chunk, and of one answer, after which the page is asked to come back for more. */
const largestChunk = 1 << 18
const largestAnswer = 1 << 23
/** After so many characters the answer ends as soon as the page has caught up. */
const smallAnswer = 1 << 16
const largestBody = 1 << 26
/** The same for somebody who is not known, or not yet. */
const largestUnknown = 1 << 18
/** Messages in one request, with what stands beside them; pages send a thousand at most. */
const mostParts = 2000
/** Open channels of one account or, of who has none, from one address. A page has two. */
const mostChannels = 1000

/** What the page sent, by name. `URLSearchParams` takes ten times as long, for an import half a second. */
type Form = Map<string, string>
function formOf(text: string): Form {
  const decoded = (part: string) => {
    try {
      return decodeURIComponent(part.replaceAll('+', ' '))
    } catch {
      return '' // of no page
    }
  }
  const parts = text.split('&', mostParts + 1)
  if (parts.length > mostParts) throw new TooLarge('Too many parts')
  return new Map(
    parts.map((part) => {
      const [name = ''] = part.split('=', 1)
      return [decoded(name), decoded(part.slice(name.length + 1))]
    }),
  )
}

function messageOf(text: string): unknown {
  try {
    return readJson(text, mostValues)
  } catch (error) {
    if (!(error instanceof TooLarge)) throw error
    return { tooLarge: true } // a page would send it again for ever, if nobody refused it
  }
}

/** Milliseconds after which what else a page has asked for waits until others had their turn. */
const longestTurn = 10

/** After a restart whole shifts come back at once: what their pages ask for is taken up in turn, with everybody else between. */
const line: (() => void)[] = []
let isMoving = false
function inLine(work: () => void) {
  line.push(work)
  if (!isMoving) setImmediate(advance)
  isMoving = true
}
function advance() {
  const start = performance.now()
  try {
    while (line.length && performance.now() - start < longestTurn) line.shift()!()
  } finally {
    isMoving = line.length > 0 // whatever happens to one, the others go on
    if (isMoving) setImmediate(advance)
  }
}

/** Documents shrink to a twentieth; each message still goes out at once. */
const squeeze = { level: 1, flush: constants.Z_SYNC_FLUSH }

/** The text of a document, which most messages carry to many pages. */
const texts = new WeakMap<object, string>()

function textOf(message: Message) {
  const { document, ...rest } = (message.documentChange ?? {}) as { document?: object }
  if (!document) return JSON.stringify(message)
  let text = texts.get(document)
  if (text === undefined) texts.set(document, (text = JSON.stringify(document)))
  const more = JSON.stringify(rest).slice(1, -1)
  return `{"documentChange":{"document":${text}${more && `,${more}`}}}`
}

const framed = (text: string) => `${text.length}\n${text}`

class Channel {
  readonly id = randomBytes(12).toString('base64url')
  stream!: Stream
  /** Messages that are not written as text yet. */
  private fresh: Message[] = []
  /** Arrays that the page has not acknowledged. */
  private queue: [number: number, text: string][] = []
  private last = 0
  /** The last array that went into the present back channel. */
  private written = 0
  private size = 0
  private back?: Writable
  private single = false
  /** The page takes in more slowly than there is to send. */
  private full = false
  private ending?: ReturnType<typeof setTimeout>
  private flushing = false
  /** How many messages of the page were heard. */
  private heard = 0
  /** Those that still wait: a page may ask for ten long lists at once, and others want their answers in between. */
  private readonly asked: Message[] = []
  private taking = false
  private readonly noops = setInterval(() => {
    if (this.back) this.push('["noop"]')
  }, keepAlive - 5000)
  private waiting?: ReturnType<typeof setTimeout>

  constructor(
    private readonly uid: string,
    readonly known: boolean,
    private readonly closed: () => void,
  ) {
    this.noops.unref()
    this.wait()
  }

  readonly send: Send = (message) => {
    this.fresh.push(message)
    this.flushSoon()
  }

  private push(payload: string) {
    const number = ++this.last
    this.queue.push([number, `[${number},${payload}]`])
    this.flushSoon()
  }

  /** A long list takes several turns: others get their answers in between. */
  private write() {
    const start = performance.now()
    let at = 0
    while (at < this.fresh.length && performance.now() - start < longestTurn)
      this.push(`[${textOf(this.fresh[at++]!)}]`)
    this.fresh = this.fresh.slice(at)
  }

  private flushSoon() {
    if (this.flushing) return
    this.flushing = true
    setImmediate(() => {
      this.write()
      this.flushing = false
      if (this.fresh.length) this.flushSoon()
      this.flush()
    })
  }

  private flush() {
    const { back, queue } = this
    if (!back || back.writableEnded || this.full) return // an ended one waits for the page to come back
    let at = queue.length ? Math.max(this.written - queue[0]![0] + 1, 0) : 0
    while (at < queue.length) {
      const chunk: string[] = []
      for (let length = 0; at < queue.length && length < largestChunk; at++) {
        chunk.push(queue[at]![1])
        length += queue[at]![1].length
      }
      this.written = queue[at - 1]![0]
      const text = framed(`[${chunk.join(',')}]`)
      this.size += text.length
      const free = back.write(text)
      if (this.single || this.size > largestAnswer) return this.detach()
      if (free) continue
      this.full = true
      this.wait()
      back.once('drain', () => {
        if (this.back !== back) return
        this.full = false
        clearTimeout(this.waiting)
        this.flush()
      })
      break
    }
    // A page that only listens never says what it has: until it comes back, everything is kept for it.
    if (this.size > smallAnswer) this.ending ??= setTimeout(() => this.rest(), 1000).unref()
  }

  /** Ends the answer, unless there is more on its way. */
  private rest() {
    this.ending = undefined
    if (!this.full) this.detach()
  }

  /** Ends the answer; the page asks for the next one. */
  private detach() {
    const { back } = this
    this.back = undefined
    this.ending = clearTimeout(this.ending) as undefined
    back?.end()
    this.wait()
  }

  private wait() {
    clearTimeout(this.waiting)
    this.waiting = setTimeout(() => this.close(), patience)
    this.waiting.unref()
  }

  /** The page has everything up to this number. */
  acknowledge(number: number) {
    const at = this.queue.findIndex(([one]) => one > number)
    this.queue = at < 0 ? [] : this.queue.slice(at)
  }

  hear(form: Form) {
    if (!hasTime(this.uid)) throw new SyntaxError('Too much at once')
    const from = Number(form.get('ofs') ?? 0)
    for (const [name, text] of form) {
      const place = /^req(\d{1,9})___data__$/.exec(name)?.[1]
      if (place === undefined || from + Number(place) < this.heard) continue // a request may come twice
      this.heard = from + Number(place) + 1
      const start = performance.now()
      const message = messageOf(text)
      spendTime(this.uid, performance.now() - start)
      if (!message || typeof message !== 'object') throw new SyntaxError('Not a message')
      this.asked.push(message as Message)
    }
    if (!this.taking) this.takeSoon()
    if (!this.back) this.wait()
  }

  private takeSoon() {
    this.taking = true
    inLine(() => this.take())
  }

  private take() {
    const start = performance.now()
    try {
      while (this.asked.length && performance.now() - start < longestTurn) this.stream.receive(this.asked.shift()!)
    } catch (error) {
      console.error('Documents:', error)
      this.asked.length = 0
      this.close()
    }
    if (this.asked.length) this.takeSoon()
    else this.taking = false
  }

  attach(response: ServerResponse, packed: boolean, single: boolean, acknowledged: number) {
    this.back?.end()
    clearTimeout(this.waiting)
    const back = packed ? createGzip(squeeze) : response
    this.back = back
    this.single = single
    this.full = false
    this.ending = clearTimeout(this.ending) as undefined
    this.size = 0
    this.written = acknowledged
    if (packed) response.setHeader('content-encoding', 'gzip')
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' })
    response.flushHeaders()
    if (back !== response) back.pipe(response)
    response.once('close', () => {
      if (back !== response) back.destroy()
      if (this.back !== back) return
      this.back = undefined
      this.wait()
    })
    if (this.last > acknowledged) this.flush()
    else this.push('["noop"]') // the page wants to see that answers come through at once
  }

  state() {
    const waiting = this.queue.reduce((sum, [number, text]) => sum + (number > this.written ? text.length : 0), 0)
    return [this.back ? 1 : 0, this.last, waiting]
  }

  close() {
    clearTimeout(this.waiting)
    clearInterval(this.noops)
    for (const message of this.asked.splice(0)) if (message.writes) this.stream.receive(message) // the page may not come back
    this.stream.close()
    this.back?.end()
    this.back = undefined
    this.closed()
  }
}

/** `headers` holds what a page may not send as headers of such a request. */
const bearer = (form: Form) => /^authorization: *(.+)$/im.exec(form.get('headers') ?? '')?.[1]?.trim() ?? null

export class Channels {
  private readonly open = new Map<string, Channel>()
  private readonly owners = new Map<string, number>()

  constructor(
    private readonly documents: Documents,
    private readonly packed: boolean,
  ) {}

  async handle(kind: 'Listen' | 'Write', request: IncomingMessage, response: ServerResponse, url: URL) {
    const ask = url.searchParams
    const id = ask.get('SID')
    const answer = (value: unknown) => {
      response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' })
      response.end(framed(JSON.stringify(value)))
    }
    const largest = this.open.get(id ?? '')?.known ? largestBody : largestUnknown
    const text = request.method === 'POST' ? (await readBody(request, largest)).toString() : ''
    const form = formOf(text)

    if (!id) {
      const caller = this.documents.access.verify(bearer(form))
      const owner = caller?.uid ?? ` ${senderOf(request)}`
      const count = this.owners.get(owner) ?? 0
      if (count >= mostChannels) {
        response.writeHead(429, { 'content-type': 'text/plain' }).end('Too many channels')
        return
      }
      this.owners.set(owner, count + 1)
      const channel = new Channel(caller?.uid ?? '', this.documents.access.isKnown(caller), () => {
        if (!this.open.delete(channel.id)) return
        const left = this.owners.get(owner)! - 1
        if (left) this.owners.set(owner, left)
        else this.owners.delete(owner)
      })
      this.open.set(channel.id, channel)
      channel.stream =
        kind === 'Listen'
          ? this.documents.listen(bearer(form), channel.send)
          : this.documents.write(bearer(form), channel.send)
      response.setHeader('x-http-session-id', channel.id)
      answer([[0, ['c', channel.id, '', 8, 12, keepAlive]]])
      this.tell(channel, form)
      return
    }
    const channel = this.open.get(id)
    if (ask.get('TYPE') === 'terminate') {
      channel?.close()
      answer([])
      return
    }
    if (!channel) {
      response.writeHead(400, { 'content-type': 'text/plain' }).end('Unknown SID') // the page opens a new channel
      return
    }
    const acknowledged = Number(ask.get('AID') ?? 0)
    channel.acknowledge(acknowledged)
    if (ask.get('RID') === 'rpc') {
      const packed = this.packed && /\bgzip\b/.test(String(request.headers['accept-encoding'] ?? ''))
      channel.attach(response, packed, ask.get('CI') === '1', acknowledged)
    } else {
      this.tell(channel, form)
      answer(channel.state())
    }
  }

  /** Who does not speak the protocol loses the channel. */
  private tell(channel: Channel, form: Form) {
    try {
      channel.hear(form)
    } catch (error) {
      if (!(error instanceof SyntaxError)) console.error('Documents:', error)
      channel.close()
    }
  }

  close() {
    for (const channel of this.open.values()) channel.close()
  }
}
