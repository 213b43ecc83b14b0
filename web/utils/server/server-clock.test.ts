import { afterEach, expect, test, vi } from 'vitest'
import { today } from '#utils/dates'
import { compareClocks, rightNow } from './server-clock'

afterEach(() => {
  compareClocks(0)
  vi.useRealTimers()
})

const HOUR = 3_600_000

test('a clock that is hours behind counts as the server says, until somebody puts it right', () => {
  const real = Date.parse('2027-01-01T00:10:00+07:00')
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: real - 3 * HOUR })
  expect(today()).toBe('2026-12-31')
  compareClocks(3 * HOUR)
  expect(rightNow()).toBe(real)
  expect(today()).toBe('2027-01-01')
  vi.advanceTimersByTime(HOUR)
  expect(rightNow()).toBe(real + HOUR)
  vi.setSystemTime(real + HOUR)
  expect(rightNow()).toBe(real + HOUR)
  compareClocks(800) // the way of the answer
  expect(rightNow()).toBe(real + HOUR)
})

test('a telephone whose clock is ahead sleeps through the night without a network, and is put right', () => {
  const real = Date.parse('2026-12-31T20:00:00+07:00')
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: real + 24 * HOUR })
  compareClocks(-24 * HOUR)
  vi.setSystemTime(real + 34 * HOUR) // its other clock stood still
  expect(rightNow()).toBe(real + 10 * HOUR)
  vi.setSystemTime(real + 11 * HOUR)
  expect(rightNow()).toBe(real + 11 * HOUR)
})
