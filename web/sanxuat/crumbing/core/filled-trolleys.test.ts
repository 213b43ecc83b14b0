/*
 * Checks how trolley numbers are given out and offered, how stored rows are read in both shapes,
 * and how a filling time is found. The records come from one helper, whose defaults put them on
 * the same factory, line and days; a test overrides just the field that should set a record apart.
 * The functions work on plain lists, so no order between the tests matters.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, FilledTrolley, LineRecord, RolledTrough } from '#records/line-records'
import {
  typedTrolleys,
  filledTrolleys,
  firstTime,
  nextTrolley,
  stillInOven,
  takenTrolleys,
  transferableTrolleys,
  trolleyChoices,
  trolleyLoads,
} from './filled-trolleys'

interface Lists {
  filled?: Partial<FilledTrolley>[]
  rolled?: RolledTrough[]
  dried?: DryingTrolley[]
}
/**
 * `more` is spread last, so it replaces whole top-level fields. A list that is not given stays
 * undefined and is read as empty.
 */
const record = (id: string, { filled, rolled, dried }: Lists = {}, more: Partial<LineRecord> = {}): LineRecord => ({
  id,
  factory: 'A1',
  productionLine: 'MN1',
  date: '2026-03-02',
  taodongDate: '2026-03-01',
  stageData: {
    canmu: { params: { canmuChannels: rolled } },
    taohat: { params: { trolleys: filled as FilledTrolley[] } },
    say: { trolleyDrying: dried },
  },
  ...more,
})

test('numbers run on through the line and day of coagulation', () => {
  // `a` has dried 1, still lists 2 and has filled 5 whole; `b` has filled only some boxes of 3.
  // The next two differ in line or day of coagulation, and `open` is the edited record itself, so
  // none of their numbers count.
  const records = [
    record('a', { dried: [{ trolleyNo: 1, timeOut: '10:00' }, { trolleyNo: 2 }], filled: [{ trolleyNo: 5 }] }),
    record('b', { filled: [{ trolleyNo: 3, fromBox: 1, toBox: 4 }] }),
    record('other line', { dried: [{ trolleyNo: 6 }] }, { productionLine: 'MN2' }),
    record('other day', { dried: [{ trolleyNo: 6 }] }, { taodongDate: '2026-02-28' }),
    record('open', { dried: [{ trolleyNo: 7 }] }),
  ]
  const numbering = { recordId: 'open', factory: 'A1', line: 'MN1', coagulation: '2026-03-01' }
  // A trolley that another shift has begun to fill goes on to be filled, but is nobody's next one.
  expect([...takenTrolleys(records, numbering)]).toEqual([1, 2, 5])
  // 3 is skipped here although it is not taken, and the typed row holds '4' as text: with 1, 2 and
  // 5 used as well, 6 is the first gap.
  expect(nextTrolley(records, numbering, [{ trolleyNo: '4', fromBox: 1, toBox: 4 }])).toBe(6)
  // Without a day of coagulation no record shares the numbers, so counting starts at 1.
  expect(nextTrolley(records, { ...numbering, coagulation: '' }, [])).toBe(1)
  expect([
    ...stillInOven([record('a', { dried: [{ trolleyNo: 8, timeIn: '08:00' }, { trolleyNo: 9 }] })], numbering),
  ]).toEqual([8])
})

test('a trolley is chosen in several rows for its boxes, but only once whole', () => {
  const parts = [{ trolleyNo: 7, fromBox: 1, toBox: 4 }, { trolleyNo: 7, fromBox: 5, toBox: 8 }, {}]
  expect(trolleyChoices(new Set(), parts, 2)).toHaveLength(60)
  const whole = [...parts, { trolleyNo: 7 }]
  // Row 3 now has 7 whole, which bars it for the empty row 2. Row 0 may still choose it below,
  // because a row's own number is always offered.
  expect(trolleyChoices(new Set([45]), whole, 2)).not.toContain(7)
  expect(trolleyChoices(new Set([45]), whole, 0)).toContain(7)
  // The list reaches 30 past the highest claimed number, 45 + 30 = 75, and never ends before 60.
  expect(trolleyChoices(new Set([45]), whole, 2).at(-1)).toBe(75)
})

test('what a trolley holds and since when, of old and new lists', () => {
  const rolled = [
    { idx: 0, muong: 3, tgBatDau: '23:10' },
    { idx: 1, muong: 4, tgBatDau: '00:20' },
  ]
  // Trolley 1 has no time, so the starts of its troughs decide: of 00:20 and 23:10 the latter is
  // first, as the shift passed midnight. Trolley 2 keeps its own time over the start of trough 4.
  const loads = trolleyLoads(
    [
      { trolleyNo: 1, muongNo: 4 },
      { trolleyNo: 1, muongNo: 3 },
      { trolleyNo: 2, muongNo: 4, xhTime: '00:50' },
      { trolleyNo: 3 },
    ],
    rolled,
  )
  expect([...loads]).toEqual([
    [1, { troughs: [4, 3], filledAt: '23:10' }],
    [2, { troughs: [4], filledAt: '00:50' }],
    [3, { troughs: [], filledAt: '' }],
  ])
  const old = [
    {
      trolleyNo: 9,
      boxMappings: [
        { fromBox: 1, toBox: 10, muongNo: 1 },
        { fromBox: 11, toBox: 22, muongNo: 2 },
      ],
    },
  ]
  expect(filledTrolleys(old)).toEqual([
    { trolleyNo: 9, fromBox: 1, toBox: 10, muongNo: 1 },
    { trolleyNo: 9, fromBox: 11, toBox: 22, muongNo: 2 },
  ])
  // The pauses before the sorted times are 150 minutes for 00:40, 290 for 05:30 and 1000 for
  // 22:10; the longest marks the start of the shift. The empty time is left out.
  expect(firstTime(['00:40', '22:10', '', '05:30'])).toBe('22:10')
  expect(firstTime(['13:40', '06:10'])).toBe('06:10')
})

test('rows that say something are stored', () => {
  // '0' and '' both become null, and a filling time alone does not keep a row.
  expect(
    typedTrolleys([{ trolleyNo: '3', fromBox: '', toBox: '0', muongNo: '12', xhTime: '07:15' }, { xhTime: '08:00' }]),
  ).toEqual([{ trolleyNo: 3, fromBox: null, toBox: null, muongNo: 12, xhTime: '07:15' }])
  expect(typedTrolleys([{ trolleyNo: '' }])).toBeNull()
})

test('trolleys of other records are offered until an oven has them', () => {
  const filled = [1, 2, 3, 2].map((trolleyNo, at) => ({ trolleyNo, muongNo: at + 1, xhTime: `0${at + 6}:00` }))
  const records = [
    record('a', { filled }, { productionLine: 'MN2' }),
    record('b', { dried: [{ trolleyNo: 3 }] }, { date: '2026-03-01' }),
    record('c', { filled: [{ trolleyNo: 9 }] }, { date: '2026-03-01' }),
    record('open', { filled: [{ trolleyNo: 10 }] }),
  ]
  const here = { recordId: 'open', factory: 'A1', day: '2026-03-02' }
  // 1 is chosen already, and 3 is in an oven list of another date, which still bars it. Trolley 2
  // stands in two rows: its troughs are joined and the later row's time wins.
  expect(transferableTrolleys(records, here, [1])).toEqual([
    { trolleyNo: 2, fromDCLine: 'MN2', fromRecordId: 'a', muongs: [2, 4], xhTime: '09:00' },
  ])
  expect(transferableTrolleys(records, { ...here, day: '' })).toEqual([])
  const night = record('night', { filled: [{ trolleyNo: 11 }] }, { date: '2026-03-03', shiftStartDate: '2026-03-02' })
  // The sheet is dated a day later, so `day` alone would miss it; it is found by the day on which
  // its shift started.
  expect(transferableTrolleys([night], { ...here, worked: '2026-03-02' })).toMatchObject([{ trolleyNo: 11 }])
})
