import { expect, test } from 'vitest'
import type { ShiftEntry } from '#records/shift-schedules'
import { absoluteMinutes } from '#utils/dates'
import { lastShift, momentOf, onOrAfter } from './moments'

const plan = (...shifts: string[]) =>
  shifts.map((shift): ShiftEntry => {
    const [code = '', startTime = '', endTime] = shift.split(' ')
    return { code, name: code, startTime, ...(endTime ? { endTime } : { openEnded: true }) }
  })
const three = plan('1 06:00 14:00', '2 14:00 22:00', '3 22:00 06:00')
const two = plan('1 06:00 18:00', '2 18:00 06:00')
const plans = new Map([
  ['2026-12-29', two],
  ['2026-12-30', three],
  ['2026-12-31', plan('1 05:50 14:00', '2 14:00', '3 22:00 06:00')],
  ['2027-01-02', plan('2 14:00')],
])

test.each([
  // typed, not before → day of the moment, shift, day whose plan has it, production day
  ['01:20', '2026-12-29 18:00', '30 2 29 30'], // the next day has another plan
  ['05:59', '2026-12-29 23:00', '30 2 29 30'],
  ['06:00', '2026-12-29 23:00', '30 1 30 30'],
  ['22:00', '2026-12-30 05:00', '30 3 30 31'],
  ['05:55', '2026-12-30 22:00', '31 1 31 31'], // a new crew has begun before the night has ended
  ['23:00', '2026-12-31 06:00', '31 3 31 01'], // the latex was used up when the night shift began
  ['07:00', '2026-12-31 22:00', '01 2 31 01'], // nobody followed
  ['14:00', '2026-12-31 22:00', '01   '],
  ['03:00', '2027-01-02 14:00', '03 2 02 03'],
])('%s after %s', (time, since, expected) => {
  const [day = '', clock = ''] = since.split(' ')
  const minute = onOrAfter(absoluteMinutes('1970-01-01', time)!, absoluteMinutes(day, clock)!)
  const found = momentOf(minute, plans)
  const dayOf = new Date(minute * 60_000).toISOString().slice(8, 10)
  const told = [dayOf, found?.shift.code, found?.planned.slice(8), found?.day.slice(8)]
  expect(told.join(' ')).toBe(expected)
})

test('the shift that closes a day ends last, and not latest by the clock', () => {
  const last = (...shifts: string[]) => lastShift(plan(...shifts))?.code
  expect([lastShift(two)?.code, lastShift(three)?.code, lastShift([])]).toEqual(['2', '3', undefined])
  expect([last('1 06:00 14:00', '2 14:00 22:00'), last('2 14:00', '3 22:00 06:00')]).toEqual(['2', '2'])
})
