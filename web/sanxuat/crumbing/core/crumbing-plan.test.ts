/*
 * Runs the trolley plan on small handmade sheets and compares what would be written back. Sheets
 * are built with rolled troughs, filled trolleys and an oven list; `crumb` sends them through
 * `crumbedTroughs`, `withCount` and `planCrumbing` and boils the result down to short texts. Where
 * boxes or filling times matter, the tests call the functions directly. A sheet that the plan
 * leaves alone is absent from the result, so the expected objects also check what stays untouched.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, FilledTrolley, LineRecord } from '#records/line-records'
import { crumbedTroughs, planCrumbing, refilled, withCount } from './crumbing-plan'

/**
 * Shared by the sheets on purpose: troughs are grouped by this date, so the same trough number on
 * two sheets means one trough.
 */
const coagulated = '2026-03-08'
const filled = (trolleyNo: number, muongNo: number, more: Partial<FilledTrolley> = {}) => ({
  trolleyNo,
  muongNo,
  ...more,
})
const sheet = (
  id: string,
  rolled: Record<number, string>,
  trolleys: FilledTrolley[] = [],
  trolleyDrying: DryingTrolley[] = [],
): LineRecord => ({
  id,
  factory: 'A1',
  productionLine: 'MN1',
  taodongDate: coagulated,
  shift: id,
  stageData: {
    canmu: {
      params: {
        canmuChannels: Object.entries(rolled).map(([trough, tgBatDau]) => ({ muong: Number(trough), tgBatDau })),
      },
    },
    taohat: { params: { trolleys } },
    say: { trolleyDrying },
  },
})

/** Trolleys as "number:trough" and what became of the oven's list, by sheet; null where the oven forbids the count. */
function crumb(counts: Record<number, number>, records: LineRecord[], others: LineRecord[] = []) {
  const troughs = crumbedTroughs(records, () => undefined, others)
  // `in` looks at the key, not the value: a count of 0 is a typed wish to empty the trough, while
  // a trough left out keeps what it has.
  const typed = new Map(
    troughs.flatMap((trough) =>
      trough.muong in counts ? [[trough.key, withCount(trough, counts[trough.muong]!)]] : [],
    ),
  )
  // Must come before the plan: `planCrumbing` takes a null entry for one that was not typed, and
  // would quietly keep the old trolleys instead of refusing.
  if ([...typed.values()].includes(null)) return null
  const plan = planCrumbing(troughs, records, typed as never)
  // The second text stands only where the oven's list changes; '' there means that the list
  // becomes empty.
  return Object.fromEntries(
    plan.map(({ record, trolleys, drying }) => [
      record.id,
      [
        trolleys.map(({ trolleyNo, muongNo }) => `${trolleyNo}:${muongNo}`).join(' '),
        ...(drying ? [drying.map(({ trolleyNo, muongNos }) => `${trolleyNo}:${muongNos?.join('+')}`).join(' ')] : []),
      ],
    ]),
  )
}

test('a trolley keeps its number, its boxes and what the oven knows of it', () => {
  const halves = [filled(12, 3, { fromBox: 1, toBox: 11 }), filled(13, 3, { fromBox: 12, toBox: 22 })]
  const inOven = (trolleyNo: number, timeIn = '08:00') => ({ trolleyNo, timeIn, muongNos: [3] })
  const waiting = sheet('a', { 3: '06:10', 4: '06:30' }, halves, [inOven(12), inOven(13, '')])

  const troughs = crumbedTroughs([waiting], () => undefined)
  const [changed] = planCrumbing(troughs, [waiting], new Map([[troughs[0]!.key, withCount(troughs[0]!, 3)!]]))
  expect(changed!.trolleys).toEqual([...halves, filled(14, 3)].map((trolley) => ({ ...trolley, xhTime: '06:10' })))

  // Trolleys go from the highest number down. 13 has an empty `timeIn`, so it is not in the oven
  // yet: it leaves the sheet and the oven's list, and 12 stays.
  expect(crumb({ 3: 1 }, [waiting])).toEqual({ a: ['12:3', '12:3'] })
  expect(crumb({ 3: 0 }, [waiting])).toBeNull()
  // The first one may wait while the second one is dried already.
  expect(crumb({ 3: 1 }, [sheet('a', { 3: '06:10' }, halves, [inOven(13)])])).toEqual({ a: ['13:3', '13:3'] })
  // One of the two dries on the other line.
  const taken = { trolleyNo: 40, muongNos: [3], transferred: true, fromRecordId: 'a' }
  // The sheet's own oven has neither trolley, but trolley 40 of the other line came from sheet `a`
  // and trough 3. That makes one that is dried already, and 0 is below it.
  expect(crumb({ 3: 0 }, [sheet('a', { 3: '06:10' }, halves)], [sheet('other', {}, [], [taken])])).toBeNull()
})

// Expected numbers follow from two rules: a new trolley takes the first unused number above the
// highest given so far, and an existing one keeps its own. Where sheets `a` and `b` both have a
// whole trolley 1, the one with oven times owns it, so the other moves on to 2. Trolleys with box
// ranges are exempt, since two shifts may share one.
test.each<[string, Record<number, number>, LineRecord[], ReturnType<typeof crumb>]>([
  [
    'numbers follow the rolling, also past midnight',
    { 1: 2, 2: 1, 3: 1 },
    [sheet('night', { 2: '22:10', 3: '00:30' }), sheet('day', { 1: '06:00' })],
    { night: ['3:2 4:3'], day: ['1:1 2:1'] },
  ],
  [
    'a later trolley comes after those of earlier troughs',
    { 2: 2 },
    [sheet('a', { 1: '06:00', 2: '06:20' }, [filled(1, 1), filled(2, 1), filled(3, 2)])],
    { a: ['1:1 2:1 3:2 4:2'] },
  ],
  [
    'a trough leaves the sheet that did not roll it, and its oven times go along',
    { 5: 1 },
    [
      sheet('x', { 5: '06:00' }),
      sheet('y', { 6: '14:00' }, [filled(7, 5), filled(8, 6)], [{ trolleyNo: 7, timeIn: '08:00', muongNos: [5] }]),
    ],
    { x: ['7:5', '7:5'], y: ['8:6', ''] },
  ],
  [
    'one number on two sheets: that in the oven keeps it',
    {},
    [
      sheet('a', { 1: '06:00' }, [filled(1, 1)]),
      sheet('b', { 2: '14:00' }, [filled(1, 2)], [{ trolleyNo: 1, timeIn: '15:00', muongNos: [2] }]),
    ],
    { a: ['2:1'] },
  ],
  [
    'a trolley that two shifts filled stays one',
    { 3: 1 },
    [
      sheet(
        'a',
        { 1: '06:00', 3: '06:30' },
        [filled(1, 1, { fromBox: 1, toBox: 11 })],
        [{ trolleyNo: 1, muongNos: [1, 2] }],
      ),
      sheet('b', { 2: '14:00' }, [filled(1, 2, { fromBox: 12, toBox: 22 })]),
    ],
    { a: ['1:1 2:3'] },
  ],
])('%s', (_, counts, records, expected) => expect(crumb(counts, records)).toEqual(expected))

test('trolleys that were only counted get the numbers that the oven gave them', () => {
  const counted = sheet('a', { 1: '06:00', 2: '06:20' }, [], [{ trolleyNo: 9, timeIn: '08:00', muongNos: [1] }])
  counted.stageData!.taohat = { params: { muongThung: [{ muong: 1, soThung: 2 }] } }
  expect(crumbedTroughs([counted], () => undefined).map(({ count }) => count)).toEqual([2, 0])
  // Trough 1 counts two trolleys but the oven names only 9, so the missing one becomes 10 and the
  // typed one of trough 2 becomes 11. The oven's list is reported though its numbers stay, because
  // 9 now carries the start of rolling, 06:00.
  expect(crumb({ 2: 1 }, [counted])).toEqual({ a: ['9:1 10:1 11:2', '9:1'] })
})

test('trolleys filled at the start of their trough go with its corrected time', () => {
  const at = (trolleyNo: number, trough: number, xhTime: string) => filled(trolleyNo, trough, { xhTime })
  const record = sheet('SX-1', { 3: '05:00', 4: '05:00' }, [at(1, 3, '05:00'), at(2, 3, '09:10'), at(3, 4, '05:00')])
  const rolled = (start: string) => [
    { muong: 3, tgBatDau: start },
    { muong: 4, tgBatDau: '05:00' },
  ]
  // Only the first trolley moves: the second has a time of its own, 09:10, and the third has the
  // old 05:00 but belongs to trough 4, whose start stays.
  expect(refilled(record, rolled('08:37'))?.map(({ xhTime }) => xhTime)).toEqual(['08:37', '09:10', '05:00'])
  expect(refilled(record, rolled('05:00'))).toBeUndefined()
})
