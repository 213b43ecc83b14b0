// The navigation page's own worker: with it the page opens, finds a lot and leads there without a network from the
// start. It answers for nothing but the page's files, its data and the map pictures that somebody stored before.
import { settings } from '#utils/settings'

declare const self: ServiceWorkerGlobalScope

const APP = 'dd-app-dd-v2'
const LIBRARY = 'dd-lib-v1'
const PICTURES = 'dd-map-v2'
const PAGE = '/app-danduong'
/** The lots, the roads, and the spoken clips, which a plantation may have or not. */
const DATA = ['/geojson/dorvan_lots.geojson', '/geojson/roads-graph.json', '/geojson/version.json']
const CLIPS = '/audio/danduong/'
const PATIENCE = 5000 // then a kept file is better than none
const ANY = { ignoreVary: true, ignoreSearch: true }

const isAsset = (path: string) => path.startsWith('/assets/')
const storeOf = (path: string) => caches.open(/\/maplibre-gl[^/]*$/.test(path) ? LIBRARY : APP)
const named = (files: string[]) => new Map(files.map((file) => [file.slice(file.lastIndexOf('/') + 1), file]))
const assets = named(BUILT_FILES.filter(isAsset))

/** Keeps a file with all that it names in turn: scripts load others when they are needed. */
async function keepWhole(path: string, seen: Set<string>): Promise<void> {
  if (seen.has(path)) return
  seen.add(path)
  const cache = await storeOf(path)
  let response = await cache.match(path, ANY)
  if (!response) {
    response = await fetch(path)
    if (!response.ok) throw new Error(`${path}: ${response.status}`)
    await cache.put(path, response.clone())
  }
  if (path.endsWith('.js')) await keepNamed(await response.text(), seen)
}
async function keepNamed(text: string, seen: Set<string>) {
  const names = new Set([...text.matchAll(/[\w.-]+\.(?:m?js|css)\b/g)].map(([name]) => name))
  const files = [...names].flatMap((name) => assets.get(name) ?? [])
  await Promise.all(files.map((file) => keepWhole(file, seen)))
}

/** The page comes last: it is only kept together with what it needs. */
async function install() {
  const page = await fetch(PAGE, { cache: 'no-cache' })
  if (!page.ok) throw new Error(`${PAGE}: ${page.status}`)
  const markup = await page.text()
  await keepNamed(markup, new Set())
  const cache = await caches.open(APP)
  await Promise.all(DATA.map(async (path) => keepFresh(cache, path, await fetch(path, { cache: 'no-cache' }))))
  await keepClips(cache).catch((error: unknown) => console.warn('[Giọng nói]', error))
  await cache.put(PAGE, new Response(markup, { headers: { 'content-type': 'text/html; charset=utf-8' } }))
}
async function keepFresh(cache: Cache, path: string, response: Response) {
  if (!response.ok) throw new Error(`${path}: ${response.status}`)
  await cache.put(path, response)
}
async function keepClips(cache: Cache) {
  const list = `${CLIPS}ds.json`
  const response = await fetch(list, { cache: 'no-cache' })
  if (!response.ok) return
  const clips = Object.values((await response.clone().json()) as Record<string, string>)
  await cache.addAll(clips.map((clip) => CLIPS + clip))
  await cache.put(list, response)
}

self.addEventListener('install', (event) => {
  if (BUILT_FILES.length) event.waitUntil(install()) // in development nothing is built, and nothing kept
  void self.skipWaiting()
})

/** Files of former builds go. */
async function tidy() {
  for (const name of [APP, LIBRARY]) {
    const cache = await caches.open(name)
    for (const request of await cache.keys()) {
      const path = new URL(request.url).pathname
      if (isAsset(path) && !BUILT_FILES.includes(path)) await cache.delete(request)
    }
  }
  await self.clients.claim()
}
self.addEventListener('activate', (event) => event.waitUntil(tidy()))

// ---- answers

async function fromNetwork(request: Request, key: string): Promise<Response> {
  const cache = await storeOf(key)
  const kept = await cache.match(key, ANY)
  const fresh = fetch(request).then((response) => {
    if (response.status === 200 && key !== PAGE) cache.put(key, response.clone()).catch(() => {}) // the disk may be full
    return response
  })
  if (!kept) return fresh
  const late = new Promise<undefined>((done) => setTimeout(done, PATIENCE))
  const answer = await Promise.race([fresh, late]).catch(() => undefined)
  return answer?.ok ? answer : kept
}

/** Built files carry a hash: under one name there is only one content. */
const fromDevice = async (request: Request, path: string) =>
  (await (await storeOf(path)).match(path, ANY)) ?? fromNetwork(request, path)

const tileHosts = Object.values(settings.mapTiles).map((tiles) => new URL(tiles).host.replace('%7Bs%7D', '{s}'))
const isPicture = ({ host }: URL) =>
  tileHosts.some((known) => known === host || known === host.replace(/^[abc]\./, '{s}.'))

self.addEventListener('fetch', (event) => {
  const { request } = event
  const url = new URL(request.url)
  const path = url.pathname
  if (request.method !== 'GET' || !BUILT_FILES.length) return
  if (url.origin !== location.origin) {
    if (isPicture(url))
      event.respondWith(
        caches
          .open(PICTURES)
          .then(async (cache) => (await cache.match(request, { ignoreVary: true })) ?? fetch(request)),
      )
    return
  }
  if (request.mode === 'navigate') event.respondWith(fromNetwork(request, PAGE))
  else if (isAsset(path)) event.respondWith(fromDevice(request, path))
  else if (DATA.includes(path) || path.startsWith(CLIPS)) event.respondWith(fromNetwork(request, path))
  // Everything else, the build's version too, is the network's.
})
