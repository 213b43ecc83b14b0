import { expect, test, vi } from 'vitest'
import { sendWaiting } from './upload-queue'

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
  const runs = await Promise.all([sendWaiting(waiting, send, { atOnce: 2 }), sendWaiting(waiting, send)])
  expect(arrived).toEqual([1, 2, 4, 5])
  expect(waiting.items).toEqual([3])
  expect(runs).toEqual([
    { sent: 4, failed: 1 },
    { sent: 0, failed: 1 },
  ])
})
