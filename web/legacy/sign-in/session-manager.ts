// `SessionManager`: one session of a user on this device, with an end, a limit for doing nothing and a warning before.
import { textHash } from '#legacy/text-hash'
import { Helpers } from '#legacy/utilities/helpers'
import { newCode } from '#utils/codes'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'

/** Times in ms. */
const CONFIG = {
  deviceKey: 'legacyDeviceId',
  storageKey: 'legacyUserSession',
  absoluteTimeout: 12 * 3_600_000,
  sessionTimeout: 60 * 60_000,
  warningBefore: 5 * 60_000,
}
/**
 * An end or a warning is noticed up to 30 s after its moment, or later where the browser slows
 * timers. `isValid` looks at the clock itself and does not wait for this check.
 */
const CHECK_EVERY = 30_000
/**
 * The stored activity time may trail the one in memory by up to this long.
 */
const SAVE_EVERY = 60_000

interface User {
  id?: string
  uid?: string
  username?: string
  email?: string | null
  role?: string
}

export interface UserSession {
  id: string
  userId?: string
  username?: string | null
  role: string
  device: ReturnType<typeof getDeviceInfo>
  createdAt: number
  lastActivity?: number
  expiresAt: number
  /** Kept for all tabs and later visits, not for this tab alone. */
  rememberMe: boolean
  metadata: object
  savedAt?: number
}

/**
 * `create` hands this same object to its caller, so later changes by `extend` or `keepActivity`
 * show there too. Null means that no session runs in this tab.
 */
let current: UserSession | null = null
/**
 * Exact time of the last sign of work. `current.lastActivity` follows it only when `keepActivity`
 * or `extend` runs.
 */
let lastActivity = 0
let warned = false
let checking: ReturnType<typeof setInterval> | undefined
let onSessionExpire: ((ended: UserSession) => void) | undefined
let onSessionWarning: ((msLeft: number) => void) | undefined

// ---- the device

function generateDeviceId() {
  const known = deviceText(CONFIG.deviceKey)
  if (known) return known
  const traits = [
    navigator.userAgent,
    navigator.language,
    `${screen.width}x${screen.height}`,
    new Date().getTimezoneOffset(),
    navigator.hardwareConcurrency || 'unknown',
    navigator.platform,
  ]
  // Equal devices give an equal hash, so the time in base 36 tells them apart. The id is made once
  // and then read back from the device.
  const id = `dev_${textHash(traits.join('|'))}_${Date.now().toString(36)}`
  keepOnDevice(CONFIG.deviceKey, id)
  return id
}
let deviceId = ''
/**
 * Made on first use, not on import, and then kept for the life of the page.
 */
const ownId = () => (deviceId ||= generateDeviceId())

/**
 * The first match wins, so order matters: an agent with "Chrome Safari Edge" matches three
 * patterns and must come out as Edge.
 */
const browsers: [string, RegExp][] = [
  ['Edge', /Edge/],
  ['Chrome', /Chrome/],
  ['Firefox', /Firefox/],
  ['Safari', /Safari/],
  ['IE', /MSIE|Trident/],
]
/**
 * iPhone agents also say "like Mac OS X" and Android ones say "Linux", so the narrower names stand
 * first.
 */
const systems: [string, RegExp][] = [
  ['iOS', /iPhone|iPad/],
  ['Android', /Android/],
  ['Windows', /Windows/],
  ['macOS', /Mac/],
  ['Linux', /Linux/],
]
const label = (kinds: [string, RegExp][], agent: string) => kinds.find(([, sign]) => sign.test(agent))?.[0] ?? 'Unknown'

/**
 * A given `userAgent` changes only `browser`, `os` and `userAgent`; the other fields describe the
 * browser that runs this.
 */
const getDeviceInfo = (userAgent = navigator.userAgent) => ({
  id: ownId(),
  browser: label(browsers, userAgent),
  os: label(systems, userAgent),
  userAgent,
  screenSize: `${screen.width}x${screen.height}`,
  language: navigator.language,
  timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
})

// ---- keeping the record

function saveSession() {
  if (!current) return
  const place = current.rememberMe ? 'localStorage' : 'sessionStorage'
  try {
    // `savedAt` goes into the stored copy only, not onto `current`.
    globalThis[place].setItem(CONFIG.storageKey, JSON.stringify({ ...current, savedAt: Date.now() }))
  } catch (error) {
    console.warn('[SessionManager]', error) // it goes on in memory
  }
}

/**
 * The tab's own record goes before the shared one. A record past its limits is wiped through
 * `destroy`, which also ends a session in memory; text that is not JSON gives null and leaves
 * everything as it is.
 */
function loadSession(): UserSession | null {
  try {
    const text = sessionStorage.getItem(CONFIG.storageKey) ?? localStorage.getItem(CONFIG.storageKey)
    const stored = JSON.parse(text ?? 'null') as UserSession | null
    if (!stored || isValid(stored)) return stored
  } catch {
    return null
  }
  destroy()
  return null
}

function isValid(session: UserSession | null = current) {
  if (!session) return false
  const now = Date.now()
  // Both limits are inclusive: 60 minutes without activity still pass, one millisecond more does
  // not. A record without `lastActivity` counts from `createdAt`.
  return now <= session.expiresAt && now - (session.lastActivity ?? session.createdAt) <= CONFIG.sessionTimeout
}

// ---- activity and the end

const keepActivity = Helpers.throttle(() => {
  if (!current) return
  current.lastActivity = lastActivity
  // What another tab has ended must not come back for the next person.
  if (!current.rememberMe || deviceText(CONFIG.storageKey)?.includes(current.id)) saveSession()
}, SAVE_EVERY)
function noteActivity() {
  lastActivity = Date.now()
  keepActivity()
}
const signs = ['pointerdown', 'keydown', 'scroll', 'touchstart']
/**
 * Scroll events of inner elements do not bubble, so only the capture phase brings them to the
 * window. Removal must name the same `capture`, or the listeners stay.
 */
const watching = { passive: true, capture: true }
const startActivityTracking = () => signs.forEach((sign) => addEventListener(sign, noteActivity, watching))
const stopActivityTracking = () => signs.forEach((sign) => removeEventListener(sign, noteActivity, watching))

function startExpirationCheck() {
  // A second `begin` would otherwise leave the earlier interval running with nothing to stop it.
  stopExpirationCheck()
  checking = setInterval(checkExpiration, CHECK_EVERY)
}
function stopExpirationCheck() {
  clearInterval(checking)
  checking = undefined
}

function begin(session: UserSession, active: number) {
  current = session
  lastActivity = active
  warned = false
  startActivityTracking()
  startExpirationCheck()
}

function checkExpiration() {
  if (!current) return
  const now = Date.now()
  // The nearer of the two ends counts. After 55 idle minutes of a new session, 11 h 5 min and 5
  // min are left, so `left` is 5 min and the warning is due.
  const left = Math.min(current.expiresAt - now, CONFIG.sessionTimeout - (now - lastActivity))
  if (left <= 0) handleExpiration()
  else if (left <= CONFIG.warningBefore && !warned) {
    // Set before the question opens, since the checks go on while it waits for an answer and would
    // ask again.
    warned = true
    void handleWarning(left)
  }
}

function handleExpiration() {
  // `destroy` sets `current` to null, so the session is held here for the callback. The callback
  // runs last and may begin a new session without losing it.
  const ended = current!
  destroy()
  if (onSessionExpire) onSessionExpire(ended)
  else modules.Toast?.warning('Phiên làm việc đã hết hạn. Vui lòng đăng nhập lại.')
}

async function handleWarning(left: number) {
  if (onSessionWarning) return onSessionWarning(left)
  // Rounded up: 4.5 minutes left are announced as 5.
  const minutes = Math.ceil(left / 60_000)
  const asked = `Phiên làm việc sẽ hết hạn sau ${minutes} phút. Bạn có muốn gia hạn không?`
  // If the session ends while the question is open, `extend` returns false and no success is
  // shown.
  if ((await modules.UI?.confirm(asked)) && extend()) modules.Toast?.success('Đã gia hạn phiên làm việc')
}

/** `ms` from now. */
function extend(ms = CONFIG.absoluteTimeout) {
  if (!current) return false
  const now = Date.now()
  // Moves both limits, as a new `expiresAt` alone would leave the idle limit running out.
  Object.assign(current, { expiresAt: now + ms, lastActivity: now })
  lastActivity = now
  warned = false
  saveSession()
  return true
}

function destroy() {
  current = null
  lastActivity = 0
  warned = false
  // Each place has its own `try`, so a failure in one does not keep the record in the other.
  for (const place of ['sessionStorage', 'localStorage'] as const)
    try {
      globalThis[place].removeItem(CONFIG.storageKey)
    } catch {
      // then there is no record either
    }
  stopActivityTracking()
  stopExpirationCheck()
}

function formatDuration(ms: number) {
  if (ms < 0) return 'Expired'
  // Parts are cut, not rounded, and only the two largest are shown: 90,061,000 ms are 90,061 s or
  // 1,501 min, hence "25h 1m".
  const seconds = Math.floor(ms / 1000)
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  if (hours) return `${hours}h ${minutes % 60}m`
  return minutes ? `${minutes}m ${seconds % 60}s` : `${seconds}s`
}

export const SessionManager = {
  create(user: User, { rememberMe = false, metadata = {} }: { rememberMe?: boolean; metadata?: object } = {}) {
    const now = Date.now()
    const session: UserSession = {
      id: newCode('sess_'),
      userId: user.id || user.uid,
      username: user.username || user.email,
      role: user.role || 'user',
      device: getDeviceInfo(),
      createdAt: now,
      lastActivity: now,
      expiresAt: now + CONFIG.absoluteTimeout,
      rememberMe,
      metadata,
    }
    // Must come before `saveSession`, which writes whatever `current` holds.
    begin(session, now)
    saveSession()
    return session
  },

  restore() {
    const stored = loadSession()
    if (stored) begin(stored, stored.lastActivity ?? Date.now())
    return stored
  },

  isValid,
  extend,
  destroy,
  checkExpiration,
  formatDuration,
  getDeviceInfo,

  getSecurityInfo() {
    if (!current) return null
    const now = Date.now()
    const { id, userId, device, createdAt, expiresAt } = current
    const inactive = now - lastActivity
    return {
      sessionId: id,
      userId,
      device,
      createdAt: new Date(createdAt).toISOString(),
      lastActivity: new Date(lastActivity).toISOString(),
      expiresAt: new Date(expiresAt).toISOString(),
      sessionAge: formatDuration(now - createdAt),
      inactiveTime: formatDuration(inactive),
      timeUntilTimeout: formatDuration(CONFIG.sessionTimeout - inactive),
      timeUntilAbsoluteExpiry: formatDuration(expiresAt - now),
      isValid: isValid(),
    }
  },

  // Called without a callback, this brings back the built-in message; `onWarning` likewise brings
  // back the question.
  onExpire: (callback?: typeof onSessionExpire) => void (onSessionExpire = callback),
  onWarning: (callback?: typeof onSessionWarning) => void (onSessionWarning = callback),
  get deviceId() {
    return ownId()
  },
}

declare module '#utils/modules' {
  interface Modules {
    SessionManager: typeof SessionManager
  }
}
