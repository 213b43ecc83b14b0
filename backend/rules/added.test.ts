import { expect, test } from 'vitest'
import { newEntries } from './added'

test('an entry that stands there once more is new, in whatever order its members come; long lists take a moment', () => {
  const [one, other] = [
    { day: '1', kg: 5 },
    { kg: 5, day: '1' },
  ]
  expect(newEntries([one], [other])).toEqual([])
  expect(newEntries([one], [other, one, { ...one, kg: 6 }])).toEqual([one, { ...one, kg: 6 }])
  const rows = (from: number) => Array.from({ length: 5000 }, (_, n) => ({ day: '1', drc: 30, kg: from + n }))
  const start = performance.now()
  expect(newEntries(rows(0), rows(4999))).toHaveLength(4999)
  expect(performance.now() - start).toBeLessThan(2000) // each against each: half a minute
})
