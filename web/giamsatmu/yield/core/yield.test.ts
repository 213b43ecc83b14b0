/*
 * Checks the pure calculations behind the yield pages with small hand-made tables: the harvest
 * year so far, the plans, the measure for a period, and the trend of each worker. Each function
 * gets its rows and the current day as arguments, so neither database nor clock is involved. Many
 * inputs sit exactly on a limit, so changing a comparison such as >= to > makes a test fail.
 */
import { expect, test } from 'vitest'
import { aggByDoi, cumulative, planLevel, nearPlan, plansOf } from './cumulative'
import { judgeTrends, trends } from './decline'
import { slipsOf, yieldMeasure } from './period'

const show = (value: number, decimals = 0) => value.toFixed(decimals)

// In the last case there is no table date, so the day before the given 11 November is taken.
test.each([
  ['the day of the run is never complete', { asOf: '2026-11-10', computedAt: '2026-11-10T07:00:00Z' }, '2026-11-09'],
  ['the table ends earlier', { asOf: '2026-11-08', computedAt: '2026-11-10T07:00:00Z' }, '2026-11-08'],
  ['nothing is known', {}, '2026-11-10'],
])('closing day: %s', (_, state, day) => {
  expect(cumulative([], state, '2026-11-11').ngayChot).toBe(day)
})

// VA1 yields 10 / 4 = 2.5 kg per hectare. VA2 has no code and falls back to its id; without an
// area it gets 0 instead of a division by zero. VA3 belongs to another year and is left out.
test('lots of this year and without a year count, once each; teams stand by their yield', () => {
  const { lots } = cumulative(
    [
      { id: 'VA1', data: { code: 'VA 1', qk: 10, dienTich: 4, idphongban: 'A', year: 2026 } },
      { id: 'VA2', data: { qk: 30, idphongban: 'B' } },
      { id: 'VA3', data: { qk: 99, year: 2025 } },
    ],
    {},
    '2026-11-11',
  )
  expect(lots.map(({ code, nangsuat }) => [code, nangsuat])).toEqual([
    ['VA 1', 2.5],
    ['VA2', 0],
  ])
  const [old, state] = [{ id: 'VA3', data: { qk: 99, year: 2025 } }, { asOf: '2025-12-31' }]
  // The year comes from the table's asOf, not from the day, so the row of 2025 still counts.
  expect(cumulative([old], state, '2026-01-01'), 'on New Year’s Day').toMatchObject({ year: 2025, lots: [{ qk: 99 }] })
  expect(aggByDoi(lots).map(({ team }) => team)).toEqual(['B', 'A'])
})

test('plans are found by team code; the group’s target goes before the teams’ sum', () => {
  // doc1 is translated to A, doc2 drops out for its zero plan, and C has no translation and keeps
  // its id.
  const doi = { doc1: { khNam: 50_000 }, doc2: { khNam: 0 }, C: { khNam: 20_000 } }
  // The group's target is in tonnes: 120 becomes 120,000 kg and wins over the sum of 70,000.
  expect(plansOf({ doi, khTapDoan: 120 }, { doc1: 'A' })).toEqual({ A: 50_000, C: 20_000, Cty: 120_000 })
  expect(plansOf({ doi, khTapDoan: 0 }, {}).Cty).toBe(70_000)
  expect(plansOf(undefined, {})).toEqual({})
  expect([planLevel(80, nearPlan.overview), planLevel(70, nearPlan.plan), planLevel(69.9, nearPlan.plan)]).toEqual([
    'warn',
    'warn',
    'bad',
  ])
})

/**
 * Three days, both ends counted: 300 / 10 = 30 kg per hectare. The cases below override single
 * fields, giving 300 / 20 panels = 15 and 300 / 30 slips = 10.
 */
const sums = { qk: 300, dienTich: 10, slips: 30, panels: 20, workers: 15, from: '2026-11-01', to: '2026-11-03' }
test.each([
  ['three days', {}, 30, 'Năng suất TB (kg/ha)'],
  ['two days', { to: '2026-11-02' }, 15, 'Bình quân 1 phần cạo (kg)'],
  ['three days without an area', { dienTich: 0, panels: 0 }, 10, 'Bình quân 1 phiếu cân (kg)'],
  ['nothing was weighed', { dienTich: 0, panels: 0, slips: 0 }, undefined, 'Bình quân 1 phiếu cân (kg)'],
])('measure of %s', (_, change, value, label) => {
  expect(yieldMeasure({ ...sums, ...change }, show)).toMatchObject({ value, label })
})

test('slips of a team and a point', () => {
  const points = { 'A|1': { n: 2 }, 'A|2': { n: 3 }, 'B|1': { n: 5 } }
  expect([slipsOf(points, '', ''), slipsOf(points, 'A', ''), slipsOf(points, 'A', '2')]).toEqual([10, 5, 3])
})

test('declines, stops and rises of fourteen days', () => {
  const days = (id: string, kg: Record<string, number>) =>
    Object.entries(kg).map(([day, qk]) => ({ idnhanvien: id, ngay: `2026-11-${day}`, qk, doiId: 'A' }))
  // With 14 November as today the recent week starts on the 8th, so the 9th and 12th count as now
  // and the earlier days as before.
  const found = trends(
    [
      ...days('less', { '02': 10, '04': 10, '06': 10, '09': 7, '12': 7 }),
      ...days('gone', { '02': 10, '04': 10 }),
      ...days('more', { '02': 10, '04': 10, '09': 11 }),
      ...days('once', { '02': 10 }),
      ...days('little', { '02': 4.9, '04': 4.9 }),
      ...days('group', { '02': 10, '04': 10 }),
    ],
    '2026-11-14',
    (id) => id === 'group',
  )
  const { declines, stops, rises } = judgeTrends(found)
  // "once" has one earlier day where two are needed, "little" averages 4.9 kg and misses the 5,
  // and "group" is left out by the callback.
  expect(found.map(({ id }) => id)).toEqual(['less', 'gone', 'more'])
  expect(declines).toMatchObject([{ id: 'less', daysBefore: 3, daysNow: 2, before: 10, now: 7, delta: -30 }])
  // At -100 percent this worker would pass as a decline, but without a recent day counts as a stop
  // only.
  expect(stops).toMatchObject([{ id: 'gone', delta: -100 }])
  // From 10 to 11 kg is exactly the 10 percent at which a rise begins.
  expect(rises).toBe(1)
})
