// `RateLimiter`: how often something may be done per key within a sliding window. Lives as long as the page.

interface Settings {
  /** Length of the sliding window, in ms. */
  windowMs: number
  /** Requests allowed per key within the window. */
  maxRequests: number
  /** How long a key stays blocked once it reaches the limit, in ms. */
  blockDuration: number
  /** Keys that are never limited. */
  whitelist: readonly string[]
  /**
   * Called when a block begins, not for further calls refused while it lasts.
   */
  onLimitReached?: (key: string, about: { limiter: string; requests: number; limit: number }) => void
}

const DEFAULT_CONFIG: Settings = { windowMs: 60_000, maxRequests: 60, blockDuration: 60_000, whitelist: [] }
const LONGEST_LOG = 1000

export interface CheckAnswer {
  allowed: boolean
  remaining: number
  /** Milliseconds since 1970. */
  resetTime: number
  /** Seconds. */
  retryAfter?: number
  blocked?: true
}
interface Block {
  limiter: string
  key: string
  until: number
  reason: 'rate_limit_exceeded'
}
interface LimitEvent {
  timestamp: number
  limiter: string
  key: string
  action: string
}

/**
 * A limiter's requests live in the object, but blocks and logs are kept by name. A limiter created
 * again under the same name starts with no requests and still meets the blocks of the earlier one.
 */
const limiters = new Map<string, Limiter>()
/** By limiter and key. */
const blocks = new Map<string, Map<string, Block>>()
const logs = new Map<string, LimitEvent[]>()

/**
 * Rounded up, so that nobody is told to come back too early: 1 ms is given as 1 s.
 */
const seconds = (ms: number) => Math.ceil(ms / 1000)

function logRateLimitEvent(limiter: string, key: string, action: string) {
  const events = logs.get(limiter) ?? []
  events.push({ timestamp: Date.now(), limiter, key, action })
  // Keeps the newest 1000 events of a limiter and drops the oldest.
  logs.set(limiter, events.slice(-LONGEST_LOG))
}

class Limiter {
  readonly requests = new Map<string, number[]>()
  readonly settings: Settings

  constructor(
    readonly name: string,
    settings: Partial<Settings>,
  ) {
    this.settings = { ...DEFAULT_CONFIG, ...settings }
  }

  private recent(key: string, now = Date.now()) {
    // A request made exactly `windowMs` ago no longer counts. The result is a new array, not the
    // stored one.
    return (this.requests.get(key) ?? []).filter((time) => time > now - this.settings.windowMs)
  }

  /**
   * Asking counts as a request when it is allowed. With `maxRequests` 3, three calls leave 2, 1
   * and 0, and the fourth starts a block. Refused calls are not added to the window.
   */
  check(key: string): CheckAnswer {
    const { maxRequests, blockDuration, whitelist, windowMs, onLimitReached } = this.settings
    if (whitelist.includes(key)) return { allowed: true, remaining: Infinity, resetTime: 0 }
    const now = Date.now()
    const held = blocks.get(this.name)
    const block = held?.get(key)
    if (block && block.until > now)
      return {
        allowed: false,
        remaining: 0,
        resetTime: block.until,
        retryAfter: seconds(block.until - now),
        blocked: true,
      }
    // The end of a block does not empty the window. With a block of 10 s and a window of 60 s, the
    // next call may still find the old requests and be blocked anew.
    held?.delete(key)

    const times = this.recent(key, now)
    // Stored before the push below, which then reaches the stored array; this also drops the times
    // that have left the window.
    this.requests.set(key, times)
    if (times.length >= maxRequests) {
      const until = now + blockDuration
      const all = held ?? new Map<string, Block>()
      blocks.set(this.name, all.set(key, { limiter: this.name, key, until, reason: 'rate_limit_exceeded' }))
      // The block is already set here, so it stands even if the callback throws; the log entry
      // would then be missing.
      onLimitReached?.(key, { limiter: this.name, requests: times.length, limit: maxRequests })
      logRateLimitEvent(this.name, key, 'blocked')
      return { allowed: false, remaining: 0, resetTime: until, retryAfter: seconds(blockDuration), blocked: true }
    }
    times.push(now)
    // The first entry is the oldest, so this is when the next place becomes free. It exists for
    // certain, as `now` was just added.
    return { allowed: true, remaining: maxRequests - times.length, resetTime: times[0]! + windowMs }
  }

  consume(key: string) {
    // The same as `check`, which uses up a request as well; calling both counts twice.
    return this.check(key)
  }

  reset(key: string) {
    this.requests.delete(key)
    blocks.get(this.name)?.delete(key)
  }

  getStatus(key: string) {
    // Counts without adding a request, unlike `check`. The remainder is held at zero or above.
    const requests = this.recent(key).length
    const limit = this.settings.maxRequests
    const blocked = !!blocks.get(this.name)?.has(key)
    return { key, requests, limit, remaining: Math.max(0, limit - requests), blocked }
  }

  clear() {
    // Settings and logs stay; only requests and blocks go.
    this.requests.clear()
    blocks.delete(this.name)
  }

  /** Requests within the window, by key. */
  activity() {
    return [...this.requests.keys()].map((key) => this.recent(key).length).filter(Boolean)
  }
}

/**
 * A block that has run out stays in its map until its key is checked again or reset, hence the
 * filter by time.
 */
const blocksNow = () =>
  [...blocks.values()].flatMap((held) => [...held.values()]).filter(({ until }) => until > Date.now())

export const RateLimiter = {
  /** Takes the place of an earlier limiter of this name. */
  create(name: string, settings: Partial<Settings> = {}) {
    const limiter = new Limiter(name, settings)
    limiters.set(name, limiter)
    return limiter
  },

  /** The function, refusing calls beyond the limit with an error of the code `RATE_LIMIT_EXCEEDED`. */
  withRateLimit<This, Args extends unknown[], Result>(
    work: (this: This, ...args: Args) => Result,
    name: string,
    key: string | ((...args: Args) => string) = 'default',
  ): (this: This, ...args: Args) => Result | Promise<Result> {
    // Looked up once, when the function is wrapped. A limiter created later under this name does
    // not replace it here.
    const limiter = limiters.get(name)
    if (!limiter) {
      console.warn(`[RateLimiter] Limiter not found: ${name}`)
      // Without a limiter the function comes back unwrapped: no limit, and its result is not
      // turned into a promise.
      return work
    }
    return async function (this: This, ...args: Args) {
      const { allowed, retryAfter } = limiter.check(typeof key === 'function' ? key(...args) : key)
      // Inside an async function this rejects the promise, so callers must await or catch it;
      // `work` is not called.
      if (!allowed) throw Object.assign(new Error('Rate limit exceeded'), { code: 'RATE_LIMIT_EXCEEDED', retryAfter })
      return await work.apply(this, args)
    }
  },

  /** Newest first. */
  getLogs(name?: string, { limit = 100, action }: { limit?: number; action?: string } = {}) {
    const events = name ? (logs.get(name) ?? []) : [...logs.values()].flat()
    // `filter` makes a copy, so `reverse` leaves the stored log alone. Reversing before the stable
    // sort keeps events of the same millisecond newest first.
    return events
      .filter((event) => !action || event.action === action)
      .reverse()
      .sort((one, other) => other.timestamp - one.timestamp)
      .slice(0, limit)
  },

  getBlockedKeys: () => blocksNow().map((block) => ({ ...block, remainingSeconds: seconds(block.until - Date.now()) })),

  getStats: () =>
    Object.fromEntries(
      [...limiters].map(([name, limiter]) => {
        const { maxRequests, windowMs } = limiter.settings
        const active = limiter.activity()
        // Allowed requests still within the window, not a total since the page opened.
        const totalRequests = active.reduce((total, count) => total + count, 0)
        const blockedKeys = blocksNow().filter((block) => block.limiter === name).length
        return [name, { maxRequests, windowMs, totalRequests, activeKeys: active.length, blockedKeys }]
      }),
    ),
}
