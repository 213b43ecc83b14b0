/*
 * Checks the three calculations on satellite data with small made-up inputs: grouping pictures
 * into days, judging a lot's canopy from dated values, and placing those values in the small
 * chart.
 */
import { expect, test } from 'vitest'
import { chartPoints, clearestDay, chartHeight, judgeCanopy, type Scene, sceneDays } from './canopy'

const scene = (id: string, day: string, cloud: number, tile?: string): Scene => ({
  id,
  properties: { datetime: `${day}T03:20:00Z`, 'eo:cloud_cover': cloud, 's2:mgrs_tile': tile },
})

test('days to choose from: of each tile the clearest picture; the newest clear day comes first to hand', () => {
  const days = sceneDays([
    scene('a', '2026-03-01', 4, 'P'),
    scene('b', '2026-03-06', 22.6, 'P'),
    scene('c', '2026-03-06', 9, 'P'),
    scene('d', '2026-03-06', 12.4, 'Q'),
  ])
  // Picture c replaces b on tile P because 9 is below 22.6. The day's cloud is that of its worst
  // kept picture, 12.4, rounded to 12.
  expect(days).toEqual([
    { date: '2026-03-06', items: ['c', 'd'], cloud: 12 },
    { date: '2026-03-01', items: ['a'], cloud: 4 },
  ])
  // 12 is above the limit of 10, so the older day with 4 wins.
  expect(clearestDay(days)?.date).toBe('2026-03-01')
  expect(clearestDay(days.slice(0, 1))?.date).toBe('2026-03-06')
  expect(clearestDay([])).toBeUndefined()
})

test('a lot that lost its canopy is not one that never had any; one dark picture proves nothing', () => {
  const obs = (...values: [string, number][]) => values.map(([d, v]) => ({ d, v }))
  const state = (...values: [string, number][]) => judgeCanopy(obs(...values), '2026-06-30').trangThai
  const before: [string, number][] = [['2026-03-01', 0.8], ['2026-03-20', 0.78]] // prettier-ignore
  expect(state(...before, ['2026-06-10', 0.2], ['2026-06-20', 0.22])).toBe('mat_tan')
  expect(state(['2026-03-01', 0.2], ['2026-06-10', 0.2], ['2026-06-20', 0.22])).toBe('trong')
  // The higher of the last two values counts, here 0.8.
  expect(state(...before, ['2026-06-10', 0.8], ['2026-06-20', 0.22])).toBe('tot')
  // Just one value falls within the last 60 days.
  expect(state(...before, ['2026-06-20', 0.2])).toBe('chua_du')
  expect(state()).toBe('chua_du')
})

test('the chart keeps to its edges', () => {
  expect(chartPoints([{ d: '2026-01-01', v: 1 }])).toBeNull()
  // Equal days give no width, so both points stand at the left margin.
  const points = chartPoints([{ d: '2026-01-01', v: 1.4 }, { d: '2026-01-01', v: -1 }])! // prettier-ignore
  expect(points.map(({ x, y }) => [x, y])).toEqual([
    [4, chartHeight(1)],
    [4, chartHeight(0)],
  ])
})
