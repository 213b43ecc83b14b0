/*
 * Checks how a day's spreadsheet becomes records, how those records are matched with stored ones,
 * and how stored harvest is deduplicated and cut into months. Everything runs on rows held in
 * memory. The tests that compare sheets build their stored records from the output of `read`, so a
 * change in parsing reaches them too.
 */
import { expect, test } from 'vitest'
import type { HarvestRecord } from '#records/harvest'
import { countedBefore, readAcceptanceSheet, sheetBefore, titledDay } from './acceptance-sheet'
import { duplicateRecords, cutByMonth } from './harvest-repair'

const heading = ['STT', 'Đơn vị', 'Mủ nước (kg)', 'DRC (%)', 'Q.Khô', 'Tổng quy khô']
/**
 * Title and heading fill the first two rows, so the first row passed in is "Dòng 3" in error
 * messages.
 */
const read = (...rows: unknown[][]) => readAcceptanceSheet([['NGHIỆM THU'], heading, ...rows], '2026-03-05')

test('an acceptance sheet: figures as people write them, sums left out', () => {
  const rows = read(
    [1, ' Đội A ', '1.234,5', '22,5', '277.76', '-'],
    ['', 'Tổng cộng', 9, 9, 9, 9],
    [],
    [2, 'Công ty B', 2000, 0.25, 500, 620],
  )
  // A "-" has no digits and reads as 0, so the total falls back to the dry weight, 277.76. The
  // numeric 0.25 lies between 0 and 1 and is taken for a percent cell: 25.
  expect(rows).toMatchObject([
    { donVi: 'Đội A', muNuoc: 1234.5, drc: 22.5, qkMuNuoc: 277.76, tongQKho: 277.76, month: '2026-03' },
    { donVi: 'Công ty B', muNuoc: 2000, drc: 25, qkMuNuoc: 500, tongQKho: 620, source: 'EXCEL' },
  ])
})

// In the weight case 12.125 kg at 25.5% gives about 3.09 kg against 3,091.9 written, a ratio near
// 1/1000 where 1/50 is the limit. In the last case the heading is the 13th row, one past those
// searched.
test.each([
  ['a DRC above 100', () => read([1, 'A', 1, 225, 1]), 'Dòng 3 (A): DRC 225'],
  ['a figure that is none', () => read([1, 'A', '1.2.3', 22, 1]), '"1.2.3"'],
  [
    'a weight a thousand times too small',
    () => read([1, 'A', '12,125', '25,5', '3.091,9'], [2, 'B', '9,5']),
    'không hợp',
  ],
  ['a weight that its formula could not find', () => read([1, 'Đội A', '#N/A', 22, 200]), '#N/A'],
  ['headings too far below', () => readAcceptanceSheet([...Array(12).fill([]), heading], ''), 'dòng tiêu đề'],
])('%s is refused', (_, work, words) => {
  expect(work).toThrow(words)
})

test.each([
  ['Ngày 04/03/2026', '2026-03-04'],
  ['Ngày 4 tháng 3 năm 2026', '2026-03-04'],
  [46_085, '2026-03-04'],
  ['Tháng 3/2026', ''],
])('the title %j names the day %j', (title, day) => expect(titledDay([[title], heading])).toBe(day))

test('what a day holds already is found by its units, in any spelling', () => {
  const sheet = read([1, 'Đội A', 10, 20, 2], [2, 'Đội B', 10, 20, 2])
  const stored = sheet.map((row) => ({ ...row, donVi: row.donVi.toUpperCase() }))
  expect(countedBefore(sheet, stored)).toEqual({ units: ['Đội A', 'Đội B'], whole: true })
  // A WEX record marks its unit as held, but only EXCEL lines count towards `whole`.
  expect(countedBefore(sheet, [{ donVi: 'Đội B', source: 'WEX' }])).toEqual({ units: ['Đội B'], whole: false })
  expect(countedBefore(sheet, [{ donVi: 'Đội B', source: 'WEX_PURCHASE' }]).units).toEqual([])
  const teams = [{ idphongban: 'b', ten_doi: 'Đội sản xuất B' }]
  expect(countedBefore(sheet, [{ donVi: 'NT B' }], teams).units).toEqual(['Đội B'])
})

test('a corrected sheet takes the place of the one it corrects, with a line that it dropped, and not of another factory’s', () => {
  const imported = (at: number, ...lines: unknown[][]) =>
    read(...lines).map((row) => ({ ...row, importedAt: new Date(at) }))
  const first = imported(1, [1, 'Đội A', 10, 20, 2], [2, 'Đội B', 10, 20, 2], [3, 'Đội C', 10, 20, 2])
  const others = imported(2, [1, 'Đội A', 70, 20, 14])
  const corrected = read([1, 'Đội A', 20, 20, 4], [2, 'Đội B', 10, 20, 2])
  // The older import shares the line of Đội B and the newer one shares none, so likeness outweighs
  // time. Đội C comes back although the corrected sheet lacks it.
  expect(sheetBefore(corrected, [...others, ...first])).toEqual(first)
  expect(sheetBefore(corrected, [{ donVi: 'Đội A', source: 'WEX' }])).toEqual([])
})

test('duplicates are equal in ticket and weights; sheets and purchases are no duplicates', () => {
  const one = { importDate: '2026-03-05', soCt: '1', donVi: 'A', muNuoc: 5, tongQKho: 2, source: 'WEX' }
  const waiting = { ...one, muNuoc: 0, tongQKho: 0 }
  const records = [
    one,
    { ...one, createdBy: 'x' },
    { ...one, soCt: '2' },
    { ...waiting, muChen: 100 }, // two lines of a ticket, not accepted yet
    { ...waiting, muDong: 100 },
    ...['EXCEL', 'EXCEL', 'WEX_PURCHASE', 'WEX_PURCHASE'].map((source) => ({ ...one, source })),
  ].map((data, id) => ({ id, data: data as Partial<HarvestRecord> }))
  const { scanned, again } = duplicateRecords(records)
  // Only the five WEX records are scanned; id 1 repeats id 0 because `createdBy` is not part of
  // the key.
  expect([scanned, again.map(({ id }) => id)]).toEqual([5, [1]])
})

test('a range is cut at the ends of its months', () => {
  expect(cutByMonth('2026-01-20', '2026-03-05').map(({ from, to }) => `${from} ${to}`)).toEqual([
    '2026-01-20 2026-01-31',
    '2026-02-01 2026-02-28',
    '2026-03-01 2026-03-05',
  ])
})
