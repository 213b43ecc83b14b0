/*
 * Tests the rules of the entry grid without a page: comparing quantities, pasting blocks and
 * merging what others write. Grids are built from plain amounts, changed through the rule
 * functions and read back as cell texts, changed lines and conflicts. Most steps continue on the
 * same grid, so their order counts.
 */
import { expect, test } from 'vitest'
import type { ListedLine } from '#nortanegreen/api/contract'
import { tools } from '#nortanegreen/ui/tools'
import { bangNhau, pasteIntoGrid, dongBo, typeIntoGrid, takeTheirValues, openGrid, thayDoi } from './grid-rules'

/**
 * Ids start at 1, while pasting counts rows from 0.
 */
const lines = (...amounts: (number | null)[]) =>
  amounts.map((so_luong, at) => ({ id: at + 1, ten_vat_tu: `V${at + 1}`, so_luong }) as ListedLine)
const cells = ({ nhap }: ReturnType<typeof openGrid>) => [...nhap.values()]

test('quantities are equal as numbers in both ways of writing, other texts as texts', () => {
  for (const [one, other, equal] of [
    [1234.5, '1.234,5', true],
    [1234.5, '1,234.5', true],
    [1.234, '1.234', false], // over a thousand
    [null, ' ', true],
    [0, null, false],
    ['ba', 'ba', true],
    [3, 'ba', false],
  ] as const)
    expect([one, other, bangNhau(one, other)]).toEqual([one, other, equal])
  // A grid just opened has no changes, not even for 1.234, although that text would read as over a
  // thousand.
  expect(thayDoi(openGrid(lines(1.234, 1234, 0.5, null)))).toEqual([])
})

test('a block from a spreadsheet goes down from its cell; empty lines clear theirs', () => {
  const grid = openGrid(lines(1, 2, 3, 4, 5))
  // The final line break adds no fourth line, and the empty one in the middle clears its cell to
  // null.
  expect(pasteIntoGrid(grid, 2, '12\r\n\r\n15\r\n')).toEqual({ dan: 3, vuot: 0 })
  expect(cells(grid)).toEqual(['1', '2', '12', null, '15'])
  // Ten lines from row 3 of five: two fit and eight are beyond the table.
  expect(pasteIntoGrid(grid, 3, Array.from({ length: 10 }, (_, at) => at).join('\n'))).toEqual({ dan: 2, vuot: 8 })
  // Of several columns the first is taken.
  expect(pasteIntoGrid(grid, 0, '7\t8\t9')).toEqual({ dan: 1, vuot: 0 })
  expect(cells(grid)).toEqual(['7', '2', '12', '0', '1'])
  // A single value is left to the browser's own paste.
  expect(pasteIntoGrid(grid, 0, '7')).toBeNull()
  pasteIntoGrid(grid, 0, '12,5\n12,125\n1.234,5')
  expect(thayDoi(grid).map(({ id }) => tools.docSo(grid.nhap.get(id)))).toEqual([12.5, 12.125, 1234.5, 0, 1])
})

test('what others write flows into untouched cells and is marked in the others', () => {
  const grid = openGrid(lines(1, 2, 3, 4))
  typeIntoGrid(grid, 1, '10')
  typeIntoGrid(grid, 2, '20')
  expect(dongBo(grid, lines(11, 20, 33, 4))).toEqual([3])
  expect(cells(grid)).toEqual(['10', '20', '33', '4'])
  expect([...grid.xungDot]).toEqual([[1, { cu: 1, moi: 11 }]])
  expect(thayDoi(grid).map(({ id }) => id)).toEqual([1])

  // Closed without writing, and opened again after another change.
  const again = openGrid(lines(11, 21, 33, 4), grid)
  expect(cells(again)).toEqual(['10', '20', '33', '4'])
  expect([...again.xungDot.keys()]).toEqual([1, 2])
  takeTheirValues(again, [2])
  expect(cells(again)).toEqual(['10', '21', '33', '4'])
  typeIntoGrid(again, 1, '12')
  // Typing again after seeing the mark settles the conflict.
  expect(again.xungDot.size).toBe(0)

  // Typed in kilowatt hours, and the line now counts megawatt hours.
  const [line] = lines(5)
  const metered = openGrid([{ ...line!, don_vi: 'kWh' }])
  typeIntoGrid(metered, 1, '1.200')
  dongBo(metered, [{ ...line!, don_vi: 'MWh' }])
  // The quantity is the same 5; the new unit alone makes the conflict.
  expect([metered.dong[0]!.don_vi, ...metered.xungDot.values()]).toEqual(['MWh', { cu: 5, moi: 5, donViCu: 'kWh' }])
})
