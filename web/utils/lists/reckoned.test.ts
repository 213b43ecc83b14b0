import { expect, test, vi } from 'vitest'
import { cachedResult, cachedResultInTurns } from './reckoned'

test('what is reckoned over lists is kept until a row is added, replaced or taken away, or the day is another', () => {
  const rows = [{ kg: 1 }, { kg: 2 }]
  let day = '2026-12-24'
  const reckon = vi.fn(() => rows.reduce((sum, { kg }) => sum + kg, 0))
  const sum = cachedResult([rows], () => [day], reckon)
  expect([sum(), sum(), reckon.mock.calls.length]).toEqual([3, 3, 1])
  rows.splice(1, 1, { kg: 5 })
  expect(sum()).toBe(6)
  rows.push({ kg: 1 })
  expect(sum()).toBe(7)
  rows.pop()
  expect(sum()).toBe(6)
  day = '2026-12-25'
  expect([sum(), sum(), reckon.mock.calls.length]).toEqual([6, 6, 5])
})

test('what takes several slices is unknown at first, and follows what has changed meanwhile', async () => {
  const rows = [1, 2]
  let slow = 0
  const now = vi.spyOn(performance, 'now').mockImplementation(() => (slow += 100))
  let told = () => {}
  const sum = cachedResultInTurns(
    [rows],
    () => [],
    function* () {
      const [first, second] = rows
      yield
      const last = rows.at(-1)!
      yield
      return first! + second! + last
    },
    () => told(),
  )
  const ready = () => new Promise<void>((done) => (told = done))
  const first = ready()
  expect(sum()).toBeUndefined()
  rows.splice(0, 1, 5)
  await first
  const second = ready()
  expect(sum()).toBe(5) // it began before the first row was another
  await second
  expect(sum()).toBe(9)
  now.mockRestore()
})
