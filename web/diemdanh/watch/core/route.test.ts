/*
 * Checks by hand-worked numbers how a day's points are cut into stretches and stops, summed up,
 * followed live and played back. Points are built from seconds and metres north of one start, and
 * many of them lie just on either side of a limit taken from the constants.
 */
import { expect, test } from 'vitest'
import {
  drawingOf,
  halfHours,
  nextPlayed,
  type RoutePoint,
  segmentsOf,
  stepTo,
  stopsOf,
  summaryOf,
  trailTo,
} from './route'

const start = Date.parse('2026-12-23T00:00:00Z')
/** So many seconds after the start, so many metres north. */
const at = (seconds: number, metres = 0): RoutePoint => ({
  lat: 11 + metres / 111_195.08,
  lng: 106,
  time: start + seconds * 1000,
  accuracy: 0,
  synced: false,
})
const stretch = (count: number, from = 0) => Array.from({ length: count }, (_, one) => at(from + one * 10, from + one))

test('who was far away after a silence had lost the signal; who stood still had not', () => {
  // The silence up to 1200 s moved him 10 m, so the stretch goes on; at 1700 s he is 800 m away
  // after 440 s, which opens a second one.
  const points = [at(0), at(60, 50), at(1200, 60), at(1260, 100), at(1700, 900), at(1760, 950)]
  expect(segmentsOf(points).map((segment) => segment.length)).toEqual([4, 2])
})

// In the first row the lone point draws no line, yet the gap to the third stretch starts from it.
// In the second it comes last, so no end is set.
test.each([
  [[10, 1, 8], 2, 1, true, true],
  [[10, 1], 1, 0, true, false],
  [[1], 0, 0, false, false],
])('stretches of %o points: %i lines, %i gaps', (lengths, lines, gaps, starts, ends) => {
  const drawing = drawingOf(lengths.map((count, one) => stretch(count, one * 1000)))
  expect([drawing.lines.length, drawing.gaps.length, !!drawing.start, !!drawing.end]).toEqual([
    lines,
    gaps,
    starts,
    ends,
  ])
})

// Third row: from the first point 60 m is too far, but from the second the others are 30 and 32 m
// away, and 520 - 100 s give 7 minutes.
test.each([
  ['just too short', [at(0), at(299.9, 10), at(400, 200)], []],
  ['five minutes', [at(0), at(150, 34.9), at(300, 3), at(400, 200)], [5]],
  ['measured from the first point', [at(0), at(100, 30), at(200, 60), at(520, 62)], [7]],
  ['cut where he went away', [at(0), at(300), at(310, 100), at(320), at(700)], [5, 6]],
])('a stop: %s', (_, points, minutes) => expect(stopsOf(points).map((stop) => stop.minutes)).toEqual(minutes))

test('a time every half hour', () => {
  const points = [0, 10, 35, 60, 70, 80].map((minutes) => at(minutes * 60))
  expect(halfHours(points).map(({ time }) => (time - start) / 60_000)).toEqual([35, 70])
  const drawing = drawingOf([stretch(2), stretch(2, 100)])
  expect(summaryOf(stretch(2), drawing)).toMatchObject({ diem: 2, km: expect.closeTo(0.002, 6), mat: 1 })
})

test('live points go on with the line, or ask for the whole way', () => {
  const steps = [at(0), at(59, 900), at(61, 0), at(59, 1001)].map((next) => stepTo(at(0), next))
  expect(steps).toEqual(['old', 'next', 'jump', 'jump'])
  expect(stepTo(undefined, at(0))).toBe('first')
})

test('playback keeps the pace, crosses gaps, and thins a long trail', () => {
  const points = [at(0), at(5), at(10), at(12), at(3600), at(3605)]
  // At speed 60 a tick covers 6 s, at 120 it covers 12 s. From 12 s nothing lies within reach, so
  // the hour's gap is crossed in one step; the last point stays where it is.
  expect([
    nextPlayed(points, 0, 60),
    nextPlayed(points, 1, 120),
    nextPlayed(points, 3, 60),
    nextPlayed(points, 5, 60),
  ]).toEqual([1, 3, 4, 5])
  // 4000 points give a step of 3, and index 3999 falls on it. Index 3998 does not, so the point
  // reached is added behind the thinned ones.
  const trail = trailTo(stretch(4000), 3999)
  expect([trail.length, trail.at(-1)!.time]).toEqual([1334, start + 39_990_000])
  expect(trailTo(stretch(4000), 3998).at(-1)!.time).toBe(start + 39_980_000)
})
