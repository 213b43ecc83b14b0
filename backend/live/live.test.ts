// The unchanged SDK against the real-time tree.
import type { Find, Get } from '#backend/documents/typed'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deleteApp, initializeApp } from 'firebase/app'
import {
  connectDatabaseEmulator,
  type Database,
  endBefore,
  equalTo,
  get,
  getDatabase,
  goOffline,
  goOnline,
  increment,
  limitToLast,
  onChildChanged,
  onDisconnect,
  onValue,
  orderByChild,
  orderByKey,
  orderByValue,
  query,
  ref,
  remove,
  runTransaction,
  serverTimestamp,
  set,
  startAt,
  update,
} from 'firebase/database'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type LiveRules, openLive } from '#backend/live/index'
import { liveRules } from '#backend/rules/live'
import { rightsOf } from '#backend/rules/rights-of'
import type { Data } from '#backend/services'
import { hasRight } from '#utils/account/rights'

/**
 * Runs openLive behind a real HTTP server on a temporary database file and lets several signed-in
 * clients, plain requests and direct calls work on the same tree. A token is simply the uid; this
 * map supplies the person behind it, from which the rights are worked out. Tests change the map
 * and the set of expired tokens while connections are open, and must put them back, since only the
 * tree is emptied before each test. The connections are shared as well, so a client taken offline
 * has to go online again.
 */
const people: Record<string, Data> = {
  'categoryPersonnel/guard': { role: 'user', position: 'p2' },
  'categoryPersonnel/other': { role: 'user' },
  'categoryPersonnel/chief': { role: 'user', position: 'p1' },
  'categoryPositions/p1': { name: 'Giám đốc' },
  'categoryPositions/p2': { name: 'Bảo vệ' },
}
const expired = new Set<string>()
/**
 * Beside the real branches one that lets everybody in, for tests of the protocol alone. A write
 * still needs a valid token, because checkWrites refuses an unknown caller before it asks a rule.
 */
const rules: LiveRules = { ...liveRules, open: { read: () => true, write: () => true } }
const folder = mkdtempSync(join(tmpdir(), 'live-'))
/**
 * Kept as one object so that the restart test opens the same file again. `find` gives the same
 * single record whatever it is asked.
 */
const options: Parameters<typeof openLive>[0] = {
  file: join(folder, 'live.sqlite'),
  rules,
  get: ((path) => people[path] ?? null) as Get,
  find: (() => [{ luaChon: 'agree', phienBan: '2026-10-28', luc: '2026-11-01' }]) as unknown as Find,
  // Works the rights out from `people` at each question, so a person changed in the middle of a
  // test counts at once.
  mayOf: (caller, reading) => (right) =>
    !!caller && hasRight(rightsOf({ get: options.get, find: () => [] }, caller.uid), right, reading),
  verify: (token?: string | null) => (token && !expired.has(token) ? { uid: token, claims: {} } : null),
}
/**
 * Replaced by the restart test. The handlers below look it up at each request and so reach the new
 * one without a new server.
 */
let live = openLive(options)
const server = createServer(
  (request, response) => void live.handle!(request, response, new URL(request.url!, 'http://x')),
)
server.on('upgrade', (request, socket, head) => live.upgrade!(request, socket, head, new URL(request.url!, 'http://x')))
const app = initializeApp({ projectId: 'live' }, 'live')
const trees: Record<string, Database> = {}
let port = 0
/**
 * One connection for each uid, kept for the whole run. The separate host name gives each user a
 * database of their own within one app, and the emulator has to be set before its first use. The
 * port is known only after beforeAll, so no test may call this while the file is loading.
 */
function as(uid: string) {
  if (!trees[uid]) {
    trees[uid] = getDatabase(app, `http://${uid}.live.localhost`)
    connectDatabaseEmulator(trees[uid], '127.0.0.1', port, { mockUserToken: uid })
  }
  return trees[uid]
}

beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  port = (server.address() as AddressInfo).port
})
beforeEach(() => live.clear())
// Clients go first, or they would try to connect again; the database is closed before its folder
// is removed. Connections that fetch keeps alive are cut, since server.close waits for them.
afterAll(async () => {
  await deleteApp(app)
  await live.close!()
  server.closeAllConnections()
  await new Promise((done) => server.close(done))
  rmSync(folder, { recursive: true })
})

test('a chief follows the guards; a guard writes only the own entry', async () => {
  const seen: unknown[] = []
  await set(ref(as('guard'), 'security_gps/guard'), { latitude: 10.5, isSecurity: true })
  const stop = onChildChanged(ref(as('chief'), 'security_gps'), (child) => seen.push([child.key, child.val()]))
  // Answered after the listener's own request on the same connection, so the chief already has
  // 10.5 when the guard moves. Without it the update could arrive as part of the first state, and
  // no change would be reported.
  await get(ref(as('chief'), 'security_gps'))
  // A merge: isSecurity stays, null leaves no appStatus behind, and the server puts in the time.
  // All of it reaches the chief as one change.
  await update(ref(as('guard'), 'security_gps/guard'), {
    latitude: 10.6,
    updatedAt: serverTimestamp(),
    appStatus: null,
  })
  await vi.waitFor(() =>
    expect(seen).toEqual([['guard', { latitude: 10.6, isSecurity: true, updatedAt: expect.any(Number) }]]),
  )
  stop()
  vi.spyOn(console, 'warn').mockImplementation(() => {}) // the SDK tells of each refusal
  // A refused read carries the server's sentence, a refused write its status in capitals.
  await expect(get(ref(as('other'), 'security_gps'))).rejects.toThrow('Permission denied')
  await expect(set(ref(as('other'), 'security_gps/guard/latitude'), 0)).rejects.toThrow('PERMISSION_DENIED')
  await expect(remove(ref(as('chief'), 'security_gps'))).rejects.toThrow('PERMISSION_DENIED')
  // No rule has this name, and check treats a missing rule as a no.
  await expect(set(ref(as('chief'), 'elsewhere'), 0)).rejects.toThrow('PERMISSION_DENIED')
  // The board of those who watch would stop at them.
  for (const odd of [{ latitude: 'x' }, { device: 'x'.repeat(6000) }])
    await expect(update(ref(as('guard'), 'security_gps/guard'), odd)).rejects.toThrow('PERMISSION_DENIED')
  // The refused updates left nothing behind, as checkWrites throws before anything is written.
  expect(live.get('security_gps/guard/latitude')).toBe(10.6)
})

test('the plain request that the Android shell and the pages use', async () => {
  // Path and token are given separately, so that one user can try the entry of another.
  const put = (uid: string, auth: string) =>
    fetch(`http://127.0.0.1:${port}/apk_devices/${uid}.json?print=silent&auth=${auth}`, {
      method: 'PUT',
      body: JSON.stringify({ v: '2.1', at: { '.sv': 'timestamp' } }),
    })
  expect((await put('guard', 'guard')).status).toBe(204)
  expect(live.get('apk_devices/guard')).toEqual({ v: '2.1', at: expect.any(Number) })
  // Signed in but not allowed is answered with 401 as well, like an expired token.
  expect((await put('guard', 'other')).status).toBe(401)
  expect((await fetch(`http://127.0.0.1:${port}/apk_devices.json`)).status).toBe(401)
})

test('queries, also while they are listened to', async () => {
  const tree = as('guard')
  live.set('open/n', { 10: 1, 9: 5, a: 3, b: { x: 2 }, c: 'text', d: true })
  const keys = async (...how: Parameters<typeof query> extends [unknown, ...infer Rest] ? Rest : never) => {
    // forEach stops at a callback that returns something true, and push returns the new length;
    // without `void` the list would end after one key.
    const found: unknown[] = []
    ;(await get(query(ref(tree, 'open/n'), ...how))).forEach((child) => void found.push(child.key))
    return found.join(' ')
  }
  // Keys that are whole numbers come first and in order of number, so 9 stands before 10 and is
  // the only one left out.
  expect(await keys(orderByKey(), startAt('10'))).toBe('10 a b c d')
  // By kind first: true, then the numbers 1, 3 and 5, then the text, then the object.
  expect(await keys(orderByValue())).toBe('d 10 a 9 c b')
  expect(await keys(orderByValue(), startAt(3), endBefore('text'))).toBe('a 9')
  expect(await keys(orderByChild('x'), equalTo(2))).toBe('b')
  expect(await keys(limitToLast(2))).toBe('c d')

  const last: unknown[] = []
  const stop = onValue(query(ref(tree, 'open/log'), orderByKey(), limitToLast(2)), (list) => last.push(list.val()))
  // Waits until the listener stands; the three changes that follow would otherwise blend into its
  // first state.
  await vi.waitFor(() => expect(last).toEqual([null]))
  live.set('open/log', { a: 1, b: 2, c: 3 })
  live.set('open/log/a', 9)
  live.set('open/log/c', null)
  await vi.waitFor(() => expect(last.at(-1)).toEqual({ a: 9, b: 2 }))
  // Nothing, then b and c, then a and b. Changing a to 9 is not told, since a lies outside the
  // last two at that moment; removing c brings it in with its new value.
  expect(last).toHaveLength(3)
  stop()
})

test('two pages count at once and lose nothing', async () => {
  const add = (uid: string) =>
    runTransaction(ref(as(uid), 'open/sum'), (sum: { n: number } | null) => ({ n: (sum?.n ?? 0) + 1.5 }))
  // Twenty additions of 1.5 make 30. Where the other page was quicker, the expected hash no longer
  // fits, the write fails as 'datastale' and the SDK counts again from the present value.
  await Promise.all(Array.from({ length: 20 }, (_, n) => add(n % 2 ? 'guard' : 'other')))
  expect(live.get('open/sum')).toEqual({ n: 30 })
  await set(ref(as('guard'), 'open/sum/n'), increment(2))
  expect(live.get('open/sum/n')).toBe(32)
})

test('a token that ran out costs no write and no listener', async () => {
  const seen: unknown[] = []
  const stop = onValue(ref(as('guard'), 'open/shift'), (value) => seen.push(value.val()))
  await vi.waitFor(() => expect(seen).toEqual([null]))
  // For 100 ms verify refuses this token. The write must wait that out instead of failing, and the
  // listener must still hear 'day' afterwards.
  expired.add('guard')
  const write = set(ref(as('guard'), 'open/shift'), 'night')
  setTimeout(() => expired.delete('guard'), 100)
  await write
  expect(live.get('open/shift')).toBe('night')
  live.set('open/shift', 'day')
  await vi.waitFor(() => expect(seen.at(-1)).toBe('day'))
  stop()
})

test('nobody stops the others with one message, or acts after his dismissal', async () => {
  const patch = async (uid: string, keys: string[]) => {
    const start = process.cpuUsage() // others use this machine, too
    const body = JSON.stringify(Object.fromEntries(keys.map((key) => [key, 1])))
    const answer = await fetch(`http://127.0.0.1:${port}/security_gps/guard.json?auth=${uid}`, {
      method: 'PATCH',
      body,
    })
    // Processor time in microseconds, so the limit is half a second of work.
    const { user, system } = process.cpuUsage(start)
    return [answer.status, user + system < 500_000]
  }
  // About 209,000 bytes as a body, and the long key about 200,000: both below MAX_BYTES, so the
  // refusal has to come from the tree's own limits. Strangers get 401 before their body is read.
  const many = Array.from({ length: 20_000 }, (_, n) => `k${n}`)
  for (const keys of [['a/'.repeat(100_000)], many]) {
    expect(await patch('', keys)).toEqual([401, true])
    expect(await patch('guard', keys)).toEqual([400, true])
  }
  // 30,000 levels in some 180,000 bytes. A stack that overflowed would be answered with 500, not
  // 400.
  const deep = '{"a":'.repeat(30_000) + '1' + '}'.repeat(30_000)
  const put = { method: 'PUT', body: deep }
  expect((await fetch(`http://127.0.0.1:${port}/apk_devices/guard.json?auth=guard`, put)).status).toBe(400)

  // Left while the guard still has the right, but carried out after it is gone: the right has to
  // be asked for again at that moment.
  await onDisconnect(ref(as('guard'), 'apk_devices/guard')).set({ v: 'gone' })
  const person = people['categoryPersonnel/guard']!
  people['categoryPersonnel/guard'] = { ...person, status: 'deleted', disabled: true }
  goOffline(as('guard'))
  // That nothing gets written cannot be waited for as an event, hence a fixed pause.
  await new Promise((done) => setTimeout(done, 50))
  expect(live.get('apk_devices/guard')).toBeNull()
  people['categoryPersonnel/guard'] = person
  goOnline(as('guard'))
})

test('long values, strange keys, a restart, and what a page leaves behind', async () => {
  const long = 'mủ '.repeat(20_000)
  // `constructor` exists on every plain object; looked up carelessly, it would give the inherited
  // function instead of the stored 1.
  await set(ref(as('guard'), 'open/text'), { long, __proto: { constructor: 1 } })
  expect((await get(ref(as('other'), 'open/text/long'))).val()).toBe(long)
  await onDisconnect(ref(as('guard'), 'open/online')).set('gone')
  await set(ref(as('guard'), 'open/online'), 'here')
  const seen: unknown[] = []
  const stop = onValue(ref(as('other'), 'open/online'), (value) => seen.push(value.val()))
  await vi.waitFor(() => expect(seen).toEqual(['here']))
  goOffline(as('guard'))
  await vi.waitFor(() => expect(seen).toEqual(['here', 'gone']))
  stop()
  await live.close!()
  // Reads the tree back from the file, including 'gone', which the server wrote itself when the
  // guard's connection ended.
  live = openLive(options)
  expect(live.get('open')).toEqual({ text: { long, __proto: { constructor: 1 } }, online: 'gone' })
  goOnline(as('guard'))
})
