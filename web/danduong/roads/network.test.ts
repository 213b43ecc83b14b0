/*
 * Small nets are built from straight tracks laid out in metres, then asked for ways whose length,
 * points or absence are known beforehand. The first test covers crossings, bridged gaps and jumps;
 * the second covers how far a place may lie from the net or from a single track.
 */
import { expect, test } from 'vitest'
import type { LngLat } from '#danduong/routing/route'
import { routeOnOneTrack, routeOnNetwork, networkOf, snapToRoadGrid } from './network'

const METRE = 1 / 111_195
/** Places on a line to the north, in metres; `east`: beside it. */
const north = (...metres: number[]): LngLat[] => metres.map((m) => [106.7, 11.2 + m * METRE])
/**
 * A degree of longitude is shorter by the cosine of the latitude, 0.981 at 11.2 degrees.
 */
const east = (at: number, ...metres: number[]): LngLat[] =>
  metres.map((m) => [106.7 + (m * METRE) / 0.981, 11.2 + at * METRE])
const track = (coordinates: LngLat[]) => ({ coordinates })
const steps = (from: number, to: number) => Array.from({ length: (to - from) / 100 + 1 }, (_, i) => from + i * 100)

test('tracks that cross or nearly meet are one net; a gap without a drive is none', () => {
  const along = track(north(...steps(0, 1000)))
  const across = track(east(500, ...steps(0, 800)))
  const net = networkOf([along, across])
  // 500 m north over 6 nodes, then 800 m east over 8 more: 1300 m, give or take the snapping.
  const way = routeOnNetwork(net, north(0)[0]!, east(500, 800)[0]!)!
  expect(way.distance).toBeGreaterThan(1270)
  expect(way.distance).toBeLessThan(1340)
  expect(way.coordinates).toHaveLength(2 + 14) // the ends, and a node for each hundred metres
  const gap = (metres: number) =>
    networkOf([track(north(0, 100, 200)), track(north(200 + metres, 300 + metres, 400 + metres))])
  const over = (metres: number) => !!routeOnNetwork(gap(metres), north(0)[0]!, north(400 + metres)[0]!)
  expect([90, 150].map(over)).toEqual([true, false])
  // 200 m between two points is more than the longest link, so the last point never becomes a
  // node.
  const jump = networkOf([track(north(0, 100, 300))])
  expect(jump.get(snapToRoadGrid(north(300)[0]!))).toBeUndefined()
})

test('far from the net there is no way on it, but a single track that passes both places', () => {
  const one = track(north(...steps(0, 1000)))
  const net = networkOf([one])
  const from = (metres: number) => routeOnNetwork(net, east(0, -metres)[0]!, north(1000)[0]!)
  expect([900, 1100].map((metres) => !!from(metres))).toEqual([true, false])
  const back = routeOnOneTrack(north(900)[0]!, north(100)[0]!, [one])!
  expect([back.coordinates[0]![1] > back.coordinates.at(-1)![1], back.distance]).toEqual([true, 800])
  // The place lies 2100 m beyond the track's end, and the reach is 2000 m.
  expect(routeOnOneTrack(north(3100)[0]!, north(0)[0]!, [one])).toBeUndefined()
})
