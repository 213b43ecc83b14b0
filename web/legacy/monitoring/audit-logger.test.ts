/*
 * Checks what `AuditLogger` keeps in the page, on the device and in the database. `openPage`
 * replaces the browser's globals and empties the logger's lists, which outlive a single test. The
 * upload tests run against the backend that `withBackend` sets up, signed in as `lan` or as
 * nobody, so access rules are tested along with the queue. After each test the settings, the user
 * and the clock are put back.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, deleteDoc, doc, getDoc, setDoc } from '#utils/db'
import { AuditLogger } from './audit-logger'

const { CONFIG } = AuditLogger
const given = { ...CONFIG }
const kept = new Map<string, string>()
/**
 * The longest text that `setItem` still accepts for one key; lowering it plays a full device.
 */
const room = { left: Infinity }

/** What a page has, in a test without one. */
function openPage() {
  kept.clear()
  room.left = Infinity
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    removeItem: (key: string) => kept.delete(key),
    setItem(key: string, text: string) {
      if (text.length > room.left) throw new DOMException('full', 'QuotaExceededError')
      kept.set(key, text)
    },
  })
  vi.stubGlobal('location', { href: 'https://shell.test/cu?access_token=abc&tab=2' })
  vi.stubGlobal('navigator', { userAgent: 'test', language: 'vi', onLine: true })
  vi.stubGlobal('screen', { width: 1920, height: 1080 })
  // `loadLogs` keeps its present lists when a key is missing, so empty lists must be stored to
  // clear what an earlier test left.
  kept.set(CONFIG.storageKey, '[]').set(CONFIG.pendingKey, '[]')
  AuditLogger.loadLogs()
}

afterEach(() => {
  Object.assign(CONFIG, given)
  AuditLogger.setUser(null)
  vi.useRealTimers()
})
const stored = (key: string) => JSON.parse(kept.get(key)!) as { id: string; data: any }[]

test('secrets are masked at any depth, dates stay dates, the caller keeps what it gave', () => {
  openPage()
  const at = new Date()
  const data: any = { userPassword: 'x', at, list: [{ Token: 'y', ok: 1 }] }
  // A loop, which would make `JSON.stringify` throw if it were not cut.
  data.self = data
  // The `url` given here must lose to the page's address, while `why` has no rival and stays.
  const entry = AuditLogger.log('data.update', data, { metadata: { url: 'mine', why: 'test' } })!
  expect(entry.data).toEqual({
    userPassword: '[REDACTED]',
    at,
    list: [{ Token: '[REDACTED]', ok: 1 }],
    self: '[Circular]',
  })
  expect(data.userPassword).toBe('x')
  expect(entry.metadata).toMatchObject({ url: 'https://shell.test/cu?access_token=***&tab=2', why: 'test' })
  CONFIG.enabled = false
  // Switched off, `log` returns null and adds nothing: the total stays at the one entry from
  // above.
  expect([AuditLogger.log('a'), AuditLogger.getStats().total]).toEqual([null, 1])
})

test('the device keeps the newest 500, and the newest 100 where it is full; what does not fit at all is told', () => {
  openPage()
  for (let n = 1; n <= 501; n++) AuditLogger.log('data.create', { n })
  // The device drops the first of 501 and starts at 2, while the page has room for 1000 and still
  // holds them all.
  expect([stored(CONFIG.storageKey).length, stored(CONFIG.storageKey)[0]!.data.n]).toEqual([500, 2])
  expect(AuditLogger.getStats().total).toBe(501)
  // Half the room is too little for 500 entries but enough for 100. Of 502 the newest 100 begin at
  // 403.
  room.left = kept.get(CONFIG.storageKey)!.length / 2
  AuditLogger.log('data.create', { n: 502 })
  expect([stored(CONFIG.storageKey).length, stored(CONFIG.storageKey)[0]!.data.n]).toEqual([100, 403])
  // Now even the short list does not fit, and the error must reach the caller instead of being
  // swallowed.
  room.left = 10
  expect(() => AuditLogger.log('data.create')).toThrow('full')
})

test('lists, pages, summary and CSV', () => {
  openPage()
  const midnight = Date.parse('2026-03-05T00:00:00Z')
  // Offsets in milliseconds from midnight UTC. The first falls on the day before, so it counts for
  // the week but not for today.
  const entries: [string, number][] = [
    ['security', -1],
    ['security.denied', 0],
    ['securityx', 1],
    ['data.create', 1],
  ]
  for (const [type, ms] of entries) {
    vi.setSystemTime(midnight + ms)
    AuditLogger.log(type, { said: '"hi"' }, { userId: 'lan' })
  }
  const types = (filters: object) => AuditLogger.getLogs(filters).logs.map(({ type }) => type)
  // A base type matches itself and what follows its dot, but not `securityx`. The newest comes
  // first.
  expect(types({ type: 'security' })).toEqual(['security.denied', 'security'])
  // The total counts all matches, not just those on the page asked for.
  expect(AuditLogger.getLogs({ offset: 1, limit: 2 }).total).toBe(4)
  expect(types({ startTime: midnight, endTime: midnight })).toEqual(['security.denied'])
  // Only types that begin with `security.` are alerts, so neither the bare `security` nor
  // `securityx` counts.
  expect(AuditLogger.getStats()).toMatchObject({ today: 3, thisWeek: 4, securityAlerts: 1, pendingSync: 4 })
  expect(AuditLogger.getUserActivitySummary('lan')).toMatchObject({
    period: '7 days',
    totalActions: 4,
    byType: { security: 2, securityx: 1, data: 1 },
    lastActivity: { type: 'securityx' }, // of two at one moment the earlier
  })
  const [head, first, ...more] = AuditLogger.exportToCSV({ type: 'data' }).split('\n')
  expect(head).toBe('"ID","Type","Severity","Timestamp","User ID","Data","URL"')
  // Quoted twice: JSON puts a backslash before each inner quote, then CSV doubles all quotes.
  expect(first).toContain('"data.create","info","2026-03-05T00:00:00.001Z","lan","{""said"":""\\""hi\\""""}"')
  expect(more).toEqual([])
})

test('entries reach the database once, and nobody writes or changes those of others', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  openPage()
  AuditLogger.log('auth.login')
  // Recorded for somebody other than who signs in. Its nested list and undefined field are values
  // that have to be converted before the upload.
  AuditLogger.log('data.create', { grid: [[1], [2]], empty: undefined }, { userId: 'an' })
  AuditLogger.setUser('lan')
  const own = AuditLogger.log('data.create', { grid: [[1], [2]], empty: undefined })!
  const last = AuditLogger.log('data.delete')!
  CONFIG.batchSize = 2
  // The batch takes the anonymous login and the first entry of `lan`, passing over that of `an`.
  // The latter and the deletion remain.
  expect(await AuditLogger.sync()).toEqual({ synced: 2, pending: 2 })
  expect(documents.get(`auditLogs/${own.id}`)).toMatchObject({ userId: 'lan', syncedAt: expect.anything() })
  expect(stored(CONFIG.pendingKey)).toHaveLength(2)
  expect(await AuditLogger.sync()).toEqual({ synced: 1, pending: 1 }) // that of `an` waits for `an`

  // The same entry again, as after an answer that got lost.
  kept.set(CONFIG.pendingKey, JSON.stringify([last]))
  AuditLogger.loadLogs()
  expect(await AuditLogger.sync()).toEqual({ synced: 1, pending: 0 })

  const entry = { id: 'x', type: 'data.delete', userId: 'an' }
  // The entry names `an` while `lan` is signed in. The refusals here and below come from the
  // database, not from the logger.
  await expect(setDoc(doc(db, 'auditLogs/x'), entry)).rejects.toThrow(/permission/i)
  await expect(setDoc(doc(db, `auditLogs/${own.id}`), { type: 'data.export' }, { merge: true })).rejects.toThrow(
    /permission/i,
  )
  await expect(deleteDoc(doc(db, `auditLogs/${own.id}`))).rejects.toThrow(/permission/i)
  await expect(getDoc(doc(db, `auditLogs/${own.id}`))).rejects.toThrow(/permission/i)
  expect((await getDoc(doc(db, '_health/check'))).exists()).toBe(false)
})

test('an entry that is too long for the server goes cut off, and holds back none behind it', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  openPage()
  // JSON puts a backslash before each quote, so 60,000 of them take 120,000 characters.
  const [long, next] = ['"'.repeat(60_000), 'x'].map((text) => AuditLogger.log('data.update', { text })!)
  expect(await AuditLogger.sync()).toEqual({ synced: 2, pending: 0 })
  // The cut entry's `data` is now the beginning of its whole JSON text, which is why the type can
  // be found in it.
  const kept = documents.get<{ data: string }>(`auditLogs/${long!.id}`)!
  expect([kept.data.includes('data.update'), !!documents.get(`auditLogs/${next!.id}`)]).toEqual([true, true])
})

test('a failed upload keeps everything in its order', async () => {
  await withBackend({}, { as: null })
  openPage()
  const ids = ['a', 'b', 'c'].map((type) => AuditLogger.log(type)!.id)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Smaller than the queue, so the failed batch of `a` and `b` has to go back in front of the
  // waiting `c`.
  CONFIG.batchSize = 2
  expect(await AuditLogger.sync()).toEqual({ synced: 0, error: 'Chưa đăng nhập' })
  expect(AuditLogger.getStats().pendingSync).toBe(3)
  expect(stored(CONFIG.pendingKey).map(({ id }) => id)).toEqual(ids)
})
