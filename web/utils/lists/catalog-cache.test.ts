import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDevice, openAgain, withBackend } from '#backend/testing'
import { changeLogPath, versionsPath } from '#records/catalogs'
import { BELL_KEY } from '#records/push'
import { CatalogCache } from './catalog-cache'
import {
  type CollectionReference,
  db,
  deleteDoc,
  disableNetwork,
  doc,
  enableNetwork,
  addHook,
  setDoc,
  type Timestamp,
  updateDoc,
  writeBatch,
} from '#utils/db'

const name = 'categoryDepartments'
const place = `catalog:${name}/rows`
// Each test has a day of its own: time never goes back, and what the one before kept has run out.
let start = Date.now()
const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

/** What the page asks the server for: its log, the documents that have changed, or the whole. */
let reads: string[] = []
let unhook = () => {}
beforeEach(() => {
  start += 86_400_000
  vi.useFakeTimers({ now: start, toFake: ['Date'] })
  reads = []
  unhook = addHook({
    around(call, next) {
      const { path } = (call.target ?? {}) as Partial<CollectionReference>
      if (path === changeLogPath(name)) reads.push('log')
      else if (path === name) reads.push(call.name === 'readDocuments' ? 'changed' : 'whole')
      return next()
    },
  })
})
afterEach(() => {
  unhook()
  vi.useRealTimers()
})

const seen = () => reads.splice(0)
const names = async () => (await CatalogCache.list<{ name: string }>(db, name)).map((row) => `${row.id} ${row.name}`)

const three = () => ({
  [`${name}/a`]: { name: 'An', at: new Date(start), list: ['x'] },
  [`${name}/b`]: { name: 'Bình' },
  [`${name}/c`]: { name: 'Cúc' },
})

/** A catalog that was last changed long ago. */
async function company() {
  const backend = await withBackend(three())
  await backend.settled()
  for (const { path } of backend.documents.list(changeLogPath(name))) backend.documents.delete(path)
  return backend
}

test('of changes made elsewhere only these are read; in between nothing is', async () => {
  const { documents, settled } = await company()
  expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc'])
  expect(seen()).toEqual(['whole'])
  later(5)
  expect(await names()).toHaveLength(3)
  expect(seen()).toEqual([])

  documents.commit([
    { update: `${name}/b`, data: { name: 'Bích' } },
    { delete: `${name}/a` },
    { set: `${name}/0`, data: { name: 'Mới' } },
  ])
  await settled()
  later(5)
  expect(await names()).toEqual(['b Bích', 'c Cúc', '0 Mới'])
  expect(seen()).toEqual(['log', 'changed'])

  later(721)
  await names()
  expect(seen()).toEqual(['whole'])
})

test('a log that has not caught up or is too long means a full reload', async () => {
  const { documents, settled } = await company()
  await names()
  documents.set(versionsPath, { [name]: new Date(Date.now() + 60_000).toISOString() }, { merge: true })
  later(5)
  seen()
  await names()
  expect(seen()).toEqual(['log', 'whole'])
  documents.commit(Array.from({ length: 201 }, (_, i) => ({ set: `${name}/${i}`, data: { name: 'n' } })))
  await settled()
  later(5)
  expect(await names()).toHaveLength(204)
  expect(seen()).toEqual(['log', 'whole'])
})

test("the page's own writes are read again at once, and nothing else", async () => {
  await company()
  await names()
  seen()
  await updateDoc(doc(db, name, 'b'), { name: 'Bảo' })
  await writeBatch(db)
    .delete(doc(db, name, 'c'))
    .commit()
  expect(await names()).toEqual(['a An', 'b Bảo'])
  expect(seen()).toEqual(['changed'])
  expect(await names()).toHaveLength(2)
  expect(seen()).toEqual([])
})

/** Nothing gets through any more. */
async function without(work: () => Promise<unknown>) {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await disableNetwork(db)
  try {
    await work()
  } finally {
    vi.stubGlobal('fetch', fetch)
    await enableNetwork(db)
  }
}

test('what was saved stays in sight: on its way, behind an older answer, and when nothing answers any more', async () => {
  const { documents } = await company()
  await names()
  let arrive = () => {}
  const way = new Promise<void>((done) => (arrive = done))
  const endSlowness = addHook({ around: (call, next) => (call.kind === 'save' ? way.then(next) : next()) })
  const saved = updateDoc(doc(db, name, 'b'), { name: 'Bảo' })
  expect(await names()).toEqual(['a An', 'b Bảo', 'c Cúc'])
  arrive()
  await saved
  endSlowness()
  expect(await names()).toEqual(['a An', 'b Bảo', 'c Cúc'])

  later(800) // the copy has run out: the whole is read while somebody saves
  const unhook = addHook({
    async around(call, next) {
      const found = await next()
      if (call.name !== 'readWhole') return found
      unhook()
      await updateDoc(doc(db, name, 'a'), { name: 'Ân' })
      return found
    },
  })
  expect(await names()).toEqual(['a Ân', 'b Bảo', 'c Cúc'])

  await updateDoc(doc(db, name, 'c'), { name: 'Cường' })
  await without(async () => expect(await names()).toEqual(['a Ân', 'b Bảo', 'c Cường']))
  documents.set(`${name}/c`, { name: 'Cẩm' })
  later(5)
  expect(await names()).toEqual(['a Ân', 'b Bảo', 'c Cẩm'])
})

test('what was saved without a network is in the list, and what is refused is not', async () => {
  await company()
  await names()
  let saved: Promise<unknown> | undefined
  await without(async () => {
    saved = setDoc.later(doc(db, name, 'd'), { name: 'Dung' })
    expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc', 'd Dung'])
    later(800) // the copy has run out
    expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc', 'd Dung'])
  })
  await saved
  expect(await names()).toHaveLength(4)

  await withBackend(three(), { as: { uid: 'lan', role: 'user', status: 'active' } })
  await names()
  await expect(updateDoc(doc(db, name, 'b'), { name: 'Bảo' })).rejects.toMatchObject({ code: 'permission-denied' })
  expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc'])
})

test('without a network, a catalog that this device never had is no empty one', async () => {
  await company()
  await without(async () => {
    setDoc.later(doc(db, name, 'd'), { name: 'Dung' }).catch(() => {})
    await expect(names()).rejects.toMatchObject({ code: 'unavailable' })
  })
  expect(await names()).toHaveLength(4)
})

test('an empty answer does not wipe the list, unless this page deleted it', async () => {
  const { documents, store } = await company()
  await names()
  store.clear()
  documents.set('categoryPersonnel/tester', { role: 'admin' })
  later(800)
  expect(await names()).toHaveLength(3)
  for (const id of ['a', 'b', 'c']) await deleteDoc(doc(db, name, id))
  expect(await names()).toEqual([])
})

test('callers get the values that the database gives, and cannot spoil them for others', async () => {
  await company()
  const read = () => CatalogCache.get<{ at: Timestamp; list: string[] }>(db, name)
  const first = (await read()).docs[0]!
  first.data().list.push('y')
  const again = (await read()).docs[0]!
  expect(again.data().list).toEqual(['x'])
  expect(again.data().at.toMillis()).toBe(start)
  expect([again.id, again.ref.path, again.get('name')]).toEqual(['a', `${name}/a`, 'An'])
})

test('a page that is opened again reads nothing, but another account finds nothing of it', async () => {
  const localStorage = emptyDevice()
  await company()
  await names()
  const onDevice = await vi.waitFor(() => {
    expect(localStorage).toHaveProperty([place], expect.stringContaining('pieces'))
    return { ...localStorage, [BELL_KEY]: '["for the first one"]' }
  })
  seen()
  await openAgain(name)
  const [row] = await CatalogCache.list<{ at: Timestamp }>(db, name)
  expect(row!.at.toDate()).toEqual(new Date(start))
  expect(seen()).toEqual([])

  await withBackend(three(), { as: { uid: 'stranger', status: 'resigned' } })
  Object.assign(localStorage, onDevice)
  await expect(names()).rejects.toThrow('permission')
  expect(Object.keys(localStorage)).not.toContain(place)
  expect(localStorage[BELL_KEY]).toBeUndefined()
})

test('a garden without a network opens what an earlier build has left, which finds nothing that it cannot read', async () => {
  await company()
  const localStorage = emptyDevice()
  const text = JSON.stringify([{ i: 'a', d: { name: 'An', at: new Date(start) } }])
  localStorage[`catalog:${name}`] = JSON.stringify({ v: '', t: start, pieces: [{ key: 'x', text }] })
  localStorage.catalogOwner = 'tester'
  await without(async () => expect(await names()).toEqual(['a An']))
  await updateDoc(doc(db, name, 'b'), { name: 'Bảo' })
  expect(await names()).toHaveLength(3)
  const held = (...places: string[]) =>
    vi.waitFor(() => expect(Object.keys(localStorage)).toEqual([...places, 'catalogOwner', place]))
  await held(`catalog:${name}`) // that build's page may still be the one that opens without a network
  await openAgain(name)
  await without(async () => expect(await names()).toEqual(['a An', 'b Bảo', 'c Cúc']))
  later(800)
  await names()
  await held()

  for (const broken of ['{"t":', `{"v":"","t":${start}}`, `{"v":"","t":${start},"pieces":[{"text":"[{"}]}`]) {
    await CatalogCache.forget(name)
    localStorage[place] = broken
    expect(await names()).toHaveLength(3)
  }
})

test('a device that is full, or lets nothing be kept, still shows the list and what was saved', async () => {
  await company()
  const device = Object.getPrototypeOf(emptyDevice()) as Storage
  const refuse = () => {
    throw new DOMException('No room', 'QuotaExceededError')
  }
  device.setItem = refuse
  expect(await names()).toHaveLength(3)
  device.getItem = refuse
  await updateDoc(doc(db, name, 'b'), { name: 'Bảo' })
  expect(await names()).toEqual(['a An', 'b Bảo', 'c Cúc'])
})
