/*
 * Checks how log rows become sorted points and how those points are then read: by nearest moment,
 * as window statistics, as a timeline and as steps. Minutes count from midnight and pass 1440 on
 * the next day. The last test needs no points and works on a saved stage with its trolleys.
 */
import { expect, test } from 'vitest'
import { burnerStatistics, heatSummary, nearestTemperatures, temperaturePoints } from './oven-log'
import { temperatureSteps, temperatureTimeline } from './oven-log'

const point = (mins: number, b1: number | null, b2: number | null = null) => ({ time: '', mins, b1, b2 })

test('rows become points, over midnight too, also those of older logs', () => {
  const rows = [
    { from: '23:00', to: '01:00', burner1: 121, burner2: 119 },
    { time: '22:00', to: '23:00', b1: 120, b2: 118 },
    { from: '08:00', to: '08:00' },
    { from: 'x', burner1: 1 },
    { from: '09:00', to: '', burner1: 0 },
  ]
  const points = temperaturePoints(rows).map(({ mins, b1 }) => [mins, b1])
  // The row without a readable start is dropped, and an empty end gives no second point. Both
  // points at 1380 stay, in row order, since the sort is stable.
  expect(points).toEqual([
    [480, null],
    [540, 0],
    [1320, 120],
    [1380, 121],
    [1380, 120],
    [1500, 121],
    [1920, null],
  ])
})

test('readings near a moment, over a window and as steps', () => {
  const points = [point(100, 120, 118), point(200, 121)]
  // Fifteen minutes away still counts, sixteen does not.
  expect([nearestTemperatures(points, 115).b1, nearestTemperatures(points, 116).b1]).toEqual([120, null])
  const window = [point(0, 120), point(10, 120), point(20, 121), point(30, 200)]
  expect(burnerStatistics(window, 0, 20)).toEqual({ avgB1: 120.3, maxB1: 121, avgB2: null, maxB2: null })
  expect(burnerStatistics([point(0, 120), point(1, 121)], 0, 1).avgB1).toBe(120.5)

  expect(temperatureTimeline(points, 90, 150).map(({ mins, b1 }) => [mins, b1])).toEqual([
    [90, 120],
    [100, 120],
    [150, null],
  ])
  // An empty window of no length would give a single point, so it widens to the tens around it.
  expect(temperatureTimeline(points, 95, 95).map(({ mins }) => mins)).toEqual([90, 100])

  // At 620 the missing b1 keeps its earlier 100; 700 lies past the last point and drops out.
  const steps = temperatureSteps([point(470, 100), point(620, null, 90)], 600, 700)
  expect(steps).toEqual([
    { mins: 600, time: '10:00', b1: 100, b2: null },
    { mins: 620, time: '10:20', b1: 100, b2: 90 },
  ])
})

test('heating counts from the lighting of the burners to the exit, or until they go off, over midnight too', () => {
  const day = { ovenStartTime: '06:00', ovenReadyTime: '07:00', ovenShutdownTime: '18:00' }
  const trolleys = [
    { trolleyNo: 1, timeIn: '05:30', timeOut: '10:00' },
    { trolleyNo: 2, timeIn: '16:00' },
    { trolleyNo: 3, timeIn: '', timeOut: '10:00' },
  ]
  const expected = { warmupCount: 1, shutdownCount: 1, minHeat: 120, maxHeat: 240 }
  expect(heatSummary({ ...day, trolleyDrying: trolleys })).toEqual(expected)

  const night = { ovenStartTime: '20:00', ovenReadyTime: '21:00', ovenShutdownTime: '06:00' }
  const overnight = [
    { trolleyNo: 1, timeIn: '19:30', timeOut: '00:00' },
    { trolleyNo: 2, timeIn: '01:00', timeOut: '06:30' },
    { trolleyNo: 3, timeIn: '02:00', timeOut: '04:00' },
  ]
  // Trolley 2 enters at 1500 and leaves at 1830, past the shutdown at 1800, yet its recorded exit
  // counts: 330 minutes.
  expect(heatSummary({ ...night, params: { trolleyDrying: overnight } })).toEqual({ ...expected, maxHeat: 330 })
})
