// The attendance page's own worker: the page starts without a network, and knows faces there once the models are kept.
import { isAsset, keptPage } from './parts/kept-page'

declare const self: ServiceWorkerGlobalScope

const APP = 'dd-app-diemdanh'
/**
 * Apart from the page's files, because `status` takes the number of entries here as the number of
 * models kept.
 */
const MODELS = 'dd-face-models'
const PAGE = '/app-diemdanh'
/** The lots, for the place of a check-in. */
const DATA = ['/geojson/dorvan_lots.geojson', '/images/logo-ai.png']
/**
 * Empty in development, as `BUILT_FILES` is; `status` then reports no models as ready.
 */
const MODEL_FILES = BUILT_FILES.filter((file) => file.startsWith('/face-models/'))

const kept = keptPage({ page: PAGE, cache: APP, patience: 2000 })

self.addEventListener('install', (event) => {
  // A data file that fails to load fails the whole installation. The models are not part of it:
  // they are fetched only when the page asks by message.
  if (BUILT_FILES.length) event.waitUntil(kept.install(() => kept.keepData(DATA)))
  void self.skipWaiting()
})
self.addEventListener('activate', (event) => event.waitUntil(kept.tidy().then(() => self.clients.claim())))

self.addEventListener('fetch', (event) => {
  const { request } = event
  const { origin, pathname: path } = new URL(request.url)
  if (request.method !== 'GET' || !BUILT_FILES.length || origin !== location.origin) return
  // Whatever the address or query, the copy kept under `PAGE` is the fallback; `fromNetwork` does
  // not overwrite it, only an installation does.
  if (request.mode === 'navigate') event.respondWith(kept.fromNetwork(request, PAGE))
  else if (isAsset(path)) event.respondWith(kept.fromDevice(request, path))
  else if (DATA.includes(path)) event.respondWith(kept.fromNetwork(request, path))
  else if (MODEL_FILES.includes(path))
    event.respondWith(caches.open(MODELS).then(async (cache) => (await cache.match(path)) ?? fetch(request)))
})

// ---- what the page asks

const tell = (client: Client | null, message: object) => client?.postMessage(message)

async function status() {
  const models = await (await caches.open(MODELS)).keys()
  const files = await (await caches.open(APP)).keys()
  const modelFilesCached = models.length
  const totalModelsRequired = MODEL_FILES.length
  // Without the first condition, 0 of 0 files would count as ready.
  const modelsReady = totalModelsRequired > 0 && modelFilesCached >= totalModelsRequired
  // The installation puts the page last, so finding it means that its scripts and data were kept
  // before.
  const offlineReady = modelsReady && files.some(({ url }) => new URL(url).pathname === PAGE)
  const appFilesCached = files.length
  return { type: 'CACHE_STATUS', offlineReady, modelsReady, modelFilesCached, totalModelsRequired, appFilesCached }
}

/** Files of a former build's models go only when the new ones are there. */
async function keepModels() {
  const cache = await caches.open(MODELS)
  let cached = 0
  for (const path of MODEL_FILES) {
    try {
      if (!(await cache.match(path))) await cache.add(path)
      // Counts files kept earlier as well as new ones. A failed file is only logged, and the next
      // request tries it again.
      cached++
    } catch (error) {
      console.warn(path, error)
    }
  }
  const total = MODEL_FILES.length
  // With 3 of 4 files kept nothing is deleted, and `success` is false.
  if (cached === total)
    for (const request of await cache.keys())
      if (!MODEL_FILES.includes(new URL(request.url).pathname)) await cache.delete(request)
  return { type: 'MODELS_CACHED', cached, total, success: cached === total }
}

// The answer goes only to the page that asked; `waitUntil` keeps the worker alive until it is
// sent.
self.addEventListener('message', (event) => {
  const client = event.source as Client | null
  const { type } = (event.data ?? {}) as { type?: string }
  if (type === 'CHECK_CACHE_STATUS') event.waitUntil(status().then((message) => tell(client, message)))
  if (type === 'CACHE_FACE_MODELS') event.waitUntil(keepModels().then((message) => tell(client, message)))
})
