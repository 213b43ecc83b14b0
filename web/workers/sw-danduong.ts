// The navigation page's own worker: with it the page opens, finds a lot and leads there without a network from the
// start. It answers for nothing but the page's files, its data and the map pictures that somebody stored before.
import { isAsset, isMapTile, keptPage } from './parts/kept-page'

declare const self: ServiceWorkerGlobalScope

const APP = 'dd-app-dd-v2'
const LIBRARY = 'dd-lib-v1'
const PICTURES = 'dd-map-v2'
const PAGE = '/app-danduong'
/** The lots, the roads, the assistant's picture, and the spoken clips, which a plantation may have or not. */
const DATA = [
  '/geojson/dorvan_lots.geojson',
  '/geojson/roads-graph.json',
  '/geojson/version.json',
  '/images/logo-ai.png',
]
const CLIPS = '/audio/danduong/'

const kept = keptPage({
  page: PAGE,
  cache: APP,
  cacheOf: (path) => (/\/maplibre-gl[^/]*$/.test(path) ? LIBRARY : APP),
})

async function keepClips() {
  const list = `${CLIPS}ds.json`
  const response = await fetch(list, { cache: 'no-cache' })
  if (!response.ok) return
  const clips = Object.values((await response.clone().json()) as Record<string, string>)
  const cache = await caches.open(APP)
  await cache.addAll(clips.map((clip) => CLIPS + clip))
  await cache.put(list, response)
}

self.addEventListener('install', (event) => {
  const more = async () => {
    await kept.keepData(DATA)
    await keepClips().catch((error: unknown) => console.warn('[Giọng nói]', error))
  }
  if (BUILT_FILES.length) event.waitUntil(kept.install(more)) // in development nothing is built, and nothing kept
  void self.skipWaiting()
})
self.addEventListener('activate', (event) => {
  event.waitUntil(kept.tidy([APP, LIBRARY]).then(() => self.clients.claim()))
})

self.addEventListener('fetch', (event) => {
  const { request } = event
  const url = new URL(request.url)
  const path = url.pathname
  if (request.method !== 'GET' || !BUILT_FILES.length) return
  if (url.origin !== location.origin) {
    if (isMapTile(url))
      event.respondWith(
        caches
          .open(PICTURES)
          .then(async (cache) => (await cache.match(request, { ignoreVary: true })) ?? fetch(request)),
      )
    return
  }
  if (request.mode === 'navigate') event.respondWith(kept.fromNetwork(request, PAGE))
  else if (isAsset(path)) event.respondWith(kept.fromDevice(request, path))
  else if (DATA.includes(path) || path.startsWith(CLIPS)) event.respondWith(kept.fromNetwork(request, path))
  // Everything else, the build's version too, is the network's.
})
