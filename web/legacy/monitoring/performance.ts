// `PerformanceMonitor`: how fast the page loads, answers and stands still, from the browser's own timeline.
import { connection } from './connection'
import { keepNewest, addToStored, pageAddress, withoutSecrets } from './log-tools'

/**
 * Exported and read anew at each use, so a change takes effect from the next report or flush on.
 * `sampleRate` is the share of reports that are kept: 1 keeps them all, because `Math.random()`
 * stays below 1.
 */
const CONFIG = {
  enabled: true,
  sampleRate: 1,
  storageKey: 'shell_performance',
  maxStoredMetrics: 100,
  /** Where reports are posted when the page is hidden; empty: nowhere. */
  reportEndpoint: '',
}

type Rating = 'good' | 'needs-improvement' | 'poor'

/** Up to the first bound a value is good, above the second it is poor: ms, for CLS a share of the window. */
const BOUNDS = {
  LCP: [2500, 4000],
  FID: [100, 300],
  CLS: [0.1, 0.25],
  FCP: [1800, 3000],
  TTFB: [800, 1800],
  INP: [200, 500],
} as const
type Vital = keyof typeof BOUNDS
const VITALS = Object.keys(BOUNDS) as Vital[]
const WEIGHTS = { LCP: 25, FID: 25, CLS: 25, FCP: 15, TTFB: 10 } as const
const POINTS: Record<string, number> = { good: 100, 'needs-improvement': 50 }
const COLORS: Record<string, string> = { good: '#16a34a', 'needs-improvement': '#d97706', poor: '#dc2626' }

interface Metric {
  value: number
  timestamp: number
  rating?: Rating
  [field: string]: unknown
}
type Report = Metric & { name: string }

interface Entry extends PerformanceEntry {
  processingStart: number
  interactionId?: number
  element?: Element | null
  url?: string
  value: number
  hadRecentInput: boolean
}

/**
 * The latest measurement by name; a later one replaces it. `calculateScore` and `getSummary` read
 * from here, not from the queue.
 */
const metrics: Record<string, Metric> = {}
const observers: PerformanceObserver[] = []
/**
 * Oldest first. `flushReports` puts a new array in its place, so nothing should hold on to the old
 * one.
 */
let reportQueue: Report[] = []
let started = false

/**
 * Both bounds belong to the better side: an LCP of 2500 is good, 4000 still needs improvement,
 * 4001 is poor.
 */
function rate(name: Vital, value: number): Rating {
  const [good, poor] = BOUNDS[name]
  return value <= good ? 'good' : value <= poor ? 'needs-improvement' : 'poor'
}

/**
 * The metric is stored before it is reported, so the score counts it even where reporting is
 * switched off or the sample leaves it out.
 */
function record(name: string, metric: Omit<Metric, 'timestamp'>) {
  const found = { ...metric, timestamp: Date.now() } as Metric
  metrics[name] = found
  reportMetric(name, found)
}
const recordVital = (name: Vital, value: number, more: object = {}) =>
  record(name, { value, rating: rate(name, value), ...more })

function storeMetric(report: Report) {
  addToStored(CONFIG.storageKey, report, CONFIG.maxStoredMetrics)
}

const written = (name: string, value: number) => (name === 'CLS' ? value.toFixed(3) : `${Math.round(value)} ms`)

function reportMetric(name: string, metric: Metric) {
  // The dice are thrown for each report, not once per page: with a rate below 1 a page may send
  // some of its metrics and not others.
  if (!CONFIG.enabled || Math.random() > CONFIG.sampleRate) return
  // `url` comes after the spread and replaces a `url` of the metric itself. The address of the LCP
  // image is therefore found in `metrics`, while the report names the page.
  const report = { name, ...metric, url: pageAddress(), userAgent: navigator.userAgent, connection: connection() }
  // Without a receiver nothing takes them out, and a browser sends no more than 64 KB from a page that closes.
  keepNewest(reportQueue, report, CONFIG.maxStoredMetrics)
  storeMetric(report)
  if (!import.meta.env?.DEV) return
  const style = `color: ${COLORS[metric.rating ?? ''] ?? 'inherit'}; font-weight: bold`
  console.log(`%c[PerfMon] ${name}: ${written(name, metric.value)} (${metric.rating ?? 'N/A'})`, style)
}

/**
 * The vitals that arrive over time all register here; TTFB alone is read once from the navigation
 * entry. A browser without observers is passed over silently, one that refuses the type gets a
 * warning, and the other measurements go on.
 */
function observe(name: Vital, type: string, take: (entries: Entry[]) => void, options: object = {}) {
  if (!globalThis.PerformanceObserver) return
  try {
    const observer = new PerformanceObserver((list) => take(list.getEntries() as Entry[]))
    // `buffered` also delivers entries from before this call. Without it, what was painted or
    // shifted before the `load` event would be missed, since `init` may wait for that event.
    observer.observe({ type, buffered: true, ...options })
    observers.push(observer)
  } catch {
    console.warn(`[PerfMon] ${name} measurement not supported`)
  }
}

const measureLCP = () =>
  observe('LCP', 'largest-contentful-paint', (entries) => {
    // The browser reports a new candidate whenever a larger element is painted, so the last one is
    // the largest so far. Later batches record LCP again over it.
    const last = entries.at(-1)
    if (!last) return
    const url = last.url ? withoutSecrets(last.url) : null
    recordVital('LCP', last.startTime, { element: last.element?.tagName ?? 'unknown', url })
  })

/**
 * The time from the input until its handlers could begin: an input at 1000 ms whose processing
 * starts at 1120 ms gives 120, which needs improvement.
 */
const measureFID = () =>
  observe('FID', 'first-input', ([first]) => {
    if (first) recordVital('FID', first.processingStart - first.startTime, { eventType: first.name })
  })

/** Shifts count together while they follow within a second, for five seconds at most; the worst such window is told. */
function measureCLS() {
  // Shared as the empty window and never changed: each shift makes a new object, so `largest` can
  // keep a window while `current` moves on.
  const nothing = { sum: 0, shifts: 0, first: 0, last: 0 }
  let largest = nothing
  let current = nothing
  const compare = () => {
    if (current.sum > largest.sum) largest = current
  }
  observe('CLS', 'layout-shift', (entries) => {
    for (const { hadRecentInput, startTime, value } of entries) {
      if (hadRecentInput) continue
      // An empty window has no times to compare, hence the check of `shifts` first. Exactly 1000
      // ms after the last shift or 5000 ms after the first still belongs to the window; 5001 ms
      // after the first begins a new one.
      if (current.shifts && (startTime - current.last > 1000 || startTime - current.first > 5000)) {
        compare()
        current = nothing
      }
      const first = current.shifts ? current.first : startTime
      current = { sum: current.sum + value, shifts: current.shifts + 1, first, last: startTime }
    }
    // The window still open may already be the worst. It is compared but not closed, because the
    // next batch may continue it.
    compare()
    recordVital('CLS', largest.sum, { entries: largest.shifts })
  })
}

const measureFCP = () =>
  observe('FCP', 'paint', (entries) => {
    const paint = entries.find(({ name }) => name === 'first-contentful-paint')
    if (paint) recordVital('FCP', paint.startTime)
  })

function measureINP() {
  const durations: number[] = []
  const take = (entries: Entry[]) => {
    // Events that belong to no interaction, such as plain pointer moves, carry the id 0 and are
    // left out.
    const samples = entries.filter(({ interactionId }) => interactionId)
    if (!samples.length) return
    durations.push(...samples.map(({ duration }) => duration))
    durations.sort((one, other) => one - other)
    // The index stays below the length, so there is a value for any number of samples: up to 50 it
    // is the longest duration, with 100 the second longest.
    const value = durations[Math.floor(durations.length * 0.98)]!
    recordVital('INP', value, { interactions: durations.length })
  }
  // Without a threshold, browsers report only events of 104 ms and more, and quick answers would
  // be missing from the samples.
  observe('INP', 'event', take, { durationThreshold: 16 })
}

const navigation = () => performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined

function measureTTFB() {
  try {
    const entry = navigation()
    if (entry) recordVital('TTFB', entry.responseStart - entry.requestStart)
  } catch {
    console.warn('[PerfMon] TTFB measurement failed')
  }
}

function measure(name: string, startMark: string, endMark: string): number | null {
  try {
    // Throws when a mark does not exist; the caller then gets `null` and a warning.
    performance.measure(name, startMark, endMark)
    // Earlier measures of the same name stay on the timeline, so the last one is taken.
    const entry = performance.getEntriesByName(name, 'measure').at(-1)
    if (!entry) return null
    record(name, { value: entry.duration, type: 'measure' })
    return entry.duration
  } catch (error) {
    console.warn(`[PerfMon] Failed to measure ${name}:`, error)
    return null
  }
}

function getResourceSummary() {
  const summary: Record<string, { count: number; totalDuration: number; totalSize: number }> = {}
  for (const entry of performance.getEntriesByType('resource') as PerformanceResourceTiming[]) {
    const one = (summary[entry.initiatorType] ??= { count: 0, totalDuration: 0, totalSize: 0 })
    one.count++
    one.totalDuration += entry.duration
    // The size is 0 for what came from the cache, and for other origins that do not disclose their
    // timing; such files add to the count but not to the bytes.
    one.totalSize += entry.transferSize || 0
  }
  return summary
}

function getMemoryUsage() {
  type Memory = Record<'usedJSHeapSize' | 'totalJSHeapSize' | 'jsHeapSizeLimit', number>
  // Only Chromium browsers have this field, and the standard types do not know it.
  const { memory } = performance as Performance & { memory?: Memory }
  if (!memory) return null
  const { usedJSHeapSize, totalJSHeapSize, jsHeapSizeLimit } = memory
  const inMB = (bytes: number) => Math.round(bytes / 1_048_576)
  return {
    usedJSHeapSize,
    totalJSHeapSize,
    jsHeapSizeLimit,
    usedMB: inMB(usedJSHeapSize),
    totalMB: inMB(totalJSHeapSize),
    limitMB: inMB(jsHeapSizeLimit),
  }
}

/**
 * To be read after the `load` event has ended: until then `loadEventEnd` is 0, and `loadEvent` and
 * `total` mean nothing. `ssl` is a part of `tcp`, not an addition to it.
 */
function getNavigationTiming() {
  const entry = navigation()
  if (!entry) return null
  return {
    dns: entry.domainLookupEnd - entry.domainLookupStart,
    tcp: entry.connectEnd - entry.connectStart,
    ssl: entry.secureConnectionStart > 0 ? entry.connectEnd - entry.secureConnectionStart : 0,
    ttfb: entry.responseStart - entry.requestStart,
    download: entry.responseEnd - entry.responseStart,
    domParsing: entry.domInteractive - entry.responseEnd,
    domContentLoaded: entry.domContentLoadedEventEnd - entry.domContentLoadedEventStart,
    loadEvent: entry.loadEventEnd - entry.loadEventStart,
    total: entry.loadEventEnd - entry.fetchStart,
  }
}

async function flushReports() {
  if (!reportQueue.length || !CONFIG.reportEndpoint) return
  const reports = reportQueue
  // Swapped before the request goes out, so that reports arriving meanwhile collect in the new
  // array and are neither lost nor sent twice.
  reportQueue = []
  try {
    const headers = { 'Content-Type': 'application/json' }
    // `keepalive` lets the request outlive the page, which may be closing when it is hidden.
    await fetch(CONFIG.reportEndpoint, { method: 'POST', headers, body: JSON.stringify(reports), keepalive: true })
  } catch {
    // Back in front of the newer ones, which keeps the queue oldest first.
    reportQueue = [...reports, ...reportQueue]
  }
}

/**
 * The average of the points by weight, over what has been measured so far. With LCP good and FCP
 * in need of improvement it is (100 × 25 + 50 × 15) / 40 = 81. A poor rating has no entry in
 * `POINTS` and counts 0; INP has no weight and does not take part.
 */
function calculateScore(): number | null {
  let [points, weights] = [0, 0]
  for (const [name, weight] of Object.entries(WEIGHTS)) {
    const metric = metrics[name]
    if (!metric) continue
    points += (POINTS[metric.rating ?? ''] ?? 0) * weight
    weights += weight
  }
  return weights ? Math.round(points / weights) : null
}

const getSummary = () => ({
  coreWebVitals: Object.fromEntries(VITALS.map((name) => [name, metrics[name] ?? null])),
  navigation: getNavigationTiming(),
  resources: getResourceSummary(),
  memory: getMemoryUsage(),
  connection: connection(),
  score: calculateScore(),
})

function startMeasuring() {
  for (const begin of [measureLCP, measureFID, measureCLS, measureFCP, measureTTFB, measureINP]) begin()
}

function init() {
  // A second call would register listeners and observers twice. A call while disabled leaves
  // `started` false, so a later one can still begin.
  if (started || !CONFIG.enabled) return
  started = true
  if (document.readyState === 'complete') startMeasuring()
  else addEventListener('load', startMeasuring, { once: true })
  // Being hidden is often the last thing a page hears of, above all on phones, so the queue is
  // sent then.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) void flushReports()
  })
  console.log('[PerfMon] Performance monitoring initialized')
}

export const PerformanceMonitor = {
  CONFIG,
  metrics,
  observers,
  // A getter, because a plain property would go on showing the first array after a flush.
  get reportQueue() {
    return reportQueue
  },
  init,
  measureLCP,
  measureFID,
  measureCLS,
  measureFCP,
  measureINP,
  measureTTFB,
  measure,
  getResourceSummary,
  getMemoryUsage,
  getNavigationTiming,
  reportMetric,
  storeMetric,
  flushReports,
  getSummary,
  calculateScore,
}
