/*
 * Checks under a faked clock that a `Pace` refills, even after the clock was set back.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { Pace } from './pace'

afterEach(() => void vi.useRealTimers())

test('what was used comes back, also when the clock was a day ahead meanwhile', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(new Date('2026-12-25T06:00:00Z'))
  const pace = new Pace(2, 1000)
  expect([pace.take('a'), pace.take('a'), pace.take('a')]).toEqual([true, true, false])
  vi.setSystemTime(new Date('2026-12-24T06:00:00Z'))
  // The stored time is a day ahead, beyond the limit of 10 * 2 * 1000 ms, and counts as now.
  expect(pace.take('a')).toBe(true)
  vi.setSystemTime(new Date('2026-12-24T06:00:03Z'))
  expect([pace.take('a'), pace.take('a'), pace.take('a')]).toEqual([true, true, false])
})
