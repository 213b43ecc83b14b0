/*
 * Runs the route-following functions over made-up positions, with no map, receiver or real clock.
 * One route with two turns serves most cases, and its steps and their places along the line are
 * worked out once. Progress goes back in by hand from fix to fix, as guidance does, so the order
 * of the fixes decides what is expected.
 */
import { expect, test } from 'vitest'
import { METRES_PER_LNG, METRES_PER_LAT, OFF_ROUTE_CONSECUTIVE, REROUTE_COOLDOWN } from '#danduong/constants'
import { routeAlong } from '#danduong/routing/offline'
import type { LngLat, RouteStep } from '#danduong/routing/route'
import { leavesRoute, onRoute } from './off-route'
import { arrivalIn, guide, hasArrived, type Progress, stepPlaces } from './progress'

const at = (east: number, north = 0): LngLat => [106.78 + east / METRES_PER_LNG, 11.21 + north / METRES_PER_LAT]
const start: Progress = { index: 0, announced: Infinity, along: 0 }

/** North 500 m, left 300 m, right 400 m. */
const line = [at(0), at(0, 500), at(-300, 500), at(-300, 900)]
/**
 * Four steps come out, standing about 0, 500, 800 and 1200 metres along the line.
 */
const { steps } = routeAlong(line, 'osm').legs[0]!
const places = stepPlaces(steps, line)

/**
 * The index shown is the one after the fix, while the words belong to the turn that was ahead
 * before any step by nearness.
 */
function drive(fixes: LngLat[]) {
  let progress = start
  return fixes.map((fix) => {
    const { say, ...now } = guide(progress, steps, fix, line, places)
    progress = now
    return say ? `${now.index}: ${say}` : now.index
  })
}

test('a recorded drive: each turn is announced once, the card moves on at 30 metres and never past the last step', () => {
  const fixes = [at(2, 5), at(1, 380), at(-2, 405), at(0, 440), at(1, 471), at(-60, 502), at(-205, 498), at(-272, 499)]
  expect(drive([...fixes, at(-300, 880), at(-300, 899)])).toEqual([
    1,
    1,
    '1: Còn 100 mét, rẽ trái',
    1,
    2,
    2,
    '2: Còn 100 mét, rẽ phải',
    3,
    '3: Còn 100 mét, đến đích',
    3,
  ])
})

// At 80 metres west the fix is 580 along, beyond 500 + 30, so the index moves on though no fix
// came near the turn.
test('a turn that was passed without a fix beside it does not stay on the card', () => {
  expect(drive([at(0, 5), at(0, 420), at(-80, 500), at(-300, 560)])).toEqual([1, '1: Còn 100 mét, rẽ trái', 2, 3])
})

test('into a dead end and back on the same road: nobody is taken for driving backwards', () => {
  const way = [at(0), at(0, 500), at(1, 500), at(0, 200), at(300, 200)]
  const { steps } = routeAlong(way, 'osm').legs[0]!
  const said: string[] = []
  let now = start
  for (let driven = 0; driven <= 800; driven += 5) {
    const place = at(Math.sin(driven) * 5, driven < 500 ? driven : 1000 - driven)
    // Out and back lie a metre apart, so only the expected `along` tells them apart.
    const { say, ...next } = guide({ ...now, along: now.along + 5 }, steps, place, way, stepPlaces(steps, way), 5)
    if (say) said.push(`${driven}: ${say}`)
    now = next
  }
  expect(said).toEqual(['405: Còn 100 mét, quay đầu', '705: Còn 100 mét, rẽ trái'])
})

test('first seen 25 metres before a turn: announced and moved on at the same fix; a departure is never announced', () => {
  // Without a line only the straight distance counts: 25 is under 30. The words still say 100, the
  // least ever spoken.
  expect(guide({ ...start, index: 1 }, steps, at(0, 475))).toMatchObject({
    index: 2,
    say: 'Còn 100 mét, rẽ trái',
  })
  const onwards = [{ ...steps[1]!, maneuver: { type: 'continue', location: at(0) } }, steps[2]!] as RouteStep[]
  for (const list of [steps, onwards]) expect(guide(start, list, at(0, 60)).say).toBeUndefined()
})

test('arrival at the target or in the middle of the lot; when one will be there', () => {
  expect(hasArrived(at(0), at(70), at(45))).toBe(true)
  expect(hasArrived(at(0), at(55), at(200))).toBe(false)
  const now = new Date('2026-12-31T23:50:00+07:00')
  // A speed of 5 still counts as standing, so 12.5 km at 30 km/h take 25 minutes.
  expect([arrivalIn(12_500, 5, now), arrivalIn(200, 0, now).minutes]).toEqual([{ minutes: 25, clock: '00:15' }, 0])
})

test('off the road: a new route after some good fixes, one at a time, and not again at once', () => {
  const state = onRoute()
  const leaves = (away: number, accuracy = 10, now = 0) => leavesRoute(state, away, accuracy, now)
  const many = Array.from({ length: OFF_ROUTE_CONSECUTIVE - 1 }, () => leaves(80))
  expect(many).not.toContain(true)
  expect([leaves(80, 60), leaves(5), leaves(80)]).toEqual([false, false, false]) // an unsure fix, one on the road
  for (const _ of many.slice(1)) leaves(80)
  expect([leaves(80), leaves(80)]).toEqual([true, false])
  Object.assign(state, { enabled: true, isOff: false })
  // Calls within the cooldown return before counting, so the count starts from nothing afterwards.
  for (const _ of [...many, 0]) expect(leaves(80, 10, REROUTE_COOLDOWN - 1)).toBe(false)
  for (const _ of many) leaves(80, 10, REROUTE_COOLDOWN)
  expect(leaves(80, 10, REROUTE_COOLDOWN)).toBe(true)
})
