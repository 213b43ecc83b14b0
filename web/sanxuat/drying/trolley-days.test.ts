/*
 * Checks which production day and shift a trolley gets from the time it leaves the oven, and how
 * these are stamped into a sheet. The shift plans come from a spy that reads the shared `plans`,
 * so each test fills that before it calls. A day set to null there stands for a plan that cannot
 * be read, a day left out for one without shifts.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { DryingTrolley } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import * as shiftPlans from '#sanxuat/shifts/shift-plans'
import { productionDayOfExit, stampProductionDays } from './trolley-days'

const entry = (code: string, startTime: string, endTime?: string): ShiftEntry => ({
  code,
  name: code,
  startTime,
  endTime,
})
/**
 * The third shift ends before it starts, so it runs over midnight, and its exits count for the day
 * on which it ends.
 */
const threeShifts = [entry('SX-1', '06:00', '14:00'), entry('SX-2', '14:00', '22:00'), entry('SX-3', '22:00', '06:00')]
let plans: Record<string, ShiftEntry[] | null> = {}

beforeEach(() => {
  vi.spyOn(shiftPlans, 'shiftsOfLine').mockImplementation(async (_, day) => (day in plans ? plans[day]! : []))
})

// An exit at 03:00 (180) lies before the lighting at 20:00 (1200), so it belongs to the next
// calendar day. Without a lighting time it stays on the day itself, where no plan covers it. 14:00
// and 22:00 show that a boundary belongs to the shift that begins.
test.each<[string, number | null, string, string]>([
  ['03:00', 20 * 60, '2026-03-01', 'SX-3'], // lit the evening before, over the end of the month
  ['03:00', null, '2026-02-28', ''],
  ['23:30', 20 * 60, '2026-03-01', 'SX-3'],
  ['14:00', 6 * 60, '2026-02-28', 'SX-2'],
  ['22:00', 6 * 60, '2026-03-01', 'SX-3'],
])('out at %s of an oven lit at minute %s: %s, %s', async (time, ovenStart, date, ca) => {
  plans = { '2026-02-28': threeShifts }
  const [hours, minutes] = time.split(':').map(Number)
  expect(await productionDayOfExit('MN1', '2026-02-28', ovenStart, hours! * 60 + minutes!)).toEqual({ date, ca })
})

test('an open-ended shift counts for the day of the exit, one of a whole day for the next', async () => {
  plans = { '2026-03-10': [entry('A', '14:00')] }
  expect(await productionDayOfExit('MN1', '2026-03-11', null, 60)).toEqual({ date: '2026-03-11', ca: 'A' })
  plans = { '2026-03-10': [entry('A', '06:00', '06:00')] }
  expect(await productionDayOfExit('MN1', '2026-03-10', null, 420)).toEqual({ date: '2026-03-11', ca: 'A' })
})

test('the sheet gets the day that most trolleys share, and a plan that cannot be read changes no day', async () => {
  const sheet = (...exits: string[]) => ({
    ovenStartTime: '12:00',
    trolleyDrying: exits.map((timeOut, at): DryingTrolley => ({ trolleyNo: at + 1, timeOut })),
  })
  plans = { '2026-03-10': threeShifts }
  // Two trolleys fall on each day and the one without an exit is skipped; the test fixes which day
  // wins this tie.
  const full = sheet('13:00', '23:30', '02:00', '13:30', '')
  expect(await stampProductionDays(full, 'MN1', '2026-03-10')).toBe('2026-03-11')
  const stamps = () => full.trolleyDrying.map(({ ngaySanXuat, raLoCa }) => [ngaySanXuat?.slice(8), raLoCa])
  const expected = [
    ['10', 'SX-1'],
    ['11', 'SX-3'],
    ['11', 'SX-3'],
    ['10', 'SX-1'],
    [undefined, undefined],
  ]
  expect(stamps()).toEqual(expected)

  // With no plan to read, the exit at 23:30 alone would suggest the 10th, yet the earlier stamp of
  // the 11th has to survive.
  plans = { '2026-03-10': null, '2026-03-09': null }
  await stampProductionDays(full, 'MN1', '2026-03-10')
  expect(stamps()).toEqual(expected)
  // The day is replaced, but the shift stays, as no new one was found.
  full.trolleyDrying[1]!.ngaySanXuat = '2026-03-01' // cannot belong to this exit
  await stampProductionDays(full, 'MN1', '2026-03-10')
  expect(stamps()[1]).toEqual(['10', 'SX-3'])
})
