// The one worker of the whole site; the name is the one under which the SDK looks for push messages.
// Pages that were opened once open again without a network, and in place of others comes the offline page.
// Only pages and scripts are kept here: documents have a cache of their own, one for each account.

import './parts/push-messages'

declare const self: ServiceWorkerGlobalScope

const STORE = 'tovu-api-v1.0.0' // the offline page looks for it
const PATIENCE = 2000 // then a kept page is better than none
const OFFLINE = '/offline'
const ANY = { ignoreVary: true } // what was kept counts, however it is asked for

/** `/app-x`, `/app-x.html` and `/app-x?tab=lo` are one page. */
const pageOf = ({ pathname }: URL) => pathname.replace(/\.html$/, '').replace(/\/index$/, '/')
const isBuilt = (page: string) => BUILT_FILES.includes(page === '/' ? '/index.html' : `${page}.html`)

/** A page is kept only together with what it starts with. */
async function keep(page: string, response: Response) {
  const cache = await caches.open(STORE)
  const markup = await response.text()
  const files = [...markup.matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)].map(([, file]) => file!)
  await Promise.all(files.map(async (file) => (await cache.match(file, ANY)) || cache.add(file)))
  await cache.put(page, new Response(markup, { headers: { 'content-type': 'text/html; charset=utf-8' } }))
}

async function openPage(event: FetchEvent, url: URL, fresh: Promise<Response>) {
  const cache = await caches.open(STORE)
  const kept = await cache.match(pageOf(url), ANY)
  if (kept && url.searchParams.get('offline') === 'true') return kept
  try {
    const late = new Promise<undefined>((done) => setTimeout(done, PATIENCE))
    return (await (kept ? Promise.race([fresh, late]) : fresh)) ?? kept!
  } catch {
    return kept ?? (await cache.match(OFFLINE, ANY)) ?? Response.error()
  }
}

/** Files under /assets/ carry a hash: under one name there is only one content. Signs and pictures go at a new build. */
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
    const copy = fresh.then((response) => (response.ok && isBuilt(page) ? keep(page, response.clone()) : undefined))
    event.waitUntil(copy.catch(() => {}))
    event.respondWith(openPage(event, url, fresh))
  } else if (isFile(url)) event.respondWith(openFile(request))
})

/** A page tells of each file that it loads: what is on its way already is not fetched anew. */
const coming = new Map<string, Promise<void>>()
function keepPage(page: string) {
  const bring = async () => {
    if (!(await (await caches.open(STORE)).match(page, ANY))) await keep(page, await fetch(page))
  }
  const one = coming.get(page) ?? bring().finally(() => coming.delete(page))
  coming.set(page, one)
  return one
}

/** Stands beside a page whose tabs are kept, too. */
const wholeOf = (page: string) => `/whole${page}`

/** All tabs and forms of a page, opened or not: whoever works in a garden or on a shop floor loses the line there. */
async function keepWhole(page: string) {
  const cache = await caches.open(STORE)
  const kept = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname))
  if (!kept.has(wholeOf(page))) await cache.put(wholeOf(page), new Response())
  let place = 0
  const files = (PAGE_FILES[page] ?? []).map((further) => BUILT_FILES[(place += further)]!)
  const missing = files.filter((file) => !kept.has(file))
  // A few at a time: on a weak line the person's own reading goes first.
  while (missing.length) await Promise.all(missing.splice(0, 4).map((file) => cache.add(file)))
}

/** A page that was there before this worker, and the files that it has loaded; `whole`: also those it has not. */
self.addEventListener('message', (event) => {
  const {
    keep: address,
    files = [],
    whole,
  } = (event.data ?? {}) as { keep?: string; files?: string[]; whole?: boolean }
  const page = address && BUILT_FILES.length ? pageOf(new URL(address)) : ''
  if (!page || !isBuilt(page)) return
  const wanted = files.map((file) => new URL(file)).filter(isFile)
  const all = [keepPage(page), ...wanted.map((url) => openFile(new Request(url)))]
  event.waitUntil(Promise.allSettled(all).then(() => (whole ? keepWhole(page).catch(() => {}) : undefined)))
})

/** A new build: the kept pages are read again, then the files of the old one go. */
async function renew() {
  const cache = await caches.open(STORE)
  const before = (await cache.keys()).map(({ url }) => new URL(url).pathname)
  const pages = new Set(['/', OFFLINE, ...before.filter((path) => !/^\/(assets|whole)\//.test(path))])
  for (const page of pages) {
    if (isBuilt(page)) {
      if (before.includes(wholeOf(page))) await keepWhole(page).catch(() => {})
      await keep(page, await fetch(page, { cache: 'no-cache' }))
    } else await cache.delete(page)
  }
}
async function tidy() {
  const cache = await caches.open(STORE)
  for (const request of await cache.keys()) {
    const path = new URL(request.url).pathname
    if (path.startsWith('/assets/') && !BUILT_FILES.includes(path)) await cache.delete(request)
  }
  await self.clients.claim()
}
self.addEventListener('install', (event) => {
  if (BUILT_FILES.length) event.waitUntil(renew())
  void self.skipWaiting()
})
self.addEventListener('activate', (event) => event.waitUntil(tidy()))
