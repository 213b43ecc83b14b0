// The unchanged web SDK against this back end. Run this first after every upgrade of the SDK.
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import * as sdk from '#utils/db'
import {
  collection,
  db,
  doc,
  getDoc,
  getDocs,
  limit,
  onSnapshot,
  orderBy,
  query,
  setDoc,
  updateDoc,
  where,
} from '#utils/db'

// Collections that an administrator may write; nothing else follows from them.
const name = 'roleDefinitions'
const all = collection(db, name)
const ref = (id: string) => doc(all, id)
const ids = async (...parts: sdk.QueryConstraint[]) =>
  (await getDocs(query(all, ...parts))).docs.map(({ id }) => id).join(' ')
const code = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    (error: { code: string }) => error.code,
  )

const { documentId, endAt, endBefore, startAfter, startAt, deleteField, increment, arrayUnion, arrayRemove } = sdk

const rows: Record<string, object> = {
  a: { n: 1, team: 'T1', tags: ['x', 'y'], at: new Date('2026-03-01') },
  b: { n: 2, team: 'T1', tags: ['y'], at: new Date('2026-03-02') },
  c: { n: 3, team: 'T2', tags: [], at: new Date('2026-03-03') },
  d: { n: 3.5, team: null, at: new Date('2026-03-04') },
  e: { n: 'ba', team: 'Tổ 3' },
  f: { team: true, map: { 'x.y': 1 } },
}

describe('queries', () => {
  const after = async (id: string) => startAfter(await getDoc(ref(id)))
  const cases: [string, () => Promise<string>, string][] = [
    ['equality', () => ids(where('team', '==', 'T1')), 'a b'],
    ['null', () => ids(where('team', '==', null)), 'd'],
    ['range of one type', () => ids(where('n', '>', 1)), 'b c d'],
    ['equality and range', () => ids(where('team', '==', 'T1'), where('at', '>=', new Date('2026-03-02'))), 'b'],
    ['30 values of mixed types', () => ids(where('n', 'in', [3, 'ba', 3.5, true, ...Array(26).keys()])), 'a b c d e'],
    ['not in', () => ids(where('n', 'not-in', [1, 'ba'])), 'b c d'],
    ['not equal needs the field', () => ids(where('team', '!=', 'T1')), 'f c e'],
    ['array-contains', () => ids(where('tags', 'array-contains', 'y')), 'a b'],
    ['array-contains-any', () => ids(where('tags', 'array-contains-any', ['x', 'z'])), 'a'],
    [
      'or',
      async () => {
        const either = sdk.or(where('n', '==', 1), sdk.and(where('team', '==', 'T2'), where('n', '<', 5)))
        return (await getDocs(query(all, either))).docs.map(({ id }) => id).join(' ')
      },
      'a c',
    ],
    ['field with a dot in its name', () => ids(where(new sdk.FieldPath('map', 'x.y'), '==', 1)), 'f'],
    ['ids by prefix', () => ids(orderBy(documentId()), startAt('b'), endAt('b\uf8ff')), 'b'],
    ['one id', () => ids(where(documentId(), '==', 'c')), 'c'],
    ['order leaves out who lacks the field', () => ids(orderBy('at', 'desc')), 'd c b a'],
    ['from a document on', async () => ids(orderBy('n'), await after('b'), limit(2)), 'c d'],
    ['between cursors', () => ids(orderBy('n'), startAt(2), endBefore(3.5)), 'b c'],
    ['limit to last', () => ids(orderBy('n'), sdk.limitToLast(2)), 'd e'],
  ]
  test('all forms', async () => {
    await withBackend(Object.fromEntries(Object.entries(rows).map(([id, row]) => [`${name}/${id}`, row])))
    const answers = await Promise.all(cases.map(async ([title, ask]) => [title, await ask()]))
    expect(Object.fromEntries(answers)).toEqual(Object.fromEntries(cases.map(([title, , answer]) => [title, answer])))

    expect((await sdk.getCountFromServer(query(all, where('n', '>', 1)))).data().count).toBe(3)
    const figures = await sdk.getAggregateFromServer(all, { sum: sdk.sum('n'), mean: sdk.average('n') })
    expect(figures.data()).toEqual({ sum: 9.5, mean: 2.375 })
    expect(await code(ids(where('n', 'in', [...Array(31).keys()])))).toBe('invalid-argument')
  })

  test('a group of collections', async () => {
    await withBackend({
      'categoryPersonnel/u/private/info': { cccd: '1' },
      'categoryPersonnel/v/private/info': { cccd: '2' },
    })
    const found = await getDocs(query(sdk.collectionGroup(db, 'private'), where('cccd', '==', '2')))
    expect(found.docs.map((one) => one.ref.path)).toEqual(['categoryPersonnel/v/private/info'])
  })
})

describe('writes', () => {
  beforeEach(() => withBackend({ [`${name}/a`]: { n: 1, map: { x: 1, y: { z: 1 } }, list: [1, 2], gone: 1 } }))

  test('every type of value comes back as it was', async () => {
    const value = {
      text: 'Đội 3 🌱 ' + '\u0001',
      empty: '',
      whole: 9007199254740991,
      part: 1e300,
      nothing: null,
      yes: true,
      nan: NaN,
      time: new sdk.Timestamp(1700000000, 123456000),
      bytes: sdk.Bytes.fromUint8Array(new Uint8Array([0, 255])),
      place: new sdk.GeoPoint(11.5, 106.25),
      other: ref('b'),
      list: [1, { a: [] }, 'x'],
      map: { '2026-02-14|1': { 'uid#role': {} } },
    }
    await setDoc(ref('b'), value)
    const found = (await sdk.getDocFromServer(ref('b'))).data()!
    expect(sdk.refEqual(found.other as sdk.DocumentReference, ref('b'))).toBe(true)
    expect({ ...found, other: 0 }).toEqual({ ...value, other: 0 })
    expect(await ids(where('other', '==', ref('b')))).toBe('b')
  })

  const steps: [string, () => Promise<unknown>, object][] = [
    [
      'merge reaches into maps',
      () => setDoc(ref('a'), { map: { y: { w: 2 } }, gone: deleteField() }, { merge: true }),
      { n: 1, map: { x: 1, y: { z: 1, w: 2 } }, list: [1, 2] },
    ],
    [
      'mergeFields replaces one map',
      () => setDoc(ref('a'), { map: { x: 2 }, n: 5 }, { mergeFields: ['map'] }),
      { n: 1, map: { x: 2 }, list: [1, 2], gone: 1 },
    ],
    [
      'odd field names',
      () => updateDoc(ref('a'), new sdk.FieldPath('map', '2026-02-14|1'), 'ca', 'map.y', 'Tổ', 'gone', deleteField()),
      { n: 1, map: { x: 1, y: 'Tổ', '2026-02-14|1': 'ca' }, list: [1, 2] },
    ],
    [
      'changes inside merged maps',
      () =>
        setDoc(
          ref('a'),
          { map: { x: increment(2), new: arrayUnion(1) }, list: arrayRemove(1), n: increment(0.5) },
          { merge: true },
        ),
      { n: 1.5, map: { x: 3, y: { z: 1 }, new: [1] }, list: [2], gone: 1 },
    ],
    ['set replaces all', () => setDoc(ref('a'), { n: null }), { n: null }],
    [
      'a batch works in its order',
      () =>
        sdk
          .writeBatch(db)
          .delete(ref('a'))
          .set(ref('a'), { n: 1 })
          .update(ref('a'), { n: increment(1) })
          .commit(),
      { n: 2 },
    ],
  ]
  test.each(steps)('%s', async (_, change, expected) => {
    await change()
    expect((await sdk.getDocFromServer(ref('a'))).data()).toEqual(expected)
  })

  test('server times, new ids, deletion', async () => {
    const added = await sdk.addDoc(all, { at: sdk.serverTimestamp() })
    const { at } = (await sdk.getDocFromServer(added)).data() as { at: sdk.Timestamp }
    expect(Math.abs(at.toMillis() - Date.now())).toBeLessThan(5000)
    await sdk.deleteDoc(added)
    expect((await getDoc(added)).exists()).toBe(false)
  })

  test('what is refused changes nothing, and the next write goes on', async () => {
    const { store } = await withBackend({ [`${name}/a`]: { n: 1 } })
    const before = store.read(`${name}/a`)
    const answers = await Promise.all([
      code(updateDoc(ref('missing'), { n: 1 })),
      code(sdk.writeBatch(db).update(ref('a'), { n: 2 }).update(ref('missing'), { n: 2 }).commit()),
      code(setDoc(ref('a'), { text: 'x'.repeat(1 << 20) })),
      code(setDoc(doc(db, 'nobody-knows/a'), { n: 1 })),
      code(setDoc(ref('b'), { n: 1 })),
    ])
    expect(answers).toEqual(['not-found', 'not-found', 'invalid-argument', 'permission-denied', 'ok'])
    expect(store.read(`${name}/a`)).toEqual(before)
  })

  test('transactions see what others wrote meanwhile', async () => {
    vi.spyOn(console, 'warn').mockReturnValue()
    const { documents } = await withBackend({ [`${name}/a`]: { n: 1 } })
    let tries = 0
    await sdk.runTransaction(db, async (transaction) => {
      const now = (await transaction.get(ref('a'))).data()!.n as number
      if (!tries++) documents.update(`${name}/a`, { n: 10 })
      transaction.update(ref('a'), { n: now + 1 })
    })
    expect([tries, documents.get(`${name}/a`)]).toEqual([2, { n: 11 }])
    expect(await code(sdk.runTransaction(db, (transaction) => transaction.get(doc(db, 'nobody-knows/a'))))).toBe(
      'permission-denied',
    )
  })

  test('many writes at once', async () => {
    const { documents } = await withBackend({ [`${name}/a`]: { n: 1 } })
    const writes = Array.from({ length: 500 }, (_, i) => [
      setDoc(ref(`x${i}`), { i }),
      updateDoc(ref('a'), { n: increment(1) }),
    ])
    await Promise.all(writes.flat())
    expect([documents.count(name), documents.get(`${name}/a`)]).toEqual([501, { n: 501 }])
  })
})

describe('listeners', () => {
  /** What a listener has shown so far, as `id=n`, with a star for what is not yet confirmed. */
  function watch(target: sdk.Query) {
    const seen: string[] = []
    const errors: string[] = []
    const stop = onSnapshot(
      target,
      { includeMetadataChanges: true },
      ({ docs, metadata }) =>
        seen.push(
          docs.map((one) => `${one.id}=${one.get('n')}${one.metadata.hasPendingWrites ? '*' : ''}`).join(' ') +
            (metadata.fromCache ? ' ?' : ''),
        ),
      (error) => errors.push(error.code),
    )
    return {
      seen,
      errors,
      stop,
      last: () => seen.at(-1),
      until: (text: string) => expect.poll(() => seen.at(-1)).toBe(text),
    }
  }
  const three = { [`${name}/a`]: { n: 1 }, [`${name}/b`]: { n: 2 }, [`${name}/c`]: { n: 3 } }

  test('own writes at once and then confirmed, others as they come', async () => {
    const { documents } = await withBackend(three)
    const { seen, until, stop } = watch(query(all, where('n', '<', 3)))
    await until('a=1 b=2')
    await setDoc(ref('a'), { n: 0 })
    await until('a=0 b=2')
    expect(seen.slice(-2)).toEqual(['a=0* b=2', 'a=0 b=2'])
    documents.commit([
      { update: `${name}/c`, data: { n: 1 } },
      { delete: `${name}/b` },
      { update: `${name}/a`, data: { n: 9 } },
    ])
    await until('c=1')
    await setDoc(ref('c'), { n: 1 }) // changes nothing
    await until('c=1')
    stop()
  })

  test('lists with a limit fill up again', async () => {
    const { documents } = await withBackend(three)
    const first = watch(query(all, orderBy('n'), limit(2)))
    const last = watch(query(all, orderBy('n'), sdk.limitToLast(1)))
    await first.until('a=1 b=2')
    documents.delete(`${name}/a`)
    await first.until('b=2 c=3')
    documents.set(`${name}/z`, { n: 0 })
    await first.until('z=0 b=2')
    await last.until('c=3')
    first.stop()
    last.stop()
  })

  test('after a break only what changed is sent', async () => {
    const { documents } = await withBackend(three)
    const { until, stop } = watch(query(all, where('n', '<', 5)))
    const single = watch(query(all, where(documentId(), '==', 'b')))
    await until('a=1 b=2 c=3')
    await sdk.disableNetwork(db)
    await until('a=1 b=2 c=3 ?')
    const queued = setDoc(ref('d'), { n: 4 })
    await until('a=1 b=2 c=3 d=4* ?')
    expect((await sdk.getDocsFromCache(all)).size).toBe(4)
    documents.commit([
      { delete: `${name}/b` },
      { update: `${name}/c`, data: { n: 7 } },
      { set: `${name}/e`, data: { n: 0 } },
    ])
    await sdk.enableNetwork(db)
    await queued
    await until('e=0 a=1 d=4')
    await single.until('')
    stop()
    single.stop()
  })

  test('other data under the same address replace the old', async () => {
    await withBackend(three)
    const { until, stop } = watch(all)
    await until('a=1 b=2 c=3')
    await withBackend({ [`${name}/b`]: { n: 5 } })
    await until('b=5')
    stop()
  })

  test('who loses the right to read is shut out', async () => {
    const { documents } = await withBackend(three, { as: { uid: 'u', role: 'user' } })
    const { until, errors, last } = watch(all)
    await until('a=1 b=2 c=3')
    documents.update('categoryPersonnel/u', { status: 'resigned' })
    await expect.poll(() => errors).toEqual(['permission-denied'])
    documents.set(`${name}/d`, { n: 4 })
    expect(last()).toBe('a=1 b=2 c=3')
  })
})

describe('rights', () => {
  const people = {
    'categoryPersonnel/v': { name: 'V', role: 'user' },
    'categoryPersonnel/u/private/info': { cccd: '1' },
    'categoryPersonnel/v/private/info': { cccd: '2' },
  }
  const mine = doc(db, 'categoryPersonnel/u/private/info')
  const theirs = doc(db, 'categoryPersonnel/v/private/info')
  const group = sdk.collectionGroup(db, 'private')
  const person = doc(db, 'categoryPersonnel/u')

  test('an ordinary person reads and writes what is theirs, by no road more', async () => {
    await withBackend(people, { as: { uid: 'u', role: 'user' } })
    const answers = {
      own: await code(getDoc(mine)),
      others: await code(getDoc(theirs)),
      list: await code(getDocs(collection(db, 'categoryPersonnel/v/private'))),
      group: await code(getDocs(query(group, where('cccd', '==', '2')))),
      count: await code(sdk.getCountFromServer(group)),
      phone: await code(updateDoc(person, { phone: '1' })),
      role: await code(updateDoc(person, { role: 'admin' })),
      rights: await code(updateDoc(person, { 'appRolesCache.sanluong': { roles: ['admin'] } })),
      new: await code(setDoc(doc(db, 'categoryPersonnel/w'), { role: 'admin' })),
      closed: await code(getDocs(collection(db, 'nobody-knows'))),
    }
    const no = 'permission-denied'
    expect(answers).toEqual({
      own: 'ok',
      others: no,
      list: no,
      group: no,
      count: no,
      phone: 'ok',
      role: no,
      rights: no,
      new: no,
      closed: no,
    })
  })

  test('an auditor reads and never writes; strangers do neither', async () => {
    await withBackend(people, { as: { uid: 'u', role: 'auditor', isAdmin: true } })
    expect([await code(getDoc(doc(db, 'categoryPersonnel/v'))), await code(updateDoc(person, { phone: '1' }))]).toEqual(
      ['ok', 'permission-denied'],
    )
    await withBackend(people, { as: null })
    expect([await code(getDocs(collection(db, 'categoryPersonnel'))), await code(setDoc(ref('a'), {}))]).toEqual([
      'permission-denied',
      'permission-denied',
    ])
  })
})
