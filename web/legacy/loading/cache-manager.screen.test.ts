/*
 * Runs `CacheManager` against a stubbed `fetch`, a silenced console and a clock set by hand,
 * through expiry and removal, a full device, the fetch strategies and the queue of waiting
 * requests. The tests share the module's memory and the device storage, so the setup empties both
 * before each one. Time moves only where a test sets it, which lets the checks sit on an exact
 * millisecond.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { CacheManager } from './cache-manager'

const { CACHE_PREFIX, OFFLINE_QUEUE_KEY, STRATEGIES } = CacheManager
const NOW = Date.parse('2026-02-10T05:50:00+07:00')
const network = vi.fn<typeof fetch>()
const answer = (data: unknown) => Promise.resolve(new Response(JSON.stringify(data)))
const down = () => Promise.reject(new TypeError('no network'))

beforeEach(() => {
  // Has to come before `localStorage.clear()`: the keys to drop from memory are read from the
  // index on the device.
  CacheManager.invalidateByPattern('')
  localStorage.clear()
  vi.setSystemTime(NOW)
  vi.stubGlobal('fetch', network.mockReset())
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => void vi.useRealTimers()
})

test('entries end with their time to live, and go by tag and by pattern', () => {
  CacheManager.set('soon', 1, { ttl: 1000, tags: ['lot'] })
  CacheManager.set('late', 2, { ttl: 5000, tags: ['lot', 'day'] })
  CacheManager.set('page', 3, { ttl: 5000, tags: ['lot'], persist: false })
  // 'page' is not persisted, so it has no line in the index and the count is 2, not 3.
  expect(CacheManager.getStats()).toMatchObject({ totalEntries: 2, tagStats: { lot: 2, day: 1 } })
  vi.setSystemTime(NOW + 999)
  expect(CacheManager.get('soon')).toBe(1)
  // An entry set at NOW with 1000 ms is still good at 999 and already over at 1000.
  vi.setSystemTime(NOW + 1000)
  expect(CacheManager.get('soon')).toBe(null)
  expect([localStorage.getItem(`${CACHE_PREFIX}soon`), CacheManager.getStats().totalEntries]).toEqual([null, 1])
  expect(CacheManager.invalidateByPattern(/^late/)).toBe(0)
  expect(CacheManager.invalidateByPattern(`^${CACHE_PREFIX}late`)).toBe(1)
  // 'soon' and 'late' have left the index by now, and 'page' was never in it, so the tag finds
  // nothing and 'page' stays readable.
  expect([CacheManager.invalidateByTags(['lot']), CacheManager.get('page')]).toEqual([0, 3])
  CacheManager.set('gone', 4, { ttl: 1 })
  // 'gone' was set at NOW + 1000 with 1 ms, so it ends at 1001 and lies in the past at 1002.
  vi.setSystemTime(NOW + 1002)
  expect([CacheManager.clearExpired(), CacheManager.get('late')]).toEqual([1, null])
})

test('where the device is full, the entry stays in the page and its older value does not come back', () => {
  CacheManager.set('a', 'old')
  CacheManager.set('b', 'expired', { ttl: 1 })
  vi.setSystemTime(NOW + 2)
  const device = localStorage
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => device.getItem(key),
    removeItem: (key: string) => device.removeItem(key),
    // Refuses just the one key, so that the clean-up of 'b' and the index can still be written.
    setItem(key: string, text: string) {
      if (key === `${CACHE_PREFIX}a`) throw new DOMException('full', 'QuotaExceededError')
      device.setItem(key, text)
    },
  })
  CacheManager.set('a', 'new')
  expect(CacheManager.get('a')).toBe('new')
  expect(console.warn).toHaveBeenCalledWith('[CacheManager] Storage quota exceeded')
  // 'b' went when room was made for the second try, 'a' because its old value no longer holds.
  expect([localStorage.getItem(`${CACHE_PREFIX}a`), localStorage.getItem(`${CACHE_PREFIX}b`)]).toEqual([null, null])
})

test('strategies', async () => {
  const ask = (strategy: string, more = {}) =>
    CacheManager.fetch('/lots', { strategy: strategy as 'cache-only', params: { a: 1, b: 2 }, ...more })
  expect(await ask(STRATEGIES.CACHE_ONLY)).toBe(null)
  expect(network).not.toHaveBeenCalled()
  network.mockImplementation(down)
  expect(await ask(STRATEGIES.STALE_WHILE_REVALIDATE)).toBe(null)
  await expect(ask(STRATEGIES.NETWORK_FIRST)).rejects.toThrow('no network')
  network.mockResolvedValueOnce(new Response('', { status: 404, statusText: 'Not Found' }))
  await expect(ask(STRATEGIES.NETWORK_FIRST)).rejects.toThrow('HTTP 404: Not Found')

  network.mockReset().mockImplementation(() => answer([1]))
  // The same parameters in another order give the same key, so both calls share one network
  // request.
  const both = [ask(STRATEGIES.CACHE_FIRST), ask(STRATEGIES.NETWORK_ONLY, { params: { b: 2, a: 1 } })]
  expect([await Promise.all(both), network.mock.calls.length]).toEqual([[[1], [1]], 1])
  network.mockImplementation(() => answer([2]))
  expect([await ask(STRATEGIES.CACHE_FIRST), await ask(STRATEGIES.STALE_WHILE_REVALIDATE)]).toEqual([[1], [1]])
  // The stale answer [1] came back at once; [2] arrives in the background, hence the waiting.
  await vi.waitFor(async () => expect(await ask(STRATEGIES.CACHE_ONLY)).toEqual([2]))
  network.mockImplementation(down)
  expect(await ask(STRATEGIES.NETWORK_FIRST)).toEqual([2])
  // A forced refresh does not fall back on the cached [2].
  await expect(ask(STRATEGIES.CACHE_FIRST, { forceRefresh: true })).rejects.toThrow('no network')
})

test('waiting requests: four tries each, in their order; what comes during a run stays', async () => {
  const queue = () => JSON.parse(localStorage.getItem(OFFLINE_QUEUE_KEY)!) as { url: string; lastError?: string }[]
  expect(await CacheManager.processOfflineQueue()).toEqual({ processed: 0, failed: 0 })
  for (const url of ['/bad', '/good', '/bad2']) CacheManager.queueRequest({ url })
  const seen: string[] = []
  const run = () =>
    CacheManager.processOfflineQueue(async ({ url }) => {
      seen.push(url)
      if (url === '/good') CacheManager.queueRequest({ url: '/late' })
      if (url === '/bad2') await Promise.reject() // tells nothing
      if (url === '/bad') throw new Error('refused')
    })
  // The second run starts after the first has ended: it meets the two failures again and '/late',
  // which the first run left alone.
  expect(await Promise.all([run(), run()])).toEqual([
    { processed: 1, failed: 2, remaining: 2 },
    { processed: 1, failed: 2, remaining: 2 },
  ])
  expect(seen).toEqual(['/bad', '/good', '/bad2', '/bad', '/bad2', '/late'])
  expect(queue()).toMatchObject([{ url: '/bad', attempts: 2, lastError: 'refused' }, { url: '/bad2' }])
  // The third try for both; the fourth, in the next line, is the last and empties the queue.
  await run()
  expect(await run()).toEqual({ processed: 0, failed: 2, remaining: 0 })
  expect(queue()).toEqual([])
})
