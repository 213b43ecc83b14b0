/*
 * Gives shared a few lots and 100 kg in each tank, and checks what the last lot gets.
 */
import { expect, test } from 'vitest'
import { shared } from './tank-supply'

// In the third case the older lots draw 200 + 100 kg, all that a, b and c hold, so 0 is left.
test.each([
  ['of its own tanks one is full yet', [[['a'], 100]], [['a', 'b'], 100], 100],
  [
    'a lot before it can do with its other tanks',
    [
      [['a', 'b'], 100],
      [['b', 'c'], 100],
    ],
    [['a'], 100],
    100,
  ],
  [
    'two tanks each, and three times two is more than three',
    [
      [['a', 'b'], 200],
      [['b', 'c'], 100],
    ],
    [['a', 'c'], 200],
    0,
  ],
  ['older lots that weigh too much take no others’ tanks', [[['a'], 900]], [['b'], 100], 100],
] as const)('%s', (_, others, last, left) => {
  const lots = [...others, last].map(([tanks, kg]) => ({ tanks, kg }))
  expect(shared(lots, () => 100).at(-1)).toBe(left)
})
