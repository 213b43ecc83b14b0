/*
 * Checks with small sheets which trolleys a line's drying table shows, and in which order, and on
 * which day a bare clock time falls. Sheets pass through the table selection and come back as one
 * short string, where `^` marks a trolley carried over from an earlier day. The tests of times
 * pass plain rows instead, since midnight is inferred from their order and from the opening of the
 * first shift.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { absoluteMinutes, fromAbsoluteMinutes } from '#utils/dates'
import {
  carriedExits,
  crossOffers,
  dividedDays,
  dryingDay,
  strayTrolleys,
  missingEntries,
  tableTrolleys,
  trolleyMinutes,
} from './drying-days'

/**
 * Without `trolleyDrying` the sheet has no `say` at all, which differs from an empty list: only a
 * sheet without a list takes in by itself what crumbing filled. `crumbed` maps trolley number to
 * trough. With no rolling day set, the sheet belongs to the day after `coagulated`.
 */
const sheet = (
  id: string,
  coagulated: string,
  crumbed: Record<number, number>,
  trolleyDrying?: DryingTrolley[],
  productionLine = 'MN1',
): LineRecord => ({
  id,
  factory: 'A1',
  productionLine,
  taodongDate: coagulated,
  shift: id,
  stageData: {
    taohat: {
      params: {
        trolleys: Object.entries(crumbed).map(([number, muongNo]) => ({ trolleyNo: Number(number), muongNo })),
      },
    },
    ...(trolleyDrying && { say: { trolleyDrying } }),
  },
})
const inside = (trolleyNo: number, more: Partial<DryingTrolley> = {}) => ({ trolleyNo, timeIn: '08:00', ...more })
const shown = (records: LineRecord[], line = 'MN1', choice = {}) =>
  tableTrolleys(records, line, '2026-03-09', choice)
    .map(({ record, trolleyNo, carried }) => `${carried ? '^' : ''}${record.id}${trolleyNo}`)
    .join(' ')

test('a sheet counts for the day after coagulation, or the later one of its rolling', () => {
  expect(dryingDay({ taodongDate: '2026-06-30', shiftStartDate: '2026-07-02' })).toBe('2026-07-02')
  expect(dryingDay({ taodongDate: '2026-06-30', prodDay: '2026-06-29' })).toBe('2026-07-01')
  expect(dryingDay({ date: '2026-07-01' })).toBe('2026-07-01')
})

test('the table shows what the oven has, what crumbing filled, and what earlier days left inside', () => {
  // Sheet a has an oven list, so its trolley 3 stays hidden; b has none, so 4 and 5 come from
  // crumbing. Of x, 40 is still inside and 41 counts for the 9th, while 42 counts for the 8th and
  // 43 has no entry.
  const records = [
    sheet('a', '2026-03-08', { 1: 1, 2: 1, 3: 2 }, [inside(1), { trolleyNo: 2 }]),
    sheet('b', '2026-03-08', { 4: 3, 5: 3 }),
    sheet('x', '2026-03-07', {}, [
      inside(40),
      inside(41, { timeOut: '02:00', ngaySanXuat: '2026-03-09' }),
      inside(42, { timeOut: '20:00', ngaySanXuat: '2026-03-08' }),
      { trolleyNo: 43 },
    ]),
  ]
  expect(shown(records)).toBe('^x40 ^x41 a1 a2 b4 b5')
  expect(shown(records, 'MN1', { filled: true, removed: new Set(['b|5']) })).toBe('^x40 ^x41 a1 a2 a3 b4')

  // Carried on to a sheet of this day, they stand among those of the night, in the order in which they entered.
  const copy = sheet('n', '2026-03-07', {}, [inside(40, { overnight: true, dateIn: '2026-03-08' })])
  // The rolling day puts n in the table of the 9th although its latex is older, and
  // `overnightFrom` makes its overnight trolley a carried one. x gives up its own 40, which would
  // otherwise stand there twice.
  Object.assign(copy, { date: '2026-03-09', shiftStartDate: '2026-03-09' }).stageData!.say!.overnightFrom = {
    recordId: 'x',
  }
  expect(shown([...records, copy])).toBe('^n40 ^x41 a1 a2 b4 b5')

  // One trolley of trough 3 went into the oven of the other line.
  const taken = { trolleyNo: 1, muongNos: [3], transferred: true, fromRecordId: 'b', timeIn: '09:00' }
  const other = sheet('c', '2026-03-08', {}, [taken], 'MN2')
  // No waiting trolley of b has number 1, so the last one with the same load, b5, is given up and
  // b4 goes on waiting.
  expect(shown([...records, other])).toBe('^x40 ^x41 a1 a2 b4')
  expect(shown([...records, other], 'MN2')).toBe('c1')
  expect(
    crossOffers([...records, other], 'MN2', '2026-03-09').map(({ muong, remaining }) => [muong, remaining]),
  ).toEqual([
    [1, 1],
    [2, 1],
    [3, 1],
  ])
})

// Each case holds the opening of the table, the clock times, and the expected days of the month.
// Up to 180 minutes before the latest entry is merely out of turn: 08:05 after 08:10 stays on the
// 9th, but 00:20 after 23:50 moves to the 10th.
test.each<[string, string | null, [string, string][], string[]]>([
  [
    'midnight passes',
    '2026-03-09 21:00',
    [
      ['22:40', '03:15'],
      ['23:50', ''],
      ['00:20', '04:00'],
    ],
    ['09 10', '09', '10 10'],
  ],
  [
    'two that changed places are no midnight',
    '2026-03-09 05:00',
    [
      ['08:10', ''],
      ['08:05', ''],
      ['19:30', ''],
    ],
    ['09', '09', '09'],
  ],
  [
    'the first shift may begin on the evening before',
    '2026-03-08 21:00',
    [
      ['22:10', '02:00'],
      ['13:10', ''],
    ],
    ['08 09', '09'],
  ],
  ['a line that begins in the afternoon', '2026-03-09 05:00', [['14:50', '18:20']], ['09 09']],
  [
    'without a plan an afternoon is that of the day before',
    null,
    [
      ['13:10', ''],
      ['00:20', ''],
    ],
    ['08', '09'],
  ],
])('%s', (_, start, times, days) => {
  const rows = times.map(([timeIn, timeOut]) => ({ carried: false, timeIn, timeOut }))
  const minutes = trolleyMinutes(
    rows,
    '2026-03-09',
    start ? absoluteMinutes(...(start.split(' ') as [string, string])) : null,
  )
  const day = (minute: number | null) => (minute === null ? '' : fromAbsoluteMinutes(minute).day.slice(8))
  expect(minutes.map(({ entry, exit }) => `${day(entry)} ${day(exit)}`.trim())).toEqual(days)
})

test('a trolley that is added late entered with the others of its trough, or soon after it was filled', () => {
  // In the fourth row 06:55 first falls on the 10th, since 13:20 came before it; that is 1455
  // minutes after 06:40 of the same trough, more than 1260, so a day is taken off. The sixth has
  // no such neighbour, but its filling at 05:55 brings 06:20 back to the 9th.
  const rows = (
    [
      ['05:50', 1],
      ['06:40', 2],
      ['13:20', 9],
      ['06:55', 2],
      ['02:10', 10],
      ['06:20', 3, '2026-03-09 05:55'],
      ['05:30', 11, '2026-03-10 04:40'],
    ] as [string, number, string?][]
  ).map(([timeIn, trough, filled]) => ({
    carried: false,
    timeIn,
    timeOut: '10:55',
    load: { troughs: [trough] },
    filled: filled ? absoluteMinutes(...(filled.split(' ') as [string, string])) : null,
  }))
  const minutes = trolleyMinutes(rows, '2026-03-09', absoluteMinutes('2026-03-09', '05:00'))
  const days = minutes.map(({ entry }) => fromAbsoluteMinutes(entry!).day.slice(8))
  expect(days).toEqual(['09', '09', '09', '09', '10', '09', '10'])
})

test('what enters in the morning does so today, also after a trolley that stayed inside over night', () => {
  const inside = { timeIn: '08:00', dateIn: '2026-03-08', overnight: true }
  // If the overnight entry at 08:00 on the 8th counted for the order, 07:35 would be only 25
  // minutes out of turn and land on the 8th too.
  const rows = [
    { carried: false, timeIn: '08:00', timeOut: '', stored: inside },
    { carried: false, timeIn: '07:35', timeOut: '' },
  ]
  for (const start of [absoluteMinutes('2026-03-09', '05:00'), null]) {
    const minutes = trolleyMinutes(rows, '2026-03-09', start)
    expect(minutes.map(({ entry }) => fromAbsoluteMinutes(entry!).day.slice(8))).toEqual(['08', '09'])
  }
})

test('a trolley that another oven took over by its number leaves the others of its trough waiting', () => {
  // The helper keys crumbing by trolley number, so it cannot give one trolley two troughs. a4
  // shares trough 4 with what was taken, but number and whole load point to a3.
  const trolleys = [3, 3, 4, 4].map((muongNo, at) => ({ trolleyNo: [3, 3, 3, 4][at]!, muongNo }))
  const from = sheet('a', '2026-03-08', {})
  from.stageData!.taohat!.params!.trolleys = trolleys // number 3 holds troughs 3 and 4, number 4 the rest
  const taken = { trolleyNo: 3, muongNos: [3, 4], transferred: true, fromRecordId: 'a' }
  expect(shown([from, sheet('c', '2026-03-08', {}, [taken], 'MN2')])).toBe('a4')
})

test('a trolley that was taken out of a broken oven is the one that the other oven took over, not one that still waits', () => {
  const from = sheet('a', '2026-03-08', { 15: 10, 16: 10 }, [{ trolleyNo: 16, muongNos: [10] }])
  const taken = { trolleyNo: 9, muongNos: [10], transferred: true, fromRecordId: 'a', timeIn: '02:40' }
  const records = [from, sheet('c', '2026-03-08', {}, [taken], 'MN2')]
  expect(shown(records)).toBe('a16')
  expect(shown(records, 'MN1', { filled: true })).toBe('a16')
})

test('entries follow at the interval from the last one that is known; a full oven lets one out for each that enters', () => {
  const rows = ['', '', '07:00', '', ''].map((timeIn, at) => ({ timeIn, filledAt: at === 4 ? '07:20' : '06:00' }))
  // A known time restarts the count: 07:00 plus 4.5 minutes shows as 07:05. The last row would
  // follow at 07:09, but was not filled until 07:20.
  expect([...missingEntries(rows, 4.5, '06:40').values()]).toEqual(['06:40', '06:45', '07:05', '07:20'])
  // With 21 places free, 21 intervals pass before the first exit: 400 + 21 × 10 = 610.
  expect(carriedExits(3, 24, 10, 400)).toEqual([610, 620, 630])
  expect(carriedExits(3, 3, 10, 400)).toEqual([400, 410, 420])
})

test('trolleys of another day are found, and a batch is divided between its two days', () => {
  const trolleys = [
    inside(1, { dateIn: '2026-03-16' }),
    inside(2, { dateIn: '2026-03-17' }),
    inside(3, { dateIn: '2026-03-01' }),
    inside(4),
  ]
  const record = { ...sheet('a', '2026-03-08', {}, trolleys), date: '2026-03-09' }
  // Seven days after the sheet's date still passes; eight days before or after does not.
  expect(strayTrolleys(record).map(({ trolleyNo }) => trolleyNo)).toEqual([2, 3])
  expect(strayTrolleys({ ...record, date: undefined })).toEqual([])

  // Of the four that left, the last three by number fill the oven of 3, so only number 1 gets the
  // first day; 9 has no exit and is left out.
  const left = [5, 1, 3, 2].map((trolleyNo) => inside(trolleyNo, { timeOut: '12:00' }))
  expect([...dividedDays([...left, inside(9)], 3, 'first', 'second')]).toEqual([
    [1, 'first'],
    [2, 'second'],
    [3, 'second'],
    [5, 'second'],
  ])
})
