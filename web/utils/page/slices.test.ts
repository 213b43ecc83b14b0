import { expect, test } from 'vitest'
import { sortInSlices } from './slices'

test('thousands that are put in order in slices stand as `sort` leaves them, equal ones as they came', async () => {
  const rows = Array.from({ length: 2601 }, (_, at) => ({ at, weight: (at * 7919) % 613 }))
  const byWeight = (a: { weight: number }, b: { weight: number }) => a.weight - b.weight
  expect(await sortInSlices(rows, byWeight)).toEqual([...rows].sort(byWeight))
  expect(await sortInSlices([], byWeight)).toEqual([])
})
