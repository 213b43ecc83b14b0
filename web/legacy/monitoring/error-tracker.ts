// `ErrorTracker`: failures of the page, with what was clicked and requested just before them.
import { textHash } from '#legacy/text-hash'
import { newCode } from '#utils/codes'
import { countBy, keepNewest, addToStored, pageAddress, withoutSecrets } from './log-tools'

const ERROR_TYPES = { SCRIPT: 'script', RESOURCE: 'resource', PROMISE: 'promise', CONSOLE: 'console' } as const
const SEVERITY = { ERROR: 'error', WARNING: 'warning' } as const
type ErrorType = (typeof ERROR_TYPES)[keyof typeof ERROR_TYPES]
type Severity = (typeof SEVERITY)[keyof typeof SEVERITY]

/**
 * The three `capture…` switches are read once, by `setupGlobalHandlers`; the other values are read
 * at each use and can change at any time.
 */
const CONFIG = {
  enabled: true,
  sampleRate: 1,
  maxStackFrames: 10,
  maxErrors: 100,
  storageKey: 'shell_errors',
  /** Where reports are posted; empty: nowhere. */
  reportEndpoint: '',
  captureGlobalErrors: true,
  captureUnhandledRejections: true,
  captureConsoleErrors: false,
}
const MAX_BREADCRUMBS = 50
/** Says nothing about this page: the browser's own notice, and scripts that other sites keep to themselves. */
const IGNORED = [/ResizeObserver loop/, /^Script error\.?$/]
const HOUR = 3_600_000

type Data = Record<string, unknown>

interface Breadcrumb {
  timestamp: number
  category: string
  message: string
  data: Data
  level: string
}

interface Failure {
  name: string
  message: string
  stack: string
}

export interface ErrorReport extends Failure {
  id: string
  type: ErrorType
  severity: Severity
  timestamp: number
  stackFrames: { function: string; file: string; line: number; column: number }[]
  fingerprint: string
  /**
   * Which occurrence this report was, 1 to 11. The running total is in `occurrences`.
   */
  count: number
  context: Data
  breadcrumbs: Breadcrumb[]
  tags: Data
  extra: Data
}

const breadcrumbs: Breadcrumb[] = []
const errors: ErrorReport[] = []
/**
 * Sightings per fingerprint, including those that no longer give a report. It lives in memory, so
 * a new page load starts from zero.
 */
const occurrences = new Map<string, number>()
let user: { userId: string | null; sessionId: string | null } = { userId: null, sessionId: null }

/**
 * Message and data are kept as given, so callers mask addresses first. A text in `data.level`
 * becomes the level of the breadcrumb; otherwise it is `info`.
 */
function addBreadcrumb(category: string, message: string, data: Data = {}) {
  const level = typeof data.level === 'string' ? data.level : 'info'
  keepNewest(breadcrumbs, { timestamp: Date.now(), category, message, data, level }, MAX_BREADCRUMBS)
}

/** What cannot be written as text must not fail again while it is reported. */
function textOf(value: unknown, write: (value: unknown) => string = String): string {
  try {
    // `JSON.stringify` can return undefined in spite of its type, for example when an object's
    // `toJSON` does.
    return write(value) ?? ''
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/**
 * Brings anything that can be thrown to name, message and stack. Masking happens here, before the
 * fingerprint is made, so everything kept, posted or logged from these three texts is already
 * masked.
 */
function normalizeError(failure: unknown): Failure {
  const found = (name: unknown, message: unknown, stack?: unknown): Failure => {
    const text = textOf(message)
    return {
      name: textOf(name),
      message: withoutSecrets(text),
      stack: withoutSecrets(textOf(stack ?? new Error(text).stack)),
    }
  }
  // An error without a stack gets an empty one; undefined would make `found` put in the stack of
  // this very function.
  if (failure instanceof Error) return found(failure.name, failure.message, failure.stack ?? '')
  if (typeof failure === 'string') return found('Error', failure)
  // Numbers, null, undefined and functions end here: a promise rejected with 404 becomes
  // `UnknownError` with the message `404`.
  if (!failure || typeof failure !== 'object') return found('UnknownError', failure)
  const { name, message, stack } = failure as Partial<Failure>
  // `||` also replaces empty texts. `{ code: 7 }` has neither name nor message, so it becomes
  // `Error` with its own JSON as message.
  return found(name || 'Error', message || textOf(failure, JSON.stringify), stack || undefined)
}

const FRAME = /\bat\s+(?:(?:async|new)\s+)?(?:(\S+)\s+(?:\[as \S+\]\s+)?)?\(?(.+?):(\d+):(\d+)/

const parseStack = (stack: string) =>
  stack
    .split('\n')
    .slice(1, 1 + CONFIG.maxStackFrames)
    .flatMap((text) => {
      // The limit above counts lines read after the first, not frames found: a line without a
      // position uses up a place and gives nothing.
      const [, name, file, line, column] = FRAME.exec(text) ?? []
      return file ? [{ function: name ?? 'anonymous', file, line: Number(line), column: Number(column) }] : []
    })

/**
 * The second line of the stack is where it was thrown, so the same message from two places counts
 * as two failures. With a single line the hashed text is just `Error:abc:`.
 */
const generateFingerprint = ({ name, message, stack }: Failure) =>
  textHash(`${name}:${message}:${stack.split('\n')[1] ?? ''}`)

/** Its own line on the console is no new failure. */
let writing = false

function captureError(
  failure: unknown,
  options: { type?: ErrorType; severity?: Severity; tags?: Data; extra?: Data; fingerprint?: string | null } = {},
): ErrorReport | null {
  // `Math.random()` stays below 1, so a rate of 1 drops nothing; 0.25 keeps about a quarter. What
  // is dropped here is not counted either.
  if (!CONFIG.enabled || Math.random() > CONFIG.sampleRate) return null
  const normal = normalizeError(failure)
  if (IGNORED.some((pattern) => pattern.test(normal.message))) return null
  const fingerprint = options.fingerprint ?? generateFingerprint(normal)
  const before = occurrences.get(fingerprint) ?? 0
  // Counted before the limit is applied, so `getStats` still sees repeats that give no report. The
  // eleventh finds 10 and passes, the twelfth finds 11 and stops.
  occurrences.set(fingerprint, before + 1)
  if (before > 10) return null

  const { type = ERROR_TYPES.SCRIPT, severity = SEVERITY.ERROR, tags = {}, extra = {} } = options
  const now = new Date()
  const report: ErrorReport = {
    id: newCode('err_'),
    type,
    severity,
    timestamp: +now,
    ...normal,
    stackFrames: parseStack(normal.stack),
    fingerprint,
    count: before + 1,
    context: {
      url: pageAddress(),
      userAgent: navigator.userAgent,
      ...user,
      viewport: { width: innerWidth, height: innerHeight },
      timestamp: now.toISOString(),
    },
    breadcrumbs: breadcrumbs.slice(-20),
    tags,
    extra,
  }
  // Memory holds up to `maxErrors`, the device 50, both shared by all kinds of failure.
  keepNewest(errors, report, CONFIG.maxErrors)
  addToStored(CONFIG.storageKey, report, 50)
  if (CONFIG.reportEndpoint) void reportError(report)
  // With console capture on, `console.error` is the wrapper from `setupGlobalHandlers`. Without
  // this flag the line below would be captured as a new failure, which would write its own line,
  // and so on.
  writing = true
  try {
    console.error('[ErrorTracker]', report.message, report)
  } finally {
    writing = false
  }
  return report
}

/** `keepalive`: it is sent although the page closes. */
async function reportError(report: ErrorReport) {
  try {
    const headers = { 'Content-Type': 'application/json' }
    // `fetch` rejects when no reply comes, not for a status such as 500, so any reply counts as
    // sent. A report that cannot become JSON also ends in the catch.
    await fetch(CONFIG.reportEndpoint, { method: 'POST', headers, body: JSON.stringify(report), keepalive: true })
  } catch {
    // A warning, because `console.error` may be captured and would start another report that fails
    // the same way.
    console.warn('[ErrorTracker] Failed to report error')
  }
}

function onError(event: ErrorEvent) {
  // For a failed resource the target is the element; for an error in a script it is the window.
  const element = event.target
  if (element instanceof Element && ['SCRIPT', 'LINK', 'IMG'].includes(element.tagName)) {
    const { src, href } = element as Partial<HTMLImageElement & HTMLLinkElement>
    const address = withoutSecrets(src || href || '')
    captureError(new Error(`Failed to load resource: ${address}`), {
      type: ERROR_TYPES.RESOURCE,
      severity: SEVERITY.WARNING,
      extra: { element: element.tagName, src: address },
    })
    return
  }
  const { filename, lineno, colno } = event
  // `event.error` is empty for scripts of other origins. The bare message is then used, and
  // `IGNORED` drops the browser's `Script error.`
  captureError(event.error ?? event.message, { extra: { filename, lineno, colno } })
}

/**
 * Meant to run once: a second call would capture each rejection twice and wrap `console.error`
 * again. `onError` alone would not double, being the same function each time.
 */
function setupGlobalHandlers() {
  // Elements that fail to load tell only themselves: their event does not rise.
  if (CONFIG.captureGlobalErrors) addEventListener('error', onError, true)
  if (CONFIG.captureUnhandledRejections)
    addEventListener('unhandledrejection', ({ reason }) => {
      captureError(reason, { type: ERROR_TYPES.PROMISE, extra: { promise: 'unhandled' } })
    })
  if (!CONFIG.captureConsoleErrors) return
  const write = console.error
  console.error = (...parts: unknown[]) => {
    if (!writing) {
      // Errors give their message and everything else its text, so `console.error('một', new
      // Error('hai'))` is captured as `một hai`.
      const message = parts.map((part) => (part instanceof Error ? part.message : textOf(part))).join(' ')
      captureError(new Error(message), { type: ERROR_TYPES.CONSOLE })
    }
    write.apply(console, parts)
  }
}

/** "div#list > table.grid.wide > td" */
function getElementSelector(element: Element | null) {
  const path: string[] = []
  // Climbs from the element and stops below `body` or after five steps, so a deep element loses
  // its outermost ancestors.
  for (let at = element; at && at !== document.body && path.length < 5; at = at.parentElement) {
    // The attribute is read because `className` is not a string on SVG elements. `class="a  b c"`
    // on a `main` gives `main.a.b`; classes are left out when there is an id.
    const classes = (at.getAttribute('class') ?? '').split(/\s+/).filter(Boolean).slice(0, 2)
    path.unshift(at.tagName.toLowerCase() + (at.id ? `#${at.id}` : classes.map((name) => `.${name}`).join('')))
  }
  return path.join(' > ')
}

const addressOf = (target: RequestInfo | URL) =>
  withoutSecrets(typeof target === 'string' ? target : target instanceof URL ? target.href : target.url)

/**
 * Wraps whatever the two globals are now. Code that took its own reference to `fetch` earlier is
 * not followed, and a second call would record each request twice.
 */
function followRequests() {
  globalThis.XMLHttpRequest = class extends XMLHttpRequest {
    #request = ''
    constructor() {
      super()
      // `loadend` comes after success, failure, abort and timeout alike; without a reply the
      // status is 0.
      this.addEventListener('loadend', () =>
        addBreadcrumb('xhr', this.#request, { status: this.status, statusText: this.statusText }),
      )
    }
    override open(method: string, url: string | URL, ...rest: unknown[]) {
      this.#request = `${method} ${withoutSecrets(String(url))}`
      // Passes on just as many arguments as came. An explicit undefined in third place would count
      // as false and make the request synchronous.
      super.open(...([method, url, ...rest] as Parameters<XMLHttpRequest['open']>))
    }
  }

  const request = globalThis.fetch
  globalThis.fetch = async (target, options) => {
    const message = `${options?.method ?? 'GET'} ${addressOf(target)}`
    try {
      // The breadcrumb is added once the reply arrives, so the trail is in the order of answers,
      // not of calls.
      const reply = await request.call(globalThis, target, options)
      addBreadcrumb('fetch', message, { status: reply.status, ok: reply.ok })
      return reply
    } catch (error) {
      addBreadcrumb('fetch', message, { error: withoutSecrets(normalizeError(error).message), level: 'error' })
      // The caller must see the same failure as without the wrapper.
      throw error
    }
  }
}

function setupAutoBreadcrumbs() {
  const onClick = ({ target }: Event) => {
    if (!(target instanceof Element)) return
    addBreadcrumb('ui', 'click', {
      selector: getElementSelector(target),
      text: (target.textContent ?? '').slice(0, 50),
    })
  }
  // Capturing, so that a click is recorded even if a handler further down stops it.
  document.addEventListener('click', onClick, true)
  addEventListener('popstate', () => addBreadcrumb('navigation', 'popstate', { url: pageAddress() }))
  followRequests()
}

/**
 * `filter` makes a new array, so `errors` keeps its order. Reversing first lets the stable sort
 * put the later of two reports from the same millisecond in front.
 */
const getErrors = ({ type, severity, since }: { type?: ErrorType; severity?: Severity; since?: number } = {}) =>
  errors
    .filter(
      (one) =>
        (!type || one.type === type) &&
        (!severity || one.severity === severity) &&
        one.timestamp >= (since ?? -Infinity),
    )
    .reverse()
    .sort((one, other) => other.timestamp - one.timestamp)

function getStats() {
  // Later entries overwrite earlier ones, leaving the newest report for each fingerprint. Totals
  // count reports still held, `topErrors` counts sightings: twelve equal failures give a total of
  // 11 and a count of 12.
  const latest = new Map(errors.map((one) => [one.fingerprint, one]))
  return {
    total: errors.length,
    lastHour: getErrors({ since: Date.now() - HOUR }).length,
    lastDay: getErrors({ since: Date.now() - 24 * HOUR }).length,
    byType: countBy(errors, (one) => one.type),
    bySeverity: countBy(errors, (one) => one.severity),
    topErrors: [...latest.values()]
      .map(({ fingerprint, message }) => ({ fingerprint, message, count: occurrences.get(fingerprint) ?? 0 }))
      .sort((one, other) => other.count - one.count)
      .slice(0, 5),
  }
}

export const ErrorTracker = {
  CONFIG,
  ERROR_TYPES,
  SEVERITY,
  captureError,
  addBreadcrumb,
  setupGlobalHandlers,
  setupAutoBreadcrumbs,
  getErrors,
  getStats,
  /** Whose failures the next reports are. */
  setUser(userId: string | null, sessionId: string | null = null) {
    // Both are replaced together: leaving out the session clears it. Reports already made keep the
    // user they had.
    user = { userId, sessionId }
  },
}
