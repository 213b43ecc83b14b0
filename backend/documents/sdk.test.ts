// The unchanged web SDK against this back end. Run this first after every upgrade of the SDK.
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { collection, db, doc, getDoc, getDocs, onSnapshot, query, setDoc, where } from '#utils/db'

test('reads, writes, listens', async () => {
  await withBackend({ 'roleDefinitions/a': { n: 1 } })
  expect((await getDoc(doc(db, 'roleDefinitions/a'))).data()).toEqual({ n: 1 })
  const seen: unknown[] = []
  const stop = onSnapshot(
    query(collection(db, 'roleDefinitions'), where('n', '>', 0)),
    { includeMetadataChanges: true },
    (s) => seen.push(s.docs.map((d) => [d.id, d.metadata.hasPendingWrites])),
  )
  await setDoc(doc(db, 'roleDefinitions/b'), { n: 2 })
  await expect
    .poll(() => seen.at(-1))
    .toEqual([
      ['a', false],
      ['b', false],
    ])
  stop()
  expect((await getDocs(collection(db, 'roleDefinitions'))).size).toBe(2)
})
