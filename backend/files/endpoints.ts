// What the pages' SDK asks of the file store.
import { randomUUID } from 'node:crypto'
import { open } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { briefly, isDiskFault, onDisk } from '#backend/disk'
import { originOf, readBody, sendJson } from '#backend/http'
import { Pace } from '#backend/pace'
import type { Caller } from '#backend/services'
import type { FileRule, FilesOptions } from './contract'
import { BadUpload, openMultipart } from './multipart'
import { type Details, type FileRow, type FileStore, isSafeName, TooBig, toStoredFile } from './store'
import { headersOf, typeOf } from './types'

const MB = 1024 ** 2
/** No file is larger: pages send at most 50 MB. */
const MAX_BYTES = 100 * MB
/** An answer may get lost: who asks again so soon hears that his file is there. ms */
const ASKS_AGAIN = 10 * 60_000
/** Megabytes of one person, who could fill the disk of everybody: 4 GB at once, then a file of 15 MB every minute. */
const room = new Pace(4000, 4000)

class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}
const missing = () => new Refusal(404, 'Not found.')
const denied = () => new Refusal(403, 'Permission denied.')
/** Not for ever: the SDK calls it a quota, tries no more for now, and pages keep what waits. */
const later = (why: string) => new Refusal(402, why)

/**
 * Of what a page sends, just these fields and `metadata` are taken over, so it cannot name another
 * `sender` or `sha256` for its file.
 */
const texts = ['contentType', 'contentDisposition', 'contentEncoding', 'contentLanguage', 'cacheControl'] as const

/** Takes over what a page says about a file; null removes. */
function describe(about: Record<string, unknown>, before: Details = {}): Details {
  const details: Details = { ...before }
  for (const key of texts) {
    const value = about[key]
    if (value === null) delete details[key]
    else if (typeof value === 'string') details[key] = value
  }
  if (about.metadata && typeof about.metadata === 'object') {
    // Keys that are not mentioned stay. From { ten: 'a', loai: 'b' } and a change { ten: null, so:
    // 5 } come { loai: 'b', so: '5' }: null removes, and every other value becomes text.
    const own = Object.entries({ ...before.metadata, ...about.metadata })
    details.metadata = Object.fromEntries(own.filter(([, value]) => value !== null).map(([key, v]) => [key, String(v)]))
  }
  return details
}

/**
 * What the SDK reads as metadata. Numbers go out as strings, and `sender` and `sha256` are set to
 * undefined after the spread so that JSON leaves them out: who sent a file stays with the server.
 */
const resource = (row: FileRow, bucket: string) => ({
  ...row.details,
  sender: undefined,
  sha256: undefined,
  contentType: typeOf(row.details.contentType),
  name: row.name,
  bucket,
  generation: String(row.generation),
  metageneration: String(row.revision),
  timeCreated: new Date(row.created).toISOString(),
  updated: new Date(row.updated).toISOString(),
  storageClass: 'STANDARD',
  size: String(row.size),
  md5Hash: row.md5,
  downloadTokens: row.token,
})

async function send(store: FileStore, row: FileRow, request: IncomingMessage, response: ServerResponse) {
  const { contentType, contentDisposition, contentEncoding, cacheControl } = row.details
  const etag = `"${row.md5}"`
  const saved = /^\s*attachment/i.test(contentDisposition ?? '') ? 'attachment' : 'inline'
  // Header values must not hold line breaks or characters beyond Latin-1, or writeHead throws;
  // texts that pages have set are cut down to printable ASCII.
  const printable = (text: string) => text.replace(/[^\x20-\x7e]/g, '')
  const headers: Record<string, string | number> = {
    ...headersOf(contentType),
    'content-disposition': `${saved}; filename*=utf-8''${encodeURIComponent(row.name.split('/').pop()!)}`,
    'cache-control': printable(cacheControl ?? 'private, max-age=0'),
    'accept-ranges': 'bytes',
    etag,
  }
  if (contentEncoding) headers['content-encoding'] = printable(contentEncoding)
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304, headers).end()
    return
  }
  // Of 20 bytes, `bytes=2-4` gives 2 to 4, `bytes=5-` gives 5 to 19, and `bytes=-5` the last five,
  // 15 to 19. Several ranges at once do not match, and the whole file goes out with 200.
  const range = /^bytes=(\d*)-(\d*)$/.exec(request.headers.range ?? '')
  let [start, end] = [0, row.size - 1]
  if (range && (range[1] || range[2]) && row.size) {
    if (range[1]) [start, end] = [Number(range[1]), range[2] ? Math.min(Number(range[2]), end) : end]
    else start = Math.max(0, row.size - Number(range[2]))
    // `bytes=30-` of 20 bytes begins behind the end at 19, and so does `bytes=-0`, which starts at
    // 20.
    if (start > end) {
      response.writeHead(416, { 'content-range': `bytes */${row.size}` }).end()
      return
    }
    headers['content-range'] = `bytes ${start}-${end}/${row.size}`
  }
  headers['content-length'] = end - start + 1
  // Opened before the head is written: if that fails, the handler can still send a proper error.
  const file = await open(store.pathOf(row))
  response.writeHead(headers['content-range'] ? 206 : 200, headers)
  // No stream takes over the file here, so it must be closed by hand. An empty file may not reach
  // the stream below, which refuses an end of -1.
  if (request.method === 'HEAD' || !row.size) {
    await file.close()
    response.end()
    return
  }
  await pipeline(file.createReadStream({ start, end }), response).catch(() => response.destroy()) // the page went away
}

export function fileEndpoints(store: FileStore, { verify, rules, get, find, mayOf }: FilesOptions) {
  /** Requests that are writing to an upload: a page that lost its connection comes back before we notice. */
  const writing = new Map<string, { request: IncomingMessage; done: Promise<unknown> }>()

  function callerOf(request: IncomingMessage) {
    const { authorization } = request.headers
    // Nobody signed in is no error here, since the rules decide on a null caller; a sign-in that
    // verify refuses is one, and gives 401 rather than 403.
    if (!authorization) return null
    const caller = verify(authorization)
    if (!caller) throw new Refusal(401, 'The sign-in is no longer valid.')
    return caller
  }

  /** Takes in what somebody sends; answers the size of the whole. */
  async function receive(
    id: string,
    caller: Caller | null,
    source: Parameters<FileStore['receive']>[1],
    offset: number,
    limit = MAX_BYTES,
  ) {
    const sender = caller?.uid ?? ''
    if (!room.has(sender, 0)) throw later('Too many files at once.')
    try {
      return await store.receive(id, source, offset, limit)
    } catch (error) {
      if (isDiskFault(error)) await store.discard(id) // it takes the room that is left
      throw error
    } finally {
      // Only bytes beyond the offset count: who goes on at 1 MB and reaches 3 MB spends 2. The
      // amount is known only afterwards, so `has` was asked with 0 before.
      room.spend(sender, Math.max(0, (await store.received(id)) - offset) / MB) // also of what broke off
    }
  }

  const folderOf = (name: string): string | undefined =>
    Object.keys(rules)
      .filter((folder) => name === folder || name.startsWith(`${folder}/`))
      .sort((a, b) => b.length - a.length)[0]

  /** Fails unless the caller may; answers the rule that said so. */
  function check(way: 'read' | 'write', name: string, caller: Caller | null, next: { type: string } | null = null) {
    if (!isSafeName(name)) throw denied()
    const folder = folderOf(name)
    const rule = folder === undefined ? undefined : rules[folder]
    // With the rule `iso`, the name `iso/d1/a.pdf` gives ['d1', 'a.pdf']; the one added to the
    // length skips the slash. The folder itself, as a list may ask for it, gives no parts.
    const rest = name === folder ? [] : name.slice((folder?.length ?? 0) + 1).split('/')
    const row = store.find(name)
    const may = mayOf(caller, way === 'read')
    if (!rule?.[way]({ caller, may, rest, file: row && toStoredFile(row), next, get, find })) throw denied()
    return rule
  }

  /** The file as this person has just stored it. */
  function justStored(name: string, caller: Caller | null) {
    const row = caller && store.find(name)
    return row && row.details.sender === caller.uid && row.created > Date.now() - ASKS_AGAIN ? row : undefined
  }

  async function uploadWhole(request: IncomingMessage, name: string) {
    const caller = callerOf(request)
    const { about, content } = await openMultipart(request)
    const details = { ...describe(about), ...(caller && { sender: caller.uid }) }
    // Asked again when the bytes are here: meanwhile somebody may have stored a file that is never written over.
    const mayWrite = () => check('write', name, caller, { type: typeOf(details.contentType) })
    let rule: Partial<FileRule>
    let same: FileRow | undefined
    try {
      rule = mayWrite()
    } catch (error) {
      // Refused, perhaps because the file is there already. If this person stored it within the
      // last ten minutes, the bytes are still taken in, but no more than it has, and compared
      // below.
      same = justStored(name, caller)
      if (!same) throw error
      rule = { limit: same.size }
    }
    const id = randomUUID()
    try {
      await receive(id, caller, content, 0, rule.limit)
      // Same digest: the first answer got lost, and the file that is there is the answer. Other
      // bytes go on to `keep`, which gets mayWrite along and so meets the refusal again.
      if (same && (await store.digestOf(id)) === same.details.sha256) return same
      if (rule.jpeg && !(await store.isJpeg(id))) throw denied()
      return await store.keep(id, name, details, mayWrite)
    } finally {
      await store.discard(id)
    }
  }

  async function startUpload(request: IncomingMessage, response: ServerResponse, name: string, url: URL) {
    const caller = callerOf(request)
    const about = JSON.parse((await readBody(request)).toString() || '{}') as Record<string, unknown>
    const details = describe({ contentType: request.headers['x-goog-upload-header-content-type'], ...about })
    const rule = check('write', name, caller, { type: typeOf(details.contentType) })
    // A missing header gives NaN, which is larger than nothing; the limit is then held when the
    // bytes come in.
    if (Number(request.headers['x-goog-upload-header-content-length']) > (rule.limit ?? MAX_BYTES)) throw denied()
    const address = new URL(url.pathname, originOf(request))
    address.searchParams.set('name', name)
    // The sender is written into the upload now; the name in the address lets continueUpload find
    // the stored file once the upload itself is forgotten.
    address.searchParams.set('upload_id', store.begin(name, { ...details, ...(caller && { sender: caller.uid }) }))
    response.setHeader('x-goog-upload-url', address.href)
    response.setHeader('x-goog-upload-status', 'active')
    sendJson(response, 200, {})
  }

  async function continueUpload(request: IncomingMessage, response: ServerResponse, id: string, url: URL) {
    const bucket = url.pathname.split('/')[3]!
    // The answer got lost, perhaps with the server that gave it: the file bears the upload's id.
    const stored = justStored(url.searchParams.get('name') ?? '', callerOf(request))
    // The id must match as well: a file of that name from another upload of the same person is not
    // this one's result.
    if (stored?.id === id) return tellStored(response, stored, bucket)
    const upload = store.upload(id)
    if (!upload) throw missing()
    const commands = String(request.headers['x-goog-upload-command']).split(/,\s*/)
    const before = writing.get(id)
    // Two requests must not write to one upload. The older is broken off and waited for, failure
    // or not, so that the size asked below no longer changes.
    before?.request.destroy()
    await before?.done.catch(() => {})

    if (commands.includes('cancel')) {
      store.forget(id)
      await store.discard(id)
      response.setHeader('x-goog-upload-status', 'cancelled')
      sendJson(response, 200, {})
      return
    }
    const caller = callerOf(request)
    const mayWrite = () => check('write', upload.name, caller, { type: typeOf(upload.details.contentType) })
    let size = await store.received(id)
    if (commands.includes('upload')) {
      const offset = Number(request.headers['x-goog-upload-offset'] ?? 0)
      // Bytes may be sent again from before the end, but no gap may arise. Written with a negation
      // so that NaN from a broken header is refused, too.
      if (!(offset <= size)) throw new Refusal(400, `Only ${size} bytes have arrived.`)
      // Without destroyOnReturn: false, stopping in the middle, as for a file that is too large,
      // would destroy the request and with it the way to answer.
      const done = receive(id, caller, request.iterator({ destroyOnReturn: false }), offset, mayWrite().limit)
      writing.set(id, { request, done })
      try {
        size = await done
      } finally {
        // A later request may have put itself here meanwhile; its entry must stay.
        if (writing.get(id)?.request === request) writing.delete(id)
      }
    }
    response.setHeader('x-goog-upload-size-received', size)
    if (!commands.includes('finalize')) {
      response.setHeader('x-goog-upload-status', 'active')
      sendJson(response, 200, {})
      return
    }
    // A file of no bytes: an empty source is taken in, so that `keep` has something to work on
    // under this id.
    if (!size) await store.receive(id, [], 0, 0)
    // Each call of mayWrite asks the rules anew, with the file that is there now, so an upload
    // begun earlier can still be refused here.
    if (mayWrite().jpeg && !(await store.isJpeg(id))) throw denied()
    const row = await store.keep(id, upload.name, upload.details, mayWrite)
    // Only after `keep`: if that throws, the page can still finalize this upload again.
    store.forget(id)
    tellStored(response, row, bucket)
  }
  function tellStored(response: ServerResponse, row: FileRow, bucket: string) {
    response.setHeader('x-goog-upload-size-received', row.size)
    response.setHeader('x-goog-upload-status', 'final')
    sendJson(response, 200, resource(row, bucket))
  }

  function list(caller: Caller | null, bucket: string, query: URLSearchParams) {
    const folder = (query.get('prefix') ?? '').replace(/\/$/, '')
    check('read', folder, caller)
    const prefix = `${folder}/` // else it would name the neighbours, too: `a` those of `ab`
    const delimiter = query.get('delimiter')
    const entries = new Set<string>() // a folder ends with the delimiter
    for (const { name } of store.below(prefix)) {
      // Searched behind the prefix: below `scans/suppliers/`, the file `scans/suppliers/ncc
      // 1/a.txt` gives `scans/suppliers/ncc 1/`, and the set holds that folder once. Without a
      // delimiter, full names stay.
      const cut = delimiter ? name.indexOf(delimiter, prefix.length) : -1
      entries.add(cut < 0 ? name : name.slice(0, cut + 1))
    }
    const after = query.get('pageToken') ?? ''
    // The token is the last entry of the page before, so the names must come in ascending order.
    // Of a, b, c with maxResults 2, the first page ends with token b and the next holds c.
    const left = [...entries].filter((entry) => entry > after)
    const page = left.slice(0, Number(query.get('maxResults')) || 1000)
    return {
      prefixes: page.filter((entry) => entry.endsWith('/')),
      items: page.filter((entry) => !entry.endsWith('/')).map((name) => ({ name, bucket })),
      ...(left.length > page.length && { nextPageToken: page.at(-1) }),
    }
  }

  async function answer(request: IncomingMessage, response: ServerResponse, url: URL) {
    // `/v0/b/suite/o/scans%2Fa` splits at its slashes into an empty part, v0, b, suite, o and
    // `scans%2Fa`; those within a name are encoded, so it stays one part.
    const [, , , bucket = '', , object] = url.pathname.split('/')
    const query = url.searchParams
    const { method } = request
    if (object === undefined) {
      if (method === 'GET') return sendJson(response, 200, list(callerOf(request), bucket, query))
      if (method !== 'POST') throw new Refusal(405, 'Not possible.')
      const upload = query.get('upload_id')
      if (upload) return continueUpload(request, response, upload, url)
      const name = query.get('name') ?? ''
      if (request.headers['x-goog-upload-protocol'] === 'resumable') return startUpload(request, response, name, url)
      return sendJson(response, 200, resource(await uploadWhole(request, name), bucket))
    }

    const name = decodeURIComponent(object)
    if (method === 'GET' || method === 'HEAD') {
      const row = store.find(name)
      const token = query.get('token')
      // A download address opens its file for everybody who was given it, unless it shows a person.
      const personal = rules[folderOf(name) ?? '']?.personal
      // Checked before the file is missed, so who may not read hears 403 whether or not it exists.
      if (personal || !token || token !== row?.token) check('read', name, callerOf(request))
      if (!row) throw missing()
      return query.get('alt') === 'media'
        ? send(store, row, request, response)
        : sendJson(response, 200, resource(row, bucket))
    }
    if (method === 'PATCH') {
      const about = JSON.parse((await readBody(request)).toString()) as Record<string, unknown>
      const caller = callerOf(request)
      const row = store.find(name)
      check('write', name, caller, { type: typeOf(describe(about, row?.details).contentType) })
      if (!row) throw missing()
      const changed = store.change(row, describe(about, row.details))
      await onDisk()
      return sendJson(response, 200, resource(changed, bucket))
    }
    if (method !== 'DELETE') throw new Refusal(405, 'Not possible.')
    check('write', name, callerOf(request))
    if (!(await store.remove(name))) throw missing()
    response.writeHead(204).end()
  }

  return async (request: IncomingMessage, response: ServerResponse, url: URL) => {
    if (!/^\/v0\/b\/[^/]+\/o(\/|$)/.test(url.pathname)) return false
    try {
      await answer(request, response, url)
    } catch (thrown) {
      // Too late for an error answer: it has begun, or the page is gone, as when continueUpload
      // breaks off an older request.
      if (response.headersSent || (request.destroyed && !request.complete)) {
        response.destroy()
        return true
      }
      const isFull = isDiskFault(thrown) && request.method !== 'GET'
      const error = isFull ? later('The disk is full.') : thrown
      // Broken JSON throws SyntaxError and a bad %-escape URIError, both the sender's mistake.
      // What is unknown gets a text that tells nothing of the cause; the log has it.
      const [status, message] =
        error instanceof Refusal
          ? [error.status, error.message]
          : error instanceof TooBig
            ? [403, error.message]
            : error instanceof BadUpload || error instanceof SyntaxError || error instanceof URIError
              ? [400, error.message]
              : [500, 'The file store failed.']
      if (isFull || status === 500) console.error('files', briefly(thrown))
      // Who is answered while still sending may see a broken connection in place of the answer.
      // (Whoever read so far may still be waiting for 'readable', which keeps the rest from flowing.)
      request.removeAllListeners('readable').resume()
      // Where the request has ended already, neither event may come again, and waiting would hang.
      if (!request.readableEnded && !request.destroyed)
        await new Promise((done) => request.once('end', done).once('close', done))
      sendJson(response, status, { error: { code: status, message } })
    }
    return true
  }
}
