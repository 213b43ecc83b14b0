import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PerformanceMonitor } from './performance'

const { CONFIG, metrics } = PerformanceMonitor
const observers = new Map<string, (entries: object[]) => void>()
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal(
    'PerformanceObserver',
    class {
      constructor(private take: (list: { getEntries: () => object[] }) => void) {}
      observe({ type }: { type: string }) {
        // Leads into the `catch` of the monitor's `observe`, which warns instead of failing.
        if (type === 'first-input') throw new TypeError('unknown type')
        observers.set(type, (entries) => this.take({ getEntries: () => entries }))
      }
    },
  )
})
afterEach(() => {
  // Emptied key by key: the monitor's module holds this same object, and a new one would not reach
  // it.
  for (const name of Object.keys(metrics)) delete metrics[name]
  CONFIG.reportEndpoint = ''
})

const shift = (startTime: number, value = 0.1, hadRecentInput = false) => ({ startTime, value, hadRecentInput })
test.each<[string, object[], number, number]>([
  ['small gaps are one window', [shift(0), shift(500), shift(1400)], 0.3, 3],
  ['a gap of more than a second ends it', [shift(0), shift(500), shift(1400), shift(2600)], 0.3, 3],
  ['so do five seconds', [0, 900, 1800, 2700, 3600, 4500, 5001].map((at) => shift(at)), 0.6, 6],
  ['the largest counts, not the last', [shift(0, 0.4), shift(3000, 0.2)], 0.4, 1],
  ['what follows a tap counts for nothing', [shift(0, 0.9, true)], 0, 0],
])('CLS: %s', (_, entries, value, count) => {
  PerformanceMonitor.measureCLS()
  observers.get('layout-shift')!(entries)
  expect(metrics.CLS!.value).toBeCloseTo(value)
  expect(metrics.CLS!.entries).toBe(count)
})

test.each([
  [10, 10],
  [100, 99],
])('INP of %i samples is the one of %i ms', (count, value) => {
  PerformanceMonitor.measureINP()
  // Durations fall from `count` to 1. Of 100, sorted upwards, index 98 holds 99; of 10, index 9
  // holds 10.
  observers.get('event')!(Array.from({ length: count }, (_, at) => ({ duration: count - at, interactionId: 1 })))
  expect(metrics.INP).toMatchObject({ value, interactions: count })
})

test('the score weighs what was measured; what the browser cannot measure is said', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  PerformanceMonitor.measureFID()
  expect(warn).toHaveBeenCalledWith('[PerfMon] FID measurement not supported')
  expect(PerformanceMonitor.calculateScore()).toBe(null)
  PerformanceMonitor.measureLCP()
  PerformanceMonitor.measureCLS()
  observers.get('largest-contentful-paint')!([{ startTime: 900, url: 'https://a.test/p.png' }])
  observers.get('layout-shift')!([shift(0, 0.9)])
  // LCP is good (100 points), CLS poor (0), both weigh 25: 2500 / 50 = 50. FID was never recorded
  // and weighs nothing.
  expect(PerformanceMonitor.calculateScore()).toBe(50)
  expect(PerformanceMonitor.reportQueue.at(-2)).toMatchObject({ name: 'LCP', url: location.href, element: 'unknown' })
})

test('reports wait until they have been sent; the device keeps the newest', async () => {
  const names = () => PerformanceMonitor.reportQueue.map(({ name }) => name)
  const report = (name: string) => PerformanceMonitor.reportMetric(name, { value: 1, timestamp: 1 })
  // `<=` reports one more than the limit, so `m0` falls out.
  for (let n = 0; n <= CONFIG.maxStoredMetrics; n++) report(`m${n}`)
  const stored = JSON.parse(localStorage.getItem(CONFIG.storageKey)!) as { name: string }[]
  expect([stored.length, stored[0]!.name]).toEqual([CONFIG.maxStoredMetrics, 'm1'])

  const before = names()
  await PerformanceMonitor.flushReports()
  expect(names()).toEqual(before)
  CONFIG.reportEndpoint = 'https://reports.test/'
  const send = vi
    .fn<typeof fetch>()
    .mockRejectedValueOnce(new TypeError('no network'))
    .mockResolvedValue(new Response())
  vi.stubGlobal('fetch', send)
  // Not awaited yet: the queue is already swapped when `meanwhile` comes in, and the failed
  // reports return in front of it.
  const sending = PerformanceMonitor.flushReports()
  report('meanwhile')
  await sending
  expect(names()).toEqual([...before, 'meanwhile'])
  await PerformanceMonitor.flushReports()
  expect([names(), send.mock.calls[1]![1]!.keepalive]).toEqual([[], true])

  CONFIG.enabled = false
  report('off')
  CONFIG.enabled = true
  expect(names()).toEqual([])
})
