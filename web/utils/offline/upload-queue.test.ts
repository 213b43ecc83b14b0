/*
 * Tests how waiting items are sent, held back and stored, with arrays in the place of the network
 * and the database. The first two tests give `sendWaiting` a list in memory and a `send` that
 * fails on purpose; the last takes `uploadQueue` through a write that fails once for want of room.
 */
import { expect, test, vi } from 'vitest'
import { emptyDevice } from '#backend/testing'
import type { IDBPDatabase } from 'idb'
import { sendWaiting, uploadQueue } from './upload-queue'

/**
 * `items` is the live list: what is left in it after a run still waits. Remove only what is in it,
 * as `splice` with an index of -1 takes the last one.
 */
function waitingItems(...items: number[]) {
  const remove = async (item: number) => void items.splice(items.indexOf(item), 1)
  return { name: 'test', items, all: async () => [...items], remove }
}

test('two runs at the same time send each item once; what fails waits on', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const waiting = waitingItems(1, 2, 3, 4, 5)
  const arrived: number[] = []
  const send = async (item: number) => {
    await new Promise((done) => setTimeout(done, 1))
    if (item === 3) throw new Error('no network')
    arrived.push(item)
  }
  // The first run sends 1 and 2, then 3 and 4, then 5. The second waits its turn, reads the list
  // only then and finds just 3.
  const runs = await Promise.all([sendWaiting(waiting, send, { atOnce: 2 }), sendWaiting(waiting, send)])
  expect(arrived).toEqual([1, 2, 4, 5])
  expect(waiting.items).toEqual([3])
  expect(runs).toEqual([
    { sent: 4, failed: 1 },
    { sent: 0, failed: 1 },
  ])
})

test('a correction waits with what it corrects, also when the network comes back between the two', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const waiting = waitingItems(10, 11, 20)
  const arrived: number[] = []
  let isAway = true
  const send = async (item: number) => {
    if (isAway) {
      isAway = false
      throw new Error('no network')
    }
    arrived.push(item)
  }
  // Items of the same ten belong together: 10 fails, so 11 is not tried and counts as failed too,
  // while 20 goes.
  const waitsFor = (item: number, failed: number) => Math.floor(item / 10) === Math.floor(failed / 10)
  expect(await sendWaiting(waiting, send, { waitsFor })).toEqual({ sent: 1, failed: 2 })
  await sendWaiting(waiting, send, { waitsFor })
  expect(arrived).toEqual([20, 10, 11])
})

test('on a full device an entry takes the place of what the open form keeps of it, and lists stay for days without a network', async () => {
  emptyDevice()
  localStorage.setItem('catalog:units', '"x"')
  const kept: unknown[] = []
  let isFull = true
  const add = async (item: object) => {
    if (isFull) throw new DOMException('full', 'QuotaExceededError')
    return kept.push(item)
  }
  const database = { transaction: () => ({ store: { add }, done: Promise.resolve() }) }
  const spare = async () => void (isFull = false)
  await uploadQueue(() => database as unknown as IDBPDatabase, 'entries', { spare }).add({ kg: 12 })
  expect(kept).toMatchObject([{ kg: 12 }])
  expect(localStorage.getItem('catalog:units')).toBe('"x"')
})
