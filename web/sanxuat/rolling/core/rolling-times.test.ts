/*
 * Checks the two rules for typed starts: a trough ends when the next later one begins, and two
 * troughs on a line must not overlap. Minutes come from the real minuteOnSheet with a one-shift
 * window, so times after midnight sort after the evening.
 */
import { expect, test } from 'vitest'
import { minuteOnSheet } from './rolling-order'
import { firstOverlap, type Rolling, rollingEnds } from './rolling-times'

/** Minutes on the sheet of a shift that begins at this time. */
const clock = (startTime: string) =>
  minuteOnSheet({ shift: 'S', shiftStartDate: '2026-03-05' }, [{ code: 'S', startTime } as never])
const rolling = (label: string, start: string, end: string | null, shift = '06:00'): Rolling => ({
  label,
  start,
  end,
  from: clock(shift)(start)!,
})

// Ends need a strictly later start, so both troughs at 06:00 end at 07:00. `7:5` is no whole time:
// it gets no end and ends no other.
test.each([
  ['by day', '06:00', ['06:00', '06:40', '07:25'], ['06:40', '07:25', null]],
  ['across midnight', '22:00', ['22:00', '23:00', '00:30'], ['23:00', '00:30', null]],
  ['two at once, one without a time, one half typed', '06:00', ['06:00', '', '06:00', '7:5', '07:00'], ['07:00', null, '07:00', null, null]], // prettier-ignore
])('a trough ends with the next one: %s', (_name, shift, starts, ends) => {
  expect(rollingEnds(starts, clock(shift))).toEqual(ends)
})

// In the last case 00:30 to 22:00 would last 1290 minutes. More than half a day counts as no end,
// so 02:00 does not overlap.
test.each([
  ['two at once', [rolling('3', '06:00', '07:00'), rolling('4', '06:00', '07:00'), rolling('5', '07:00', null)], '3 4'],
  ['two at once, with nothing after them', [rolling('3', '06:00', null), rolling('4', '06:00', null)], undefined],
  ['within another sheet', [rolling('7', '08:30', null), rolling('M12', '08:00', '08:45')], 'M12 7'],
  ['right after it', [rolling('7', '08:45', null), rolling('M12', '08:00', '08:45')], undefined],
  ['an old sheet whose night was sorted by the clock', [rolling('1', '00:30', '22:00', '22:00'), rolling('2', '02:00', null, '22:00')], undefined], // prettier-ignore
])('a line rolls one trough at a time: %s', (_name, rollings, found) => {
  expect(
    firstOverlap(rollings)
      ?.map(({ label }) => label)
      .join(' '),
  ).toBe(found)
})
