import { FirebaseError } from 'firebase/app'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { auth } from './server/backend'
import {
  addDoc,
  addFields,
  answered,
  collection,
  db,
  disableNetwork,
  doc,
  enableNetwork,
  FieldPath,
  getDocs,
  getDocsKept,
  addHook,
  increment,
  onSnapshot,
  query,
  runTransaction,
  setDoc,
  Timestamp,
  updateDoc,
  where,
  writeBatch,
  type StoreCall,
} from './db'
import '#profile/late-answers'
import { unsavedChecks } from './page/leaving'
import { changed, onChanged } from './news'
import { settleUnanswered } from './documents/unanswered'

test('every write passes the hooks, also chained, repeated and by field paths', async () => {
  const { documents } = await withBackend({ 'appConfig/a': { n: 1, keep: { x: 1, y: 1 } } })
  const calls: StoreCall[] = []
  const remove = addHook({
    around(call, next) {
      calls.push(call)
      return next()
    },
    write: (write) => addFields(write, { by: 'tester' }),
  })
  const ref = doc(db, 'appConfig/a')
  const mine = { keep: { x: 2 }, ignored: true }
  await setDoc(ref, mine, { mergeFields: ['keep'] })
  expect(documents.get('appConfig/a')).toEqual({ n: 1, keep: { x: 2 }, by: 'tester' })
  expect(mine).toEqual({ keep: { x: 2 }, ignored: true })

  await updateDoc(ref, new FieldPath('keep', '2026-02-14|1'), [1, 2], 'n', increment(1))
  const added = await addDoc(collection(db, 'appConfig'), { new: true, absent: undefined })
  await writeBatch(db).set(doc(db, 'appConfig/b'), { b: 1 }).update(ref, { last: true }).delete(added).commit()
  let attempts = 0
  const result = await runTransaction(db, async (change) => {
    const { n } = (await change.get(ref)).data() as { n: number }
    if (!attempts++) documents.update('appConfig/a', { n: 10 })
    change.update(ref, { n: n + 1 }).set(doc(db, 'appConfig/c'), { c: 1 })
    return n
  })
  remove()
  expect(result).toBe(10)
  expect(documents.get('appConfig/a')).toEqual({
    n: 11,
    keep: { x: 2, '2026-02-14|1': [1, 2] },
    last: true,
    by: 'tester',
  })
  expect(documents.list('appConfig').map(({ id, data }) => [id, data.by])).toEqual(
    ['a', 'b', 'c'].map((id) => [id, 'tester']),
  )
  // Another file's page may still write.
  const own = calls.filter(({ writes }) => writes.some(({ ref }) => ref.path.startsWith('appConfig/')))
  expect(own.map(({ name, writes }) => [name, writes.length])).toEqual([
    ['setDoc', 1],
    ['updateDoc', 1],
    ['addDoc', 1],
    ['writeBatch', 3],
    ['runTransaction', 2],
  ])
})

test.each([
  ['no answer', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['the page of a proxy', () => Promise.resolve(new Response('<h1>502 Bad Gateway</h1>', { status: 502 }))],
  ['the sign-in of a guest network', () => Promise.resolve(new Response('<h1>Welcome</h1>'))],
  ['a request that the server gave up', () => Promise.resolve(new Response('', { status: 408 }))],
])('a transaction that was stored is not done again: %s', async (_, answer) => {
  const { documents } = await withBackend({ 'appConfig/a': { n: 1 } })
  const { fetch } = globalThis
  let lost = 0
  vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
    const response = await fetch(...args)
    return String(args[0]).includes(':commit') && !lost++ ? answer() : response
  })
  const result = await runTransaction(db, async (change) => {
    const { n } = (await change.get(doc(db, 'appConfig/a'))).data() as { n: number }
    change.update(doc(db, 'appConfig/a'), { n: n + 1 }).set(doc(collection(db, 'appConfig')), { slip: n })
    return n
  })
  expect(lost).toBe(2)
  expect([result, documents.list('appConfig').map(({ data }) => data.slip ?? data.n)]).toEqual([
    1,
    expect.arrayContaining([2, 1]),
  ])
  expect(documents.count('appConfig')).toBe(2)
})

test('a sign-in that cannot be renewed while a save is under way ends that save alone', async () => {
  const { documents } = await withBackend()
  const lost = new FirebaseError('auth/network-request-failed', 'No answer')
  const token = await auth.currentUser!.getIdToken()
  const renewal = vi.spyOn(auth.currentUser!, 'getIdToken').mockResolvedValueOnce(token).mockRejectedValue(lost)
  const { setTimeout } = globalThis
  vi.stubGlobal('setTimeout', (run: () => void, ms = 0, ...rest: []) => setTimeout(run, ms / 20, ...rest))
  const save = () => setDoc(doc(db, 'appConfig/a'), { n: 1 })
  await expect(save()).rejects.toMatchObject({ code: 'unavailable' })
  renewal.mockRestore()
  vi.unstubAllGlobals()
  await save()
  expect(documents.count('appConfig')).toBe(1)
})

test('what was stored without an answer is stored once, however often the person presses', async () => {
  // Somebody whose earlier saves, in other tests, have all been answered.
  const { documents } = await withBackend({}, { as: { uid: `presser${Date.now()}`, role: 'admin' } })
  const { fetch, setTimeout } = globalThis
  let isLost = true
  let stored = 0
  vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
    const lost = () => isLost && documents.count('appConfig') > stored
    if (lost()) throw new TypeError('Failed to fetch')
    const response = await fetch(...args)
    if (lost()) throw new TypeError('Failed to fetch')
    return response
  })
  // Between two tries the SDK pauses for seconds.
  const soon = (run: () => void, ms = 0, ...rest: []) => setTimeout(run, ms < 6000 ? Math.min(ms, 5) : ms, ...rest)
  vi.stubGlobal('setTimeout', soon)
  const press = (kg: number, weighed = '2026-12-25T05:30:00.000Z') =>
    addDoc(collection(db, 'appConfig'), {
      kg,
      weighed,
      at: new Date().toISOString(),
      ms: Date.now(),
      t: Timestamp.now(),
    })
  await expect(press(77)).rejects.toThrow()
  isLost = false
  const { id } = documents.list('appConfig')[0]!
  expect((await press(77)).id).toBe(id)
  await press(77) // a second slip that says the same
  await press(78)
  expect(documents.count('appConfig')).toBe(3)

  // Numbered anew, or corrected before the second press: the person is told once.
  const numbered = () =>
    runTransaction(db, async (transaction) => {
      const book = doc(db, 'appConfig/book')
      const number = 1 + Number((await transaction.get(book)).get('n') ?? 0)
      transaction.set(book, { n: number })
      const { id: drawnId } = doc(collection(db, 'appConfig'))
      transaction.set(doc(db, 'appConfig', drawnId), { number: `PN-${number}`, kg: 5 })
    })
  for (const [first, again] of [
    [numbered, numbered],
    [() => press(50), () => press(50, '2026-12-25T05:40:00.000Z')],
  ] as const) {
    stored = documents.count('appConfig')
    isLost = true
    await expect(first()).rejects.toThrow()
    isLost = false
    stored = documents.count('appConfig')
    await expect(again()).rejects.toThrow('đã đến máy chủ')
    expect(documents.count('appConfig')).toBe(stored)
    await again()
    expect(documents.count('appConfig')).toBe(stored + 1)
  }

  // Added to what is stored, or refused once it is done.
  const change = (id: string, next: (stored: number) => number, entered?: object) =>
    runTransaction(
      db,
      async (transaction) => {
        const place = doc(db, 'appConfig', id)
        const bales = next(Number((await transaction.get(place)).get('bales') ?? 0))
        transaction.set(place, { bales })
        return bales
      },
      { entered },
    )
  const fill = () => change('lot', (bales) => bales + 40, { lot: 119, bales: 40 })
  const issue = () =>
    change('order', (bales) => {
      if (bales) throw new Error('Trên máy khác')
      return 1
    })
  for (const again of [fill, issue]) {
    stored = documents.count('appConfig')
    isLost = true
    await expect(again()).rejects.toThrow()
    isLost = false
    if (again === fill) expect(await again()).toBe(40)
    else await expect(again()).rejects.toThrow('đã đến máy chủ')
  }
  expect(await fill()).toBe(80) // forty more
  await expect(issue()).rejects.toThrow('Trên máy khác')
})

test.each([
  ['the same pressed again', 77, 'on its way'],
  ['the same pressed again', 77, 'late'],
  ['what is entered in its place', 78, 'late'],
])('a network that dies during a save ends the wait, and %s is stored once: %i, %s', async (_, kg, first) => {
  const { documents } = await withBackend()
  const { fetch } = globalThis
  let arrives: (() => unknown) | undefined
  let cut = (_reason: Error) => {}
  vi.stubGlobal('fetch', (...args: Parameters<typeof fetch>) => {
    if (arrives || !String(args[0]).includes(':commit') || !String(args[1]?.body).includes('kg')) return fetch(...args)
    return new Promise((done, fail) => {
      cut = fail
      arrives = () => fetch(...args).then(done, fail)
    })
  })
  let unanswered = 0
  const stop = onChanged('unansweredSave', () => {
    unanswered++
  })
  const press = (typed: number) => addDoc(collection(db, 'appConfig'), { kg: typed })
  const lost = press(77)
  await vi.waitFor(() => expect(arrives).toBeTruthy())
  changed('network', { there: false })
  await expect(lost).rejects.toMatchObject({ code: 'unavailable' })
  if (first === 'late') cut(new TypeError('Failed to fetch')) // by the browser, after a while
  const again = press(kg)
  if (first === 'late') await again
  await arrives!()
  await again
  expect(documents.list('appConfig').map(({ data }) => data.kg)).toEqual([kg])
  expect([unanswered, (await settleUnanswered(db)).filter(({ told }) => !told)]).toEqual([1, []]) // nothing is left to be told
  stop()
})

/** A page that somebody can leave; `kept`: what it has put on the device for the next one. */
function leavable() {
  unsavedChecks.clear() // screens that another file has loaded would look for their fields
  const page = { leave() {}, kept: '' }
  vi.stubGlobal('localStorage', {
    getItem: () => page.kept || null,
    setItem: (_: string, text: string) => (page.kept = text),
    removeItem: () => (page.kept = ''),
  })
  vi.stubGlobal('addEventListener', (_: string, listener: () => void) => (page.leave = listener))
  return page
}

test.each([true, false])(
  'a page that is left before its save has an answer leaves word, and is not told of a save that was given up: arrives %s',
  async (arrives) => {
    const { documents } = await withBackend()
    const { fetch } = globalThis
    const page = leavable()
    let cut: ((reason: Error) => void) | undefined
    vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
      if (cut || !String(args[1]?.body).includes('kg')) return fetch(...args)
      if (arrives) await fetch(...args)
      return new Promise((_, fail) => (cut = fail))
    })
    const saved = addDoc(collection(db, 'appConfig'), { kg: 5 })
    const outcome = saved.then(
      () => true,
      () => false,
    )
    await vi.waitFor(() => expect(cut).toBeTruthy())
    page.leave()
    expect(page.kept).toBe('') // nothing was typed
    unsavedChecks.add(() => true)
    page.leave()
    unsavedChecks.clear()
    const { mark } = JSON.parse(page.kept).pop()
    if (!arrives) documents.commit([{ set: `savedMarks/${mark}`, data: { by: 'tester', givenUp: true } }]) // by the next page
    cut!(new TypeError('Failed to fetch')) // the browser has brought this one back
    expect(await outcome).toBe(arrives)
    expect(documents.count('appConfig')).toBe(Number(arrives))
    expect(await settleUnanswered(db)).toMatchObject(arrives ? [] : [{ mark, fate: 'lost' }])
  },
)

test('a page that is left while somebody types tells nothing of what it was storing by itself', async () => {
  await withBackend()
  const page = leavable()
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  void setDoc.unasked(doc(db, 'appConfig/state'), { n: 1 })
  unsavedChecks.add(() => true)
  page.leave()
  unsavedChecks.clear()
  expect(JSON.parse(page.kept).pop()).toMatchObject({ places: ['appConfig/state'], told: expect.any(Number) })
})

test.each([
  ['arrived', {}, 1],
  ['arrived', {}, 30],
  ['lost', { givenUp: true }, 1],
  ['lost', undefined, 6],
  ['unclear', undefined, 30],
])('of a save whose page was left the next one says no more than the server knows: %s', async (fate, mark, days) => {
  await withBackend(mark && { 'savedMarks/m': { ...mark, by: 'tester' } })
  const at = Date.now() - days * 86_400_000
  leavable().kept = JSON.stringify([{ mark: 'm', by: 'tester', at, places: [], left: true }])
  expect(await settleUnanswered(db)).toMatchObject([{ mark: 'm', fate }])
})

test.each([true, false])(
  'a page that is left while its save still reads stores nothing once it was told as lost: %s',
  async (isTold) => {
    const { documents } = await withBackend()
    const page = leavable()
    let goOn = () => {}
    const frozen = new Promise<void>((done) => (goOn = done))
    const saved = runTransaction(db, async (transaction) => {
      await frozen
      transaction.set(doc(collection(db, 'appConfig')), { kg: 5 })
    })
    const outcome = saved.then(
      () => 'stored',
      ({ code }) => code,
    )
    unsavedChecks.add(() => true)
    await vi.waitFor(() => {
      page.leave()
      expect(page.kept).not.toBe('')
    })
    unsavedChecks.clear()
    const { mark } = JSON.parse(page.kept).pop()
    const by = 'tester'
    if (isTold) documents.commit([{ set: `savedMarks/${mark}`, data: { by, givenUp: true, at: new Date() } }]) // by the next page
    goOn() // the browser has brought this one back
    expect(await outcome).toBe(isTold ? 'unavailable' : 'stored')
    expect(documents.count('appConfig')).toBe(Number(!isTold))
    if (!isTold) expect(page.kept).not.toContain(mark)
  },
)

test('without a network a part of a list does not pass for the whole', async () => {
  await withBackend({ 'appConfig/a': { n: 1 }, 'appConfig/b': { n: 2 }, 'appConfig/c': { n: 2 } })
  const all = query(collection(db, 'appConfig'), where('n', '>', 0)) // an earlier test file may have had the collection whole
  const some = query(collection(db, 'appConfig'), where('n', '==', 2))
  const stop = await new Promise<() => void>((done) => {
    const end = onSnapshot(some, ({ metadata }) => metadata.fromCache || done(() => end()))
  })
  await disableNetwork(db)
  try {
    expect(answered(await getDocs(some)).size).toBe(2)
    const rest = await getDocs(all)
    expect(rest.size).toBe(2)
    expect(() => answered(rest)).toThrow(/chưa có đủ danh sách/)
    expect((await getDocsKept(some)).size).toBe(2)
    await expect(getDocsKept(all)).rejects.toThrow(/chưa có đủ danh sách/)
  } finally {
    await enableNetwork(db)
    stop()
  }
})

test('what cannot be sent fails, and does not lie over newer values some day; new records may wait', async () => {
  const { documents } = await withBackend({ 'appConfig/a': { n: 1 }, 'appConfig/b': { n: 1 } })
  await disableNetwork(db)
  vi.stubGlobal('navigator', { onLine: false })
  const away = { code: 'unavailable' }
  await expect(updateDoc(doc(db, 'appConfig/a'), { n: 2 })).rejects.toMatchObject(away)
  await expect(writeBatch(db).delete(doc(db, 'appConfig/b')).commit()).rejects.toMatchObject(away)
  const made = addDoc.later(collection(db, 'appConfig'), { n: 3 })
  documents.update('appConfig/a', { n: 10 })
  await enableNetwork(db)
  await made
  expect(documents.list('appConfig').map(({ data }) => data.n)).toEqual(expect.arrayContaining([10, 1, 3]))
})

test('a network that comes and goes does not end the connection to the documents', async () => {
  await withBackend({ 'appConfig/a': { n: 1 } })
  for (let round = 0; round < 2; round++) {
    const stop = await new Promise<() => void>((done) => {
      const off = onSnapshot(doc(db, 'appConfig/a'), () => setTimeout(() => done(off)))
    })
    stop()
    await enableNetwork(db)
    await disableNetwork(db)
    await new Promise((done) => setTimeout(done, 300))
    await enableNetwork(db)
  }
  expect((await getDocs(collection(db, 'appConfig'))).size).toBe(1)
})
