/*
 * Checks the three things a printed sheet is made of: the text of a figure, the lines for timed
 * steps, and the choice of rows for a production day. Each test builds its own small records and
 * compares the finished output, so wording, order and punctuation count too.
 */
import { expect, test } from 'vitest'
import type { EquipmentRun, TestRow, TestSheet } from '#records/laboratory-sheets'
import { SVR_INDICATORS, type SheetColumn } from '#chatluong/terms/core/indicators'
import { printedLots, printedValue, timeLines } from './printed-sheet'

test('figures as each of the prints writes them', () => {
  const column = (more: Partial<SheetColumn>): SheetColumn => ({ field: 'x', label: '', type: 'number', ...more })
  // 1.005 is stored slightly below its half: printed alone it is raised to 1,01, while the set
  // cuts it to 1,00. A direct result shows at least one decimal, hence 967,0 at a step of 1.
  const cases: [unknown, Partial<SheetColumn>, alone: string, inTheSet: string][] = [
    [1.005, { decimals: 2, step: 0.0001 }, '1,01', '1,00'],
    [62.25, { isDirectResult: true, step: 0.1 }, '62,3', '62,3'],
    [967, { isDirectResult: true, step: 1 }, '967,0', '967,0'],
    [1.0005, { type: 'result' }, '1,001', '1,000'],
    [0.1 + 0.2, { step: 0.01 }, '0,30', '0,30'],
    [1.005, { step: 0.01 }, '1,00', '1,00'],
    [12.5, { step: 1 }, '12,5', '12,5'],
    [0, {}, '0', '0'],
    ['3A', { decimals: 2 }, '3A', '3A'],
    [null, { decimals: 2 }, '', ''],
  ]
  for (const [value, more, alone, inTheSet] of cases)
    expect([printedValue(value, column(more)), printedValue(value, column(more), true)]).toEqual([alone, inTheSet])
})

test('times of the method: those of the lot in view, or dots', () => {
  const runs: EquipmentRun[] = [
    { lots: ['57'], times: { nung: { start: '08:00', end: '', date: '2026-05-12' } } },
    { lots: ['57'], times: { nung: { start: '13:00', end: '15:00' } } },
    { lots: ['58'], times: { canMau: { start: '07:00', end: '07:30' } } },
  ]
  const unknown = '–  TG cân mẫu & chén: ..............'
  expect(timeLines('TRO', runs, '57').slice(0, 2)).toEqual([
    unknown,
    '–  TG nung: 08:00 – ..., 12/05/2026; 13:00 – 15:00',
  ])
  // Without a lot, even the known weighing time of lot 58 stays off the paper.
  expect(timeLines('TRO', runs)[0]).toBe(unknown)
})

test('the set of a production day has every measured row once, and nothing made up', () => {
  const row = (lot: string, sampleNo: number, m0: number | null, more = {}): TestRow => ({ lot, sampleNo, m0, ...more })
  const sheet = (testDate: string, tester: string, ...rows: TestRow[]): TestSheet => {
    return { id: testDate, indicator: 'CB', testDate, tester, rows }
  }
  // Lot 9 was prepared on two days; 777 is missing here, so its row is left out.
  const days = new Map(
    ['9', '10', '100', '101'].map((lot) => [lot, new Set(lot === '9' ? ['2026-05-12', '2026-05-13'] : ['2026-05-12'])]),
  )
  const sheets = [
    sheet('2026-05-10', 'Cũ', row('10', 1, 5), row('10', 2, 6)), // filed under the production day
    sheet(
      '2026-05-12',
      'Lan',
      row('100', 1, 1),
      row('10', 2, null),
      row('10', 1, 1),
      row('9', 1, 1),
      row('9', 2, null),
      row('101', 1, 1, { generated: true }),
      row('777', 1, 1),
    ),
    sheet('2026-05-13', 'Mai', row('9', 1, 2), row('9', 2, null)),
  ]
  const found = printedLots(SVR_INDICATORS.CB, sheets, days)
  // Lot 9 keeps a reading from each day and its empty sample once. For lot 10 the production day's
  // 1 wins over the older 5, but the older 6 fills the empty sample. Lot 101 holds practice
  // figures alone and drops out.
  expect(found.map(({ lot, rows, tester }) => [lot, tester, rows.map(({ sampleNo, m0 }) => [sampleNo, m0])])).toEqual([
    [
      '9',
      'Lan, Mai',
      [
        [1, 1],
        [1, 2],
        [2, null],
      ],
    ],
    [
      '10',
      'Lan, Cũ',
      [
        [1, 1],
        [2, 6],
      ],
    ],
    ['100', 'Lan', [[1, 1]]],
  ])
})
