/*
 * Checks how a lot is split into parts by origin. A row holds only the fields that matter to it;
 * the test lays them over a lot of 144 bales and 4800 kg, then compares each part as "origin
 * bales" and its weight as its share by bales.
 */
import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import { partsOf } from './lot-parts'

const first = { totalBales: 100, blendingRefs: ['t1'] }
/**
 * The lone top-up keeps `prev` as the state before it. With 100 bales there, 44 are left for t2,
 * the one tank that `prev` does not name. Rows that spread this first can still replace
 * `blendingRefs`.
 */
const filled = (prev: Partial<FinishedLot>) => ({ blendingRefs: ['t1', 't2'], topUps: [{ addBales: 44, prev }] })

test.each<[string, Partial<FinishedLot>, string[]]>([
  ['the factory counted its bales by batch', { hoBanh: { b1: 100, b2: 44 }, ...filled(first) }, ['b1 100', 'b2 44']],
  ['an older lot names its tanks only', { blendingRefs: ['t1', 't2'] }, ['t1/t2 144']],
  ['it was filled up, and nobody counted', filled(first), ['t1 100', 't2 44']],
  ['the factory counted what it added', { hoBanh: { b2: 44 }, ...filled(first) }, ['t1 100', 'b2 44']],
  ['only its first bales were counted', filled({ ...first, hoBanh: { b1: 100 } }), ['b1 100', 't2 44']],
  ['it was filled up from the same tank', { ...filled(first), blendingRefs: ['t1'] }, ['t1 100', 't1 44']],
  ['it was there before the system was used', filled({ totalBales: 100 }), [' 100', 't1/t2 44']],
  ['counts that lack some bales tell nothing', { blendingRefs: ['t1', 't2'], hoBanh: { b1: 99 } }, ['t1/t2 144']],
  ['its first tank was corrected since', { ...filled(first), blendingRefs: ['t2', 't3'] }, ['t2/t3 144']],
  ['most of its bales were taken out since', { ...filled({ ...first, totalBales: 144 }) }, ['t1/t2 144']],
  ['it lies in the bin', { ...filled(first), deletedAt: new Date() }, []],
])('%s', (_, lot, told) => {
  const parts = partsOf({ totalBales: 144, totalWeight: 4800, ...lot })
  expect(parts.map(({ from, bales }) => `${from.join('/')} ${bales}`)).toEqual(told)
  for (const { bales, kg } of parts) expect(kg).toBeCloseTo((bales * 4800) / 144)
})
