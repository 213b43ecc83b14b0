/*
 * Checks on small made-up days how bale counts complete the shifts of a production day and which
 * changes are then stored. The helpers build shifts, counting places and Vietnam times; what
 * closingOfDay returns goes into closingChanges, whose own result serves as the stored state of
 * the next comparison. The moment is passed in wherever the result depends on it.
 */
import { expect, test } from 'vitest'
import type { ShiftEntry } from '#records/shift-schedules'
import { closingChanges, closingOfDay, type CountedPlace, hangingTrolleys, leftByShift } from './bale-days'
import type { TankTrolley } from './tank-trolleys'

const day = '2026-03-04'
const shift = (code: string, startTime: string, endTime?: string): ShiftEntry => ({
  code,
  name: `Ca ${code}`,
  startTime,
  ...(endTime ? { endTime } : { openEnded: true }),
})
const plan = [shift('3', '22:00', '06:00'), shift('1', '06:00', '14:00'), shift('2', '14:00')]
/**
 * Object keys turn into strings, so a 3 written here is found under the shift code '3'.
 */
const place = (name: string, left: Record<string, string[]>, counts = {}, extra: CountedPlace['extra'] = []) => ({
  name,
  counts,
  extra,
  left: new Map(Object.entries(left)),
})
/**
 * The fixed offset keeps the results the same in whatever time zone the tests run.
 */
const at = (time: string, on = day) => new Date(`${on}T${time}:00+07:00`)
const who = { luc: `${day}T15:00:00+07:00`, boi: 'Ca', boiId: 'ca' }

test('a shift is complete when it is over and each place with trolleys has a count', () => {
  const places = [
    place('Hồ H1', { 3: ['r|1'], 1: ['r|2', 'r|3'] }, { [`${day}|3`]: 0, [`${day}|1`]: 20, 1: 99, '2026-03-03|1': 7 }),
    // One trolley holds rubber of both tanks. A line of another grade is a count, too.
    place('Hồ H2', { 1: ['r|3'], 2: ['r|4'] }, {}, [{ key: `${day}|1`, count: 0 }]),
    place('Hồ H3', {}, { [`${day}|X`]: 5 }),
  ]
  // Of the counts of H1 only 0 and 20 are taken, as the key 1 has no day and the last key has
  // another one. Trolley r|3 stands in both tanks and is counted once, so shift 1 has two
  // trolleys.
  const closing = closingOfDay(day, plan, places, 0, at('14:00'))
  expect(closing.shifts).toMatchObject([
    { code: '3', trolleys: 1, bales: 0, complete: true },
    { code: '1', trolleys: 2, bales: 20, complete: true },
    { code: '2', end: 'hết mủ', lacking: [{ name: 'Hồ H2', trolleys: 1 }], over: false, complete: false },
    { code: 'X', outside: true, bales: 5, complete: false },
  ])
  expect(closing.complete).toBe(false)
  // Only the next day tells that an open-ended shift is over.
  const later = closingOfDay(day, plan, places, 0, at('00:05', '2026-03-05')).shifts
  // Shift 2 is over by now, but H2 still has no count for r|4.
  expect(later.map(({ complete }) => complete)).toEqual([true, true, false, true])

  // No trolley of H1 left in shift 2, so that shift needs no count.
  const all = closingOfDay(day, plan, places.slice(0, 1), 0, at('00:05', '2026-03-05'))
  expect(all.complete).toBe(true)
  expect(closingOfDay(day, plan, places.slice(0, 1), 1, at('00:05', '2026-03-05')).complete).toBe(false)
  // Without any shift a day is not complete, although nothing is lacking.
  expect(closingOfDay(day, [], [], 0, at('00:05', '2026-03-05'))).toEqual({ shifts: [], hanging: 0, complete: false })
})

test('only what changed is stored, with its history', () => {
  // No trolley left in shift 3, so it closes by time alone; shift 1 also needs a count from H1.
  const evaluate = (counts: object, time = '14:00') =>
    closingOfDay(day, plan.slice(0, 2), [place('Hồ H1', { 1: ['r|1'] }, counts)], 0, at(time))
  const first = closingChanges({}, evaluate({ [`${day}|1`]: 8 }), who)!
  expect(first.shifts[1]).toMatchObject({
    closing: { banhDaChot: true, banhChotBoi: 'tự động (Ca)', soBanhLucChot: 8, soThungLucChot: 1 },
    entry: { hanh: 'du', soBanh: 8, soThung: 1 },
  })
  expect(first.day).toMatchObject({ du: true, caCanChot: ['3', '1'], caDaChot: ['3', '1'], thungTreo: 0 })

  // Only the closing state is compared later; the entries belong to the history.
  const stored = {
    shifts: Object.fromEntries(Object.entries(first.shifts).map(([code, { closing }]) => [code, closing])),
    day: first.day,
  }
  // A 9 in place of 8 leaves the shift complete, so nothing is written and the stored 8 stays.
  expect(closingChanges(stored, evaluate({ [`${day}|1`]: 9 }), who)).toBeNull()
  const reopened = closingChanges(stored, evaluate({}), who)!
  expect(Object.keys(reopened.shifts)).toEqual(['1'])
  expect(reopened.shifts[1]).toMatchObject({
    closing: { banhDaChot: false, banhChotLuc: null, soBanhLucChot: null },
    entry: { hanh: 'chua_du', thieu: 'Hồ H1' },
  })
  // The count is there but the shift still runs, so no place is lacking and the fallback text is
  // used.
  expect(closingChanges(stored, evaluate({ [`${day}|1`]: 8 }, '13:00'), who)!.shifts[1]!.entry.thieu).toBe(
    'chưa hết ca',
  )
  // Somebody only looks at a day on which nothing happened.
  expect(closingChanges({}, closingOfDay(day, [], [], 0), who)).toBeNull()
})

test('trolleys without an exit hang after twelve hours', () => {
  const inside = (trolleyNo: number, dateIn: string, timeIn: string) =>
    ({ trolleyNo, dateIn, timeIn, raLo: false }) as TankTrolley
  const thungs = {
    a: inside(1, '2026-03-03', '23:59'),
    b: inside(2, day, '00:00'),
    c: inside(3, '2026-03-02', '08:00'),
    d: { ...inside(4, '2026-03-03', '08:00'), raLo: true },
  }
  // Both tanks hold the same trolley keys, and each key may count only once.
  const tanks = [
    { thungs, muongThung: {} },
    { thungs, muongThung: {} },
  ]
  // At noon a has been inside for 721 minutes and b for exactly 720, which is not yet too long. c
  // went in two days before and d has left.
  expect(hangingTrolleys(tanks, day, at('12:00'))).toBe(1)
  expect(hangingTrolleys(tanks, day, at('12:01'))).toBe(2)
})

test('trolleys of a compartment count for the shift in which they left', () => {
  const trolley = (key: string, abs: number, dateOut = day) => ({ key, dateOut, abs })
  const windows = [
    { code: '3', a: 0, b: 100 },
    { code: '1', a: 100, b: 200 },
  ]
  // A window includes its start and excludes its end: 100 belongs to shift 1 and 200 to none. d
  // would fit shift 1 by its time, but its date is another.
  const trolleys = [trolley('a', 99), trolley('b', 100), trolley('c', 200), trolley('d', 150, '2026-03-05')]
  expect(leftByShift(trolleys, windows, day)).toEqual(
    new Map([
      ['3', ['a']],
      ['1', ['b']],
    ]),
  )
})
