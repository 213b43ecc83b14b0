/*
 * Filters right and wrong numbers together, so a false alarm fails the test as surely as a missed
 * error.
 */
import { expect, test } from 'vitest'
import { isMistyped } from './container-number'

test('a sign too many, another one or "O" for 0 is found in the number of a container', () => {
  const right = ['CSQU3054383', 'csqu 305438-3', 'MSCU6639870', '61C-123.45', '']
  const wrong = ['CSQU3054384', 'CSQU3045383', 'CSQU3O54383', 'CSQU305438', 'CSQU30543833']
  expect([...right, ...wrong].filter(isMistyped)).toEqual(wrong)
})
