import { expect, test, vi } from 'vitest'
import { reckoned } from './reckoned'

test('what is reckoned over lists is kept until a row is added, replaced or taken away, or the day is another', () => {
  const rows = [{ kg: 1 }, { kg: 2 }]
  let day = '2026-12-24'
  const reckon = vi.fn(() => rows.reduce((sum, { kg }) => sum + kg, 0))
  const sum = reckoned([rows], () => [day], reckon)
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
