// `AuditLogger`: what people do on the page and what concerns its security, kept on the device and in `auditLogs`.
import { auth } from '#utils/server/backend'
import { newCode } from '#utils/codes'
import { modules } from '#utils/modules'
import { countBy, csvOf, keepNewest, addToStored, LARGEST_ENTRY, pageAddress, storedList } from './log-tools'

/** What stands before the first dot is the base type; "security." marks what concerns security. */
const LOG_TYPES = {
  LOGIN: 'auth.login',
  LOGOUT: 'auth.logout',
  CREATE: 'data.create',
  UPDATE: 'data.update',
  DELETE: 'data.delete',
  EXPORT: 'data.export',
  LOGIN_FAILED: 'security.login_failed',
  ACCESS_DENIED: 'security.access_denied',
  PASSWORD_RESET: 'security.password_reset',
} as const
const SEVERITY = { INFO: 'info', WARNING: 'warning', ERROR: 'error', CRITICAL: 'critical' } as const
type Severity = (typeof SEVERITY)[keyof typeof SEVERITY]
const COLORS: Record<Severity, string> = { info: '#2563eb', warning: '#d97706', error: '#dc2626', critical: '#7f1d1d' }

const CONFIG = {
  enabled: true,
  sensitiveFields: ['password', 'matkhau', 'token', 'secret', 'apikey', 'credential', 'cccd', 'otp'],
  maxLocalLogs: 1000,
  storageKey: 'shell_audit',
  pendingKey: 'shell_audit_pending',
  batchSize: 50,
  logToConsole: false,
}
const DAY = 86_400_000
const ANYBODY = 'anonymous'

type Data = Record<string, unknown>

export interface AuditEntry {
  id: string
  type: string
  severity: Severity
  timestamp: number
  isoTime: string
  userId: string
  sessionId: string | null
  data: unknown
  metadata: Data
}

let logs: AuditEntry[] = []
let pending: AuditEntry[] = []
let user: { userId: string | null; sessionId: string | null } = { userId: null, sessionId: null }

const isSensitive = (field: string) => CONFIG.sensitiveFields.some((word) => field.toLowerCase().includes(word))

/** Dates and other values that have a written form of their own stay as they are. */
function sanitizeData(data: unknown, above: readonly unknown[] = []): unknown {
  if (!data || typeof data !== 'object' || 'toJSON' in data) return data
  if (above.includes(data)) return '[Circular]'
  const clean = (one: unknown) => sanitizeData(one, [...above, data])
  if (Array.isArray(data)) return data.map(clean)
  return Object.fromEntries(
    Object.entries(data).map(([field, one]) => [field, isSensitive(field) ? '[REDACTED]' : clean(one)]),
  )
}

function storeLog(entry: AuditEntry) {
  keepNewest(logs, entry, CONFIG.maxLocalLogs)
  if (addToStored(CONFIG.storageKey, entry, 500)) return
  logs = logs.slice(-100)
  localStorage.setItem(CONFIG.storageKey, JSON.stringify(logs))
}

/** Other open pages add to the stored queue and take from it, too. */
function savePending(uploaded: readonly AuditEntry[] = []) {
  const known = new Set([...uploaded, ...pending].map(({ id }) => id))
  const others = storedList<AuditEntry>(CONFIG.pendingKey).filter(({ id }) => !known.has(id))
  localStorage.setItem(CONFIG.pendingKey, JSON.stringify([...others, ...pending]))
}

function log(
  type: string,
  data: unknown = {},
  options: { severity?: Severity; userId?: string; metadata?: Data } = {},
): AuditEntry | null {
  if (!CONFIG.enabled) return null
  const now = new Date()
  const deviceId = modules.SessionManager?.deviceId
  const entry: AuditEntry = {
    id: newCode('log_'),
    type,
    severity: options.severity ?? SEVERITY.INFO,
    timestamp: +now,
    isoTime: now.toISOString(),
    userId: options.userId ?? user.userId ?? ANYBODY,
    sessionId: user.sessionId,
    data: sanitizeData(data),
    metadata: {
      ...options.metadata,
      url: pageAddress(),
      userAgent: navigator.userAgent,
      screenSize: `${screen.width}x${screen.height}`,
      language: navigator.language,
      ...(deviceId && { deviceId }),
    },
  }
  pending.push(entry)
  storeLog(entry)
  try {
    savePending()
  } catch {
    // The device is full: the entry waits in the page.
  }
  if (CONFIG.logToConsole)
    console.log(`%c[Audit] ${type}`, `color: ${COLORS[entry.severity]}; font-weight: bold`, entry.data)
  return entry
}

function loadLogs() {
  const read = (key: string) => JSON.parse(localStorage.getItem(key) ?? 'null') as AuditEntry[] | null
  try {
    logs = read(CONFIG.storageKey) ?? logs
    pending = read(CONFIG.pendingKey) ?? pending
  } catch (error) {
    console.error('[AuditLogger] Failed to load logs:', error)
  }
}

/**
 * As the database takes it: no empty values, and no list directly in a list. Of an entry that the server would refuse as too
 * long the beginning goes, for all later ones would wait behind it.
 */
function storable(entry: AuditEntry): AuditEntry {
  const plain = JSON.parse(JSON.stringify(entry), function (this: unknown, _key, value: unknown) {
    return Array.isArray(this) && Array.isArray(value) ? JSON.stringify(value) : value
  }) as AuditEntry
  const text = JSON.stringify(plain)
  if (text.length < LARGEST_ENTRY - 1000) return plain // the upload adds its own fields
  return { ...plain, data: text.slice(0, LARGEST_ENTRY / 3), metadata: {} } // quotes double when they are written again
}

/** Nobody can upload in the name of others: what somebody else did on this device waits until that person is back. */
async function sync(): Promise<{ synced: number; pending?: number; error?: string }> {
  if (!pending.length) return { synced: 0 }
  const uid = auth.currentUser?.uid
  const batch = pending.filter(({ userId }) => userId === ANYBODY || userId === uid).slice(0, CONFIG.batchSize)
  pending = pending.filter((entry) => !batch.includes(entry))
  try {
    if (!uid) throw new Error('Chưa đăng nhập')
    if (!navigator.onLine) throw new Error('Không có kết nối mạng') // the database client would wait, and with it whoever asked
    if (batch.length) {
      const { db, doc, serverTimestamp, writeBatch } = await import('#utils/db') // too heavy for the page's start
      const writes = writeBatch(db)
      for (const entry of batch)
        writes.set(doc(db, 'auditLogs', entry.id), { ...storable(entry), sentBy: uid, syncedAt: serverTimestamp() })
      await writes.commit()
      console.log(`[AuditLogger] Synced ${batch.length} logs`)
      savePending(batch)
    }
    return { synced: batch.length, pending: pending.length }
  } catch (error) {
    pending = [...batch, ...pending]
    console.error('[AuditLogger] Sync failed:', error)
    return { synced: 0, error: (error as Error).message }
  }
}

interface Filters {
  /** A base type stands for all its sub-types. */
  type?: string
  severity?: Severity
  userId?: string
  startTime?: number
  endTime?: number
  offset?: number
  limit?: number
}

function getLogs(filters: Filters = {}) {
  const { type, severity, userId, startTime = -Infinity, endTime = Infinity, offset = 0, limit = 100 } = filters
  const found = logs
    .filter(
      (one) =>
        (!type || one.type === type || one.type.startsWith(`${type}.`)) &&
        (!severity || one.severity === severity) &&
        (!userId || one.userId === userId) &&
        one.timestamp >= startTime &&
        one.timestamp <= endTime,
    )
    .reverse()
    .sort((one, other) => other.timestamp - one.timestamp)
  return { total: found.length, logs: found.slice(offset, offset + limit) }
}

function getUserActivitySummary(userId: string, days = 7) {
  const since = Date.now() - days * DAY
  const actions = logs.filter((one) => one.userId === userId && one.timestamp >= since)
  return {
    userId,
    period: `${days} days`,
    totalActions: actions.length,
    byType: countBy(actions, ({ type }) => type.split('.')[0]!),
    bySeverity: countBy(actions, ({ severity }) => severity),
    lastActivity: actions.reduce<AuditEntry | null>(
      (last, one) => (last && last.timestamp >= one.timestamp ? last : one),
      null,
    ),
  }
}

const exportToCSV = (filters: Filters = {}) =>
  csvOf([
    ['ID', 'Type', 'Severity', 'Timestamp', 'User ID', 'Data', 'URL'],
    ...getLogs({ ...filters, limit: 10_000 }).logs.map((one) => [
      one.id,
      one.type,
      one.severity,
      one.isoTime,
      one.userId,
      JSON.stringify(one.data),
      one.metadata.url,
    ]),
  ])

function getStats() {
  const now = Date.now()
  const since = (start: number) => logs.filter(({ timestamp }) => timestamp >= start).length
  return {
    total: logs.length,
    pendingSync: pending.length,
    /** Since midnight UTC, like the times in the entries. */
    today: since(now - (now % DAY)),
    thisWeek: since(now - 7 * DAY),
    bySeverity: { info: 0, warning: 0, error: 0, critical: 0, ...countBy(logs, ({ severity }) => severity) },
    securityAlerts: logs.filter(({ type }) => type.startsWith('security.')).length,
  }
}

export const AuditLogger = {
  CONFIG,
  LOG_TYPES,
  SEVERITY,
  log,
  sanitizeData: (data: unknown) => sanitizeData(data),
  loadLogs,
  sync,
  getLogs,
  getUserActivitySummary,
  exportToCSV,
  getStats,
  /** Whose actions the next entries are. */
  setUser(userId: string | null, sessionId: string | null = null) {
    user = { userId, sessionId }
  },
}
