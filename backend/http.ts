// Reading requests and answering them, for all services.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { TLSSocket } from 'node:tls'
import { pipeline } from 'node:stream/promises'
import { setImmediate as breathe } from 'node:timers/promises'
import { createGzip, gzip } from 'node:zlib'

export class TooLarge extends Error {}

/** Who has one address of the newer kind has billions: the first half of it says whose they are. */
function ownerOf(address: string) {
  const plain = address.replace(/^::ffff:(?=\d+\.)/, '')
  if (!plain.includes(':')) return plain
  const [start = [], end] = plain.split('::', 2).map((part) => part.split(':').filter(Boolean))
  const zeros = end ? Array<string>(Math.max(0, 8 - start.length - end.length)).fill('0') : []
  return [...start, ...zeros, ...(end ?? [])].slice(0, 4).join(':')
}

/** The address that a request comes from. Only a proxy on this machine is believed when it names another one. */
export function senderOf({ socket, headers }: IncomingMessage): string {
  const address = socket.remoteAddress ?? ''
  const [named] = String(headers['x-forwarded-for'] ?? '')
    .split(',')
    .slice(-1)
  return ownerOf(named?.trim() && /^(::ffff:)?127\.|^::1$/.test(address) ? named.trim() : address)
}

/** Scheme, name and port by which the page reached the server: behind a proxy, the proxy's own. */
export function originOf({ socket, headers }: IncomingMessage): string {
  const secure = (socket as TLSSocket).encrypted || headers['x-forwarded-proto'] === 'https'
  return `${secure ? 'https' : 'http'}://${headers.host}`
}

/** Milliseconds for a body, and for each of its bytes at most: a network of 10 kB/s is slow, what takes longer only waits. */
const BODY_MS = 30_000
const MS_PER_BYTE = 0.1
/** Bytes above the limit that are taken in and forgotten. */
const MAX_UNREAD_BYTES = 64 << 20

/** Bytes of bodies that have not come to their end, by sender: a thousand slow ones would fill the memory. */
const arriving = new Map<string, number>()
const MOST_ARRIVING = 256 << 20

/** The whole body; fails with `TooLarge` above the limit (bytes). For files use the stream itself. */
export async function readBody(request: IncomingMessage, limit = 1 << 20): Promise<Buffer> {
  const chunks: Buffer[] = []
  const sender = senderOf(request)
  let size = 0
  let kept = 0
  const keep = (bytes: number) => {
    kept += bytes
    const all = (arriving.get(sender) ?? 0) + bytes
    if (all) arriving.set(sender, all)
    else arriving.delete(sender)
    if (bytes > 0 && all > MOST_ARRIVING) throw new TooLarge('Too much at once')
  }
  const late = setTimeout(() => request.destroy(), BODY_MS + limit * MS_PER_BYTE).unref()
  try {
    // The request stays open on a failure, so that it can still be answered.
    for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      if ((size += chunk.length) <= limit) {
        keep(chunk.length)
        chunks.push(chunk)
      }
      // Who is answered while still sending may see a broken connection in place of the answer.
      else if (size > limit + MAX_UNREAD_BYTES) break
      else {
        keep(-kept)
        chunks.length = 0
      }
    }
    if (size > limit) throw new TooLarge(`More than ${limit} bytes`)
    return Buffer.concat(chunks)
  } finally {
    clearTimeout(late)
    keep(-kept)
  }
}

/** Values of one request, with the lists and groups around them. To read 25 MB that hold nothing else takes seconds. */
const MOST_VALUES = 600_000
const [QUOTE, BACKSLASH, ...BEGINS] = Buffer.from('"\\,{[')

/** What somebody sent. Papers and pictures are long, too, but one value each. Fails with `SyntaxError`, or `TooLarge`. */
export function readJson(text: string, most = MOST_VALUES): unknown {
  let values = 0
  let isQuoted = false
  for (let at = 0; text.length > most && at < text.length; at++) {
    const sign = text.charCodeAt(at)
    if (sign === BACKSLASH) at++
    else if (sign === QUOTE) {
      const end = isQuoted ? -1 : text.indexOf('"', at + 1)
      if (end > 0 && text.charCodeAt(end - 1) !== BACKSLASH) at = end
      else isQuoted = !isQuoted
    } else if (!isQuoted && BEGINS.includes(sign) && ++values > most) throw new TooLarge(`More than ${most} values`)
  }
  return JSON.parse(text)
}

/** Bytes from which compressing is quicker than a slow network. */
const COMPRESSED_FROM = 50_000

/** A line for each entry of a list: pages take them in one by one, and a few days of measurements are megabytes. */
const inLines = (list: readonly unknown[]) => `[${list.map((one) => JSON.stringify(one) ?? 'null').join(',\n')}]`

export function sendJson(response: ServerResponse, status: number, value: unknown) {
  const body = Buffer.from(Array.isArray(value) ? inLines(value) : JSON.stringify(value))
  const send = (bytes: Buffer) => {
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'content-length': bytes.length })
    response.end(bytes)
  }
  if (body.length < COMPRESSED_FROM || !/\bgzip\b/.test(String(response.req.headers['accept-encoding'] ?? '')))
    return send(body)
  gzip(body, { level: 1 }, (error, packed) => {
    if (!error) response.setHeader('content-encoding', 'gzip')
    send(error ? body : packed)
  })
}

/** Milliseconds after which others have their turn while a long answer is written. */
const TURN_MS = 10

/** Milliseconds without a byte taken in, after which a long list is not kept any more. */
const SILENCE_MS = 60_000

/** Entries that are sent in one piece. */
export const SHORT = 10
/** A list whose entries are made one by one while it is sent. */
export class LongList<Row = unknown> {
  constructor(
    private readonly rows: readonly Row[],
    private readonly entryOf: (row: Row) => unknown,
  ) {}

  *[Symbol.iterator]() {
    for (const row of this.rows) yield this.entryOf(row)
  }
}

/** A long list as JSON, a line for each entry: it is written bit by bit, and no faster than the network takes it in. */
export async function sendList(response: ServerResponse, list: Iterable<unknown>) {
  response.setTimeout(SILENCE_MS, () => response.destroy())
  const isPacked = /\bgzip\b/.test(String(response.req.headers['accept-encoding'] ?? ''))
  async function* parts() {
    let text = '['
    let since = performance.now()
    let isFirst = true
    for (const one of list) {
      text += `${isFirst ? '' : ',\n'}${JSON.stringify(one)}`
      isFirst = false
      if (performance.now() - since < TURN_MS) continue
      yield text
      text = ''
      await breathe()
      since = performance.now()
    }
    yield `${text}]`
  }
  response.writeHead(200, {
    'content-type': 'application/json; charset=utf-8',
    ...(isPacked && { 'content-encoding': 'gzip' }),
  })
  // Who goes away meanwhile misses nothing.
  await (isPacked ? pipeline(parts, createGzip({ level: 1 }), response) : pipeline(parts, response)).catch(() => {})
}
