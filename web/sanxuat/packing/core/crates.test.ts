/*
 * Checks which trolleys a packing sheet offers, using records built by one small helper. Trolleys
 * of earlier days are gathered first, then those standing on two sheets are reduced to one, and
 * what remains is proposed or counted in bales.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { carriedTrolleys, eachOnce, expectedBales, ownTrolleys, proposedTrolleys } from './crates'

const record = (id: string, date: string, trolleyDrying: DryingTrolley[], packed: string[] = []): LineRecord => ({
  id,
  factory: 'A1',
  date,
  stageData: { say: { trolleyDrying }, baogoi: { cratePack: { trolleys: packed } } },
})

test('trolleys of earlier days are packed on the day on which they leave the oven', () => {
  const earlier = [
    record('d13', '2026-02-13', [
      { trolleyNo: 73, timeIn: '22:40', timeOut: '02:10', muongNos: [9] },
      { trolleyNo: 74, timeIn: '23:50' }, // still in the oven
      { trolleyNo: 7, timeIn: '08:00', timeOut: '11:00' }, // out on its own day
      { trolleyNo: 75 }, // never in the oven
    ]),
    record(
      'd12',
      '2026-02-12',
      [
        { trolleyNo: 5, timeIn: '21:00' }, // of an older day: somebody forgot its exit
        { trolleyNo: 9, timeIn: '20:00', dateIn: '2026-02-13', timeOut: '01:00' },
      ],
      ['9'],
    ),
    record('today', '2026-02-14', [{ trolleyNo: 73, timeIn: '07:00' }]),
  ]
  // The weights name batch 3 where the trolley itself says 9, so the result shows that the weights
  // win.
  const weights = [{ trolleyNo: '73', dryKg: 175, muongNos: [3] }]
  const found = carriedTrolleys(earlier, 'today', '2026-02-14', ({ id }) => (id === 'd13' ? weights : []))
  // Sorted by production day, then number. 73 went in at 22:40 and out at 02:10, hence on the
  // 14th. 74 has no exit and is kept because its record is of the latest earlier day; 5 is older
  // and dropped.
  expect(found.map(({ trolleyNo, carried, dryKg, muongNos }) => [trolleyNo, carried?.packed, dryKg, muongNos])).toEqual(
    [
      ['9~0212', true, 0, []],
      ['73~0213', false, 175, [3]],
      ['74~0213', false, 0, []],
    ],
  )
  // The first sheet of the day has taken one: the second does not propose it again.
  const first = record('first', '2026-02-14', [], ['1', '73~0213'])
  const second = carriedTrolleys(earlier, 'today', '2026-02-14', () => [], [first])
  // 9 was packed by its own record and 73 by the first sheet, which leaves 74.
  expect(proposedTrolleys(second)).toEqual(['74~0213'])
})

test('a trolley that stands on the sheets of two days is offered once, with its exit', () => {
  const trolley = (trolleyNo: number, timeIn: string, timeOut = '') => ({ trolleyNo, timeIn, timeOut, muongNos: [1] })
  const old = record('old', '2026-02-13', [
    trolley(1, '21:00', '23:40'), // packed on its own day
    trolley(2, '22:40', '02:10'),
    trolley(3, '23:00'),
    trolley(4, '23:20'),
  ])
  const copies = [trolley(1, '21:00'), trolley(2, '22:40'), trolley(3, '23:00', '06:20'), trolley(4, '23:20')]
  const next = record('new', '2026-02-14', copies)
  const own = ownTrolleys(copies.map(({ trolleyNo }) => ({ trolleyNo: `${trolleyNo}`, dryKg: 172, muongNos: [1] })))
  const all = [...own, ...carriedTrolleys([old], 'new', '2026-02-14', () => [])]
  const offered = (chosen: string[]) =>
    eachOnce(all, 'new', [next, old, next], chosen).map(({ trolleyNo }) => trolleyNo)
  // The old sheet tells the exits of 1 and 2, so their copies go; 1 left on the 13th and is not
  // carried either. The new sheet tells the exit of 3. Nobody tells that of 4, and the packing
  // record's own copy stays.
  expect(offered([])).toEqual(['3', '4', '2~0213'])
  expect(offered(['2', '2~0213'])).toEqual(['2', '3', '4', '2~0213']) // as it was saved
})

test('expected bales are whole for each trolley', () => {
  const trolley = { trolleyNo: '1', dryKg: 367.5, muongNos: [] }
  // 367.5 / 35 = 10.5 rounds to 11 for each trolley, so 22; dividing the sum of 735 would give 21.
  expect(expectedBales([trolley, trolley], 35)).toBe(22)
})
