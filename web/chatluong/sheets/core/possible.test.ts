/*
 * Tries readings that cannot be true, and some that are merely odd, on the checks that run while a
 * tester types. Each case computes the row first and then asks for its faults, because an
 * impossible result is left off the row and has to be derived again from the readings.
 */
import { expect, test } from 'vitest'
import type { TestRow } from '#records/laboratory-sheets'
import { computeRow, definitionOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { lotResults } from '#chatluong/verdicts/core/lot-results'
import { rowFaults } from './possible'

const faults = (kind: SheetKind, indicator: string, readings: object) => {
  const row = { lot: '7', sampleNo: 1, ...readings } as TestRow
  const definition = definitionOf(kind, indicator)!
  computeRow(definition, row)
  return { row, found: rowFaults(definition, row, Object.keys(readings)) }
}

// Swapped weighings in CB give (20 − 20.0017) / 10 × 100 = −0.017; PRI gives 28 / 4 × 100 = 700,
// far above 150.
test.each([
  // sieve and dirt swapped, crucible and ash, one digit too many, an oven that adds water
  ['SVR', 'CB', { m0: 10, m1: 20.0017, m2: 20 }, 'Tạp chất (%): từ 0 đến 100, mà các số đo cho ra -0,017: xem lại'],
  ['SVR', 'TRO', { m0: 5, m1: 30.018, m2: 30 }, 'Tro (%): từ 0 đến 100'],
  ['SVR', 'BH', { m7: 400, m8: 399.8, m9: 10, m10: 10.3 }, 'Bay hơi (%): từ 0 đến 100'],
  ['SVR', 'PRI', { Po1: 4, Po2: 4, Po3: 4, P30_1: 28, P30_2: 28, P30_3: 28 }, 'PRI: từ 0 đến 150'],
  ['LATEX', 'DRC', { m1: 0.2, k1: 1.203 }, 'DRC (%): từ 0 đến 100'],
  ['LATEX', 'MST', { result: 90_000 }, 'MST (giây): từ 0 đến 7.200'],
  ['LATEX', 'NH3_PH', { pH: 108 }, 'pH: từ 0 đến 14'],
  ['LATEX', 'VFA', { TSC: 61.75, DRC: 62.5 }, 'DRC (%): không thể cao hơn TSC'],
] as const)('%s %s %o is no result', (kind, indicator, readings, text) => {
  const { row, found } = faults(kind, indicator, readings)
  expect(found.find((one) => !one.unlikely && one.text.startsWith(text))).toBeTruthy()
  // A typed result, as for MST, is exempt: only results of a formula are withheld.
  if (!('result' in readings)) expect(row.result ?? null).toBeNull()
})

test('what can be is asked about at most; an old result below zero gives no verdict', () => {
  // (26 − 25) / 10 × 100 = 10 % is possible but unusual, so it is only asked about.
  expect(faults('SVR', 'CB', { m0: 10, m1: 25, m2: 26 }).found).toMatchObject([{ field: 'result', unlikely: true }])
  expect(faults('SVR', 'CB', { m0: 5, m1: 20, m2: 20.001 }).found).toEqual([])
  const second = { m2: 2.1, k2: 1.297 }
  // 20.5 for 2.05 gives 6.17 % beside 61.76 %; the mean alone would look possible, but the
  // portions lie more than 0.5 apart.
  expect(faults('LATEX', 'TSC', { m1: 20.5, k1: 1.265, ...second }).found).toMatchObject([{ unlikely: true }])
  expect(faults('LATEX', 'TSC', { m1: 2.05, k1: 1.265, ...second }).found).toEqual([])
  const row = { lot: '7', sampleNo: 1, grade: 'SVR 3L', result: -0.017 }
  const rows = (indicator: string) => (indicator === 'CB' ? [row, { ...row, sampleNo: 2, result: 0.02 }] : [])
  expect(lotResults({ rows, sampleOf: () => undefined, keyOf: () => '7', needed: () => 0 })[0]!.CB).toEqual([0.02])
})
