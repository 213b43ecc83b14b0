/*
 * Checks at which minute one shift gives way to the next, with small plans and clock times as
 * input. Plans go through `shiftAt` and `scheduleEnd`, windows counted in absolute minutes through
 * `windowAt`, and a fixed instant through `isShiftOver`, so no result depends on when the tests
 * run.
 */
import { expect, test } from 'vitest'
import type { ShiftEntry } from '#records/shift-schedules'
import { isShiftOver, scheduleEnd, shiftAt, windowAt } from './shifts'

const shift = (code: string, startTime: string, endTime?: string): ShiftEntry => ({
  code,
  name: `Ca ${code}`,
  startTime,
  ...(endTime ? { endTime } : { openEnded: true }),
})
const threeShifts = [shift('1', '06:00', '14:00'), shift('2', '14:00', '22:00'), shift('3', '22:00', '06:00')]
const untilUsedUp = [shift('1', '06:00', '14:00'), shift('2', '14:00')]

// An open-ended shift lasts until the earliest start, so 05:59 is still shift 2 and 06:00 is shift
// 1. Equal start and end cover the whole day; a shift without a start is skipped.
test.each([
  [threeShifts, { '05:59': '3', '06:00': '1', '14:00': '2', '22:00': '3', x: undefined }, 22 * 60],
  [untilUsedUp, { '01:30': '2', '05:59': '2', '06:00': '1' }, null],
  [[shift('1', '06:00')], { '05:59': '1', '06:00': '1' }, null],
  [[shift('1', '06:00', '06:00')], { '05:59': '1', '06:00': '1' }, 360],
  [[shift('1', '06:00', '14:00'), shift('?', '')], { '15:00': undefined }, null],
])('the shift of a time, and the end of the plan: %#', (plan, times, end) => {
  for (const [time, code] of Object.entries(times)) expect([time, shiftAt(time, plan)?.code]).toEqual([time, code])
  expect(scheduleEnd(plan)).toBe(end)
})

test('a time belongs to the last window that has opened since the first one', () => {
  const windows = [
    { code: '1', absStart: 300 },
    { code: '2', absStart: 840 },
    { code: '3', absStart: 1320 },
  ]
  // 04:00 is minute 240, before the first window at 300, so it moves on a day to 1680, past 1320:
  // shift 3.
  const times = { '05:30': '1', '04:00': '3', '13:59': '1', '14:00': '2', '14': '', '': '' }
  for (const [time, code] of Object.entries(times)) expect([time, windowAt(windows, time)]).toEqual([time, code])
  // Shifts of the day after coagulation.
  const nextDay = windows.map(({ code, absStart }) => ({ code, absStart: absStart + 1440 }))
  // 04:50 is minute 290 and needs two days to pass 1740: 3170 lies after 2760.
  expect([windowAt(nextDay, '05:10'), windowAt(nextDay, '04:50')]).toEqual(['1', '3'])
})

test('a shift is over by the clock of Vietnam', () => {
  const now = new Date('2026-03-09T18:30:00Z') // 01:30 on the 10th
  const ends = (day: string, end: string) => isShiftOver(day, { start: '14:00', end }, now)
  // The day decides first: the 11th is not over although 01:00 has passed on the clock.
  expect([ends('2026-03-09', 'hết mủ'), ends('2026-03-10', 'hết mủ'), ends('2026-03-11', '01:00')]).toEqual([
    true,
    false,
    false,
  ])
  expect([ends('2026-03-10', '01:30'), ends('2026-03-10', '01:31'), ends('2026-03-10', '')]).toEqual([
    true,
    false,
    false,
  ])
})
