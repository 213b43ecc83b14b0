import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { collection, db, deleteDoc, doc, query, runTransaction, setDoc, updateDoc, where } from './db'
import { liveList, type LiveList } from './live-list'

interface Row {
  id: string
  kg: number
  deleted?: boolean
}
let list: LiveList | undefined
afterEach(() => list?.stop())

test('own writes come back at once, others wait until nobody is typing', async () => {
  const { store } = await withBackend({ 'weighings/a': { kg: 1 }, 'weighings/b': { kg: 2 }, 'weighings/c': { kg: 3 } })
  const rows: Row[] = []
  let busy = false
  const changed = vi.fn()
  list = liveList<Row>(query(collection(db, 'weighings'), where('kg', '<', 100)), {
    rows,
    keep: (row) => !row.deleted,
    order: (a, b) => a.kg - b.kg,
    busy: () => busy,
    changed,
  })
  await list.ready
  const kg = () => rows.map((row) => row.kg)
  expect(kg()).toEqual([1, 2, 3])

  store.set('weighings/d', { kg: 4 })
  await vi.waitFor(() => expect(kg()).toEqual([1, 2, 3, 4]))
  expect(list.waiting).toBe(false)

  busy = true
  store.set('weighings/b', { kg: 20 })
  await vi.waitFor(() => expect(list?.waiting).toBe(true))
  const arrived = [
    updateDoc(doc(db, 'weighings/a'), { kg: 10 }),
    setDoc(doc(db, 'weighings/e'), { kg: 5 }),
    deleteDoc(doc(db, 'weighings/c')),
  ]
  expect(kg()).toEqual([2, 4, 5, 10])
  await Promise.all(arrived)
  await runTransaction(db, async (transaction) => transaction.update(doc(db, 'weighings/d'), { kg: 500 }))
  await vi.waitFor(() => expect(kg()).toEqual([2, 5, 10]))

  list.apply()
  expect(kg()).toEqual([5, 10, 20])
  expect(list.waiting).toBe(false)
})
