/*
 * Runs real backends on temporary data folders and checks what copying, putting back and the
 * nightly copy make of them. The first test follows Firestore clients through a copy, later
 * mistakes, a restore and a restart on the same port. The second takes database files away between
 * starts; the third overwrites part of a database and reads the troubles that would be reported.
 * Within a test the steps build on one another: what is written before the copy must come back,
 * what is written after it must vanish or survive only as numbers.
 */
import {
  mkdtempSync,
  openSync,
  renameSync,
  rmSync,
  writeSync,
  closeSync,
  utimesSync,
  writeFileSync,
  existsSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { initializeApp } from 'firebase/app'
import { connectAuthEmulator, initializeAuth, inMemoryPersistence, signInWithEmailAndPassword } from 'firebase/auth'
import {
  collection,
  connectFirestoreEmulator,
  disableNetwork,
  doc,
  enableNetwork,
  type Firestore,
  getDocs,
  initializeFirestore,
  memoryLocalCache,
  memoryLruGarbageCollector,
  onSnapshot,
  setDoc,
  terminate,
} from 'firebase/firestore'
import { expect, onTestFinished, test } from 'vitest'
import { openStore } from '#backend/documents/store'
import { BEGINNING } from '#backend/outside/stand-ins'
import { startBackend } from '#backend/server'
import { changeLogPath, EVERYTHING, versionsPath } from '#records/catalogs'
import { FINISHED_LOTS, LOT_COUNTERS } from '#records/finished-lots'
import { PERSONNEL } from '#records/personnel'
import { COMPLAINTS } from '#records/laboratory-registers'
import { LOST_NUMBERS } from '#records/lost-numbers'
import { OVEN_DAYS } from '#records/oven-days'
import { MINUTES_NUMBERS } from '#records/supervision-minutes'
import { copiesOf, copyData, copyNightly } from './copy'
import { restoreData } from './restore'
import { COPYING, stateOf, troublesOf } from './state'

const account = { uid: 'boss', email: 'boss@test.example', password: 'a test password' }
const DEFINITIONS = 'roleDefinitions'

test('a copy made while people work is put back, and every device sees that state', { timeout: 60_000 }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'copies-'))
  const [data, copy] = [join(folder, 'data'), join(folder, 'copy')]
  // The first start leaves the port open; the one after the restore passes that same port, because
  // the devices keep the address they connected to.
  const start = (port?: number) => startBackend({ port, dataDir: data, timers: false, identity: { cheapHash: true } })
  let backend = await start()
  const { port, url } = backend
  const clients: Firestore[] = []
  onTestFinished(async () => {
    await Promise.all(clients.map((one) => terminate(one)))
    await backend.close()
    rmSync(folder, { recursive: true })
  })
  await backend.identity.createUser(account)
  const { documents } = backend
  const boss = { role: 'admin', username: 'boss', email: account.email, status: 'active' }
  documents.set(`${PERSONNEL}/boss`, boss)
  // One document for each fate after the copy: untouched, updated and deleted. A fourth, `added`,
  // comes only later.
  documents.commit(['kept', 'changed', 'deleted'].map((id) => ({ set: `${DEFINITIONS}/${id}`, data: { name: 'old' } })))
  documents.set(`${LOT_COUNTERS}/A1`, { factory: 'A1', year: 2026, next: 5 })
  documents.set(`${MINUTES_NUMBERS}/GS`, { so: 3 })
  await backend.files.put('iso/a.txt', 'first', 'text/plain')

  // Acts as one person's browser: an app of its own name, signed in, with a listener on the
  // definitions. `seen` returns what the listener last showed, `read` asks anew. The query sorts
  // by document id, so the joined text can be compared as a whole.
  async function device(name: string) {
    const app = initializeApp({ projectId: 'suite', apiKey: 'embedded' }, `${name} ${port}`)
    const auth = initializeAuth(app, { persistence: inMemoryPersistence })
    connectAuthEmulator(auth, url, { disableWarnings: true })
    const db = initializeFirestore(app, {
      localCache: memoryLocalCache({ garbageCollector: memoryLruGarbageCollector() }),
    })
    connectFirestoreEmulator(db, '127.0.0.1', port)
    await signInWithEmailAndPassword(auth, account.email, account.password)
    clients.push(db)
    let seen = ''
    const show = ({ docs }: Awaited<ReturnType<typeof getDocs>>) =>
      docs.map((one) => `${one.id}=${one.get('name')}`).join(' ')
    onSnapshot(collection(db, DEFINITIONS), (found) => (seen = show(found)))
    return { db, seen: () => seen, read: async () => show(await getDocs(collection(db, DEFINITIONS))) }
  }
  const open = await device('open')
  const away = await device('away')

  const { at } = await copyData(data, copy)
  // All of this comes after the moment of the copy. The lot and the complaint are new records that
  // the restore takes away, so their numbers must be kept elsewhere; the two counters move on from
  // 5 to 8 and from 3 to 4.
  documents.commit([
    { update: `${DEFINITIONS}/changed`, data: { name: 'mistake' } },
    { delete: `${DEFINITIONS}/deleted` },
    { set: `${DEFINITIONS}/added`, data: { name: 'mistake' } },
    { update: `${LOT_COUNTERS}/A1`, data: { next: 8 } },
    { set: `${FINISHED_LOTS}/new`, data: { batchNM: '7', materialSource: 'cty', notes: 'Kho trong' } },
    { update: `${MINUTES_NUMBERS}/GS`, data: { so: 4 } },
    { set: `${COMPLAINTS}/new`, data: { so: 'KHN-2026-009', noiDung: 'Mủ 2026 có màu lạ, cần xem lại cả lô đã giao' } },
  ])
  await backend.files.put('iso/a.txt', 'second', 'text/plain')
  const wrong = 'added=mistake changed=mistake kept=old'
  await expect.poll(open.seen).toBe(wrong)
  await expect.poll(away.seen).toBe(wrong)
  await disableNetwork(away.db)
  // Not awaited: without a network the promise stays open until the server has confirmed the
  // write, and the test would hang here.
  void setDoc(doc(away.db, OVEN_DAYS, 'waiting'), { name: 'typed without a network' })

  // As a kill in the last step leaves the copy.
  for (const name of ['documents.db', 'copy.json']) renameSync(join(copy, name), join(copy, `${name}.new`))
  // Refused while the backend still runs on the data. The same copy is used again after the close,
  // so the refusal must leave it usable.
  await expect(restoreData(copy, data)).rejects.toThrow('Stop it first')
  await backend.close()
  const { replaced } = await restoreData(copy, data)
  backend = await start(port)
  const right = 'changed=old deleted=old kept=old'
  await expect.poll(open.seen, { timeout: 20_000 }).toBe(right)
  await enableNetwork(away.db)
  await expect.poll(away.seen, { timeout: 20_000 }).toBe(right)
  expect(await away.read()).toBe(right)
  // The write that waited on the device reaches the restored server once the network is back.
  await expect.poll(() => backend.documents.get(`${OVEN_DAYS}/waiting`)).toEqual({ name: 'typed without a network' })

  // Whose page was closed meanwhile hears from when on he has to enter things again.
  const told = (await fetch(`${backend.url}/version.json`)).headers
  expect([told.get('x-data'), told.get('x-lost')]).toEqual([backend.store.id, expect.stringContaining(`${at} `)])

  expect((await backend.files.get('iso/a.txt'))?.bytes.toString()).toBe('first')
  // The copy held 3, but 4 had been given out since: the higher number wins, or it would be given
  // twice.
  expect(backend.documents.get(`${MINUTES_NUMBERS}/GS`)).toEqual({ so: 4 })
  // The copy's counter stood at 5 and the replaced one at 8, so 5 to 7 are held for lots that have
  // to be entered again. Matched in part, as the entry also carries an `until` that depends on the
  // clock.
  expect(backend.documents.get(`${LOT_COUNTERS}/A1`)).toMatchObject({ held: [{ from: 5, to: 7 }] })
  // The complaint's text has digits but is longer than 40 characters, so only its number is kept.
  expect(backend.documents.get(`${LOST_NUMBERS}/${COMPLAINTS}`)).toEqual({ rows: [{ id: 'new', so: 'KHN-2026-009' }] })
  // `cty` stays because a single plain word counts as a code; `Kho trong` has a space and no
  // digit, and is dropped.
  const lot = { id: 'new', batchNM: '7', materialSource: 'cty' }
  expect(backend.documents.get(`${LOST_NUMBERS}/${FINISHED_LOTS}`)).toEqual({ rows: [lot] })
  // Lists that devices keep as a whole.
  expect(backend.documents.list(changeLogPath('cansanluong_lo')).map((one) => one.data.id)).toEqual([EVERYTHING])
  expect(backend.documents.get(versionsPath)).toHaveProperty('cansanluong_lo')

  // What was replaced is whole, too.
  const before = openStore(join(replaced!, 'documents.db'))
  // `added` was written after the copy, so finding it proves that the folder set aside holds the
  // later state.
  expect(before.read(`${DEFINITIONS}/added`)).not.toBeNull()
  before.close()
})

test('a lost database is not made anew without a word, and a broken list of indexes stops nobody', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'lost-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const start = () => startBackend({ dataDir, timers: false, identity: { cheapHash: true } })
  const first = await start()
  first.documents.set(BEGINNING, { endedAt: new Date() })
  await first.close()
  writeFileSync(join(dataDir, 'indexes.json'), '')
  await (await start()).close()
  // The removals add up: in the second round both files are gone, and the message must name
  // `documents.db`.
  for (const name of ['files.db', 'documents.db']) {
    rmSync(join(dataDir, name))
    await expect(start()).rejects.toThrow(`${name} is missing`)
  }
})

test('a damaged file replaces no copy, and administrators hear of it; what a kill left goes', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'damaged-'))
  const backend = await startBackend({ dataDir, timers: false, identity: { cheapHash: true } })
  onTestFinished(async () => {
    await backend.close()
    rmSync(dataDir, { recursive: true })
  })
  const data = { text: 'x'.repeat(1000) }
  // Makes the database large enough for the bytes overwritten below to lie inside it.
  backend.documents.commit(Array.from({ length: 200 }, (_, i) => ({ set: `${DEFINITIONS}/${i}`, data })))
  await backend.files.put('iso/a.txt', 'kept', 'text/plain')
  const left = join(dataDir, 'files', 'left')
  writeFileSync(left, 'of a killed process')
  // Dated 1970, since the sweep spares files without an entry that are younger than two days: they
  // may be uploads under way.
  utimesSync(left, 0, 0)
  const { at } = await copyNightly(dataDir)
  expect(existsSync(left)).toBe(false)
  expect(await backend.files.get('iso/a.txt')).not.toBeNull()

  // Brings the log into the main file first; pages still read from the log would hide the damage.
  new DatabaseSync(join(dataDir, 'documents.db')).exec('pragma wal_checkpoint(truncate)')
  const file = openSync(join(dataDir, 'documents.db'), 'r+')
  writeSync(file, Buffer.alloc(20_000, 0x55), 0, 20_000, 100_000)
  closeSync(file)
  // `catch(String)` turns the failure into text; a copy that wrongly succeeded would yield a note
  // and fail the next check.
  const error = await copyNightly(dataDir).catch(String)
  expect(error).toContain('documents.db is damaged')
  // The failed run writes to `.new` names and stops before its note is there, so the earlier copy
  // still holds, with its old time.
  expect((await copiesOf(dataDir)).map(({ note }) => note.at)).toEqual([at])
  const state = (await stateOf(backend))!
  const jobs = [{ name: COPYING, startedAt: new Date(), error: String(error) }]
  expect(troublesOf({ ...state, jobs }).join()).toContain('Tệp dữ liệu documents.db trên máy chủ bị hỏng')

  // Off over the holidays: the copy is made while the first look at the server's state is taken.
  const minute = 60_000
  // Sets the clock four days after the last copy and varies how long the server has been up.
  // `damaged` is switched off so that only the missed copy can speak.
  const isMissed = (up: number, more = {}) =>
    troublesOf({ ...state, damaged: false, now: new Date(Date.parse(at) + 4 * 1440 * minute), up, ...more })
      .join()
      .includes('Không sao lưu được dữ liệu')
  const full = [{ name: COPYING, startedAt: new Date(), error: 'no room' }]
  // One minute after a start an old copy is no trouble yet; a failed job is one at once, and so is
  // a server up for two hours without a new copy.
  expect([isMissed(minute), isMissed(minute, { jobs: full }), isMissed(120 * minute)]).toEqual([false, true, true])
})
