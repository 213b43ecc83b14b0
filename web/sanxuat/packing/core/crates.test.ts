import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { carriedTrolleys, expectedBales, proposedTrolleys } from './crates'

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
  const weights = [{ trolleyNo: '73', dryKg: 175, muongNos: [3] }]
  const found = carriedTrolleys(earlier, 'today', '2026-02-14', ({ id }) => (id === 'd13' ? weights : []))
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
  expect(proposedTrolleys(second)).toEqual(['74~0213'])
})

test('expected bales are whole for each trolley', () => {
  const trolley = { trolleyNo: '1', dryKg: 367.5, muongNos: [] }
  expect(expectedBales([trolley, trolley], 35)).toBe(22)
})
