/*
 * Checks that clock times land on one running scale of minutes, where a run past midnight goes
 * beyond 1440 and the day before lies below zero. The run is charted first, and the curves are
 * then taken from its trolleys.
 */
import { expect, test } from 'vitest'
import { ovenChart, overnightCurve, trolleyCurve } from './oven-charts'

const readings = (from: string, to: string, burner1: number | null, burner2: number | null = null) => ({
  from,
  to,
  burner1,
  burner2,
})
const trolley = (trolleyNo: number, timeIn: string, timeOut = '', overnight = false) => ({
  trolleyNo,
  timeIn,
  timeOut,
  overnight,
})
const steps = (list: { mins: number; b1: number | null }[]) => list.map(({ mins, b1 }) => [mins, b1])

test('a trolley has the readings of its time in the oven, also over midnight', () => {
  // The log is out of order on purpose: the row from 00:00 must move behind the others. 25:00 is
  // no time of day, so trolley 4 drops out.
  const run = ovenChart({
    ovenStartTime: '20:00',
    ovenReadyTime: '20:40',
    ovenShutdownTime: '02:00',
    tempLog: [readings('00:00', '02:00', 112), readings('20:40', '23:30', 110, 105), readings('23:30', '00:00', 118)],
    trolleys: [trolley(1, '23:00', '01:15'), trolley(2, '01:00'), trolley(3, '19:50', '20:30'), trolley(4, '25:00')],
    carried: false,
  })
  expect([run.ovenReady, run.ovenShutdown, run.tempLog.at(-1)?.mins]).toEqual([1240, 1560, 1560])
  const [first, second, third] = run.trolleys.map((one) => trolleyCurve(run, one))
  // 114,5 is the plain mean of 110, 118, 118 and 112, the readings at the row edges inside the
  // stay; weighted by minutes it would be about 112,9.
  expect([first!.info, first!.statistics]).toEqual([
    'Vào: 23:00  →  Ra: 01:15  (2h 15m)',
    ['ĐĐ1: TB 114,5°C, Max 118°C', 'ĐĐ2: TB 105°C, Max 105°C'],
  ])
  expect(steps(first!.steps)).toEqual([
    [1380, 110],
    [1410, 118],
    [1440, 112],
    [1515, 112],
  ])
  expect([second!.from, second!.to, second!.info]).toEqual([1500, 1560, 'Vào: 01:00'])
  expect([third!.from, third!.steps]).toEqual([1190, []])
})

test('burners that are lit at six and go off at ten past six the next morning burn for a day', () => {
  // Either sign of a long run is enough to turn 370 into 1810: in the first call the entry at 460
  // lies behind the shutdown, in the second 02:00 becomes 1560, more than half a day behind it.
  const off = (...trolleys: ReturnType<typeof trolley>[]) =>
    ovenChart({ ovenStartTime: '06:00', ovenShutdownTime: '06:10', trolleys, carried: false }).ovenShutdown
  expect(off(trolley(1, '07:40', '11:40'))).toBe(1810)
  expect(off(trolley(1, '05:50', '09:50'), trolley(2, '02:00', '06:10'))).toBe(1810)
})

test('a trolley of the day before was heated in two runs, and not between them', () => {
  const run = ovenChart({
    ovenStartTime: '06:00',
    tempLog: [readings('06:30', '09:00', 115)],
    trolleys: [trolley(24, '20:00', '08:00', true)],
    carried: true,
  })
  const before = { ovenStartTime: '07:00', ovenShutdownTime: '22:00', tempLog: [readings('18:00', '22:00', 110)] }
  const curve = overnightCurve(run, run.trolleys[0]!, before)
  expect(steps(curve.steps)).toEqual([
    [-240, 110],
    [-120, 110],
    [390, 115],
    [480, 115],
  ])
  // Heat counts from 20:00 to 22:00 and from 06:00 to 08:00, which makes four hours; the gap
  // between them is left out.
  expect([curve.gap, curve.info]).toEqual([
    { from: -120, to: 360 },
    'Vào: 20:00 (hôm trước)  →  Ra: 08:00  (chịu nhiệt 4h)',
  ])
  expect(overnightCurve(run, run.trolleys[0]!, null).steps).toHaveLength(2)
})
