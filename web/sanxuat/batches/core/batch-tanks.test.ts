/*
 * Checks how a batch gets its code from a tank, which tanks are still free on a day, and how
 * source and solids factor are found. The cases concentrate on fallbacks: a missing tank or run, a
 * code shared by two tanks, source types without a matching entry, and unusable factors. The
 * functions get plain objects, so no stored data is needed.
 */
import { expect, test } from 'vitest'
import type { ProductionBatch } from '#records/production-batches'
import { batchCode, freeTanks, runOfTankCode, sourceBadge, sourceOfTank, tscFactor } from './batch-tanks'

test('the code of a batch takes tank and run from its tank', () => {
  expect(batchCode('2026-03-05', 3, runOfTankCode('H3/2-05/03/26')!)).toBe('H03/02_05/03/26')
  expect(batchCode('2026-03-05', 12)).toBe('H12/01_05/03/26')
  expect(batchCode('2026-03-05')).toBe('H00/01_05/03/26')
  expect(runOfTankCode('H3')).toBeNull()
})

test('a tank makes one batch; a shared code takes it only from batches that know no id', () => {
  const tanks = ['a', 'b', 'c', 'd'].map((id) => ({ id, batchCode: id < 'c' ? 'H1/1' : `H${id}` }))
  const batch = (values: Partial<ProductionBatch>) => ({ id: 'x', date: '2026-03-05', ...values }) as ProductionBatch
  const batches = [
    batch({ sourceTankId: 'a', sourceTankCode: 'H1/1' }),
    batch({ sourceTankCode: 'Hc', date: new Date('2026-03-04T18:00:00Z') }),
    batch({ sourceTankId: 'd', date: '2026-03-04' }),
  ]
  const free = (chosen?: string) => freeTanks(tanks, batches, { day: '2026-03-05', chosen }).map(({ id }) => id)
  // Tank b stays free although it shares its code with a, because that batch names its tank by id.
  // Tank c is taken by code alone, and d was used the day before.
  expect(free()).toEqual(['b', 'd'])
  expect(free('a')).toEqual(['a', 'b', 'd'])
})

test('sources of older tanks are found by their name; factors that are none do not count', () => {
  const sources = [
    { id: 's1', name: 'Mủ thu mua', suffix: 'TM' },
    { id: 's2', name: 'Vườn nhà' },
  ]
  // The company type falls back to the source without a suffix; toll has no such fallback and
  // stays empty.
  expect(['company', 'purchase', 'toll', 's2', ''].map((type) => sourceOfTank(sources, type))).toEqual([
    's2',
    's1',
    '',
    's2',
    '',
  ])
  expect(sourceBadge([], { sourceType: 'purchase' })).toEqual({ label: 'Thu mua', kind: 'purchase' })
  expect(sourceBadge(sources, { sourceType: 'toll' })).toEqual({ label: 'Gia công', kind: 'toll' })
  const factors = { default: 0.9, bySource: { a: 0.85, b: 0, c: 'x' } }
  expect(['a', 'b', 'c', ''].map((source) => tscFactor(factors, source))).toEqual([0.85, 0.9, 0.9, 0.9])
  expect(tscFactor({ default: -1 }, 'a')).toBe(0.882)
})
