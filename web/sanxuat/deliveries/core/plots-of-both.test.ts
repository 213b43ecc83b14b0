/*
 * One person drops plot a and adds c, another adds d; two plots share the name 1, so only ids tell
 * them apart.
 */
import { expect, test } from 'vitest'
import { plotsOfBoth } from './plots-of-both'

test('two people tick plots of one note, and each name stays beside its plot', () => {
  const shown = { plotIds: ['a', 'b'], plotNames: ['1', '2'] }
  const mine = { plotIds: ['b', 'c'], plotNames: ['2', '3'] }
  const stored = { plotIds: ['a', 'b', 'd'], plotNames: ['1', '2', '1'] }
  expect(plotsOfBoth(shown, mine, stored)).toEqual({ plotIds: ['b', 'd', 'c'], plotNames: ['2', '1', '3'] })
})
