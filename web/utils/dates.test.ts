import { expect, test } from 'vitest'
import * as dates from './dates'

test('the day is Vietnam’s, on every device', () => {
  expect(dates.today(new Date('2026-01-30T16:59:59Z'))).toBe('2026-01-30')
  expect(dates.today(new Date('2026-01-30T17:00:00Z'))).toBe('2026-01-31')
  expect(dates.timeNow(new Date('2026-01-30T17:05:00Z'))).toBe('00:05')
})

test('over New Year a page goes on with the new day, but stays on one that somebody chose', () => {
  let now = '2026-12-31'
  const follow = dates.followCurrent(() => now)
  expect(follow('2026-12-31')).toBe('2026-12-31')
  now = '2027-01-01'
  expect(follow('2026-12-30')).toBe('2026-12-30')
  expect(follow('2026-12-31')).toBe('2026-12-31') // chosen today
  expect(follow(now)).toBe(now)
  now = '2027-01-02'
  expect(follow('2027-01-01')).toBe(now)
})

test.each([
  ['2026-02-14', '14/02/2026 00:00'],
  ['2026-02-14 06:05', '14/02/2026 06:05'],
  ['2026-02-14T06:05', '14/02/2026 06:05'],
  ['2026-02-13T23:05:00.000Z', '14/02/2026 06:05'],
  ['14/2/2026', '14/02/2026 00:00'],
  ['14.02.26', '14/02/2026 00:00'],
  ['2026.2.14', '14/02/2026 00:00'],
  ['06:05:09 14/2/2026', '14/02/2026 06:05'],
  [new Date('2026-02-13T23:05:00Z'), '14/02/2026 06:05'],
  [{ toDate: () => new Date('2026-02-13T23:05:00Z') }, '14/02/2026 06:05'],
  [{ seconds: Date.parse('2026-02-13T23:05:00Z') / 1000, nanoseconds: 0 }, '14/02/2026 06:05'],
  [Date.parse('2026-02-13T23:05:00Z'), '14/02/2026 06:05'],
  [46067, '14/02/2026 00:00'],
  [46067.25347222222, '14/02/2026 06:05'],
  ['31/02/2026', ''],
  ['2026-13-01', ''],
  ['46067', ''],
  ['chưa rõ', ''],
  ['', ''],
  [null, ''],
  [new Date(NaN), ''],
  [8.64e15, ''], // the last instant of all: Vietnam's clock has none
  [new Date('9999-12-31T23:00:00Z'), ''],
])('%s reads as "%s"', (stored, shown) => {
  expect(dates.showDayTime(stored)).toBe(shown)
  expect(dates.dayOf(stored)).toBe(shown && '2026-02-14')
})

test('a month alone is shown as it stands', () => {
  expect([dates.showDay('2026-09'), dates.showDay('2026-09-21')]).toEqual(['2026-09', '21/09/2026'])
})

test('days and months move by the calendar', () => {
  expect(dates.addDays('2026-02-28', 1)).toBe('2026-03-01')
  expect(dates.addDays('2026-01-01', -1)).toBe('2025-12-31')
  expect(dates.addDays('chưa rõ', 1)).toBe('')
  expect(dates.addMonths('2026-01-31', 1)).toBe('2026-02-28')
  expect(dates.addMonths('2024-03-31', -1)).toBe('2024-02-29')
  expect(dates.addMonths('2026-01', -13)).toBe('2024-12')
  expect(dates.monthRange('2028-02')).toEqual({ from: '2028-02-01', to: '2028-02-29' })
  expect(dates.daysFrom('2026-02-27', '2026-03-01')).toHaveLength(3)
  expect(dates.daysFrom('9999-12-30', '9999-12-31')).toHaveLength(2)
  expect(dates.daysBetween('2026-02-27', '2026-03-01')).toBe(2)
  expect(dates.weekStart('2026-03-01')).toBe('2026-02-23')
  expect([dates.weekday('2026-03-01'), dates.shortWeekday('2026-03-02')]).toEqual(['Chủ nhật', 'T2'])
  expect(dates.showMonth('2026-02')).toBe('Tháng 2/2026')
})

test('times pass midnight by absolute minutes', () => {
  const start = dates.absoluteMinutes('2026-02-28', '22:30')!
  expect(dates.fromAbsoluteMinutes(start + 120)).toEqual({ day: '2026-03-01', time: '00:30' })
  expect(dates.absoluteMinutes('2026-02-28', '24:00')).toBeNull()
  expect(dates.showMinutes(1500)).toBe('01:00')
})

test.each([
  ['', '', ''],
  ['7', '07', '07:00'],
  ['07', '07', '07:00'],
  ['073', '07:3', '07:30'],
  ['0730', '07:30', '07:30'],
  ['730', '07:30', '07:30'],
  ['7:30', '07:30', '07:30'],
  ['7h5', '07:5', '07:50'],
  ['12:', '12:', '12:00'],
  ['2359', '23:59', '23:59'],
  ['25', '2', '02:00'],
  ['0770', '07:07', '07:07'],
])('typed "%s" is shown "%s" and left as "%s"', (typed, masked, complete) => {
  expect(dates.maskTime(typed)).toBe(masked)
  expect(dates.completeTime(typed)).toBe(complete)
})
