// The embedded back end: all services behind one port of this machine.
import type { Find, Get } from '#backend/documents/typed'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { finishRestore } from './copies/restore'
import { openToRead, refuseLost } from './copies/reading'
import { briefly, keepReserve, stopWriting, takeReserve } from './disk'
import { Admin } from './documents/admin'
import { serveDocuments } from './documents/http'
import { openStore, type StoreOptions } from './documents/store'
import { type Access, Documents } from './documents/streams'
import { openFiles } from './files/index'
import { openFunctions } from './functions/index'
import { sendJson, TooLarge } from './http'
import { type Identity, openIdentity, type IdentityOptions } from './identity/index'
import { startJobs } from './jobs/index'
import { openLive } from './live/index'
import { followStandings, takeOverLeaders } from './nhansu/jobs/leaders'
import { LOST_NUMBERS } from '#records/lost-numbers'
import { directionsService } from './outside/directions'
import { sendPasswordLetter } from './outside/mail'
import { takeOverCredentials } from './outside/signing'
import { BEGINNING, knowCompany } from './outside/stand-ins'
import { servePages, tellPages } from './pages'
import { fileRules } from './rules/files'
import { isKnown } from './rules/gate'
import { rightsHeldBy, watchRights } from './rules/kept-rights'
import type { Ask } from './rules/index'
import { openRules } from './rules/judge'
import { liveRules } from './rules/live'
import { passwordChosen } from './seed/index'
import type { Backend, Service } from './services'
import { Threads } from './threads/index'
import { hasRight, type MayOf } from '#utils/account/rights'

export interface BackendOptions {
  /** Absent: any free one. */
  port?: number
  /** The address to listen on, as `0.0.0.0` for all of this machine's; absent: only this machine reaches it. */
  host?: string
  /** Absent: everything in memory. */
  dataDir?: string
  /** Nothing can be stored, and this folder is read in place of `dataDir`: the same one, or a copy. */
  reading?: string
  /** The folder of the built pages, or what serves them in development. */
  pages?: string | Service
  /** Whether timed jobs run by themselves. */
  timers?: boolean
  identity?: Partial<IdentityOptions>
  documents?: StoreOptions
  /** Whether documents go out compressed. */
  packed?: boolean
}

/** The address that a request names, or null if it is none. */
function addressOf({ url = '/' }: IncomingMessage): URL | null {
  try {
    const address = new URL(url.startsWith('/') ? `http://localhost${url}` : url)
    return decodeURIComponent(address.pathname).includes('\0') ? null : address
  } catch {
    return null
  }
}

export async function startBackend(options: BackendOptions = {}): Promise<Backend> {
  const { port = 0, host = '127.0.0.1', dataDir, reading, pages, packed = true } = options
  const timers = options.timers ?? (!!dataDir && !reading)
  if (dataDir && !reading) {
    mkdirSync(dataDir, { recursive: true })
    takeReserve(dataDir)
    finishRestore(dataDir)
  }
  const refuseOthers = dataDir && !reading ? refuseLost(dataDir) : undefined
  const folder = (reading ? openToRead(reading) : dataDir) ?? mkdtempSync(join(tmpdir(), 'backend-'))
  const file = (name: string) => (dataDir ? join(folder, name) : ':memory:')

  const indexFile = dataDir && !reading ? join(dataDir, 'indexes.json') : undefined
  const store = openStore(file('documents.db'), { indexFile, ...options.documents })
  const documents = new Admin(store)
  try {
    refuseOthers?.(!!documents.get(BEGINNING))
  } catch (error) {
    store.close()
    throw error
  }
  const threads = dataDir ? new Threads(file('documents.db'), (wanted) => store.makeIndex(wanted)) : null
  takeOverCredentials({ documents })
  knowCompany({ documents })
  const get = ((path) => documents.get(path)) as Get
  const identity: Identity = openIdentity({
    file: file('identity.db'),
    onMail: (mail) => sendPasswordLetter(backend, mail),
    onPassword(uid, isShared) {
      // Whoever knows it, or knew the one before, may have named an address of his own.
      const recovery = `accountRecovery/${uid}`
      if (isShared && documents.get(recovery)) documents.delete(recovery)
      followStandings(backend, [uid])
      if (!reading) passwordChosen(backend, uid).catch((error: unknown) => console.warn('[first password]', error))
    },
    ...options.identity,
  })
  watchRights(store, identity)
  if (!reading) takeOverLeaders({ store, documents, identity })
  const { verify } = identity
  const mayOf: MayOf = (caller, reading) => (right) => hasRight(rightsHeldBy(store, caller), right, reading)
  const find = ((collection, ...where) =>
    documents.list(collection, { where: [where] }).map(({ id, data }) => ({ ...data, id }))) as Find
  const common = { verify, get, find, mayOf }
  const files = openFiles({ folder: join(folder, 'files'), file: file('files.db'), rules: fileRules, ...common })
  const live = openLive({ file: file('live.db'), rules: liveRules, ...common })
  /** An address in a record: pages write theirs without the server's name, and under another one something else may be shown. */
  const fileOf: Ask['file'] = (url) =>
    ['/v0/', `${backend.url}/`].some((own) => String(url).startsWith(own)) ? files.findByUrl(url) : null
  const access: Access = {
    verify,
    judge: await openRules(store, { file: fileOf, fileAt: files.find, live: live.get }),
    isKnown: (caller) => isKnown({ caller, get }),
  }
  /** Of their own: a page's question does not wait for the night's tables. */
  const searching = dataDir ? new Threads(file('documents.db')) : null
  const streams = new Documents(store, access, searching)

  if (reading) stopWriting()
  else if (dataDir) keepReserve(dataDir)

  tellPages({ lostNumbers: documents.list(LOST_NUMBERS).map(({ id }) => id) })
  const services: Service[] = [serveDocuments(streams, packed), live, identity, files, directionsService]

  const server = createServer((request, response) => {
    answer(request, response).catch(() => response.destroy())
  })
  server.requestTimeout = 0 // large files over slow networks
  // A proxy keeps its connections for two minutes. What it sends on one that is just being closed here would fail.
  server.keepAliveTimeout = 150_000
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => socket.destroy())
    try {
      const url = addressOf(request)
      if (url && services.some((service) => service.upgrade?.(request, socket, head, url))) return
    } catch (error) {
      console.error('upgrade:', error)
    }
    socket.destroy()
  })

  async function answer(request: IncomingMessage, response: ServerResponse) {
    try {
      const url = addressOf(request)
      if (!url) {
        response.writeHead(400).end()
        return
      }
      // Open pages ask for it every minute: a copy that was put back has data of another id.
      if (url.pathname === '/version.json') response.setHeader('x-data', store.id).setHeader('x-lost', store.lost)
      for (const service of services) if (await service.handle?.(request, response, url)) return
      sendJson(response, 404, { error: { code: 404, status: 'NOT_FOUND', message: 'Not found' } })
    } catch (error) {
      if (request.destroyed && !request.complete) return // the page has gone
      const tooLarge = error instanceof TooLarge
      if (!tooLarge) console.error(`${request.method} ${request.url?.split('?')[0]}:`, briefly(error))
      if (response.headersSent) response.destroy()
      else if (tooLarge) response.writeHead(413, { connection: 'close' }).end()
      else sendJson(response, 500, { error: { code: 500, status: 'INTERNAL', message: 'Internal error' } })
    }
  }

  const backend = {
    documents,
    store,
    threads,
    identity,
    files,
    live,
    dataDir: dataDir ?? null,
    reading: reading ?? null,
    async clear() {
      store.clear()
      identity.clear()
      live.clear()
      await files.clear()
      streams.refresh()
    },
    async close() {
      let closed: Promise<unknown> | undefined
      const steps = [
        () => jobs.close(),
        () => void (closed = new Promise((done) => server.close(done))),
        ...services.map((service) => () => service.close?.()),
        () => server.closeAllConnections(),
        () => closed,
        () => jobs.settled(),
        () => Promise.all([threads?.close(), searching?.close()]),
        () => store.close(),
        () => folder !== dataDir && rmSync(folder, { recursive: true, force: true }),
      ]
      // A damaged file does not close, and keeps nothing else open.
      const faults: unknown[] = []
      for (const step of steps)
        try {
          await step()
        } catch (error) {
          faults.push(error)
        }
      if (faults.length) throw faults[0]
    },
  } as Backend

  services.push(await openFunctions(backend))
  if (pages) services.push(typeof pages === 'string' ? servePages(pages) : pages)
  const jobs = await startJobs(backend)
  backend.runJob = jobs.runJob
  backend.settled = jobs.settled
  // Last: whatever a page writes is followed.
  await new Promise<void>((done, fail) => {
    server.once('error', fail)
    server.listen(port, host, done)
  })
  backend.port = (server.address() as AddressInfo).port
  backend.url = `http://${/^(0\.0\.0\.0|::)$/.test(host) ? '127.0.0.1' : host}:${backend.port}`
  try {
    if (timers) jobs.begin()
  } catch (error) {
    await backend.close().catch(() => {})
    throw error
  }
  return backend
}
