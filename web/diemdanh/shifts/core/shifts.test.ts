/*
 * Checks how signs of a guard's way are cut into shifts, and how shifts and location events are
 * summed up for the sheet, the short notice and the statistics. Most tests build a list of signs
 * with `at` and `place`, pass it to `shiftsIn` through `shiftOf`, and compare the times of the
 * resulting row with those of the signs. The same list is often asked for two days in a row, to
 * prove that a shift is counted on one of them only. The later tests start from a finished report
 * or from bare events instead.
 */
import { expect, test } from 'vitest'
import type { ShiftReport } from '#records/guards'
import { shiftSheet } from '#diemdanh/shifts/report-sheet'
import { styledBook } from '#diemdanh/watch/styled-sheet'
import { type LoadedEvent, offenders, processGpsEventsStats } from './event-stats'
import { inShort, shiftsIn, type Sign } from './shifts'

/**
 * The text is day and clock time in December, read at +07:00, so the results do not hang on the
 * zone of the machine.
 */
const at = (text: string, more: Partial<Sign> = {}): Sign => ({ time: Date.parse(`2026-12-${text}:00+07:00`), ...more })
/**
 * Moves only the latitude, so the way between two places is the difference of their metres.
 */
const place = (metres: number) => ({ place: { lat: 11 + metres / 111_195.08, lng: 106 } })
/**
 * Gives the first shift alone; a day with two must call `shiftsIn` itself.
 */
const shiftOf = (day: string, signs: readonly Sign[]) => shiftsIn(day, signs)[0] ?? null

// Out 1000 m and back makes 2000. The sign at 22:02 comes some 16 hours after the last one, which
// begins a new shift with its own way of 500 m. Its sign at 01:00 belongs to the evening before,
// so the third day has none.
test('the night shift belongs to the evening on which it began', () => {
  const night = [
    at('22T22:01', place(0)),
    at('22T23:59', place(1000)),
    at('23T02:00', { event: 'denied', why: 'Tắt vị trí' }),
    at('23T05:58', place(0)),
    at('23T22:02', place(0)),
    at('24T01:00', place(500)),
  ]
  expect(shiftOf('2026-12-22', night)).toMatchObject({
    first: night[0]!.time,
    last: night[3]!.time,
    m: 2000,
    gpsOff: 1,
    lyDo: ['Tắt vị trí'],
  })
  expect(shiftOf('2026-12-23', night)).toMatchObject({ first: night[4]!.time, m: 500, gpsOff: 0 })
  expect(shiftOf('2026-12-24', night)).toBeNull()
})

// Fixes a minute apart that wander by 0, 9 and 18 m stay within their accuracy of 25 m and add
// nothing, while a steady 10 m a minute does add up.
test('a telephone that lies in the guardhouse walks no way', () => {
  const fix = (metres: number) => ({ place: { ...place(metres).place, accuracy: 25 } })
  const begins = at('22T22:00').time
  const metresOf = (metresAt: (minute: number) => number, first = 25) => {
    const signs = Array.from({ length: 200 }, (_, minute) => ({
      time: begins + minute * 60_000,
      ...fix(metresAt(minute)),
    }))
    // Spoils the accuracy of the first fix alone; each sign has a place of its own, so the others
    // keep theirs.
    signs[0]!.place.accuracy = first
    return shiftOf('2026-12-22', signs)!.m
  }
  expect(metresOf((minute) => (minute % 3) * 9)).toBe(0)
  expect(metresOf((minute) => minute * 10)).toBe(1980)
  expect(metresOf((minute) => minute * 10, 3000)).toBe(1980) // under trees the first fix may be a guess
})

// The gap of 1 h 50 min is too short to part two shifts by itself. It is the end at 00:10 that
// does it, being over an hour ago.
test('a shift that was ended is not gone on with', () => {
  const signs = [at('22T23:50', place(0)), at('23T00:10', { event: 'tracking_stopped' }), at('23T02:00', place(0))]
  expect(shiftOf('2026-12-22', signs)!.last).toBe(signs[1]!.time)
  expect(shiftOf('2026-12-23', signs)!.first).toBe(signs[2]!.time)
})

// Both restarts come within minutes of an end. The one at 00:33 lies before 05:00 and goes on with
// the shift; the one at 06:02 lies after it and begins the next.
test('who ends the night shift by mistake and begins it again stands one shift; who stays for the next one two', () => {
  const signs = [
    at('22T22:00', place(0)),
    at('23T00:30', { event: 'tracking_stopped' }),
    at('23T00:33', { event: 'tracking_started' }),
    at('23T03:00', place(500)),
    at('23T06:00', { event: 'tracking_stopped' }),
    at('23T06:02', { event: 'tracking_started' }),
    at('23T14:00', place(0)),
  ]
  expect(shiftOf('2026-12-22', signs)).toMatchObject({ last: signs[4]!.time, m: 500 })
  expect(shiftOf('2026-12-23', signs)!.first).toBe(signs[5]!.time)
})

// Eight hours lie between the two, more than the four within which rows are joined. The notice
// counts different ids, so two rows of one guard make 1.
test('who stands in the morning and again at night has two shifts on that day, and is one guard', () => {
  const [morning, noon, night, dawn] = [at('22T06:00'), at('22T14:00'), at('22T22:00'), at('23T06:00')]
  const signs = [morning, { ...noon, event: 'tracking_stopped' }, night, { ...dawn, event: 'tracking_stopped' }]
  const rows = shiftsIn('2026-12-22', signs)
  expect(rows.map(({ first, last }) => [first, last])).toEqual([
    [morning.time, noon.time],
    [night.time, dawn.time],
  ])
  const guard = { id: 'g', name: 'Gác', dept: '' }
  const both = rows.map((row) => ({ ...guard, ...row }))
  expect(inShort({ date: '2026-12-22', chuaApp: 0, rows: both })).toBe('1 bảo vệ có ca')
})

// Silence from 23:30 to 05:00 exceeds four hours, but 05:00 is only seven hours after the
// beginning, under the 8.5 that a new shift also needs. No place comes between the two refusals,
// so the second adds neither a count nor a reason.
test('an empty battery at night begins no new shift; one refusal that is told twice counts once', () => {
  const signs = [
    at('31T22:00', place(0)),
    at('31T23:00', { event: 'denied', why: 'Tắt vị trí' }),
    at('31T23:03', { event: 'gps_off', why: 'GPS tat hoac bi tu choi' }),
    at('31T23:30', place(0)),
    { time: Date.parse('2027-01-01T05:00:00+07:00'), event: 'service_restarted' },
    { time: Date.parse('2027-01-01T06:00:00+07:00'), ...place(900) },
  ]
  expect(shiftOf('2026-12-31', signs)).toMatchObject({
    last: signs[5]!.time,
    m: 900,
    gpsOff: 1,
    lyDo: ['Tắt vị trí'],
    restart: 1,
  })
  expect(shiftOf('2027-01-01', signs)).toBeNull()
})

// The two minutes at 10:00 are dropped, with their refusal, because a longer shift exists on that
// day. The point at 06:01 is within ten minutes of the end and only moves `last`.
test('a look at the page before the shift, and a point that arrives after its end, begin none', () => {
  const signs = [
    at('22T10:00', place(0)),
    at('22T10:02', { event: 'denied' }),
    at('22T22:00', place(0)),
    at('23T06:00', { event: 'tracking_stopped' }),
    at('23T06:01', place(100)),
  ]
  expect(shiftOf('2026-12-22', signs)).toMatchObject({ first: signs[2]!.time, last: signs[4]!.time, gpsOff: 0 })
  expect(shiftOf('2026-12-23', signs)).toBeNull()
})

/**
 * The zeros and the repeated reason are there on purpose: the tests below check how each is shown.
 */
const report: ShiftReport = {
  date: '2026-12-22',
  chuaApp: 2,
  rows: [
    {
      id: 'g',
      name: 'Gác',
      dept: 'Đội Veloa',
      first: at('22T06:05').time,
      last: 0,
      m: 12_345,
      gpsOff: 3,
      lyDo: ['a', 'b', 'a'],
      lost: 0,
      restart: 1,
      batt: 0,
    },
  ],
}

test('the sheet of a day', async () => {
  const sheet = (await styledBook(...shiftSheet(report, new Date(at('23T06:00').time)))).worksheets[0]!
  // ExcelJS counts cells from 1 and leaves index 0 empty, hence the slice.
  const values = (line: number) => (sheet.getRow(line).values as unknown[]).slice(1)
  expect(sheet.getCell('A1').value).toBe('BÁO CÁO CA TRỰC BẢO VỆ NGÀY 22/12/2026')
  expect(sheet.getCell('A2').value).toBe('Xuất lúc 23/12/2026 06:00 · 2 bảo vệ chưa dùng app ca trực')
  // A `last` of 0 leaves the cell blank, 12,345 m become 12.3, and the reason told twice appears
  // once.
  expect(values(5)).toEqual([1, 'Gác', 'Đội Veloa', '06:05', undefined, 12.3, 3, 'a; b', 0, 1, 0])
  const fills = ['G5', 'I5', 'J5'].map((cell) => sheet.getCell(cell).fill?.type)
  expect(fills).toEqual(['pattern', undefined, undefined])
  expect(inShort(report)).toBe('1 bảo vệ có ca, 3 lần tắt GPS, 1 lần app bị đóng, 2 bảo vệ chưa dùng app ca trực')
})

// Person b has an entry but no refusal, so he counts in the size of the map and is missing among
// the offenders. Person c leads with three refusals on two days.
test('who switched location off, on which days', () => {
  const event = (odoo_id: string, eventType: string, date: string) => ({ odoo_id, eventType, date }) as LoadedEvent
  const stats = processGpsEventsStats([
    event('a', 'denied', '2026-12-03'),
    event('b', 'signal_lost', '2026-12-03'),
    event('c', 'denied', '2026-12-02'),
    event('c', 'enabled', '2026-12-02'),
    event('c', 'denied', '2026-12-02'),
    event('c', 'denied', '2026-12-01'),
  ])
  expect(stats).toMatchObject({ totalDenied: 4, totalEnabled: 1 })
  expect(stats.byEmployee.size).toBe(3)
  expect(offenders(stats).map((one) => [one.denied, one.deniedDates.length])).toEqual([
    [3, 2],
    [1, 1],
  ])
})
