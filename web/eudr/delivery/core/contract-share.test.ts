/*
 * Checks which tonnage a delivery has beside the other deliveries of its contract, and how much
 * these leave. The delivery of another contract must not change either result.
 */
import { expect, test } from 'vitest'
import { tonsLeft, tonsNow } from './contract-share'

const one = { id: 'one', orderId: 'contract', tons: 40 }
const other = { id: 'other', orderId: 'contract', tons: 35.5 }
const foreign = { id: 'foreign', orderId: 'elsewhere', tons: 100 }

test('a delivery follows its contract, unless that is delivered in parts', () => {
  const order = { tons: 100 }
  expect(tonsNow(order, one, [one, foreign])).toBe(100)
  expect(tonsNow(order, { ...one, isPart: true }, [one, foreign])).toBe(40)
  // One sibling is enough to make it a part, even without isPart.
  expect(tonsNow(order, one, [one, other])).toBe(40)
  expect(tonsNow(order, one, [one, { ...other, status: 'cancelled' }])).toBe(100)
  expect(tonsNow({}, one, [one])).toBe(40)

  const next = { id: 'next', orderId: 'contract' }
  expect(tonsLeft(order, next, [one, other, foreign])).toBe(24.5)
  // Its own 40 is left out by id: 100 - 35.5.
  expect(tonsLeft(order, one, [one, other])).toBe(64.5)
  expect(tonsLeft({}, next, [one])).toBeUndefined()
})
