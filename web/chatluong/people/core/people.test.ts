/*
 * Pins the day arithmetic of supervision, the alerts built on it, and the choice of the
 * laboratory's people by department. Each check passes its own moment, so the results do not
 * depend on the clock.
 */
import { expect, test } from 'vitest'
import { getSupervisionStatus, laboratoryPeople, supervisionAlerts } from './people'

/**
 * Nine in the morning at +07:00 puts each moment inside a day, so the rounding shows: elapsed days
 * are rounded down, remaining days up.
 */
const at = (day: string) => Date.parse(`${day}T09:00+07:00`)

// Training lasts until 60 days have passed, even past an earlier end: on 2026-03-31 it is day 59,
// so the phase is still training though the end was 31 days ago.
test.each([
  ['2026-01-31', undefined, '2026-01-31', 'training', 0, 365, '2027-01-31'],
  ['2026-01-31', undefined, '2026-04-01', 'supervised', 60, 305, '2027-01-31'],
  ['2026-01-31', undefined, '2027-01-30', 'supervised', 364, 1, '2027-01-31'],
  ['2026-01-31', undefined, '2027-01-31', 'official', 365, 0, '2027-01-31'],
  ['2026-01-31', '2026-02-28', '2026-03-31', 'training', 59, -31, '2026-02-28'],
  ['2026-01-31', '2026-02-28', '2026-04-01', 'official', 60, -32, '2026-02-28'],
  ['', undefined, '2026-04-01', 'none', null, null, ''],
])(
  'supervised from %s until %s: on %s %s',
  (supervisedFrom, supervisedUntil, day, phase, elapsed, remaining, until) => {
    // On the last day -0.375 days remain, which `Math.ceil` makes -0, and the matcher tells -0
    // from 0.
    expect(getSupervisionStatus({ supervisedFrom, supervisedUntil }, at(day))).toMatchObject({
      phase,
      daysElapsed: elapsed,
      daysRemaining: remaining === 0 ? -0 : remaining,
      until,
    })
  },
)

test('a new colleague is announced before the supervision ends, and while no accuracy test has passed', () => {
  const row = { ngay: '', chiTieu: 'CB', maMau: '', ketQua: '', nguoiKiemTra: '' }
  const one = { supervisedFrom: '2026-01-31', status: 'active' as const, accuracyTestRecords: [{ ...row, dat: false }] }
  const alerts = (more: object, day: string) => {
    const { ending, unproven } = supervisionAlerts([{ ...one, ...more }], at(day))
    return [ending.length, unproven.length]
  }
  // With the end at 2027-01-31, 31 days remain here and 30 on the next day, the first that is
  // announced.
  expect(alerts({}, '2026-12-31')).toEqual([0, 1])
  expect(alerts({}, '2027-01-01')).toEqual([1, 1])
  expect(alerts({ status: 'draft' }, '2026-05-01')).toEqual([0, 0])
  expect(alerts({ accuracyTestRecords: [{ ...row, dat: true }] }, '2027-01-31')).toEqual([0, 0])
  expect(alerts({ supervisedFrom: '' }, '2027-01-01')).toEqual([0, 0])
})

test('the laboratory’s people are known by their department, also where only some records name it', () => {
  const people = [
    { id: 'a', department: 'x7', departmentName: 'Phòng Quản lý Chất lượng' },
    { id: 'b', department: 'x7' },
    { id: 'c', department: 'x8', departmentName: 'Phòng Kế toán' },
    { id: 'd' },
  ]
  // Record b has no department name; it is found through the code x7 that it shares with a.
  expect(laboratoryPeople(people).map(({ id }) => id)).toEqual(['a', 'b'])
  // Neither c nor d points to the laboratory, so the whole list comes back instead of an empty
  // one.
  expect(laboratoryPeople(people.slice(2))).toHaveLength(2)
})
