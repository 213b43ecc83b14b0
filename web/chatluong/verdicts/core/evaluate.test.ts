/*
 * Checks the way from single test results to the verdict on a lot. judgeResults is tried with one
 * value changed at a time, then the rounding in statistics, the Mooney limits and their
 * tolerances, and last how lotResults gathers a lot's values from rows. In the verdicts, RH is a
 * failure, B a warning, A a pass and skip a check without results.
 */
import { expect, test } from 'vitest'
import type { TestRow } from '#records/laboratory-sheets'
import { collectStandardSpecs } from '#chatluong/verdicts/verdict-tables'
import { emptyLot, judgeResults, statistics } from './evaluate'
import { lotResults } from './lot-results'
import {
  DEFAULT_ALLOWABLE_RANGE,
  DEFAULT_ALLOWABLE_RANGE_TCVN,
  DEFAULT_DECISION_RULES,
  DEFAULT_DECISION_RULES_TCVN,
  DEFAULT_SVR_SPECS,
  DEFAULT_TCVN_3769_SPECS,
  mooneyBand,
} from './standards-rules'

/**
 * Passes under `own`. Tests spread it and replace one list, so a different verdict comes from that
 * list alone. It has no ML values, which is why Mooney is skipped.
 */
const good = emptyLot('7', {
  grade: 'SVR 3L',
  CB: [0.01, 0.012, 0.011],
  TRO: [0.2, 0.21],
  BH: [0.3, 0.32],
  NITO: [0.4, 0.42],
  PRI_pri: [80, 82],
  PRI_po: [40, 41],
  MAU: [5, 5.5],
})
const own = {
  spec: DEFAULT_SVR_SPECS['SVR 3L']!,
  rules: DEFAULT_DECISION_RULES,
  range: DEFAULT_ALLOWABLE_RANGE['SVR 3L']!,
  uncertainty: {},
}
/**
 * Statistical checks carry a bracket in their name, such as 'Màu (R)'. Leaving them out keeps the
 * checks on the results themselves, by name.
 */
const primary = (checks: { name: string; status: string }[]) =>
  Object.fromEntries(checks.filter(({ name }) => !name.includes('(')).map(({ name, status }) => [name, status]))

test('one result beyond its limit fails a lot; what only the statistics tell is a warning', () => {
  expect(judgeResults(good, own).status).toBe('A')
  expect(primary(judgeResults(good, own).items)).toMatchObject({ 'Tạp chất': 'A', Mooney: 'skip' })
  // The mean is only 0.0205; the single 0.031 is enough to fail the lot.
  const dirty = judgeResults({ ...good, CB: [0.01, 0.031] }, own)
  expect([dirty.status, primary(dirty.items)['Tạp chất']]).toEqual(['RH', 'RH'])
  // No value is beyond the limit, not even 0.028, but the spread around a mean of about 0.0137
  // carries mean + 3SD over it.
  const uneven = judgeResults({ ...good, CB: [0.001, 0.028, 0.012] }, own)
  expect(uneven.status).toBe('B')
  expect(uneven.items).toContainEqual(expect.objectContaining({ name: 'Tạp chất (X̄ + 3SD)', status: 'B' }))
  expect(judgeResults({ ...good, MAU: [3, 5.5] }, own).items).toContainEqual(
    expect.objectContaining({ name: 'Màu (R)', status: 'B' }),
  )
  // Within the limit, but by less than the test can tell.
  expect(judgeResults({ ...good, MAU: [5.9, 5.9] }, { ...own, uncertainty: { MAU: 0.2 } }).status).toBe('B')
  const national = {
    spec: DEFAULT_TCVN_3769_SPECS['SVR 3L']!,
    rules: DEFAULT_DECISION_RULES_TCVN,
    range: DEFAULT_ALLOWABLE_RANGE_TCVN,
    uncertainty: {},
  }
  expect(judgeResults({ ...good, BH: [0.55] }, national).status).toBe('RH')
  expect(judgeResults({ ...good, PRI_pri: [65, 66] }, national).status).toBe('B')
})

test('figures that people add up agree with their sum; Mooney bands include their ends', () => {
  // With three decimals, 0.0244 shows as 0.024, 0.0256 as 0.026 and the mean 0.02503 as 0.025.
  const shown = statistics([0.0244, 0.0256, 0.0251], 3)!
  expect(shown).toMatchObject({ mean: 0.025, min: 0.024, max: 0.026 })
  // The upper figure must equal the sum of the two shown ones; rounding it separately could put it
  // one last digit off.
  expect(shown.upper).toBeCloseTo(shown.mean + shown.sd3, 10)
  // A target without tolerances gets 5 on either side.
  expect(mooneyBand({ mooneyTarget: 60 })).toMatchObject({ min: 55, max: 65 })
  const band = { spec: { mooneyTarget: 60 }, rules: DEFAULT_DECISION_RULES, range: {}, uncertainty: {} }
  const mooney = (ML: number) => judgeResults(emptyLot('1', { ML: [ML] }), band).status
  expect([54.9, 55, 65, 65.1].map(mooney)).toEqual(['RH', 'A', 'A', 'RH'])
  // The grade is given with spaces and looked up as X, so the name has to be trimmed.
  const row = (up: number | null, down: number | null) =>
    collectStandardSpecs([{ key: 1, grade: ' X ', values: { mooneyTarget: 60, up, down } }]).X
  // Equal tolerances become one value, unequal ones stay apart, and a missing side leaves the
  // common value null.
  expect(row(3, 3)).toMatchObject({ mooneyTolerance: 3 })
  expect(row(3, 2)).toMatchObject({ mooneyTolUp: 3, mooneyTolDown: 2 })
  expect(row(null, 2)).toMatchObject({ mooneyTolerance: null })
})

test('a lot takes as many results as it needs, in their order, and none that nobody measured', () => {
  const row = (sampleNo: number, result: number | null, more: Partial<TestRow> = {}): TestRow => ({
    lot: '7',
    sampleNo,
    result,
    ...more,
  })
  // Only CB has rows and three results are needed. All rows share one lot, so the first answer is
  // the only one.
  const collect = (rows: TestRow[]) =>
    lotResults({
      rows: (indicator) => (indicator === 'CB' ? rows : []),
      sampleOf: () => ({ id: 's', batchNM: '12' }),
      keyOf: ({ lot }) => `2026/${lot}`,
      needed: () => 3,
    })[0]!
  // By sample number the results run 0, 2, null, 4, 5. The null is passed over while 0 counts as
  // measured, so the first three are 0, 2 and 4. The fifth row gives no value, yet its grade still
  // reaches the lot.
  const rows = [row(5, 5, { grade: 'SVR 5' }), row(2, 2), row(1, 0), row(3, null), row(4, 4)]
  expect(collect(rows)).toMatchObject({ CB: [0, 2, 4], grade: 'SVR 5', nm: '12', key: '2026/7' })
  // A generated row lends no value but marks the lot, which then keeps one result although three
  // are needed.
  expect(collect([row(1, 1, { generated: true }), row(2, 2)])).toMatchObject({ CB: [2], generated: true })
})
