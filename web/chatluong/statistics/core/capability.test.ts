/*
 * Pins down the rules of the capability figures, from the limits of a grade to the groups and bins
 * of its values, and the markup made of an AI answer. Expected indices are written as formulas, so
 * a failure shows which term has moved. The test of wanted lots goes the whole way: sheets are
 * turned into values, and those values into results. The other tests hand small arrays straight to
 * one step. No state is shared beyond the constants and the helpers that build input.
 */
import { expect, test } from 'vitest'
import type { TestSheet } from '#records/laboratory-sheets'
import {
  capabilityOf,
  type CapabilityValue,
  capabilityRating,
  distanceTo,
  histogram,
  lotMeans,
  limitHistogram,
  quarterOf,
  resultsOfValues,
  svrLimits,
  valueGroups,
  valuesOfSheets,
} from './capability'
import { renderMarkdown } from '#chatluong/frame/core/markdown'

const none = { LSL: null, USL: null }
/**
 * Without a `value` function it alternates 0 and 1, so there is spread to divide into bins.
 */
const many = (count: number, value = (at: number) => at % 2) => Array.from({ length: count }, (_, at) => value(at))

test('limits of a grade; a limit of 0 is one, Mooney without a width has 5', () => {
  const mooney = { mooneyTarget: 60 }
  expect([
    svrLimits({ ...mooney, mooneyTolUp: 5, mooneyTolDown: 3 }, 'ML'),
    svrLimits(mooney, 'ML'),
    svrLimits({}, 'ML'),
    svrLimits({ dirtMax: 0 }, 'CB'),
  ]).toEqual([{ LSL: 57, USL: 65 }, { LSL: 55, USL: 65 }, none, { LSL: null, USL: 0 }])
})

test('indices with one limit, with two, and none where all values are equal', () => {
  // 9 and 11 lie 1 from their mean of 10; dividing the squares by n - 1 gives a variance of 2. The
  // upper limit is nearer, 4 against 6, so it decides Cpk.
  const sigma = Math.SQRT2
  expect(capabilityOf([9, 11], { LSL: 4, USL: 14 })).toMatchObject({
    mean: 10,
    sigma,
    Cp: 10 / (6 * sigma),
    Cpk: 4 / (3 * sigma),
  })
  // The mean lies 10 beyond the only limit, so Cpk is negative. A limit of 0 must not be taken for
  // a missing one.
  expect(capabilityOf([9, 11], { LSL: null, USL: 0 })).toMatchObject({ Cp: null, Cpl: null, Cpk: -10 / (3 * sigma) })
  // Three times 0.1 is there because rounding in the mean can leave a tiny deviation, which would
  // give an enormous index.
  expect([capabilityOf([1], { LSL: 0, USL: 2 }), capabilityOf([0.1, 0.1, 0.1], { LSL: 0, USL: 2 })]).toEqual([
    null,
    null,
  ])
  // A value on a bound belongs to the higher class: 1 is already yellow, 1.33 green, 1.67 blue, 2
  // purple.
  const rated = [undefined, 0.99, 1, 1.3299, 1.33, 1.67, 2].map((cpk) => capabilityRating(cpk).emoji)
  expect(rated.join('')).toBe('⚪🔴🟡🟡🟢🔵🟣')
})

const sheet = (indicator: string, rows: object[], testDate = '2026-05-12') =>
  ({ id: '', indicator, testDate, rows }) as TestSheet

test('values of the wanted lots: measured, once, and only by their own lot of the year', () => {
  // Sample 2 has no result yet still gives its Po. The 99s come from generated or archived rows
  // and must not turn up.
  const pri = [
    { lot: '7', sampleNo: 1, result: 82, Po: 40 },
    { lot: '7', sampleNo: 2, result: null, Po: 41 },
    { lot: '7', sampleNo: 3, result: 99, Po: 99, generated: true },
    { lot: '7', sampleNo: 4, result: 99, archived: true },
    { lot: '8', sampleNo: 1, result: 70, Po: 30 },
  ]
  // The second sheet repeats sample 1, the third is of another year, and the result 0 on the last
  // is a measurement.
  const sheets = [
    sheet('PRI', pri),
    sheet('PRI', pri.slice(0, 1), '2026-05-10'),
    sheet('PRI', pri, '2025-05-12'),
    sheet('CB', [{ lot: '7', sampleNo: 1, result: 0 }]),
  ]
  const left: string[] = []
  const found = valuesOfSheets(
    'SVR',
    sheets,
    (day, lot) => (day < '2026' || lot !== '7' ? undefined : '2026/7'),
    (key) => left.push(key),
  )
  // Once only: the archived row and the unwanted year are dropped before `practised` is told.
  expect(left).toEqual(['2026/7'])
  const numbers = (key: string) => found[key]!.map(({ value }) => value)
  expect([numbers('PRI'), numbers('PRI_Po'), numbers('CB')]).toEqual([[82], [40, 41], [0]])
  // CB has a value but no limit, so it yields no result at all.
  const results = resultsOfValues('SVR', found, (key) => (key === 'CB' ? none : { LSL: 30, USL: null }))
  expect(results.map(({ indicator, n, insufficient }) => [indicator, n, insufficient]).slice(-3)).toContainEqual([
    'PRI_Po',
    2,
    true,
  ])
  expect(results.some(({ indicator }) => indicator === 'CB')).toBe(false)

  // One row feeds two indicators, each from its own field.
  const ammonia = [sheet('NH3_PH', [{ lot: 'LTX1', sampleNo: 1, result: 0.62, pH: 10.4 }])]
  const latex = valuesOfSheets('LATEX', ammonia, () => '2026/LTX1')
  expect([latex.NH3![0]!.value, latex.pH![0]!.value]).toEqual([0.62, 10.4])
})

test('bins', () => {
  // 8 values would need 4 bins and get the least number, 5; 100 values need 7.6, rounded up to 8.
  expect([8, 100].map((count) => histogram(many(count)).counts.length)).toEqual([5, 8])
  expect(histogram([3, 3, 3])).toMatchObject({ low: 3, width: 1, counts: [3, 0, 0, 0, 0] })
  // The square roots, about 7 and 45, are held between 10 and 30.
  expect([50, 2000].map((count) => limitHistogram(many(count), none).counts.length)).toEqual([10, 30])
  expect(limitHistogram([1, 2], { LSL: 0, USL: 10 })).toEqual({
    low: 0,
    width: 1,
    counts: [0, 1, 1, ...many(7, () => 0)],
  })
})

test('groups: the least capable first; lots of two years stay apart', () => {
  const values = [
    ['10', 4],
    ['10', 6],
    ['9', 0],
    ['9', 10],
    ['x', 5],
    ['2', 5],
  ].map(([key, value]) => ({ key: String(key), value: Number(value) }))
  const groups = (limits = { LSL: 0 as number | null, USL: 10 }) => valueGroups(values, ({ key }) => key, limits)
  // '9' spreads from 0 to 10 and has Cpk 0.24, '10' has 1.18. Single values have none and come
  // last.
  expect(groups().map(({ key }) => key)).toEqual(['9', '10', '2', 'x'])
  // With one limit there is no Cpk to sort by, so whole numbers by size, then text, is what
  // remains.
  expect(groups({ LSL: null, USL: 10 }).map(({ key, cpk }) => `${key} ${cpk}`)).toEqual([
    '2 null',
    '9 null',
    '10 null',
    'x null',
  ])
  const value = (key: string, value: number): CapabilityValue => ({
    key,
    value,
    lot: key.slice(5),
    sampleNo: 1,
    date: '2026-01-05',
  })
  // 2025 comes before 2026 whatever the number, and 9 before 10, which plain text order would
  // reverse.
  const means = lotMeans([value('2026/1', 3), value('2025/9', 1), value('2025/10', 2), value('2025/9', 3)])
  expect(means.map(({ lot, mean }) => [lot, mean])).toEqual([
    ['9', 2],
    ['10', 2],
    ['1', 3],
  ])
  expect(distanceTo({ LSL: 0, USL: 10 }, 12)).toEqual({ side: 'Vượt USL', distance: 2, violation: true })
  expect(quarterOf('2026-05-15')).toEqual({ from: '2026-04-01', to: '2026-06-30' })
})

test('an answer becomes markup, and brings none of its own', () => {
  expect(renderMarkdown('## A\r\n- **b** `c`\n* <i>\n\n1. d\n# e')).toBe(
    '<h4>A</h4><ul><li><strong>b</strong> <code>c</code></li><li>&lt;i&gt;</li></ul><p>1. d</p><p># e</p>',
  )
})
