// The one worker of the whole site; the name is the one under which the SDK looks for push messages.
// Pages that were opened once open again without a network, and in place of others comes the offline page.
// Only pages and scripts are kept here: documents have a cache of their own, one for each account.

import './parts/push-messages'
import { keptMarkup } from './parts/kept-markup'
import { isServerAway } from '#utils/server/gateway'

declare const self: ServiceWorkerGlobalScope

const STORE = 'tovu-api-v1.0.0' // the offline page looks for it
const TIMEOUT_MS = 2000 // then a kept page is better than none
const OFFLINE = '/offline'
const SIGNS = '/fonts/symbols.woff2' // on buttons; one that first appears without a network would be an empty box
const ANY = { ignoreVary: true } // what was kept counts, however it is asked for

/** `/app-x`, `/app-x.html` and `/app-x?tab=lo` are one page. */
const pageOf = ({ pathname }: URL) => pathname.replace(/\.html$/, '').replace(/\/index$/, '/')
const isBuilt = (page: string) => BUILT_FILES.includes(page === '/' ? '/index.html' : `${page}.html`)

/** A page is kept only together with what it starts with. */
async function keep(page: string, response: Response) {
  if (!response.ok) throw new Error(`${page}: ${response.status}`) // it would open in the page's place from then on
  const cache = await caches.open(STORE)
  const markup = await response.text()
  const files = [...markup.matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)].map(([, file]) => file!)
  // The one that is kept has its tabs here. Another build's comes with its own worker, which brings these, too.
  if (!files.every((file) => BUILT_FILES.includes(file)) && (await cache.match(page, ANY)))
    throw new Error(`${page} is of another build`)
  await Promise.all(files.map(async (file) => (await cache.match(file, ANY)) || cache.add(file)))
  await cache.put(page, keptMarkup(markup, response))
}

const reached = (response: Response) => {
  if (isServerAway(response)) throw new Error(String(response.status))
  return response
}

async function openPage(event: FetchEvent, url: URL, fresh: Promise<Response>) {
  const cache = await caches.open(STORE)
  const kept = await cache.match(pageOf(url), ANY)
  if (kept && url.searchParams.get('offline') === 'true') return kept
  try {
    const served = fresh.then(reached)
    const late = new Promise<undefined>((done) => setTimeout(done, TIMEOUT_MS))
    return (await (kept ? Promise.race([served, late]) : served)) ?? kept!
  } catch {
    return kept ?? (await cache.match(OFFLINE, ANY)) ?? Response.error()
  }
}

/** Files under /assets/ carry a hash: under one name there is only one content. Signs and pictures are read again at a new build. */
async function openFile(request: Request) {
  const cache = await caches.open(STORE)
  const kept = await cache.match(request, ANY)
  if (kept) return kept
  const response = await fetch(request)
  if (response.status === 200) cache.put(request, response.clone()).catch(() => {}) // the disk may be full
  return response
}

const isFile = ({ origin, pathname }: URL) => origin === location.origin && /^\/(assets|fonts|images)\//.test(pathname)

self.addEventListener('fetch', (event) => {
  const { request } = event
  const url = new URL(request.url)
  // In development nothing is built, and nothing kept.
  if (request.method !== 'GET' || url.origin !== location.origin || !BUILT_FILES.length) return
  if (request.mode === 'navigate') {
    const fresh = fetch(request)
    const page = pageOf(url)
    const copy = fresh.then((response) => (isBuilt(page) ? keep(page, response.clone()) : undefined))
    event.waitUntil(copy.catch(() => {}))
    event.respondWith(openPage(event, url, fresh))
  } else if (isFile(url)) event.respondWith(openFile(request))
})

const coming = new Map<string, Promise<void>>()
/** What is on its way already is not fetched anew. */
function once(name: string, bring: () => Promise<void>) {
  const one = coming.get(name) ?? bring().finally(() => coming.delete(name))
  coming.set(name, one)
  return one
}
const keepPage = (page: string) =>
  once(page, async () => {
    if (!(await (await caches.open(STORE)).match(page, ANY))) await keep(page, await fetch(page))
  })

/** Pages hold this lock while a person waits for them (`utils/page/idle`); one that is closed holds none. */
const NETWORK = 'line'
async function whenNetworkIsFree() {
  while ((await navigator.locks.query()).held?.some(({ name }) => name === NETWORK))
    await new Promise((done) => setTimeout(done, 500))
}

/** Stands beside a page whose tabs are kept, too. */
const wholeOf = (page: string) => `/whole${page}`
const pathsOf = async (cache: Cache) => (await cache.keys()).map(({ url }) => new URL(url).pathname)

/** All tabs and forms of a page, opened or not: whoever works in a garden or on a shop floor loses the network there. */
async function keepTabs(page: string) {
  const cache = await caches.open(STORE)
  const kept = new Set(await pathsOf(cache))
  let place = 0
  const files = (PAGE_FILES[page] ?? []).map((further) => BUILT_FILES[(place += further)]!)
  const missing = files.filter((file) => !kept.has(file))
  while (missing.length) {
    await whenNetworkIsFree()
    await Promise.all(missing.splice(0, 4).map((file) => cache.add(file)))
  }
}

/** Also what a lost network, or the end of this worker, has interrupted. */
async function keepAllTabs() {
  await whenNetworkIsFree()
  const paths = await pathsOf(await caches.open(STORE))
  for (const path of paths.reverse()) {
    // the page that was opened last comes first
    const [, page] = /^\/whole(\/.*)/.exec(path) ?? []
    if (page && isBuilt(page))
      await once(path, async () => {
        await keepPage(page)
        await keepTabs(page)
      })
  }
}
self.addEventListener('sync', (event) => (event as ExtendableEvent).waitUntil(keepAllTabs()))

/** A page that was there before this worker, and the files that it has loaded; `whole`: also those it has not. */
self.addEventListener('message', (event) => {
  const {
    keep: address,
    files = [],
    whole,
  } = (event.data ?? {}) as { keep?: string; files?: string[]; whole?: boolean }
  const page = address && BUILT_FILES.length ? pageOf(new URL(address)) : ''
  if (!page || !isBuilt(page)) return
  if (whole)
    return event.waitUntil(
      markWhole(page)
        .then(keepAllTabs)
        .catch(() => {}),
    )
  const wanted = files.map((file) => new URL(file)).filter(isFile)
  event.waitUntil(Promise.allSettled([keepPage(page), ...wanted.map((url) => openFile(new Request(url)))]))
})

async function markWhole(page: string) {
  await (await caches.open(STORE)).put(wholeOf(page), new Response())
  // The browser wakes this worker when the network is back.
  await (self.registration as { sync?: { register: (tag: string) => Promise<void> } }).sync
    ?.register('tabs')
    .catch(() => {})
}

/**
 * A new build: the kept pages are read again, with their tabs. Where that fails the former worker stays, with pages and tabs of its
 * own build.
 */
async function renew() {
  const cache = await caches.open(STORE)
  const before = await pathsOf(cache)
  const pages = new Set([
    '/',
    OFFLINE,
    ...before.filter((path) => !/^\/(assets|whole|files|fonts|images)\//.test(path)),
  ])
  for (const page of pages) {
    if (isBuilt(page)) {
      if (before.includes(wholeOf(page))) await keepTabs(page)
      await keep(page, await fetch(page, { cache: 'no-cache' }))
    } else await cache.delete(page)
  }
  for (const path of new Set([SIGNS, ...before.filter((path) => /^\/(fonts|images)\//.test(path))])) {
    const picture = await fetch(path, { cache: 'no-cache' })
    await (picture.ok ? cache.put(path, picture) : cache.delete(path))
  }
}
/** Names the files of the build that is in use here. */
const IN_USE = '/files/in-use'
async function tidy() {
  const cache = await caches.open(STORE)
  // Pages that are open go on loading tabs of the build before.
  const former = (await (await cache.match(IN_USE))?.json()) as string[] | undefined
  for (const path of former ? await pathsOf(cache) : [])
    if (path.startsWith('/assets/') && !BUILT_FILES.includes(path) && !former!.includes(path)) await cache.delete(path)
  await cache.put(IN_USE, new Response(JSON.stringify(BUILT_FILES)))
  await self.clients.claim()
}
self.addEventListener('install', (event) => {
  if (BUILT_FILES.length) event.waitUntil(renew())
  void self.skipWaiting()
})
self.addEventListener('activate', (event) => event.waitUntil(tidy()))
