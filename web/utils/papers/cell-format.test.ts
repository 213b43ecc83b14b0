import { expect, test } from 'vitest'
import { shownAs } from './cell-format'

test('a cell shows its number by its format', () => {
  const cells = [
    [46386, 'dd/mm/yyyy;@', '30/12/2026'],
    [46386, '[$-42A]d mmmm yyyy', '30/12/2026'],
    [0.5, 'h:mm', '12:00'],
    [0.5, '[$-409]h:mm:ss AM/PM', '12:00:00'],
    [1.5, '[h]:mm', '36:00'],
    [0.125, '0.0%', '12,5%'],
    [2026, 'General', '2026'],
    [0.1 + 0.2, '', '0,3'],
    [1234.5, '#,##0.00" kg"', '1.234,50'],
    [5, '#,##0.###', '5'],
    [7, '000', '007'],
    [-1234, '_-* #,##0_-;[Red]-* #,##0', '-1.234'],
  ] as const
  expect(cells.map(([value, format]) => shownAs(value, format))).toEqual(cells.map(([, , text]) => text))
})
