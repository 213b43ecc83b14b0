import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import {
  collection,
  db,
  deleteDoc,
  doc,
  limit,
  orderBy,
  query,
  runTransaction,
  setDoc,
  updateDoc,
  where,
} from '#utils/db'
import { liveList, type LiveList } from './live-list'

interface Row {
  id: string
  kg: number
  deleted?: boolean
}
let list: LiveList | undefined
afterEach(() => list?.stop())

test('own writes come back at once, others wait until nobody is typing', async () => {
  const { documents } = await withBackend({
    'categoryTeams/a': { kg: 1 },
    'categoryTeams/b': { kg: 2 },
    'categoryTeams/c': { kg: 3 },
  })
  const rows: Row[] = []
  let busy = false
  const changed = vi.fn()
  list = liveList<Row>(query(collection(db, 'categoryTeams'), where('kg', '<', 100)), {
    rows,
    keep: (row) => !row.deleted,
    order: (a, b) => a.kg - b.kg,
    busy: () => busy,
    changed,
  })
  await list.ready
  const kg = () => rows.map((row) => row.kg)
  expect(kg()).toEqual([1, 2, 3])

  documents.commit([{ set: 'categoryTeams/d', data: { kg: 4 } }])
  await vi.waitFor(() => expect(kg()).toEqual([1, 2, 3, 4]))
  expect(list.waiting).toBe(false)

  busy = true
  documents.commit([{ set: 'categoryTeams/b', data: { kg: 20 } }])
  await vi.waitFor(() => expect(list?.waiting).toBe(true))
  const arrived = [
    updateDoc(doc(db, 'categoryTeams/a'), { kg: 10 }),
    setDoc(doc(db, 'categoryTeams/e'), { kg: 5 }),
    deleteDoc(doc(db, 'categoryTeams/c')),
  ]
  await vi.waitFor(() => expect(kg()).toEqual([2, 4, 5, 10]))
  await Promise.all(arrived)
  await runTransaction(db, async (transaction) => transaction.update(doc(db, 'categoryTeams/d'), { kg: 500 }))
  await vi.waitFor(() => expect(kg()).toEqual([2, 5, 10]))

  list.apply()
  expect(kg()).toEqual([5, 10, 20])
  expect(list.waiting).toBe(false)

  list.stop()
  rows.length = 0 // another list takes them over
  list.apply()
  expect(kg()).toEqual([])
})

test('what others delete waits while somebody works in the list', async () => {
  const five = [1, 2, 3, 4, 5].map((kg) => [`categoryTeams/${kg}`, { kg }] as const)
  const { documents } = await withBackend(Object.fromEntries(five))
  const heaviest = query(collection(db, 'categoryTeams'), orderBy('kg', 'desc'), limit(4))
  const rows: Row[] = []
  list = liveList<Row>(heaviest, { rows, busy: () => true, changed: () => {} })
  await list.ready
  expect(list.waiting).toBe(false)

  documents.commit([{ delete: 'categoryTeams/5' }])
  await vi.waitFor(() => expect(list?.waiting).toBe(true))
  await setDoc(doc(db, 'categoryTeams/6'), { kg: 6 })
  await vi.waitFor(() => expect(rows.map(({ kg }) => kg)).toContain(6))
  expect(rows.map(({ kg }) => kg)).toContain(5)
  list.apply()
  expect(rows.map(({ kg }) => kg)).toEqual([6, 4, 3, 2])
})

test('a new row sends the last one of the query to those behind it, not away', async () => {
  const five = [1, 2, 3, 4, 5].map((kg) => [`categoryTeams/${kg}`, { kg }] as const)
  const { documents } = await withBackend(Object.fromEntries(five))
  const rows: Row[] = []
  const heaviest = query(collection(db, 'categoryTeams'), orderBy('kg', 'desc'), limit(3))
  list = liveList<Row>(heaviest, { rows, order: (a, b) => b.kg - a.kg, changed: () => {} })
  await list.ready
  list.extend([1, 2].map((kg) => [`categoryTeams/${kg}`, { id: `${kg}`, kg }]))
  const kg = () => rows.map((row) => row.kg)
  documents.commit([{ set: 'categoryTeams/6', data: { kg: 6 } }])
  await vi.waitFor(() => expect(kg()).toEqual([6, 5, 4, 3, 2, 1]))
  documents.commit([{ delete: 'categoryTeams/4' }])
  await vi.waitFor(() => expect(kg()).toEqual([6, 5, 3, 2, 1]))
  documents.commit([{ delete: 'categoryTeams/3' }])
  await vi.waitFor(() => expect(kg()).toEqual([6, 5, 2, 1]))
})
