/*
 * Checks the reckoning of one oven run, from stored `HH:MM` strings to heat, temperatures, exits
 * and shifts. Most cases turn on midnight: a time earlier than the lighting is moved on by 1440
 * minutes, so the start given to `oven` decides how the other times are read. Expected values are
 * written out as the form shows them, with '' for a trolley that stays inside.
 */
import { expect, test } from 'vitest'
import {
  entryTimes,
  exitTimes,
  heatOf,
  outOfOrder,
  planEnd,
  runSummary,
  stageShifts,
  temperatureProblem,
  temperaturesOf,
  temperatureSlots,
} from './oven-run'

/**
 * Times left out stay undefined and count as unknown.
 */
const oven = (ovenStartTime?: string, ovenReadyTime?: string, ovenShutdownTime?: string) => ({
  ovenStartTime,
  ovenReadyTime,
  ovenShutdownTime,
})

test('half hours of the temperature log end with the shutdown', () => {
  const slots = temperatureSlots('06:00', '16:10')
  // 610 minutes make twenty full half hours and a rest of ten, which the last slot is cut to.
  expect([slots.length, slots.at(-1)]).toEqual([21, { from: '16:00', to: '16:10' }])
  expect(temperatureSlots('22:00', '06:00')).toEqual([])
})

test('rows of the log that have no length or overlap, also over midnight', () => {
  // Each span is cut by position, so a trailing space as in '11:00 ' gives an empty end.
  const problem = (...spans: string[]) => {
    const { message, rows } = temperatureProblem(spans.map((span) => ({ from: span.slice(0, 5), to: span.slice(6) })))
    return [message, ...rows]
  }
  // Rows without length are looked for before overlaps, so the message is that of row 2, while the
  // places of the overlapping pair are still added after it.
  expect(problem('08:00 09:00', '08:30 09:30', '10:00 10:00')).toEqual([
    'Đến giờ (10:00) không được trùng Từ giờ (10:00)',
    2,
    0,
    1,
  ])
  expect(problem('08:00 09:00', '07:00 08:01')).toEqual(['Khung 08:00–09:00 chồng lấn với khung 07:00–08:01', 0, 1])
  // The first span ends at 1470 and the second runs from 30 to 60, so they do not meet; the row
  // without an end is skipped.
  expect(problem('23:30 00:30', '00:30 01:00', '11:00 ')).toEqual([''])
})

test('a changed time that lies far behind that of the next trolley is doubtful', () => {
  const trolleys = (changed: number, ...times: [entry: number, exit: number | null][]) =>
    outOfOrder(times.map(([entry, exit], at) => ({ trolleyNo: at + 1, entry, exit, isChanged: changed === at + 1 })))
  expect(trolleys(2, [490, 730], [510, 1290], [530, 770])).toEqual(['Thùng 2 ra lò 21:30, sau thùng 3 (12:50)'])
  expect(trolleys(2, [490, 730], [1110, null], [530, 770])).toEqual(['Thùng 2 vào lò 18:30, sau thùng 3 (08:50)'])
  // Trolley 1 leaves 90 minutes after trolley 2, but neither of them was changed, so the pair is
  // not looked at.
  expect(trolleys(3, [490, 730], [510, 640], [530, 770])).toEqual([])
  // Entering 40 minutes after the next one is within the 60 that are tolerated.
  expect(trolleys(1, [550, 730], [510, null], [530, 770])).toEqual([])
})

test('heat of a trolley: warm-up, shutdown, midnight, and a night in the cold oven', () => {
  const day = oven('06:00', '08:00', '16:00')
  // Each case lists minutes, status and then the badges in the order they are added. An overnight
  // trolley adds two stretches: 20:00 to 22:00 and, after the lighting at 06:00, until 08:00,
  // which makes 120 + 120 = 240.
  const cases: [object, object, unknown][] = [
    [{ timeIn: '07:30', timeOut: '11:30' }, day, [240, 'warmup', 'Chịu nhiệt KĐ']],
    [{ timeIn: '07:30' }, day, [510, 'both', 'Nằm lại lò', 'Chịu nhiệt KĐ']],
    [{ timeIn: '23:00', timeOut: '03:00' }, oven('18:00', '19:00', '05:00'), [240, 'normal']],
    [{ timeOut: '10:00' }, day, [null, 'normal']],
    [{ timeIn: '20:00', timeOut: '08:00', overnight: true }, oven('06:00', '', '22:00'), [240, 'normal', 'Qua đêm']],
    // Still inside: it got nothing since the burners went off.
    [{ timeIn: '20:00', overnight: true }, oven('06:00', '', '22:00'), [120, 'shutdown', 'Nằm lại lò', 'Qua đêm']],
    // Lit again at a time that nobody has entered yet.
    [{ timeIn: '07:40', timeOut: '08:00', overnight: true }, oven('', '', '11:00'), [null, 'normal']],
    // In the next day's sheet, whose burners go off earlier than those of the day before.
    [
      { timeIn: '20:00', timeOut: '08:00', overnight: true },
      { ...oven('06:00', '', '16:00'), shutdownBefore: '22:00' },
      [240, 'normal', 'Qua đêm'],
    ],
  ]
  for (const [trolley, run, expected] of cases) {
    const { minutes, status, badges } = heatOf(trolley, run)
    expect([minutes, status, ...badges]).toEqual(expected)
  }
})

test('burner temperatures that a trolley saw, past midnight too', () => {
  const log = [
    { from: '23:30', to: '00:30', burner1: 118, burner2: null },
    { from: '00:30', to: '01:00', burner1: 123, burner2: 110 },
    { from: '01:00', to: '01:30', burner1: 140 },
  ]
  const trolley = { timeIn: '23:45', timeOut: '01:00' }
  const run = oven('18:00')
  // The trolley is inside from 1425 to 1500. The second row moves to 1470–1500 and counts; the
  // third begins at 1500, just as the trolley leaves, so its 140 is ignored.
  expect(temperaturesOf(trolley, run, log, 120)).toEqual({
    count: 2,
    b1: { min: 118, max: 123 },
    b2: { min: 110, max: 110 },
    overheated: true,
  })
  expect(temperaturesOf(trolley, run, log, 125).overheated).toBe(false)
  // With neither an exit nor a shutdown the stay has no end, so no row can be matched.
  expect(temperaturesOf({ timeIn: '23:45' }, run, log, 125).count).toBe(0)
})

test('entries follow at the interval; confirmed trolleys and those of the day before keep their time', () => {
  const rows = [
    { timeIn: '20:00', overnight: true },
    {},
    { timeIn: '23:40' },
    { timeIn: '05:00', exitConfirmed: true },
    { timeIn: '07:00' },
    { timeIn: '07:10', exitedByShift: 'SX-1' },
  ]
  // The entry at 23:40 is the base, as the one before it is overnight. The confirmed row keeps its
  // time but still takes up an interval: 1420 + 2 × 10 = 1440, shown as 00:00. The empty row
  // before the base gets nothing.
  expect([...entryTimes(rows, 10)]).toEqual([[4, '00:00']])
  // Each entry is reckoned from the base and rounded only when shown, so 4.5 minutes gives 06:05
  // and then 06:09, without the rounding adding up.
  expect([...entryTimes([{ timeIn: '06:00' }, {}, {}], 4.5)]).toEqual([
    [1, '06:05'],
    [2, '06:09'],
  ])
  expect(entryTimes(rows, 0).size).toBe(0)
})

test('exits: as many intervals as the oven holds trolleys, none after the last moment', () => {
  const plan = { interval: 10, trolleys: 24 }
  const rows = [
    { timeIn: '07:00' }, // during the warm-up, yet on the same day
    { timeIn: '12:00' },
    { timeIn: '12:30' },
    { timeIn: '20:00', timeOut: '07:10', overnight: true },
    { timeIn: '08:00', timeOut: '09:00', exitConfirmed: true },
  ]
  // The stay is 24 × 10 = 240 minutes. An exit exactly at the shutdown is allowed, so 12:00 gives
  // 16:00, while 12:30 would give 16:30 and stays.
  const day = exitTimes(rows, { ...plan, ...oven('06:00', '08:00', '16:00') })
  expect([...day.times]).toEqual([
    [0, '11:00'],
    [1, '16:00'],
    [2, ''],
  ])
  expect([day.stay, day.latest]).toEqual([1, '16:00'])

  // The shutdown at 540 lies before the latest entry (1760) and before the first possible exit
  // (480 + 480 = 960), so it moves to 1980. The exit at 1950 fits, the one at 2240 does not.
  const threeShifts = exitTimes([{ timeIn: '08:00' }, { timeIn: '00:30' }, { timeIn: '05:20' }], {
    interval: 20,
    trolleys: 24,
    ...oven('07:00', '08:00', '09:00'), // of the next morning
  })
  expect([...threeShifts.times.values()]).toEqual(['16:00', '08:30', ''])

  // Without a shutdown the day ends with its last shift: that is the night shift, not the one that ends at 22:00.
  const shifts = ['06:00 14:00', '14:00 22:00', '22:00 06:00'].map((times) => {
    return { code: '', name: '', startTime: times.slice(0, 5), endTime: times.slice(6) }
  })
  const night = exitTimes([{ timeIn: '19:00' }, { timeIn: '02:30' }], {
    ...plan,
    ...oven('06:00'),
    planEnd: planEnd(shifts),
  })
  // 19:00 plus four hours is already past 22:00, so an end at that hour would have left both exits
  // empty.
  expect([...night.times.values()]).toEqual(['23:00', ''])
  expect(planEnd([...shifts, { code: '', name: '', startTime: '06:00', openEnded: true }])).toBeNull()
})

test('warm-up, the run after the last trolley, and the shifts of the stage count from the lighting', () => {
  const rows = [
    { timeIn: '23:00', timeOut: '01:10', shiftIn: { code: 'SX-3' }, shiftOut: { code: 'SX-1' } },
    { timeIn: '19:30', timeOut: '23:30', shiftIn: { code: 'SX-2' }, shiftOut: { code: 'SX-3' } },
  ]
  // The last exit is 01:10 at minute 1510, the shutdown minute 1560.
  expect(runSummary(rows, oven('18:00', '19:15', '02:00'))).toEqual({ warmUp: 75, afterLast: 50 })
  expect(stageShifts(rows, '18:00')).toEqual({ in: 'SX-2', out: 'SX-1' })
  // Without the lighting nothing is moved past midnight, so 23:30 counts as later than 01:10.
  expect(stageShifts(rows, '')).toEqual({ in: 'SX-2', out: 'SX-3' })
  // Lit at six, and still drying at ten past six the next morning.
  const long = [
    { timeIn: '01:45', timeOut: '05:45', shiftOut: { code: 'SX-3' } },
    { timeIn: '02:00', timeOut: '06:10', shiftOut: { code: 'SX-1' } },
  ]
  // 06:10 is not before the lighting, but it is before its own entry at 1560, so it moves on to
  // 1810.
  expect(stageShifts(long, '06:00').out).toBe('SX-1')
  // The shutdown stays at 390, and 390 − 1810 is negative, so a day is added: 20.
  expect(runSummary(long, oven('06:00', '07:00', '06:30')).afterLast).toBe(20)
})
