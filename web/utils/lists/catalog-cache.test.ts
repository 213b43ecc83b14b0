import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDevice, withBackend } from '#backend/testing'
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
import { publish } from '#utils/modules'

const name = 'categoryDepartments'
// Each test has a day of its own: time never goes back, and what the one before kept has run out.
let start = Date.now()
const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

/** What the page asks the database for: `getDocs categoryDepartments`. */
let reads: string[] = []
let unhook = () => {}
beforeEach(() => {
  start += 86_400_000
  vi.useFakeTimers({ now: start, toFake: ['Date'] })
  reads = []
  unhook = addHook({
    around(call, next) {
      const { target } = call
      const path = call.kind === 'read' && (target as CollectionReference | undefined)?.path
      const isLog = path === changeLogPath(name)
      if (isLog || (path && path.startsWith(name))) reads.push(isLog ? 'log' : path) // pages of earlier files read on
      return next()
    },
  })
})
afterEach(() => {
  unhook()
  vi.useRealTimers()
})

/** The reads of this step, without the look at the versions. */
const seen = () => reads.splice(0).filter((path) => path !== versionsPath)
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

test('changes made elsewhere cost one read each; in between nothing is read', async () => {
  const { documents, settled } = await company()
  expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc'])
  expect(seen()).toEqual([name])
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
  expect(seen().sort()).toEqual([`${name}/0`, `${name}/a`, `${name}/b`, 'log'])

  later(721)
  await names()
  expect(seen()).toEqual([name])
})

test('a log that has not caught up or is too long means a full reload', async () => {
  const { documents, settled } = await company()
  await names()
  documents.set(versionsPath, { [name]: new Date(Date.now() + 60_000).toISOString() }, { merge: true })
  later(5)
  seen()
  await names()
  expect(seen()).toEqual(['log', name])
  documents.commit(Array.from({ length: 201 }, (_, i) => ({ set: `${name}/${i}`, data: { name: 'n' } })))
  await settled()
  later(5)
  expect(await names()).toHaveLength(204)
  expect(seen()).toEqual(['log', name])
})

test("the page's own writes are read again at once, one by one", async () => {
  await company()
  await names()
  seen()
  await updateDoc(doc(db, name, 'b'), { name: 'Bảo' })
  await writeBatch(db)
    .delete(doc(db, name, 'c'))
    .commit()
  expect(await names()).toEqual(['a An', 'b Bảo'])
  expect(seen()).toEqual([`${name}/b`, `${name}/c`])
  expect(await names()).toHaveLength(2)
  expect(seen()).toEqual([])
})

test('what was saved without a network is in the list, and stays when the read fails', async () => {
  await company()
  await names()
  await disableNetwork(db)
  const saved = setDoc.later(doc(db, name, 'd'), { name: 'Dung' })
  expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc', 'd Dung'])
  later(800) // the copy has run out, and the SDK itself knows only a part
  expect(await names()).toEqual(['a An', 'b Bình', 'c Cúc', 'd Dung'])
  await enableNetwork(db)
  await saved
  expect(await names()).toHaveLength(4)
})

test('without a network, a catalog that this device never had is no empty one', async () => {
  await company()
  await disableNetwork(db)
  await expect(names()).rejects.toMatchObject({ code: 'unavailable' })
  await enableNetwork(db)
  expect(await names()).toHaveLength(3)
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
  const open = async (page: number) =>
    ((await import(/* @vite-ignore */ `./catalog-cache?page=${page}`)) as { CatalogCache: typeof CatalogCache })
      .CatalogCache
  await company()
  const first = await open(1)
  await first.list(db, name)
  await vi.waitFor(() => expect(Object.keys(localStorage)).toContain(`catalog:${name}`))
  seen()
  const [row] = await (await open(2)).list<{ at: Timestamp }>(db, name)
  expect(row!.at.toDate()).toEqual(new Date(start))
  expect(seen()).toEqual([])

  localStorage[BELL_KEY] = '["for the first one"]'
  await withBackend(three(), { as: { uid: 'stranger', status: 'resigned' } })
  for (const page of [2, 3]) await expect((await open(page)).list(db, name)).rejects.toThrow('permission')
  expect(localStorage[BELL_KEY]).toBeUndefined()
  publish({ CatalogCache })
})
