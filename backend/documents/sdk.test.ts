// The unchanged web SDK against this back end. Run this first after every upgrade of the SDK.
import { describe, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { runSuite } from './sdk-suite'
import { limitToLast } from 'firebase/firestore'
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
/**
 * A refused call becomes its error code instead of a rejection, so several outcomes can stand in
 * one list and be compared at once.
 */
const code = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    (error: { code: string }) => error.code,
  )

test('the calls that the pages rely on', async () => {
  await withBackend()
  const { answers, expected } = await runSuite()
  expect(answers).toEqual(expected)
})

describe('writes', () => {
  test('what is refused changes nothing, and the next write goes on', async () => {
    const { store } = await withBackend({ [`${name}/a`]: { n: 1 } })
    const before = store.read(`${name}/a`)
    // The five calls are started together, without waiting for each other. The batch would set `a`
    // to 2 but also names a missing document, so neither part may be kept. The long text has
    // 1,048,576 characters, which together with the name and the field exceeds what one document
    // may hold. The last call is a good one and must still get through behind four refusals.
    const answers = await Promise.all([
      code(updateDoc(ref('missing'), { n: 1 })),
      code(sdk.writeBatch(db).update(ref('a'), { n: 2 }).update(ref('missing'), { n: 2 }).commit()),
      code(setDoc(ref('a'), { text: 'x'.repeat(1 << 20) })),
      code(setDoc(doc(db, 'nobody-knows/a'), { n: 1 })),
      code(setDoc(ref('b'), { n: 1 })),
    ])
    expect(answers).toEqual(['not-found', 'not-found', 'invalid-argument', 'permission-denied', 'ok'])
    // The whole stored document is compared, not only its data, so a write that was made and then
    // taken back would show as well.
    expect(store.read(`${name}/a`)).toEqual(before)
  })

  test('transactions see what others wrote meanwhile', async () => {
    vi.spyOn(console, 'warn').mockReturnValue()
    const { documents } = await withBackend({ [`${name}/a`]: { n: 1 } })
    let tries = 0
    // The first try reads 1, and the back end then sets 10 behind its back. The commit is refused
    // because what was read has changed, and the SDK runs the function again. The second try reads
    // 10 and writes 11. A lost update would leave 2.
    await sdk.runTransaction(db, async (transaction) => {
      const now = (await transaction.get(ref('a'))).data()!.n as number
      if (!tries++) documents.update(`${name}/a`, { n: 10 })
      transaction.update(ref('a'), { n: now + 1 })
    })
    expect([tries, documents.get(`${name}/a`)]).toEqual([2, { n: 11 }])
    // A refused read inside a transaction has to come out of `runTransaction` with its own code.
    expect(await code(sdk.runTransaction(db, (transaction) => transaction.get(doc(db, 'nobody-knows/a'))))).toBe(
      'permission-denied',
    )
  })

  test('many writes at once', async () => {
    const { documents } = await withBackend({ [`${name}/a`]: { n: 1 } })
    // That makes 1000 writes under way at once. `a` starts at 1 and gets 500 increments, so an
    // increment that is lost or done twice shows in the final 501. The 500 new documents and `a`
    // make the other 501.
    const writes = Array.from({ length: 500 }, (_, i) => [
      setDoc(ref(`x${i}`), { i }),
      updateDoc(ref('a'), { n: sdk.increment(1) }),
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
    // Without `includeMetadataChanges` the SDK stays silent when only the state of a write
    // changes, and the step from `a=0*` to `a=0` could not be seen. A trailing question mark
    // stands for a list that comes from the cache.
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
      // Only the newest snapshot is looked at, so states in between may be passed over. The state
      // that is awaited must be one in which the list comes to rest.
      until: (text: string) => expect.poll(() => seen.at(-1)).toBe(text),
    }
  }
  const three = { [`${name}/a`]: { n: 1 }, [`${name}/b`]: { n: 2 }, [`${name}/c`]: { n: 3 } }

  test('own writes at once and then confirmed, others as they come', async () => {
    const { documents } = await withBackend(three)
    const { seen, until, stop } = watch(query(all, where('n', '<', 3)))
    await until('a=1 b=2')
    await setDoc.later(ref('a'), { n: 0 })
    await until('a=0 b=2')
    expect(seen.slice(-2)).toEqual(['a=0* b=2', 'a=0 b=2'])
    // One commit moves all three across the border of `n < 3`: `c` comes in with 1, `b` is deleted
    // and `a` leaves with 9.
    documents.commit([
      { update: `${name}/c`, data: { n: 1 } },
      { delete: `${name}/b` },
      { update: `${name}/a`, data: { n: 9 } },
    ])
    await until('c=1')
    await setDoc(ref('c'), { n: 1 }) // changes nothing
    // The write is pending for a moment and gives `c=1*`. The star has to go although the stored
    // data did not change.
    await until('c=1')
    stop()
  })

  test('lists with a limit fill up again', async () => {
    const { documents } = await withBackend(three)
    const first = watch(query(all, orderBy('n'), limit(2)))
    // By `n` the last document is `c` with 3 throughout, whatever happens at the front, so this
    // list has to end where it began.
    const last = watch(query(all, orderBy('n'), limitToLast(1)))
    await first.until('a=1 b=2')
    // With `a` gone there is room for a second document, and `c` has to be fetched although it did
    // not change itself. Later `z` with 0 goes in front and pushes `c` out again.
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
    const single = watch(query(all, where(sdk.documentId(), '==', 'b')))
    await until('a=1 b=2 c=3')
    await sdk.disableNetwork(db)
    await until('a=1 b=2 c=3 ?')
    const queued = setDoc.later(ref('d'), { n: 4 })
    await until('a=1 b=2 c=3 d=4* ?')
    // The cache counts the three that were received and `d`, whose write is still queued.
    expect((await sdk.getDocsFromCache(all)).size).toBe(4)
    // These go straight to the back end while the client is cut off. After the break `b` is gone,
    // `c` with 7 no longer fits `n < 5`, and `e` with 0 stands first.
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
    // The listener is still open and knows `a` and `c` from the earlier data. It must drop them,
    // though nobody ever deleted them in the new data.
    await withBackend({ [`${name}/b`]: { n: 5 } })
    await until('b=5')
    stop()
  })

  test('who loses the right to read is shut out', async () => {
    const { documents } = await withBackend(three, { as: { uid: 'u', role: 'user' } })
    const { until, errors, last } = watch(all)
    await until('a=1 b=2 c=3')
    // The right hangs on the person's own record, so a change there has to end a listener that is
    // already open, not just refuse the next one.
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
    // What belongs to `v` is tried by its path, as a list, through the group with a filter that
    // fits it alone, and as a count, which would tell that it exists. On the own record the phone
    // may be changed, but neither the role nor the cached rights.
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
    // `isAdmin` is set on purpose beside the role: the auditor must be refused even the own phone
    // number, which an ordinary person may change.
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
