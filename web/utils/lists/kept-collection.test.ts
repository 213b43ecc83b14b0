import { signInWithEmailAndPassword } from 'firebase/auth'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDevice, openAgain, withBackend } from '#backend/testing'
import { changeLogPath, EVERYTHING } from '#records/catalogs'
import {
  arrayRemove,
  arrayUnion,
  type CollectionReference,
  db,
  deleteDoc,
  disableNetwork,
  doc,
  enableNetwork,
  addHook,
  serverTimestamp,
  setDoc,
  type Timestamp,
  updateDoc,
} from '#utils/db'
import { PERSONNEL } from '#records/personnel'
import { auth } from '#utils/server/backend'
import { keptCollection } from './kept-collection'

const name = 'eudrFinishedLots'
interface Lot {
  id: string
  code: string
  at: Timestamp
}

let reads: string[] = []
let unhook = () => {}
beforeEach(() => {
  emptyDevice()
  unhook = addHook({
    around(call, next) {
      if (call.name === 'readWhole') reads.push((call.target as CollectionReference).path)
      return next()
    },
  })
})
afterEach(() => {
  unhook()
  vi.unstubAllGlobals()
})

const codes = (rows: Lot[]) => rows.map(({ code }) => code).sort()
const kept = async () => codes(await keptCollection<Lot>(name).kept())
const stored = async () => codes((await keptCollection<Lot>(name).stored())!)
const wholes = () => reads.splice(0).filter((path) => path === name).length

test('the device keeps the whole; then only what changed anywhere is read, or all of it when the log is another', async () => {
  const at = new Date('2026-03-01T05:50:00Z')
  const lot = (code: string) => ({ code, at })
  const { documents, settled, runJob } = await withBackend({ [`${name}/a`]: lot('1'), [`${name}/b`]: lot('2') })
  await settled()
  expect(await kept()).toEqual([])
  expect([await stored(), wholes()]).toEqual([['1', '2'], 1])
  await vi.waitFor(async () => expect(await kept()).toEqual(['1', '2']))
  expect((await keptCollection<Lot>(name).kept())[0]!.at.toDate()).toEqual(at)

  documents.commit([{ delete: `${name}/a` }, { set: `${name}/c`, data: lot('3') }])
  await updateDoc(doc(db, name, 'b'), { code: '2b' })
  expect([await stored(), wholes()]).toEqual([['2b', '3'], 0])
  await vi.waitFor(async () => expect(await kept()).toEqual(['2b', '3']))
  await deleteDoc(doc(db, name, 'c'))
  expect([await stored(), wholes()]).toEqual([['2b'], 0])

  for (const { path } of documents.list(changeLogPath(name))) documents.delete(path)
  documents.set(`${name}/d`, lot('4'))
  expect([await stored(), wholes()]).toEqual([['2b', '4'], 0])

  // Old entries go at night. Who knows the last of them has missed nothing; who was away longer reads all.
  const nights = async () => {
    await settled()
    const log = documents.list(changeLogPath(name), { orderBy: 'at' })
    const old = (at: number) => new Date(Date.now() - 60 * 86_400_000 + at * 60_000)
    documents.commit(log.map(({ path }, at) => ({ update: path, data: { at: old(at) } })))
    await runJob('change log')
    expect(documents.count(changeLogPath(name))).toBe(1)
  }
  await vi.waitFor(async () => expect(await kept()).toEqual(['2b', '4']))
  await nights()
  documents.set(`${name}/e`, lot('5'))
  expect([await stored(), wholes()]).toEqual([['2b', '4', '5'], 0])
  await vi.waitFor(async () => expect(await kept()).toEqual(['2b', '4', '5']))
  documents.delete(`${name}/d`)
  documents.delete(`${name}/e`)
  await nights()
  expect([await stored(), wholes()]).toEqual([['2b'], 1])

  // An older state was put back: single entries of the log would not tell what else is different.
  documents.set(`${name}/f`, lot('6'))
  await settled()
  for (const { path } of documents.list(changeLogPath(name))) documents.update(path, { id: EVERYTHING })
  expect([await stored(), wholes()]).toEqual([['2b', '6'], 1])
})

test('each list of a page hears of a change, also who asks while an older reading is under way', async () => {
  const lot = (code: string) => ({ code, at: new Date() })
  const { documents, settled } = await withBackend({ [`${name}/a`]: lot('1') })
  await settled()
  const [one, other] = [keptCollection<Lot>(name), keptCollection<Lot>(name)]
  await Promise.all([one.stored(), other.stored()])
  documents.set(`${name}/b`, lot('2'))
  for (const list of [one, other]) expect(codes((await list.stored())!)).toEqual(['1', '2'])
  expect(await one.stored()).toBeUndefined()
  const early = one.stored()
  await new Promise((done) => setTimeout(done, 1))
  documents.set(`${name}/c`, lot('3'))
  await Promise.all([early, other.stored().then((rows) => expect(codes(rows!)).toEqual(['1', '2', '3']))])
})

test('an answer that comes when somebody else has signed in is nothing for him, and is not kept', async () => {
  const { documents, identity } = await withBackend({ [`${name}/a`]: { code: '1' } })
  const next = { uid: 'next', email: 'next@test.example', password: 'of the next one' }
  await identity.createUser(next)
  documents.set(`${PERSONNEL}/next`, { status: 'resigned' })
  let arrive = () => {}
  const way = new Promise<void>((done) => (arrive = done))
  const endSlowness = addHook({
    async around(call, ask) {
      const found = await ask()
      if (call.name === 'readWhole') await way
      return found
    },
  })
  const before = stored()
  await vi.waitFor(() => expect(reads).toContain(name))
  await signInWithEmailAndPassword(auth, next.email, next.password)
  expect(await kept()).toEqual([])
  arrive()
  expect(await before).toEqual(['1'])
  endSlowness()
  await new Promise((done) => setTimeout(done, 600)) // it would be written when nothing else is to do
  expect(await kept()).toEqual([])
  expect(localStorage.getItem(`catalog:${name}`)).toBeNull()
})

test('what was put into a list and taken out of it without a network is shown until it is sent', async () => {
  const { settled } = await withBackend({ [`${name}/a`]: { code: '1', bales: ['x', 'y'] } })
  await settled()
  const list = keptCollection<Lot & { bales: string[] }>(name)
  await list.stored()
  await disableNetwork(db)
  const writes = [arrayUnion('y', 'z'), arrayRemove('x')].map((bales) => updateDoc(doc(db, name, 'a'), { bales }))
  expect((await list.kept())[0]!.bales).toEqual(['y', 'z'])
  await enableNetwork(db)
  await Promise.all(writes)
  expect((await list.stored())![0]!.bales).toEqual(['y', 'z'])
})

const onDevice = (code: string) =>
  vi.waitFor(() => expect(localStorage.getItem(`catalog:${name}`)).toContain(`\\"code\\":\\"${code}\\"`))

test('what a closed page had written without a network hides nothing that others write later', async () => {
  const { documents, settled } = await withBackend({ [`${name}/a`]: { code: '1' } })
  await settled()
  await stored()
  await disableNetwork(db)
  const write = updateDoc(doc(db, name, 'a'), { code: '2' })
  await openAgain(name)
  expect(await kept()).toEqual(['2'])
  const written = localStorage.getItem(`catalog:${name}/unsent`)!
  await enableNetwork(db)
  await write
  localStorage.setItem(`catalog:${name}/unsent`, written) // the page that heard the answer is gone
  await openAgain(name)
  expect([await kept(), await stored()]).toEqual([['2'], ['2']])
  documents.set(`${name}/a`, { code: '3' })
  expect(await stored()).toEqual(['3'])
  await onDevice('3')
  await openAgain(name)
  expect(await kept()).toEqual(['3'])
})

test('what the server has taken is shown on the next page, also without a network', async () => {
  const { settled } = await withBackend({ [`${name}/a`]: { code: '1' } })
  await settled()
  await stored()
  await onDevice('1')
  await updateDoc(doc(db, name, 'a'), { code: '2' })
  await setDoc(doc(db, name, 'b'), { code: '3', at: serverTimestamp() })
  await openAgain(name)
  expect(await kept()).toEqual(['2', '3'])
  expect((await keptCollection<Lot>(name).kept())[1]!.at.toMillis()).toBeGreaterThan(Date.now() - 60_000)

  expect(await stored()).toEqual(['2', '3'])
  await openAgain(name) // closed before the device had what was read
  expect(await kept()).toEqual(['2', '3'])
})

test('who left while the whole was read goes on behind what had arrived, and misses nothing that has changed since', async () => {
  const lots = Array.from({ length: 600 }, (_, at) => [`${name}/l${1000 + at}`, { code: `${1000 + at}` }] as const)
  const { documents, settled } = await withBackend(Object.fromEntries(lots))
  await settled()
  for (const { path } of documents.list(changeLogPath(name))) documents.delete(path) // not from just before
  wholes()
  const { fetch } = globalThis
  let answers = 0
  vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
    // The network ends behind the first piece, once the device has it.
    if (String(args[0]).endsWith('runQuery') && answers++) {
      await onDevice('1249')
      throw new TypeError('Failed to fetch')
    }
    return fetch(...args)
  })
  await expect(stored()).rejects.toThrow()
  vi.stubGlobal('fetch', fetch)
  await openAgain(name)
  expect([await kept(), wholes()]).toEqual([[], 2])

  documents.commit([
    { update: `${name}/l1000`, data: { code: '1000b' } },
    { delete: `${name}/l1001` },
    { set: `${name}/l1001b`, data: { code: '1001b' } },
    { delete: `${name}/l1500` },
  ])
  await settled()
  const now = lots.map(([, { code }]) => code).filter((code) => !['1000', '1001', '1500'].includes(code))
  expect([await stored(), wholes()]).toEqual([[...now, '1000b', '1001b'].sort(), 1])
  await onDevice('1599')
  await openAgain(name)
  expect([(await kept()).length, wholes()]).toEqual([599, 0])
})

test('of a list that was read empty the device keeps the first rows, too', async () => {
  const { documents, settled } = await withBackend()
  await settled()
  expect([await kept(), (await keptCollection<Lot>(name).stored()) ?? []]).toEqual([[], []])
  await vi.waitFor(() => expect(localStorage.getItem(`catalog:${name}`)).toContain('pieces'))
  documents.set(`${name}/a`, { code: '1' })
  await settled()
  expect(await stored()).toEqual(['1'])
  await onDevice('1')
  await openAgain(name)
  expect(await kept()).toEqual(['1'])
})

test('a change goes into the copy that another tab has written meanwhile, not over it', async () => {
  const { documents, settled } = await withBackend({ [`${name}/a`]: { code: '1' }, [`${name}/b`]: { code: '2' } })
  await settled()
  await stored()
  const place = `catalog:${name}`
  const held = await vi.waitFor(() => {
    const copy = JSON.parse(localStorage.getItem(place)!) as { v: string; pieces: object[] }
    expect(copy.pieces).toHaveLength(1)
    return copy
  })
  const piece = (id: string, code: string) => ({ from: id, key: `other-${id}`, text: JSON.stringify([{ id, code }]) })
  let others: string | undefined = JSON.stringify({ ...held, pieces: [piece('a', '1, other tab'), piece('b', '2')] })
  const device = Object.getPrototypeOf(localStorage) as Storage
  device.getItem = (key) => {
    const text = (localStorage[key] as string) ?? null
    if (key === place && others) localStorage[key] = others
    if (key === place) others = undefined
    return text
  }
  for (const { path } of documents.list(changeLogPath(name))) documents.delete(path) // not from just before
  documents.set(`${name}/b`, { code: '2b' })
  await stored()
  await vi.waitFor(() => expect(localStorage[place]).toContain('2b'))
  await openAgain(name)
  expect(await kept()).toEqual(['1, other tab', '2b'])
})
