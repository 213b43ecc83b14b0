// A back end for tests: in memory, in the test's own process, with the pages' SDK connected and signed in.
import { setTimeout as pause } from 'node:timers/promises'
import { signInWithEmailAndPassword, signOut } from 'firebase/auth'
import { vi } from 'vitest'
import { type CatalogName, catalogNames } from '#records/catalogs'
import { type FollowedName, followedNames } from '#records/followed-names'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { auth, connect } from '#utils/server/backend'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { keptCollection } from '#utils/lists/kept-collection'
import { db, enableNetwork, setLogLevel, waitForPendingWrites } from '#utils/db'
import { Permissions } from '#utils/account/permissions'
import { sentToSign } from './outside/signing-contract'
import { rightsIn } from './rules/kept-rights'
import { startBackend } from './server'
import type { Backend } from './services'
import { forgetPlots } from './eudr/trace/plots'

export interface Person extends Personnel {
  uid?: string
  claims?: Record<string, unknown>
}

const password = 'a test password'
let started: Promise<Backend> | undefined
/** Of the tests so far; while the back end is emptied for the next one, it is that of none. */
let turn = 0
let emptied = false

/** A test that failed in the middle may leave a write without an answer: every later one would wait for it, each for minutes. */
async function tooLong() {
  await pause(30_000, undefined, { ref: false })
  throw new Error('A write of an earlier test has no answer')
}

/**
 * Gives the test an empty back end with these documents, by path. The caller is an administrator called "tester", or
 * who `as` says; with `as: null` nobody is signed in. Pages know at once what he may do by these documents; after a change
 * `Permissions.loadRights()` tells them. It starts once per worker, and each call empties it.
 */
export async function withBackend(documents: Record<string, object> = {}, { as }: { as?: Person | null } = {}) {
  started ??= start()
  const backend = await started
  globalThis.XMLHttpRequest = Request as unknown as typeof XMLHttpRequest // each screen test file brings its own window
  await Promise.race([waitForPendingWrites(db), tooLong()])
  await backend.settled()

  const { uid = 'tester', claims = {}, ...person } = as ?? {}
  const email = `${uid}@test.example`
  turn++
  emptied = true
  await backend.clear()
  forgetPlots()
  // Kept for the life of a page.
  await Promise.all(catalogNames.map((name) => CatalogCache.forget(name)))
  await Promise.all(followedNames.map((name) => keptCollection(name).forget()))
  const record = { role: 'admin', name: uid, username: uid, email, status: 'active', ...person }
  const paths = Object.entries(as === null ? documents : { [`${PERSONNEL}/${uid}`]: record, ...documents })
  backend.documents.commit(paths.map(([path, data]) => ({ set: path, data: plain(data) as object })))
  if (as === null) await signOut(auth)
  else {
    await backend.identity.createUser({ uid, email, password, claims })
    await signInWithEmailAndPassword(auth, email, password)
  }
  Permissions.take(as === null ? [] : rightsIn(backend.store, uid))
  emptied = false
  // An auditor of an earlier file may have closed the page for writing.
  if (person.role !== 'auditor') Object.assign(globalThis, { __RO_ACTIVE__: false })
  return backend
}

/** A new browser's key-value store, until `vi.unstubAllGlobals()`. */
export function emptyDevice() {
  const device = {
    getItem(key: string) {
      return (this as Record<string, unknown>)[key] ?? null
    },
    setItem(key: string, value: string) {
      Object.assign(this, { [key]: value })
    },
    removeItem(key: string) {
      delete (this as Record<string, unknown>)[key]
    },
  }
  const localStorage = Object.create(device) as Record<string, string>
  vi.stubGlobal('localStorage', localStorage)
  return localStorage
}

/** What the device holds of a collection is left as it is: the page alone is another one. */
export async function openAgain(name: FollowedName | CatalogName) {
  await pause(1) // it writes at once, but not in the same moment
  const held = Object.entries(localStorage)
  await keptCollection(name).forget()
  for (const [key, text] of held) localStorage.setItem(key, text as string)
}

/** No transaction or count gets through, until `vi.unstubAllGlobals()` and `vi.restoreAllMocks()`. */
export function cutNetwork() {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  vi.stubGlobal(
    'XMLHttpRequest',
    class {
      readyState = 0
      status = 0
      onreadystatechange?: () => void
      open() {}
      setRequestHeader() {}
      abort() {}
      getResponseHeader = () => null
      send() {
        this.readyState = 4
        setTimeout(() => this.onreadystatechange?.())
      }
    },
  )
}

/** Ends what `cutNetwork` and `disableNetwork` have begun, and the page hears it. */
export async function networkReturns() {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  await enableNetwork(db)
  dispatchEvent(new Event('online'))
}

async function start() {
  const backend = await startBackend({
    identity: { cheapHash: true },
    packed: false, // the windows of screen tests close in the middle of a stream
  })
  setLogLevel('silent') // what a test refuses or repeats on purpose would fill the screen
  connect(backend.url)
  return backend
}

/** Times of the SDK become dates. */
function plain(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(plain)
  if (!value || typeof value !== 'object') return value
  if ('toDate' in value) return (value as { toDate: () => Date }).toDate()
  if (Object.getPrototypeOf(value) !== Object.prototype) return value
  return Object.fromEntries(Object.entries(value).map(([key, one]) => [key, plain(one)]))
}

/** What the SDK's transactions and counts need of a browser's request, on top of `fetch`. */
class Request {
  readyState = 0
  status = 0
  statusText = ''
  responseText = ''
  response: unknown = ''
  responseType = ''
  timeout = 0
  withCredentials = false
  onreadystatechange?: () => void
  private method = 'GET'
  private url = ''
  private headers: Record<string, string> = {}
  private received = new Headers()
  private readonly control = new AbortController()

  open(method: string, url: string) {
    Object.assign(this, { method, url, readyState: 1 })
  }
  setRequestHeader(name: string, value: string) {
    this.headers[name] = value
  }
  getResponseHeader(name: string) {
    return this.received.get(name)
  }
  getAllResponseHeaders() {
    return [...this.received].map(([name, value]) => `${name}: ${value}\r\n`).join('')
  }
  abort() {
    this.control.abort()
  }
  send(body?: string) {
    const { method, url, headers, control } = this
    const own = turn
    void fetch(url, { method, headers, body, signal: control.signal })
      .then(async (response) => {
        this.received = response.headers
        this.responseText = await response.text()
        this.status = response.status
        // A transaction that an earlier test left running: when its person is gone, the SDK stops for all later tests. It has
        // to end all the same, for others may wait for it.
        if (response.status === 401 && (emptied || own !== turn)) {
          this.status = 403
          this.responseText = JSON.stringify({ error: { status: 'PERMISSION_DENIED', message: 'of an earlier test' } })
        }
        this.response = this.responseText
      })
      .catch(() => {}) // no network, or the window closes in the middle of the answer
      .then(() => this.done())
  }
  private done() {
    this.readyState = 4
    this.onreadystatechange?.()
  }
}

let jobs = 0
/** As if the signing service had signed the stored `file` for this person and step; its copy lies where a page puts it. */
export async function signFor({ documents, files }: Backend, uid: string, purpose: string, file?: string, copy = '') {
  const jobId = `job${++jobs}`
  const [, id] = /\/(\S+) /.exec(purpose) ?? []
  const name = copy || `iso/${id}/${jobId}.pdf`
  const { sha256 } = await files.put(name, `%PDF ${jobId}`, 'application/pdf', { by: uid })
  documents.set(sentToSign(jobId), { uid, purpose, ...(file && { file }), at: new Date(), copy: sha256 })
  return { jobId, pdfPath: name, pdfUrl: files.url(name)! }
}

/** What came of each write, one after the other: "ok", the words of the refusal, or "refused". */
export async function outcomes(writes: Record<string, () => Promise<unknown>>) {
  const found: Record<string, string> = {}
  for (const [name, write] of Object.entries(writes))
    found[name] = await write().then(
      () => 'ok',
      ({ message }: Error) => (message.startsWith('Missing') ? 'refused' : message),
    )
  return found
}
