/*
 * Checks how practice readings are drawn and what becomes of them once people measure. The first
 * test holds the bands to a grade's limits, the second fills three rows for each indicator and
 * computes them again, and the third merges made-up and typed rows in different orders. Draws
 * whose outcome could vary take `dice` with a fixed number instead of `Math.random`.
 */
import { expect, test } from 'vitest'
import type { TestRow } from '#records/laboratory-sheets'
import type { SvrIndicator } from '#records/laboratory-samples'
import { dice } from '#backend/seed/dice'
import { computeRow, SVR_INDICATORS, svrIndicators } from '#chatluong/terms/core/indicators'
import {
  AI_FILL_DEFAULTS,
  type Bands,
  bandsFor,
  centreBand,
  fillForPractice,
  gaussianRandom,
  type Grade,
  openingBand,
  randomTime,
  TARGET_FIELD,
} from './practice'
import { rowChange, mergeRows } from './sheet-merge'
import { fillCell } from './typing'
import { changedReadings } from './edits'

const grade = (spec: Grade['spec'], range: Grade['range'] = {}): Grade => ({ name: 'SVR 3L', spec, range })

test('bands stay inside the limits of the grade', () => {
  // The second range input is `priResult`, usually 60 to 80. A minimum of 85 lies above that whole
  // band, so the upper end moves to 85 + 20 = 105.
  const [, pri] = AI_FILL_DEFAULTS.PRI._rangeInputs!
  expect(openingBand(pri!, grade({ priMin: 85 }))).toEqual({ band: [85, 105], note: '(≥ 85 theo SVR 3L)' })
  const centre = (indicator: SvrIndicator, of: Grade, bands: Bands = {}) => centreBand(indicator, bands, of)
  // In order: 60 + 10 + 2 = 72, and 70 lies below it, so 72 + 5 = 77; 0.15 and 0.75 of 0.8; the
  // upper end cut to 0.85 × 0.5 = 0.425; 0.3 and 0.8 of the assumed limit 0.5; 3.5 cut to 0.85 × 4
  // = 3.4. Rounding to three places hides binary remainders.
  expect(
    [
      centre('PRI', grade({ priMin: 60 }), { priResult: [60, 70] }),
      centre('BH', grade({ volatileMax: 0.8 })),
      centre('BH', grade({ volatileMax: 0.8 }, { bhFixedMax: 0.5 })),
      centre('NITO', grade({})),
      centre('MAU', grade({ lovibondMax: 4 }), { mauTB: [1, 3.5] }),
    ].map((band) => band!.map((end) => Math.round(end * 1000) / 1000)),
  ).toEqual([
    [72, 77],
    [0.12, 0.6],
    [0.12, 0.425],
    [0.15, 0.4],
    [1, 3.4],
  ])
  const after = (indicator: SvrIndicator, spec: Grade['spec'], bands: Bands) => bandsFor(indicator, grade(spec), bands)
  expect(after('MAU', { lovibondMax: 4 }, {}).mauTB).toEqual([1, 3.5])
  // The upper end falls to 0.85 × 0.02 = 0.017. The next line passes this lowered band to a looser
  // grade and expects it not to widen again.
  const strict = after('CB', { dirtMax: 0.02 }, { [TARGET_FIELD]: [0.005, 0.025] })
  expect(strict[TARGET_FIELD]).toEqual([0.005, 0.017])
  expect(after('CB', { dirtMax: 0.2 }, strict)[TARGET_FIELD]).toEqual([0.005, 0.017])

  const random = dice(3)
  const drawn = Array.from({ length: 500 }, () => gaussianRandom(2, 3, random))
  expect([gaussianRandom(4, 4), Math.min(...drawn) >= 2, Math.max(...drawn) <= 3]).toEqual([4, true, true])
  expect([randomTime('08:00', '08:00'), randomTime('08:00', '08:02', () => 0.99)]).toEqual(['08:00', '08:02'])
})

/**
 * The bands as they stand before anybody edits them. The one of `_extraDiff` is left out, so BH
 * also runs through the fallback for `m7m8Diff`.
 */
const bandsOf = (indicator: SvrIndicator): Bands => {
  const { readings, _rangeInputs = [], _targetResult } = AI_FILL_DEFAULTS[indicator]
  const inputs = [..._rangeInputs, ...(_targetResult ? [_targetResult] : [])]
  return {
    ...readings,
    ...Object.fromEntries(inputs.map((one) => [one.key, [one.defaultMin, one.defaultMax] as const])),
  }
}

test('each sheet is filled so that its own formula gives the result; what was measured stays', () => {
  const limits = grade({ dirtMax: 0.03, ashMax: 0.5, volatileMax: 0.8, nitrogenMax: 0.6, priMin: 60, lovibondMax: 6 })
  for (const indicator of svrIndicators) {
    // NITO needs N to work back to its volume. All three rows still get filled, so N alone does
    // not make a row measured.
    const rows: TestRow[] = [1, 2, 3].map((sampleNo) => ({ lot: '7', sampleNo, N: 0.01 }))
    expect(fillForPractice(indicator, rows, bandsOf(indicator), limits, dice(9))).toBe(3)
    const [low, high] = centreBand(indicator, bandsOf(indicator), limits)!
    for (const row of rows) {
      // The result is copied first because `computeRow` writes into the row; otherwise the
      // comparison below would hold the new result against itself.
      const { result } = { ...row }
      computeRow(SVR_INDICATORS[indicator], row)
      expect([row.generated, row.result]).toEqual([true, result])
      // Readings are rounded before the result is computed from them, so it may land a little
      // outside the band of the centres.
      expect(result).toBeGreaterThan(low * 0.97 - 0.01)
      expect(result).toBeLessThan(high * 1.03 + 0.01)
    }
  }
  const measured = { lot: '7', sampleNo: 1, m0: 10 }
  expect(fillForPractice('CB', [measured], bandsOf('CB'), limits)).toBe(0)
})

test('practice and measuring at the same time: no made-up reading ever passes for a measured one', () => {
  const { CB } = SVR_INDICATORS
  const name = { lot: '7', sampleNo: 1 }
  const made: TestRow = { ...name, m0: 5, m1: 20, m2: 20.001, result: 0.02, generated: true }
  // Works on a copy, so the change is told against the row as the page had read it.
  const type = (row: TestRow, cells: Record<string, number>) => {
    const typed = { ...row }
    for (const [field, value] of Object.entries(cells)) fillCell('SVR', 'CB', [typed], typed, field, value)
    return rowChange(CB, row, typed)!
  }
  const whole = { m0: 10, m1: 21, m2: 21.002 }
  // One change at a time, so that a later one meets the row as the earlier one left it.
  const merge = (stored: TestRow[], ...changes: ReturnType<typeof type>[]) =>
    changes.reduce((rows, change) => mergeRows(CB, rows, [change]).rows, stored)[0]

  // Filled on one page while another tester measured the empty row.
  expect(merge([name], type(name, whole), rowChange(CB, name, made)!)).toEqual({ ...name, ...whole, result: 0.02 })
  // Drawn anew on one page, meanwhile measured on another.
  const again = { ...made, m0: 5.1, m1: 19 }
  expect(merge([made], type(made, whole), rowChange(CB, made, again)!)).toEqual({ ...name, ...whole, result: 0.02 })
  // The redraw has already replaced the 5 that the typed change expects to find. It still goes in
  // without a conflict, because what stands there is made up.
  expect(merge([made], rowChange(CB, made, again)!, type(made, whole))).toEqual({ ...name, ...whole, result: 0.02 })
  // Two testers measure it together; the same figure as the made-up one is a reading too.
  const half = merge([made], type(made, { m0: 5 }))!
  // The value stays 5, so `measured` is what tells the reading from the made-up one; the row stays
  // marked while the others are not measured.
  expect(half).toMatchObject({ generated: true, measured: ['m0'] })
  // Both changes start from the same made-up row. Together they cover its readings, so the marks
  // go, and 0.002 / 5 × 100 gives 0.04.
  expect(merge([made], type(made, { m0: 5 }), type(made, { m1: 21, m2: 21.002 }))).toEqual({
    ...name,
    m0: 5,
    m1: 21,
    m2: 21.002,
    result: 0.04,
  })
  const [lan, an] = ['lan', 'an'].map((id) => ({ id, name: id }))
  const [first] = mergeRows(CB, [made], [type(made, { m0: 5 })], lan).rows
  const [signed] = mergeRows(CB, [first!], [type(first!, { m1: 20, m2: 20.001 })], an).rows
  expect([first!.testers, signed!.testers, signed!.generated]).toEqual([
    { lan: 'lan' },
    { lan: 'lan', an: 'an' },
    undefined,
  ])
  // Nobody is asked why a made-up reading was replaced, but why a measured one was.
  expect(changedReadings([half], [{ ...half, m0: 6, m1: 21 }], 'CB').map(({ field }) => field)).toEqual(['m0'])
})
