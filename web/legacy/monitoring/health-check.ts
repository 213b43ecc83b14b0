// `HealthCheck`: whether what the page depends on answers, how fast, and how it was in the last 24 hours.
import { auth } from '#utils/server/backend'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { keepNewest } from './log-tools'

const CHECK_TYPES = {
  HTTP: 'http',
  FIREBASE: 'firebase',
  WEBSOCKET: 'websocket',
  STORAGE: 'storage',
  CUSTOM: 'custom',
} as const
const STATUS = { HEALTHY: 'healthy', DEGRADED: 'degraded', UNHEALTHY: 'unhealthy', UNKNOWN: 'unknown' } as const
type Status = (typeof STATUS)[keyof typeof STATUS]

interface Endpoint {
  name: string
  type: (typeof CHECK_TYPES)[keyof typeof CHECK_TYPES]
  /** For `FIREBASE` the service: auth, firestore, storage, functions. */
  url: string | null
  method: string
  headers: Record<string, string>
  expectedStatus: number
  /**
   * In milliseconds, and read by the HTTP and WebSocket checks alone.
   */
  timeout: number
  interval: number
  /**
   * Used by `CUSTOM`. What it resolves to is ignored; a throw or rejection means failure, and null
   * passes.
   */
  checkFn: (() => Promise<unknown>) | null
  /**
   * This and `lastStatus` are written by `checkEndpoint`; values given at registration are
   * overwritten.
   */
  lastCheck: number | null
  lastStatus: Status
}

interface StatusRecord {
  status: Status
  lastCheck: number | null
  latency: number | null
  /**
   * Null means the check passed. An empty text is still a failure, so compare with null.
   */
  error: string | null
  consecutiveFailures: number
}
type HistoryRecord = StatusRecord & { name: string; recordedAt: number }

/**
 * `timeout` and `checkInterval` are copied into an endpoint when it is registered; changing them
 * later affects only endpoints registered afterwards.
 */
const CONFIG = {
  timeout: 10_000,
  checkInterval: 5 * 60_000,
  retryCount: 3,
  retryDelay: 1000,
  storageKey: 'shell_health',
  onStatusChange: null as ((name: string, status: Status, previous: Status) => void) | null,
  endpoints: [] as Endpoint[],
}
/**
 * Measured around the whole check, so the first Firebase check includes loading the SDK's parts.
 */
const SLOW_MS = 3000
/** A day of the three ready-made endpoints. */
const MAX_HISTORY = 1000
const DAY = 86_400_000
const TEST_KEY = '_health_check_test'

/**
 * One object shared by all endpoints not yet checked, so it must not be changed in place;
 * `checkEndpoint` puts a new record instead.
 */
const unknown: StatusRecord = {
  status: STATUS.UNKNOWN,
  lastCheck: null,
  latency: null,
  error: null,
  consecutiveFailures: 0,
}
/**
 * Keyed by name: two endpoints with the same name would share one status and one history.
 */
const statuses = new Map<string, StatusRecord>()
/**
 * One list for all endpoints. Three of them every five minutes make 3 × 288 = 864 records a day,
 * which fits in 1000; more endpoints or shorter intervals leave `getUptime` less than a day to
 * look at.
 */
const history: HistoryRecord[] = []

function registerEndpoint(endpoint: Partial<Endpoint>) {
  const { name } = endpoint
  if (!name) {
    console.warn('[HealthCheck] Endpoint name is required')
    return
  }
  // The given values come after the defaults, so a property passed as undefined replaces its
  // default too; leave it out instead.
  CONFIG.endpoints.push({
    type: CHECK_TYPES.HTTP,
    url: null,
    method: 'GET',
    headers: {},
    expectedStatus: 200,
    timeout: CONFIG.timeout,
    interval: CONFIG.checkInterval,
    checkFn: null,
    ...endpoint,
    name,
    lastCheck: null,
    lastStatus: STATUS.UNKNOWN,
  })
  // Forgets what was known under this name, so `loadStatus` has to come after registration.
  statuses.set(name, unknown)
  console.log(`[HealthCheck] Registered endpoint: ${name}`)
}

async function checkHTTP({ url, method, headers, expectedStatus, timeout }: Endpoint) {
  const aborter = new AbortController()
  const timer = setTimeout(() => aborter.abort(), timeout)
  try {
    // `no-store` keeps the browser's cache from answering for a server that is down.
    const reply = await fetch(url ?? '', { method, headers, mode: 'cors', cache: 'no-store', signal: aborter.signal })
    if (reply.status !== expectedStatus) throw new Error(`Expected status ${expectedStatus}, got ${reply.status}`)
  } catch (error) {
    // The signal tells our own timeout from other failures, which pass on unchanged, as does the
    // wrong status thrown above.
    if (aborter.signal.aborted) throw new Error('Request timeout', { cause: error })
    throw error
  } finally {
    clearTimeout(timer)
  }
}

/** The SDK's parts come from the server when they are first needed: without it they are missing. */
async function client<Part>(load: () => Promise<Part>, missing = 'Firebase not available') {
  try {
    // The `await` is needed: a bare `return load()` would let the rejection leave without passing
    // the catch.
    return await load()
  } catch (error) {
    throw new Error(missing, { cause: error })
  }
}

async function checkFirebase({ url }: Endpoint) {
  const service = url || 'firestore'
  // `true` forces a new token, so the server is really asked. With nobody signed in there is
  // nothing to ask and the check passes.
  if (service === 'auth') await auth.currentUser?.getIdToken(true)
  else if (service === 'firestore') {
    const { db, doc, getDocFromServer } = await client(() => import('#utils/db'))
    // Read from the server, because the local cache could answer while offline.
    await getDocFromServer(doc(db, '_health/check'))
  } else if (service === 'storage') {
    const { getMetadata, ref, storage } = await client(() => import('#utils/server/files'))
    await getMetadata(ref(storage, '_health/check.txt')).catch(() => {}) // the file need not be there
  } else if (service === 'functions')
    await client(() => import('firebase/functions'), 'Firebase Functions not initialized')
  else throw new Error(`Unknown Firebase service: ${service}`)
}

const checkWebSocket = ({ url, timeout }: Endpoint) =>
  new Promise<void>((resolve, reject) => {
    const socket = new WebSocket(url ?? '')
    const timer = setTimeout(() => {
      // Closing a socket that is still connecting also fires `error`, but later: the promise is by
      // then rejected with the timeout, and the second rejection does nothing.
      socket.close()
      reject(new Error('WebSocket connection timeout'))
    }, timeout)
    socket.addEventListener('open', () => {
      clearTimeout(timer)
      // Opening is all that is tested; no message is sent, and the connection is not kept.
      socket.close()
      resolve()
    })
    socket.addEventListener('error', () => {
      clearTimeout(timer)
      reject(new Error('WebSocket connection failed'))
    })
  })

function tryStore(name: 'localStorage' | 'sessionStorage') {
  try {
    // Inside the `try`, because merely reading this property throws where the browser blocks
    // storage.
    const store = globalThis[name]
    const now = String(Date.now())
    store.setItem(TEST_KEY, now)
    const back = store.getItem(TEST_KEY)
    store.removeItem(TEST_KEY)
    if (name === 'localStorage' && back !== now) throw new Error('localStorage read/write mismatch')
  } catch (error) {
    throw new Error(`${name} error: ${(error as Error).message}`, { cause: error })
  }
}

async function checkStorage() {
  tryStore('localStorage')
  tryStore('sessionStorage')
  const { usage = 0, quota = 0 } = (await navigator.storage?.estimate?.()) ?? {}
  // Where the browser gives no estimate this is 0 / 0, NaN, which is not above 90, so the check
  // passes.
  const share = (usage / quota) * 100
  if (share > 90) throw new Error(`Storage nearly full: ${share.toFixed(1)}% used`)
}

async function test(endpoint: Endpoint) {
  if (endpoint.type === CHECK_TYPES.HTTP) await checkHTTP(endpoint)
  else if (endpoint.type === CHECK_TYPES.FIREBASE) await checkFirebase(endpoint)
  else if (endpoint.type === CHECK_TYPES.WEBSOCKET) await checkWebSocket(endpoint)
  else if (endpoint.type === CHECK_TYPES.STORAGE) await checkStorage()
  else if (endpoint.type === CHECK_TYPES.CUSTOM) await endpoint.checkFn?.()
}

/**
 * Writes the whole status map and history each time, so the new status must already be in
 * `statuses`.
 */
function recordHistory(name: string, outcome: StatusRecord) {
  keepNewest(history, { name, ...outcome, recordedAt: Date.now() }, MAX_HISTORY)
  keepOnDevice(CONFIG.storageKey, { status: Object.fromEntries(statuses), history })
}

/**
 * A failed check becomes an outcome, not a rejection, which lets `start` call it without waiting.
 * Every call counts: it replaces the status, adds to the history and may report a change.
 */
async function checkEndpoint(endpoint: Endpoint): Promise<StatusRecord> {
  const start = performance.now()
  let error: string | null = null
  try {
    await test(endpoint)
  } catch (failure) {
    // A rejection without a reason becomes an empty text, which the comparison with null below
    // still takes for a failure.
    error = failure instanceof Error ? failure.message : String(failure ?? '')
  }
  const latency = Math.round(performance.now() - start)
  const status = error !== null ? STATUS.UNHEALTHY : latency > SLOW_MS ? STATUS.DEGRADED : STATUS.HEALTHY
  const previous = statuses.get(endpoint.name) ?? unknown
  // Only unhealthy outcomes add up: two failures and then a slow answer give 1, 2, 0.
  const consecutiveFailures = status === STATUS.UNHEALTHY ? previous.consecutiveFailures + 1 : 0
  const outcome = { status, lastCheck: Date.now(), latency, error, consecutiveFailures }
  statuses.set(endpoint.name, outcome)
  endpoint.lastCheck = outcome.lastCheck
  endpoint.lastStatus = status
  recordHistory(endpoint.name, outcome)
  if (status !== previous.status)
    try {
      // Called last, when everything is stored, and only on a change. If it throws, the outcome is
      // still returned.
      CONFIG.onStatusChange?.(endpoint.name, status, previous.status)
    } catch (failure) {
      console.error('[HealthCheck] onStatusChange failed:', failure)
    }
  return outcome
}

const sleep = (ms: number) => new Promise((done) => void setTimeout(done, ms))

/**
 * A slow answer is an answer, so only unhealthy ones are tried again. Each try is a full check
 * with its own history record: three failures lower the uptime three times.
 */
async function checkWithRetry(endpoint: Endpoint, attempts = CONFIG.retryCount): Promise<StatusRecord> {
  for (let attempt = 1; attempt <= attempts; attempt++) {
    const outcome = await checkEndpoint(endpoint)
    if (outcome.status !== STATUS.UNHEALTHY) return outcome
    if (attempt < attempts) await sleep(CONFIG.retryDelay)
  }
  // Holds the outcome of the last try; with zero attempts nothing is checked and the known status
  // comes back.
  return statuses.get(endpoint.name) ?? unknown
}

/** In whole per cent; slow answers count against it. */
function getUptime(name: string, period = DAY): number | null {
  const since = Date.now() - period
  const records = history.filter((one) => one.name === name && one.recordedAt >= since)
  // No records means not known, which must not read as 0 per cent.
  if (!records.length) return null
  return Math.round((records.filter(({ status }) => status === STATUS.HEALTHY).length / records.length) * 100)
}

/**
 * Belongs after registration and before the first check. A check writes only what is in memory, so
 * one made earlier would replace the stored history, and a second load would add the same records
 * twice.
 */
function loadStatus() {
  const stored = deviceValue<{ status: Record<string, StatusRecord>; history: HistoryRecord[] }>(CONFIG.storageKey)
  for (const [name, one] of Object.entries(stored?.status ?? {})) statuses.set(name, one)
  for (const one of stored?.history ?? []) keepNewest(history, one, MAX_HISTORY)
}

function getOverallStatus(): Status {
  const found = new Set([...statuses.values()].map(({ status }) => status))
  if (!found.size) return STATUS.UNKNOWN
  // The worst status wins, so one unhealthy endpoint decides over any number of healthy ones.
  return [STATUS.UNHEALTHY, STATUS.DEGRADED].find((status) => found.has(status)) ?? STATUS.HEALTHY
}

function getSummary() {
  const endpoints = [...statuses].map(([name, one]) => ({ name, ...one, uptime24h: getUptime(name) }))
  const count = (status: Status) => endpoints.filter((one) => one.status === status).length
  return {
    overall: getOverallStatus(),
    timestamp: Date.now(),
    endpoints,
    counts: {
      total: endpoints.length,
      healthy: count(STATUS.HEALTHY),
      degraded: count(STATUS.DEGRADED),
      unhealthy: count(STATUS.UNHEALTHY),
      unknown: count(STATUS.UNKNOWN),
    },
  }
}

function getAlerts() {
  return [...statuses].flatMap(([endpoint, { status, error, latency, consecutiveFailures, lastCheck: timestamp }]) => {
    const alert = (level: 'critical' | 'warning' | 'info', text: string) => [
      { level, endpoint, message: `${endpoint} ${text}`, timestamp },
    ]
    // `||`, because the error of a failed check may be an empty text.
    if (status === STATUS.UNHEALTHY) return alert('critical', `is unhealthy: ${error || 'Unknown error'}`)
    if (status === STATUS.DEGRADED) return alert('warning', `is degraded: High latency (${latency}ms)`)
    return consecutiveFailures > 0 ? alert('info', `recovered after ${consecutiveFailures} failures`) : []
  })
}

const registerEndpoints = (endpoints: readonly Partial<Endpoint>[]) => endpoints.forEach(registerEndpoint)

const registerFirebaseEndpoints = () =>
  registerEndpoints([
    { name: 'Firebase Auth', type: CHECK_TYPES.FIREBASE, url: 'auth' },
    { name: 'Firebase Firestore', type: CHECK_TYPES.FIREBASE, url: 'firestore' },
    { name: 'Local Storage', type: CHECK_TYPES.STORAGE },
  ])

let timers: ReturnType<typeof setInterval>[] = []

/** Checks every endpoint now and then at its interval, until `stop`. */
function start() {
  // Without this a second `start` would leave the old timers running beside the new ones.
  stop()
  // Takes the endpoints and intervals as they are now; one registered later is checked only after
  // another `start`.
  timers = CONFIG.endpoints.map((endpoint) => {
    // `setInterval` first fires after a full interval, hence the check at once. The endpoints do
    // not wait for each other.
    void checkEndpoint(endpoint)
    return setInterval(() => void checkEndpoint(endpoint), endpoint.interval)
  })
}

function stop() {
  // `splice(0)` empties the list while handing over its timers, so a second `stop` finds nothing.
  // Checks already running still finish and are recorded.
  timers.splice(0).forEach(clearInterval)
}

export const HealthCheck = {
  CONFIG,
  CHECK_TYPES,
  STATUS,
  registerEndpoint,
  registerEndpoints,
  registerFirebaseEndpoints,
  checkEndpoint,
  checkWithRetry,
  getUptime,
  loadStatus,
  getOverallStatus,
  getSummary,
  getAlerts,
  start,
  stop,
}
