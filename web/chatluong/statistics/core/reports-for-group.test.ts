/*
 * Follows lots through both reports: results go into a year or a pool, are joined or summarised
 * there, and come out as rows. The expected values fix the positions of the cells as well as the
 * figures, so a column added or moved breaks them.
 */
import { expect, test } from 'vitest'
import { joinMonths, testResultsSheet, canonicalGrade, addLot, type FactoryYear } from './company-report'
import { emptyLot } from '#chatluong/verdicts/core/evaluate'
import { indicatorCells, addToPool, productRows, factoryCells, noFigures, Pool } from './group-report'

test('spellings of a grade are one grade; unknown ones stay as they are', () => {
  const cases = {
    'svr  10(tạp)': 'SVR 10T',
    'SVR 10 (TẠP)': 'SVR 10 (TẠP)',
    ' 10c2': 'SVR 10c2',
    'SVR CV50': 'SVRCV50',
    'SVR 20*': 'SVR 20*',
    ' RSS ': ' RSS ',
    '': '',
  }
  expect(Object.keys(cases).map(canonicalGrade)).toEqual(Object.values(cases))
})

test('results of several months are one list by grade; figures that need a spread stay empty without one', () => {
  const year: FactoryYear = new Map()
  addLot(year, 3, 'SVR 5', '2026/1', emptyLot('1', { CB: [0.02, 0.02], BH: [0.3, 0.5] }))
  addLot(year, 5, 'SVR 5', '2026/2', emptyLot('2', { TRO: [0.2, 0.4], PRI_pri: [70, 75] }))
  // June lies outside the months joined below, so the row counts two lots and not three.
  addLot(year, 6, 'SVR 5', '2026/3', emptyLot('3'))
  const sheet = testResultsSheet('Veloa', 'Tháng 3-5', 2026, joinMonths(year, 3, 5))
  expect([sheet.sheet, sheet.phuDe]).toEqual(['Thang 3-5', 'Tháng 3-5 · NĂM 2026 · NHÀ MÁY: Veloa'])
  const [row] = sheet.dong as unknown[][]
  expect(row).toHaveLength(sheet.cot.length)
  // TRO has 0.2 and 0.4: the mean is 0.3, three deviations are 0.424 and their sum is 0.724. The
  // two equal CB results have no spread, hence the nulls.
  expect(row!.slice(0, 11)).toEqual([2, 2, 'SVR 5', 0.02, null, null, 0.3, 0.424, 0.724, 0.4, 0.5])
  expect(row!.slice(17, 20)).toEqual([70, 73, 75])
})

test('the range is the mean of the widths of lots, and lots with one result add none', () => {
  const pool = new Pool()
  const entry = pool._poolBucket('Veloa', 'SVR 5', 'dat')
  addToPool(entry, { TRO: ['1', 3, 4], NITO: [0.2, 0.4] })
  addToPool(entry, { TRO: [2, null, ''], NITO: [0.1] })
  addToPool(entry, { NITO: [0.3, 0.7] })
  expect(entry.TRO).toEqual([1, 3, 4, 2])
  // The first lot spans 1 to 4. The second keeps one result once null and '' are dropped, so it
  // has no width.
  expect(entry._lr.TRO).toEqual([3])
  const cells = indicatorCells(pool._poolBucket('Veloa', 'SVR 5', 'dat'))
  expect(cells).toHaveLength(32)
  // The mean 0.34 is over all five results, but the range is the mean of the widths 0.2 and 0.4.
  expect(cells.slice(11, 14)).toEqual([0.34, 0.7, 0.3])
  expect(cells.slice(28)).toEqual([null, null, null, null])

  // Without samples nothing is shown of its results.
  expect(productRows(1, 'SVR 5', entry)[0]!.slice(0, 6)).toEqual([1, 'SVR 5', null, 0, 0, null])
  // `addToPool` leaves samples and tonnes alone; whoever fills the pool sets them.
  Object.assign(entry, { mau: 8, tons: 4.801 })
  const [first, second] = productRows(1, 'SVR 5', entry, 'Rớt hạng')
  expect([first!.length, first!.slice(0, 5)]).toEqual([37, [1, 'SVR 5', null, null, 'tb']])
  expect(second).toEqual([null, 'Rớt hạng', 8, 4.8, 'tấn'])
  expect(factoryCells(1, 'Veloa', noFigures())).toHaveLength(21)
})
