// Calls of the unchanged web SDK with the answers that the suite relies on. They run in Node and in a browser, signed in
// as an administrator: first of all after every upgrade of the SDK.
import { and, average, endAt, endBefore, limitToLast, or, refEqual, startAt, sum } from 'firebase/firestore'
import * as sdk from '#utils/db'
import { db, doc, getDoc, getDocs, limit, orderBy, query, setDoc, updateDoc, where } from '#utils/db'

const { arrayRemove, arrayUnion, deleteField, documentId, increment, startAfter } = sdk

// A collection that an administrator may write; nothing else follows from it.
const all = sdk.collection(db, 'roleDefinitions')
const ref = (id: string) => doc(all, id)

const rows: Record<string, object> = {
  a: { n: 1, team: 'T1', tags: ['x', 'y'], at: new Date('2026-03-01') },
  b: { n: 2, team: 'T1', tags: ['y'], at: new Date('2026-03-02') },
  c: { n: 3, team: 'T2', tags: [], at: new Date('2026-03-03') },
  d: { n: 3.5, team: null, at: new Date('2026-03-04') },
  e: { n: 'ba', team: 'Tổ 3' },
  f: { team: true, map: { 'x.y': 1 } },
}

const ids = async (...parts: sdk.QueryConstraint[]) =>
  (await getDocs(query(all, ...parts))).docs.map(({ id }) => id).join(' ')
const code = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    (error: { code: string }) => error.code,
  )

const queries: [call: string, ask: () => Promise<unknown>, answer: unknown][] = [
  ['equality', () => ids(where('team', '==', 'T1')), 'a b'],
  ['null', () => ids(where('team', '==', null)), 'd'],
  ['range of one type', () => ids(where('n', '>', 1)), 'b c d'],
  ['equality and range', () => ids(where('team', '==', 'T1'), where('at', '>=', new Date('2026-03-02'))), 'b'],
  ['30 values of mixed types', () => ids(where('n', 'in', [3, 'ba', 3.5, true, ...Array(26).keys()])), 'a b c d e'],
  ['31 values', () => code(ids(where('n', 'in', [...Array(31).keys()]))), 'invalid-argument'],
  ['not-in', () => ids(where('n', 'not-in', [1, 'ba'])), 'b c d'],
  ['not equal needs the field', () => ids(where('team', '!=', 'T1')), 'f c e'],
  ['array-contains', () => ids(where('tags', 'array-contains', 'y')), 'a b'],
  ['array-contains-any', () => ids(where('tags', 'array-contains-any', ['x', 'z'])), 'a'],
  ['a field with a dot in its name', () => ids(where(new sdk.FieldPath('map', 'x.y'), '==', 1)), 'f'],
  ['ids by their beginning', () => ids(orderBy(documentId()), startAt('b'), endAt('b\uf8ff')), 'b'],
  ['one id', () => ids(where(documentId(), '==', 'c')), 'c'],
  ['an order leaves out who lacks the field', () => ids(orderBy('at', 'desc')), 'd c b a'],
  ['from a document on', async () => ids(orderBy('n'), startAfter(await getDoc(ref('b'))), limit(2)), 'c d'],
  ['between cursors', () => ids(orderBy('n'), startAt(2), endBefore(3.5)), 'b c'],
  ['limitToLast', () => ids(orderBy('n'), limitToLast(2)), 'd e'],
  ['count', async () => (await sdk.getCountFromServer(query(all, where('n', '>', 1)))).data().count, 3],
]

const either = () => or(where('n', '==', 1), and(where('team', '==', 'T2'), where('n', '<', 5)))
queries.push(
  ['or', async () => (await getDocs(query(all, either()))).docs.map(({ id }) => id).join(' '), 'a c'],
  [
    'sum and average',
    async () => (await sdk.getAggregateFromServer(all, { sum: sum('n'), mean: average('n') })).data(),
    { sum: 9.5, mean: 2.375 },
  ],
)

/** Each starts from this document and tells what became of it. */
const start = { n: 1, map: { x: 1, y: { z: 1 } }, list: [1, 2], gone: 1 }
const a = ref('a')
const writes: [call: string, write: () => Promise<unknown>, answer: unknown][] = [
  [
    'merge reaches into maps',
    () => setDoc(a, { map: { y: { w: 2 } }, gone: deleteField() }, { merge: true }),
    { n: 1, map: { x: 1, y: { z: 1, w: 2 } }, list: [1, 2] },
  ],
  [
    'mergeFields replaces one map',
    () => setDoc(a, { map: { x: 2 }, n: 5 }, { mergeFields: ['map'] }),
    { n: 1, map: { x: 2 }, list: [1, 2], gone: 1 },
  ],
  [
    'odd names of fields',
    () => updateDoc(a, new sdk.FieldPath('map', '2026-02-14|1'), 'ca', 'map.y', 'Tổ', 'gone', deleteField()),
    { n: 1, map: { x: 1, y: 'Tổ', '2026-02-14|1': 'ca' }, list: [1, 2] },
  ],
  [
    'increment and lists inside merged maps',
    () =>
      setDoc(
        a,
        { map: { x: increment(2), b: arrayUnion(1) }, list: arrayRemove(1), n: increment(0.5) },
        { merge: true },
      ),
    { n: 1.5, map: { x: 3, y: { z: 1 }, b: [1] }, list: [2], gone: 1 },
  ],
  ['set replaces all, null stays', () => setDoc(a, { n: null }), { n: null }],
  [
    'a batch works in its order',
    () =>
      sdk
        .writeBatch(db)
        .delete(a)
        .set(a, { n: 1 })
        .update(a, { n: increment(1) })
        .commit(),
    { n: 2 },
  ],
  [
    'transaction',
    () => sdk.runTransaction(db, async (one) => void one.set(a, { n: ((await one.get(a)).get('n') as number) + 1 })),
    { n: 2 },
  ],
]

const others: [call: string, ask: () => Promise<unknown>, answer: unknown][] = [
  ['update of what is missing', () => code(updateDoc(ref('missing'), { n: 1 })), 'not-found'],
  [
    'what a transaction has read and deletes cannot be updated',
    async () => {
      await setDoc(ref('read'), { n: 1 })
      return code(
        sdk.runTransaction(db, async (one) => {
          await one.get(ref('read'))
          one.delete(ref('read')).update(ref('read'), { n: 2 })
        }),
      )
    },
    'invalid-argument',
  ],
  [
    'what a transaction has read as missing cannot be updated',
    () => {
      const missing = ref('missing')
      const after = (more: (one: sdk.Transaction) => unknown) =>
        code(
          sdk.runTransaction(db, async (one) => {
            await one.get(missing)
            more(one)
            one.update(missing, { n: 2 })
          }),
        )
      return Promise.all([after(() => {}), after((one) => one.delete(missing))])
    },
    ['invalid-argument', 'invalid-argument'],
  ],
  ['a closed collection', () => code(setDoc(doc(db, 'nobody-knows/a'), { n: 1 })), 'permission-denied'],
  ['more than 1 MiB', () => code(setDoc(ref('big'), { text: 'x'.repeat(1 << 20) })), 'invalid-argument'],
  [
    'server time, a new id, deletion',
    async () => {
      const added = await sdk.addDoc(all, { at: sdk.serverTimestamp() })
      const { at } = (await sdk.getDocFromServer(added)).data() as { at: sdk.Timestamp }
      await sdk.deleteDoc(added)
      return [Math.abs(at.toMillis() - Date.now()) < 5000, (await getDoc(added)).exists()]
    },
    [true, false],
  ],
  [
    'every type of value comes back as it was',
    async () => {
      const value = {
        text: 'Đội 3 🌱 \u0001',
        empty: '',
        numbers: [9007199254740991, 1e300, -0.5, NaN],
        others: [null, true],
        time: new sdk.Timestamp(1700000000, 123456000),
        bytes: sdk.Bytes.fromUint8Array(new Uint8Array([0, 255])),
        place: new sdk.GeoPoint(11.5, 106.25),
        map: { '2026-02-14|1': { 'uid#role': {} }, list: [{ a: [] }] },
      }
      await setDoc(ref('types'), { ...value, other: ref('a') })
      const { other, ...found } = (await sdk.getDocFromServer(ref('types'))).data()!
      const same = (key: string) => {
        const [before, after] = [value, found].map(
          (one) => (one as Record<string, { isEqual?: (one: unknown) => boolean }>)[key]!,
        )
        return before?.isEqual ? before.isEqual(after) : JSON.stringify(before) === JSON.stringify(after)
      }
      const changed = Object.keys(value).filter((key) => !same(key))
      return [changed, refEqual(other as sdk.DocumentReference, ref('a')), await ids(where('other', '==', ref('a')))]
    },
    [[], true, 'types'],
  ],
  [
    'a listener tells pending from stored',
    async () => {
      const seen: string[] = []
      const stop = sdk.onSnapshot(ref('heard'), { includeMetadataChanges: true }, (one) => {
        seen.push(`${one.get('n')}${one.metadata.hasPendingWrites ? '*' : ''}`)
      })
      await sdk.getDocFromServer(ref('heard'))
      await setDoc.later(ref('heard'), { n: 1 })
      for (let i = 0; i < 100 && seen.at(-1) !== '1'; i++) await new Promise((done) => setTimeout(done, 20))
      stop()
      return seen
    },
    ['undefined', '1*', '1'],
  ],
]

/** What came of each call, and what should have. */
export async function runSuite(): Promise<{ answers: Record<string, unknown>; expected: Record<string, unknown> }> {
  const answers: Record<string, unknown> = {}
  const batch = sdk.writeBatch(db)
  for (const id in rows) batch.set(ref(id), rows[id]!)
  await batch.commit()
  await Promise.all(queries.map(async ([call, ask]) => (answers[call] = await ask())))
  for (const [call, write] of writes) {
    await setDoc(a, start)
    await write()
    answers[call] = (await sdk.getDocFromServer(a)).data()
  }
  for (const [call, ask] of others) answers[call] = await ask()
  const cases = [...queries, ...writes, ...others]
  return { answers, expected: Object.fromEntries(cases.map(([call, , answer]) => [call, answer])) }
}
