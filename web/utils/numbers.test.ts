import { expect, test } from 'vitest'
import { amountsOf, deviation, mean, pastedAmounts, readAmount, readNumber, round, showNumber, sum } from './numbers'

test.each([
  ['22,5', 22.5, 22.5],
  ['22.385', 22.385, 22385],
  ['22,385', 22.385, 22385],
  ['0,125', 0.125, 0.125],
  ['1.234,5', 1234.5, 1234.5],
  ['1,234.5', 1234.5, 1234.5],
  ['12.345.678', 12345678, 12345678],
  ['1 234', 1234, 1234],
  ['−3,5', -3.5, -3.5],
  [' 60 % ', 60, 60],
  ['.5', 0.5, 0.5],
  ['1.23.4', null, null],
  ['1.234,5,6', null, null],
  ['12kg', null, null],
  ['-', null, null],
  ['', null, null],
  [null, null, null],
  [NaN, null, null],
  [7, 7, 7],
])('"%s" is %s, as an amount %s', (typed, number, amount) => {
  expect(readNumber(typed)).toBe(number)
  expect(readAmount(typed)).toBe(amount)
})

test('in a column one cell tells the decimal sign of all', () => {
  const read = (...cells: unknown[]) => cells.map(amountsOf(cells))
  expect(read('12,125', '2,5', '1.500')).toEqual([12.125, 2.5, 1500])
  expect(read('12.125', '2.5', '1,500', 7)).toEqual([12.125, 2.5, 1500, 7])
  expect(read('12,125', '1,500')).toEqual([12125, 1500])
  // Pasted cells go into fields that read for themselves, some as an amount, some not.
  for (const own of [readNumber, readAmount]) {
    expect(pastedAmounts(['12,125', '2,5', '1.500']).map(own)).toEqual([12.125, 2.5, 1500])
    expect(pastedAmounts(['12.125', '2.5', '1,500']).map(own)).toEqual([12.125, 2.5, 1500])
  }
  expect(pastedAmounts(['12,125', '1,500'])).toEqual(['12,125', '1,500'])
})

test('halves go up as on paper', () => {
  expect([round(1.005, 2), round(2.5), round(-2.5), round(1.15 * 2.5, 2), round(1234, -2), round(1e-9, 2)]).toEqual([
    1.01, 3, -3, 2.88, 1200, 0,
  ])
})

test('numbers are shown as people here write them', () => {
  expect([showNumber(1234.5, 2), showNumber(1234.5), showNumber('22,5', 1), showNumber(-0.001, 2)]).toEqual([
    '1.234,50',
    '1.234,5',
    '22,5',
    '0,00',
  ])
  expect([showNumber(null), showNumber(''), showNumber(NaN)]).toEqual(['', '', ''])
})

test('missing values do not count', () => {
  expect(sum([1, null, 2, undefined])).toBe(3)
  expect(mean([1, null, 2])).toBe(1.5)
  expect(mean([])).toBeNull()
  expect(deviation([2, 4, 4, 4, 5, 5, 7, 9])).toBeCloseTo(2.138, 3)
  expect(deviation([5])).toBeNull()
})
