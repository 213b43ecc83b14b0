/*
 * Fixes the edges of the report's rules: where a week starts, which results still pass a filter,
 * and when a figure is marked.
 */
import { expect, test } from 'vitest'
import { emptyLot } from '#chatluong/verdicts/core/evaluate'
import { reportFigures, filterTexts, passesFilters, presetStart } from './summary-report'

test('a week begins on its Monday, also on a Sunday', () => {
  expect(presetStart('week', '2026-12-20')).toBe('2026-12-14')
  expect(presetStart('week', '2026-12-21')).toBe('2026-12-21')
})

test('a lot passes a filter with all its results, and none without results', () => {
  const lot = emptyLot('7', { CB: [0.02, 0.03], PRI_po: [35, 40] })
  expect(passesFilters(lot, { CB: { min: 0.02, max: 0.03 } })).toBe(true)
  expect(passesFilters(lot, { CB: { max: 0.025 } })).toBe(false)
  expect(passesFilters(lot, { P0: { min: 36 } })).toBe(false)
  expect(passesFilters(lot, { TRO: { max: 9 } })).toBe(false)
  // A limit of null counts as not set, so the missing results do not matter.
  expect(passesFilters(lot, { TRO: { min: null } })).toBe(true)
  // The texts follow the order of `filteredIndicators`, not of the keys here, and leave out NITO,
  // which is not named.
  expect(filterTexts('Thu mua', { NITO: { max: 1 }, P0: { min: 35 }, CB: { min: 0.01, max: 0.02 } })).toEqual([
    'Nguồn: Thu mua',
    'Tạp chất: 0,01 – 0,02',
    'Po: ≥ 35',
  ])
})

test('a figure is marked only beyond its limit, in both layouts', () => {
  const lot = emptyLot('7', { CB: [1.0005, 1.0004], ML: [55, 66] })
  const bad = (dirtMax: number, wide: boolean) =>
    reportFigures(lot, { dirtMax, mooneyTarget: 60, mooneyTolerance: 0 }, wide)
      .filter((cell) => cell.bad)
      .map(({ column, text }) => `${column.of} ${column.figure} ${text}`)
  // 1.001 and 1.000: mean 1.001, 3Sd 0.002
  expect(bad(1.003, false)).toEqual(['ML max 66,0'])
  expect(bad(1.002, true)).toEqual(['CB upper 1,003', 'ML max 66,0'])
  // The wide layout adds 4 columns. Indicators without results keep their cells, so rows stay in
  // line with the headings.
  expect([false, true].map((wide) => reportFigures(lot, {}, wide).length)).toEqual([22, 26])
})
