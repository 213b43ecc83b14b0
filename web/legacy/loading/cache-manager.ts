// `CacheManager`: answers of web addresses in the page and on the device, with a time to live; requests that wait for the network.
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { showNumber } from '#utils/numbers'

/**
 * With its colon, no full key can equal the index key or the queue key, whatever the caller's key
 * is.
 */
const CACHE_PREFIX = 'shell_cache:'
const INDEX_KEY = 'shell_cache_index'
const OFFLINE_QUEUE_KEY = 'shell_offline_queue'
const DEFAULT_TTL = 5 * 60_000

const STRATEGIES = {
  CACHE_FIRST: 'cache-first',
  NETWORK_FIRST: 'network-first',
  STALE_WHILE_REVALIDATE: 'stale-while-revalidate',
  CACHE_ONLY: 'cache-only',
  NETWORK_ONLY: 'network-only',
} as const

/**
 * The device copy goes through JSON, so after a page load `data` holds what JSON can carry: a
 * Date, for one, comes back as a string.
 */
interface Entry {
  data: unknown
  expiresAt: number
}
/** By full key; only what lies on the device. */
type Index = Record<string, { expiresAt: number; tags: string[]; size: number }>

/**
 * Keyed by full key, prefix included, whereas `running` uses the bare key from `generateKey`.
 */
const memory = new Map<string, Entry>()
const running = new Map<string, Promise<unknown>>()

/**
 * The end itself counts as expired: set at 0 with 1000 ms, an entry is good up to 999.
 */
const isExpired = ({ expiresAt }: { expiresAt: number }) => Date.now() >= expiresAt

/** Read anew each time: other open pages change it, too. */
const cacheIndex = () => deviceValue<Index>(INDEX_KEY) ?? {}

/**
 * Works on the device alone and returns the removed keys, so that the caller decides about memory.
 * The index is written back only if something went.
 */
function removeStored(choose: (key: string, line: Index[string]) => boolean) {
  const index = cacheIndex()
  const keys = Object.keys(index).filter((key) => choose(key, index[key]!))
  for (const key of keys) {
    keepOnDevice(key, undefined)
    delete index[key]
  }
  if (keys.length) keepOnDevice(INDEX_KEY, index)
  return keys
}

/**
 * Removes the value by its key first, so it goes even when the index has no line for it. Memory is
 * left as it is: `set` relies on that to keep a fresh entry in the page.
 */
function forget(fullKey: string) {
  keepOnDevice(fullKey, undefined)
  removeStored((key) => key === fullKey)
}

/**
 * Chooses by index lines, so entries held only in memory are neither reached nor counted.
 */
function removeEntries(choose: (key: string, line: Index[string]) => boolean): number {
  const keys = removeStored(choose)
  for (const key of keys) memory.delete(key)
  return keys.length
}

function clearExpired(): number {
  const now = Date.now()
  const count = removeEntries((_, { expiresAt }) => expiresAt < now)
  if (count) console.log(`[CacheManager] Cleared ${count} expired entries`)
  return count
}

const isFull = (error: unknown) =>
  error instanceof DOMException && ['QuotaExceededError', 'NS_ERROR_DOM_QUOTA_REACHED'].includes(error.name)

/**
 * Stores the value, then its index line, and tells whether both succeeded. A value whose index
 * line failed may be left behind; `set` clears it through `forget`.
 */
function write(key: string, entry: Entry, tags: string[]): boolean {
  const store = () => {
    const text = JSON.stringify(entry)
    // A refusal by `keepOnDevice` is turned into the quota error, so that it gets the same
    // clean-up and second try as a full `localStorage`.
    if (!keepOnDevice(key, text)) throw new DOMException('', 'QuotaExceededError')
    // `size` counts UTF-16 units of the text, not bytes.
    const line = { expiresAt: entry.expiresAt, tags, size: text.length }
    // The index is read again right before writing, so lines removed by `clearExpired` between the
    // two tries do not come back.
    localStorage.setItem(INDEX_KEY, JSON.stringify({ ...cacheIndex(), [key]: line }))
    return true
  }
  try {
    return store()
  } catch (error) {
    // Data that JSON refuses, such as a circular object, would fail again, so only a full device
    // is worth a second try.
    if (!isFull(error)) return false
  }
  try {
    clearExpired()
    return store()
  } catch {
    console.warn('[CacheManager] Storage quota exceeded')
    return false
  }
}

function set(
  key: string,
  data: unknown,
  { ttl = DEFAULT_TTL, tags = [], persist = true }: { ttl?: number; tags?: string[]; persist?: boolean } = {},
) {
  const fullKey = CACHE_PREFIX + key
  const entry = { data, expiresAt: Date.now() + ttl }
  // Memory comes first, so the page has the entry even if the device refuses it.
  memory.set(fullKey, entry)
  if (persist && write(fullKey, entry, tags)) return
  forget(fullKey) // an older value must not come back with the next page load
}

/**
 * Looks in memory, then on the device. Null stands for "nothing there", so a stored null cannot be
 * told from a missing entry, and the strategies go to the network for it.
 */
function get(key: string): unknown {
  const fullKey = CACHE_PREFIX + key
  const held = memory.get(fullKey)
  if (held && !isExpired(held)) return held.data
  // An expired copy in memory does not end the search: another open page may have stored a newer
  // one on the device.
  memory.delete(fullKey)
  try {
    const text = deviceText(fullKey)
    if (text === null) return null
    const entry = JSON.parse(text) as Entry
    if (!isExpired(entry)) {
      // Later reads are answered from memory, without parsing again.
      memory.set(fullKey, entry)
      return entry.data
    }
    forget(fullKey)
  } catch (error) {
    console.warn('[CacheManager] Error reading cache:', error)
  }
  return null
}

/**
 * One shared tag is enough to remove an entry.
 */
const invalidateByTags = (tags: readonly string[]) =>
  removeEntries((_, line) => line.tags.some((tag) => tags.includes(tag)))

/** Tried on full keys: a pattern with `^` begins with the prefix. */
function invalidateByPattern(pattern: RegExp | string) {
  const { source, flags } = new RegExp(pattern)
  const stateless = new RegExp(source, flags.replace(/[gy]/g, '')) // `g` would go on where the last key matched
  return removeEntries((key) => stateless.test(key))
}

/**
 * Only the address and `params` make the key, and `params` are not sent. Calls that differ in
 * `transform` or `fetchOptions` alone share one entry, so such a difference has to show in
 * `params`.
 */
interface FetchOptions {
  strategy?: (typeof STRATEGIES)[keyof typeof STRATEGIES]
  ttl?: number
  tags?: string[]
  /** What else tells requests of one address apart, such as what their body asks for. */
  params?: Record<string, unknown> | null
  fetchOptions?: RequestInit
  transform?: ((reply: any) => unknown) | null
  forceRefresh?: boolean
}

/**
 * Sorts by name, so {b: 2, a: 1} and {a: 1, b: 2} both give '/lots [["a",1],["b",2]]'. Only the
 * top level is sorted; without parameters the key is the bare address.
 */
function generateKey(address: string, params?: Record<string, unknown> | null) {
  const entries = Object.entries(params ?? {}).sort(([one], [other]) => (one < other ? -1 : 1))
  return entries.length ? `${address} ${JSON.stringify(entries)}` : address
}

/**
 * Whoever asks for a key under way gets the same promise, and with it the first caller's options.
 */
function fetchAndCache(key: string, address: string, options: FetchOptions): Promise<unknown> {
  const under = running.get(key)
  if (under) return under
  const request = async () => {
    try {
      const reply = await globalThis.fetch(address, options.fetchOptions ?? {})
      // `fetch` resolves for a 404 or 500 too; throwing keeps error pages out of the cache and
      // lets the strategies fall back.
      if (!reply.ok) throw new Error(`HTTP ${reply.status}: ${reply.statusText}`)
      const parsed: unknown = await reply.json()
      const data = typeof options.transform === 'function' ? options.transform(parsed) : parsed
      // What is stored is the transformed value. An undefined `ttl` or `tags` takes the default of
      // `set`.
      set(key, data, { ttl: options.ttl, tags: options.tags })
      return data
    } finally {
      // Also after a failure, or every later call would be given the same rejected promise.
      running.delete(key)
    }
  }
  const promise = request()
  running.set(key, promise)
  return promise
}

async function networkFirst(key: string, address: string, options: FetchOptions) {
  try {
    return await fetchAndCache(key, address, options)
  } catch (error) {
    // Read only after the failure, so an entry that ran out during the request is not served.
    const cached = get(key)
    if (cached === null) throw error
    console.log('[CacheManager] Network failed, returning cached data')
    return cached
  }
}

async function staleWhileRevalidate(key: string, address: string, options: FetchOptions) {
  const cached = get(key)
  // The catch is attached even when the cached value is returned at once; otherwise a failed
  // refresh would be an unhandled rejection. With nothing cached, a failure ends in null, not in
  // an error.
  const fresh = fetchAndCache(key, address, options).catch((error: unknown) => {
    console.warn('[CacheManager] Background revalidation failed:', error)
    return cached
  })
  return cached ?? fresh
}

/**
 * Hides the global `fetch` within this module, which is why network calls are written
 * `globalThis.fetch`.
 */
async function fetch(address: string, options: FetchOptions = {}): Promise<unknown> {
  const key = generateKey(address, options.params)
  const { strategy = STRATEGIES.STALE_WHILE_REVALIDATE } = options
  // Skips reading the cache but still stores the answer, and joins a request already under way.
  if (options.forceRefresh) return fetchAndCache(key, address, options)
  if (strategy === STRATEGIES.CACHE_FIRST) return get(key) ?? fetchAndCache(key, address, options)
  if (strategy === STRATEGIES.NETWORK_FIRST) return networkFirst(key, address, options)
  if (strategy === STRATEGIES.STALE_WHILE_REVALIDATE) return staleWhileRevalidate(key, address, options)
  return strategy === STRATEGIES.CACHE_ONLY ? get(key) : fetchAndCache(key, address, options)
}

interface QueuedRequest {
  url: string
  method?: string
  headers?: Record<string, string>
  body?: string
  attempts?: number
  lastError?: string
}

const offlineQueue = () => deviceValue<QueuedRequest[]>(OFFLINE_QUEUE_KEY) ?? []
const saveQueue = (queue: readonly QueuedRequest[]) => localStorage.setItem(OFFLINE_QUEUE_KEY, JSON.stringify(queue))

/** Fails where the device has no room: then nothing waits, and whoever asked has to say so. */
const queueRequest = (request: QueuedRequest) => saveQueue([...offlineQueue(), request])

async function send({ url, method = 'POST', headers, body }: QueuedRequest) {
  const reply = await globalThis.fetch(url, { method, headers, body })
  if (!reply.ok) throw new Error(`HTTP ${reply.status}: ${reply.statusText}`)
}

/** The stored queue follows each request: what was sent is not sent again after a crash, and what came meanwhile stays. */
async function replay(processor: (request: QueuedRequest) => Promise<unknown>) {
  // The run covers the requests present at its start; later ones wait for the next run.
  const queue = offlineQueue()
  if (!queue.length) return { processed: 0, failed: 0 }
  // `kept` is also the place of the current request in the stored queue: those before it have
  // failed and stay.
  let [processed, failed, kept] = [0, 0, 0]
  for (const request of queue) {
    let again: QueuedRequest[] = []
    try {
      await processor(request)
      processed++
    } catch (error) {
      failed++
      console.error('[CacheManager] Failed to process queued request:', error)
      const { attempts = 0 } = request
      // Counts earlier failures: 0, 1 and 2 put the request back, 3 means this was the fourth try
      // and it is dropped.
      if (attempts < 3)
        again = [
          { ...request, attempts: attempts + 1, lastError: error instanceof Error ? error.message : String(error) },
        ]
    }
    const now = offlineQueue()
    // With [bad, good, bad2], bad fails and is put back at 0, so `kept` is 1; good is then removed
    // at 1, and bad2 moves up to 1 for its turn.
    now.splice(kept, 1, ...again)
    saveQueue(now)
    kept += again.length
  }
  // `remaining` leaves out requests that were added during the run.
  return { processed, failed, remaining: kept }
}

/** One run at a time, over all open pages: two would send everything twice. */
let last: Promise<unknown> = Promise.resolve()
function processOfflineQueue(processor: (request: QueuedRequest) => Promise<unknown> = send) {
  const run = () => replay(processor)
  // `last` lines up the runs of this page, the lock those of other pages. Without
  // `navigator.locks` only the order within the page is kept.
  const result = last.then(() => (navigator.locks ? navigator.locks.request(OFFLINE_QUEUE_KEY, run) : run()))
  // A failed run must not block the next one; the caller still gets the rejection through
  // `result`.
  last = result.catch(() => {})
  return result
}

function getStats() {
  const lines = Object.values(cacheIndex())
  const tagStats: Record<string, number> = {}
  // The Set counts a tag once per entry, even if the entry names it twice.
  for (const tag of lines.flatMap(({ tags }) => [...new Set(tags)])) tagStats[tag] = (tagStats[tag] ?? 0) + 1
  const expiredEntries = lines.filter(isExpired).length
  const totalSize = lines.reduce((sum, { size }) => sum + size, 0)
  return {
    totalEntries: lines.length,
    activeEntries: lines.length - expiredEntries,
    expiredEntries,
    totalSize,
    totalSizeFormatted: `${showNumber(totalSize / 1024, 1)} KB`,
    memoryEntries: memory.size,
    offlineQueueSize: offlineQueue().length,
    tagStats,
  }
}

export const CacheManager = {
  STRATEGIES,
  CACHE_PREFIX,
  DEFAULT_TTL,
  OFFLINE_QUEUE_KEY,
  set,
  get,
  clearExpired,
  invalidateByTags,
  invalidateByPattern,
  fetch,
  queueRequest,
  processOfflineQueue,
  getStats,
}
