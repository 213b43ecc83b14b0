/*
 * Checks the order of waiting and rolled troughs together with the shift windows that place a
 * typed time. Windows built for one day of coagulation serve both to find the shift behind a time
 * and to turn times on a sheet into absolute minutes. The expected minutes count from midnight of
 * the day of coagulation for windows, but from the epoch for sheets.
 */
import { expect, test } from 'vitest'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { ShiftEntry } from '#records/shift-schedules'
import { minuteOnSheet, rolledAt, troughPool } from './rolling-order'
import { lookBackDays, rollingWindows, shiftColours, spillDays, windowOf } from './rolling-windows'

const shift = (code: string, startTime: string, endTime: string, more?: Partial<ShiftEntry>): ShiftEntry => ({
  code,
  name: code,
  startTime,
  endTime,
  ...more,
})
const coagDate = '2026-03-08'
/**
 * Listed out of order, and with an inactive SX-4, so that both sorting and dropping show.
 */
const next = [
  shift('SX-3', '22:00', '06:00', { coagDate, crew: 'Kíp C' }),
  shift('SX-1', '06:00', '14:00', { coagDate }),
  shift('SX-2', '14:00', '22:00', { coagDate }),
  shift('SX-4', '10:00', '12:00', { coagDate, active: false }),
]

test('the shifts of a day of coagulation, and the one behind a typed time', () => {
  const windows = rollingWindows(coagDate, { own: [], next })
  // SX-1 starts at 1440 + 360 - 60 = 1740: a day on, at 06:00, less the early hour.
  expect(windows.map(({ code, absStart }) => [code, absStart])).toEqual([
    ['SX-1', 1740], // may begin an hour early
    ['SX-2', 2280],
    ['SX-3', 2760],
  ])
  const times = { '05:10': 'SX-1', '04:50': 'SX-3', '13:59': 'SX-1', '14:00': 'SX-2', '23:30': 'SX-3', '07': undefined }
  for (const [time, code] of Object.entries(times)) expect([time, windowOf(windows, time)?.code]).toEqual([time, code])
  // The start date is the day on which the shift begins, although 01:00 itself falls on the 10th.
  expect(windowOf(windows, '01:00')).toMatchObject({ crew: 'Kíp C', startDate: '2026-03-09' })
  // The last hour of the night: whose it is tells who enters it.
  const byNight = ['05:30', '06:00', '14:00'].map((time) => windowOf(windows, time, [undefined, 'SX-3'])?.code)
  // At 05:30 the plan still has SX-3, which wins when it is among the given shifts; otherwise the
  // early start gives the hour to SX-1.
  expect([...byNight, windowOf(windows, '05:30', ['SX-1'])?.code]).toEqual(['SX-3', 'SX-1', 'SX-2', 'SX-1'])

  // Shifts for another batch are never taken; those from before shifts named one belong to the day on which they begin.
  const others = rollingWindows(coagDate, {
    own: [shift('SX-3', '22:00', '06:00'), shift('SX-2', '14:00', '22:00', { coagDate: '2026-03-07' })],
    next: [shift('SX-1', '06:00', '14:00', { coagDate: '2026-03-09' }), shift('SX-2', '14:00', '22:00')],
  })
  expect(others.map(({ code, absStart }) => [code, absStart])).toEqual([['SX-3', 1320]])
  expect(windowOf([], '06:00')).toBeUndefined()
})

test('colours go round after the fourth shift; older days fit one query', () => {
  const same = (...codes: string[]) => new Set(codes.map((code) => shiftColours(code).color)).size === 1
  // SX-5 wraps round to the first colour, (5 - 1) % 4 = 0, and a code without a number counts as
  // 1.
  expect([same('SX-1', 'SX-5', 'Ca ngày'), same('SX-1', 'SX-2')]).toEqual([true, false])
  const days = spillDays('2026-03-09')
  expect(days.slice(1)).toEqual(lookBackDays('2026-03-09'))
  expect([days[0], days[1], days.length <= 10]).toEqual(['2026-03-08', '2026-03-07', true])
})

test('waiting troughs: the batch that is expected first, then those of a batch by time', () => {
  const batch = (id: string, paramTGCanDuKien: string, ...troughs: number[]) =>
    ({
      id,
      status: 'taodong_done',
      date: coagDate,
      techParams: { paramTGCanDuKien, channels: troughs.map((muong) => ({ muong })) },
    }) as unknown as ProductionBatch
  const batches = [batch('a', '', 9), batch('b', '01:30', 5, 3), batch('c', '22:00', 1, 2), batch('d', '01:30', 4)]
  // 22:00 comes before 01:30, which lies on the next day, and batch a without a time goes last.
  // Batches b and d tie and fall back to their ids. Within b, 5 stays before 3 because the order
  // of coagulation counts before the trough number.
  expect(troughPool(batches, coagDate).map(({ muong }) => muong)).toEqual([1, 2, 5, 3, 4, 9])
})

test('times on a sheet, across midnight', () => {
  const sheet = (more: Partial<LineRecord>, ...times: string[]): LineRecord => ({
    id: times.join(),
    factory: 'A1',
    taodongDate: coagDate,
    stageData: { canmu: { params: { canmuChannels: times.map((tgBatDau, at) => ({ muong: at + 1, tgBatDau })) } } },
    ...more,
  })
  // Absolute minute at which the day after coagulation begins.
  const midnight = (Date.parse('2026-03-09') / 86_400_000) * 1440
  const windows = rollingWindows(coagDate, { own: [], next })
  const first = minuteOnSheet(sheet({ shift: 'SX-1' }), windows)
  // 04:40 lies 80 minutes before the shift and stays on its first day; 04:20 lies 100 before,
  // beyond the limit of 90, and moves a day on.
  expect(['04:40', '04:20', '06:00', ''].map(first)).toEqual([
    midnight + 280,
    midnight + 1440 + 260,
    midnight + 360,
    null,
  ])

  // Without a plan, times that lie half a day apart tell a night.
  const night = minuteOnSheet(sheet({}, '22:10', '01:30'), [])
  const day = minuteOnSheet(sheet({}, '08:00', '15:00'), [])
  expect([night('01:30'), night('22:10'), day('08:00')]).toEqual([midnight + 1530, midnight + 1330, midnight + 480])

  // Troughs are numbered from 1 on each sheet, so all three claim trough 1. The earliest live time
  // wins: 22:10 for trough 1, and 23:10 for trough 2 over 01:30 of the next day. The deleted
  // sheet's 06:00 would be earlier still, but is skipped.
  const sheets = [sheet({}, '22:10', '01:30'), sheet({}, '23:00', '23:10'), sheet({ deletedAt: 1 }, '06:00')]
  expect(Object.fromEntries(rolledAt(sheets, () => []))).toEqual({ 1: midnight + 1330, 2: midnight + 1390 })
})
