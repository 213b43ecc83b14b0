/*
 * Checks how the sheets of the lines turn into drying trolleys per tank, and which shift presses
 * what a trolley brings. Two small builders make sheets and trolleys, and trolleysByTank sorts the
 * trolleys by the batch of their troughs. The overnight test carries a trolley to a second sheet,
 * records its exit on one of the two, and expects a single exit in the tank, the drying table and
 * the oven run. The last test needs nothing but shift plans.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import { expectedTrolleys, homeLine, trolleysByTank } from './tank-trolleys'
import type { ProcessingLine } from '#records/factories'
import { tableTrolleys } from '#sanxuat/drying/core/drying-days'
import { ovenRuns } from '#sanxuat/drying/core/oven-tunnel'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { carriedOver } from '#sanxuat/shifts/core/handover'
import { pressingShift } from '#sanxuat/drying/core/trolley-shift'

/**
 * Id 'a' gets batch h1, any other id h2. Each trough is given two filled trolleys, so troughs 1
 * and 2 make 2 + 2 = 4 expected ones.
 */
const sheet = (id: string, productionLine: string, muongs: number[], trolleyDrying: DryingTrolley[]): LineRecord => ({
  id,
  factory: 'A1',
  productionLine,
  date: '2026-03-03',
  taodongDate: '2026-03-02',
  linkedBatches: [{ batchId: id === 'a' ? 'h1' : 'h2', batchNo: '', muongs }],
  stageData: {
    taohat: { params: { muongThung: muongs.map((muong) => ({ muong, soThung: 2 })) } },
    say: { ovenStartTime: '18:00', trolleyDrying },
  },
})
const trolley = (
  trolleyNo: number,
  trough: number,
  timeIn: string,
  timeOut = '',
  more: Partial<DryingTrolley> = {},
) => ({
  trolleyNo,
  muongNos: [trough],
  timeIn,
  timeOut,
  ...more,
})

test('trolleys belong to the tank of their troughs, also when another line dries them or two tanks share one', () => {
  // Trolley 3 has no times and drops out. Trolley 1 of MN2 carries troughs 2 and 3: trough 2 is
  // not on its own sheet and is found through the shared taodongDate, so the trolley counts in
  // both tanks.
  const tanks = trolleysByTank([
    sheet('a', 'MN1', [1, 2], [trolley(1, 1, '19:00', '22:30'), trolley(2, 2, '22:00', '02:10'), trolley(3, 2, '')]),
    sheet(
      'b',
      'MN2',
      [3],
      [
        trolley(1, 3, '20:00', '', { dateIn: '2026-03-03', muongNos: [2, 3] }),
        trolley(9, 1, '21:00', '23:00', { transferred: true, fromRecordId: 'a', fromDCLine: 'MN1' }),
      ],
    ),
  ])
  const { h1, h2 } = tanks
  expect(Object.values(h1!.thungs).map(({ dc, trolleyNo, muongs }) => [dc, trolleyNo, muongs])).toEqual([
    ['MN1', 1, [1]],
    ['MN1', 2, [2]],
    ['MN2', 1, [2]],
    ['MN2', 9, [1]],
  ])
  // Its exit at 02:10 is earlier than the lighting at 18:00, so the run counts from the day before
  // the exit: 2026-03-03, day 20515 since 1970-01-01.
  expect(h1!.thungs['a|2']).toMatchObject({ dateIn: '2026-03-03', dateOut: '2026-03-04', anchorDN: 20515 })
  expect(h1!.thungs['b|9']).toMatchObject({ fromDC: 'MN1', sheetDay: '2026-03-03' })
  // Both lines dried two trolleys of h1; MN1 wins because it reached two first.
  expect([expectedTrolleys(h1!), homeLine(h1!), homeLine(h2!)]).toEqual([4, 'MN1', 'MN2'])
  expect(h2!.thungs['b|1']).toMatchObject({ muongs: [3], raLo: false })
})

test.each(['the old sheet', 'the new one'])('a trolley that stays over night leaves the oven once, on %s', (place) => {
  const oven = { id: 'LO1', line: 'MN1', name: 'Lò 1', capacity: 24 }
  const into = trolley(2, 2, '21:00', '', { dateIn: '2026-03-03' })
  const old = sheet('a', 'MN1', [1, 2], [into])
  const next: LineRecord = {
    ...old,
    ...carriedOver(old, [2], { date: '2026-03-04', shift: '1', recordCode: '' }),
    id: 'n',
  }
  const [on] = dryingTrolleys(place === 'the old sheet' ? old : next)
  // The exit is written into the trolley that dryingTrolleys returned; the checks below find it
  // only if that object still belongs to its sheet.
  Object.assign(on!, { timeOut: '00:40', dateOut: '2026-03-04', ngaySanXuat: '2026-03-04' })
  // The result must not hang on which of the two sheets is read first.
  for (const sheets of [
    [old, next],
    [next, old],
  ]) {
    expect(Object.values(trolleysByTank(sheets).h1!.thungs)).toMatchObject([{ trolleyNo: 2, raLo: true }])
    expect(tableTrolleys(sheets, 'MN1', '2026-03-04')).toMatchObject([{ stored: { timeOut: '00:40' } }])
    const lines = [{ id: 'MN1', name: '', lineGroup: 'muNuoc', ovenId: 'LO1' }] as unknown as ProcessingLine[]
    expect(ovenRuns('2026-03-04', sheets, { ovens: [oven], lines })[0]!.trolleys).toMatchObject([{ timeOut: '00:40' }])
  }
})

test('bales belong to the shift that runs when the trolley leaves, on the day on which that shift ends', () => {
  const shift = (code: string, startTime: string, endTime?: string): ShiftEntry => ({
    code,
    name: code,
    startTime,
    endTime,
  })
  const day = [shift('1', '06:00', '14:00'), shift('2', '14:00', '22:00'), shift('3', '22:00', '06:00')]
  const plans = new Map([
    ['2026-03-03', day],
    ['2026-03-04', day],
    ['2026-03-05', day.slice(0, 2)],
    ['2026-03-07', [{ ...shift('2', '14:00'), openEnded: true, crew: 'B' }]],
  ])
  const at = (date: string, time: string) => {
    const [hours, minutes] = time.split(':').map(Number)
    const { code, endDay } = pressingShift(Date.parse(date) / 60_000 + hours! * 60 + minutes!, plans)
    return `${endDay}|${code}`
  }
  expect(at('2026-03-03', '23:30')).toBe('2026-03-04|3')
  expect(at('2026-03-04', '05:10')).toBe('2026-03-04|3') // the day's first shift rolls already, but does not press
  // A shift owns its first minute: 06:00 is already shift 1, no longer shift 3.
  expect(at('2026-03-04', '06:00')).toBe('2026-03-04|1')
  expect(at('2026-03-05', '22:40')).toBe('2026-03-05|2') // nobody follows
  expect(at('2026-03-08', '03:00')).toBe('2026-03-08|2')
  expect(at('2026-03-10', '03:00')).toBe('2026-03-10|')
})
