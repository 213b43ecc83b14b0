/*
 * Steps a route by hand, without a timer, and checks where the vehicle stands after each step and
 * when the route ends.
 */
import { expect, test } from 'vitest'
import { routeKilometres, type Playback, stepPlayback } from './playback'

const points = (...minutes: (number | undefined)[]) =>
  minutes.map((minute) => ({ lat: 11, lng: 106, t: minute === undefined ? undefined : 1e12 + minute * 60_000 }))
/** Where it stands after each step. */
const steps = (play: Playback, count: number, speed = 60) =>
  Array.from({ length: count }, () => {
    // stepPlayback changes play itself, so a later call goes on from where the last one stopped.
    const goesOn = stepPlayback(play, speed)
    return goesOn ? play.at : `${play.at} end`
  })

test('a minute plays in a second, a pause takes its time, and a new speed counts from the next step', () => {
  // At speed 60 a step is 6 seconds of road. After nine steps the clock is at 0.9 minutes, short
  // of the point at 1; one step at 600 adds a whole minute and reaches the end.
  const play: Playback = { points: points(0, 0.1, 0.15, 1, 1.1), at: 0 }
  expect(steps(play, 9)).toEqual([1, 2, 2, 2, 2, 2, 2, 2, 2])
  expect(steps(play, 2, 600)).toEqual(['4 end', '4 end'])
})

test('points without a time follow each other, and the clock goes on behind them', () => {
  // The clock starts at minute 5 on the third point, so the next step reaches 5.1 and the one
  // after waits for 6.
  expect(steps({ points: points(undefined, undefined, 5, 5.1, 6), at: 0 }, 4)).toEqual([1, 2, 3, 3])
  expect(routeKilometres(points(1))).toBe(0)
})
