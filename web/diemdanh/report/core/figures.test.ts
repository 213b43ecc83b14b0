/*
 * Checks the report's arithmetic on a handful of records: who counts, how older method names are
 * folded into today's, and how rates, periods and heat colours come out at their limits.
 */
import { expect, test } from 'vitest'
import { daysOf, figuresOf, getHeatmapColor, offlineRate } from './figures'

test('a period’s check-ins: only those of people with a team count, older records by what they have', () => {
  const at = (employeeId: string, checkinDate: string, checkinHour: number, more = {}) => ({
    employeeId,
    employeeName: employeeId,
    checkinDate,
    checkinHour,
    ...more,
  })
  const figures = figuresOf(
    [
      at('an', '2026-12-23', 6, { checkinMethod: 'FACE_ID', confidence: 71 }),
      at('an', '2026-12-24', 8, { checkinMethod: 'MANUAL' }),
      at('binh', '2026-12-24', 7, { checkinMethod: 'FACE_ID_LIVE', confidence: 60 }),
      at('la', '2026-12-24', 7),
      { checkinMethod: 'OFFLINE_SYNC' },
    ],
    new Set(['an', 'binh']),
  )
  // The person outside the set and the record without an id drop out, leaving three. Confidence
  // averages only the two that have one: (71 + 60) / 2 = 65.5.
  expect(figures).toMatchObject({
    total: 3,
    confidence: 65.5,
    byDay: [
      ['2026-12-23', 1],
      ['2026-12-24', 2],
    ],
  })
  // Hour 8 is already late, so one of two check-ins is on time: 50,0.
  expect(figures.top.map(({ id, rate }) => [id, rate])).toEqual([
    ['binh', '100,0'],
    ['an', '50,0'],
  ])
  expect([offlineRate(figures).toFixed(1), figures.hours[8], figures.methods.MANUAL_OVERRIDE]).toEqual(['66.7', 1, 1])
})

test('periods over New Year; colours of the hours', () => {
  expect([daysOf('week', '2027-01-03'), daysOf('today', '2027-01-03').from]).toEqual([
    { from: '2026-12-27', to: '2027-01-03' },
    '2027-01-03',
  ])
  // A limit belongs to the warmer colour: 0.25 already gets the second blue.
  expect([0, 0.1, 0.25, 0.75].map(getHeatmapColor)).toEqual([
    'rgba(255,255,255,0.05)',
    'rgba(59, 130, 246, 0.3)',
    'rgba(59, 130, 246, 0.5)',
    'rgba(220, 38, 38, 0.8)',
  ])
})
