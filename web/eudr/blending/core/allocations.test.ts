/*
 * Checks the arithmetic that shares trucks out among tanks: what is left of a load, how lines
 * follow a truck to a new id, dry weight, run numbers and the merge of two edits. The builders
 * give a truck of 4000 kg and a tank that holds 1000 kg of the same plate and day, so each case
 * changes one detail and shows whether that holding still counts.
 */
import { expect, test } from 'vitest'
import type { Allocation, Tank } from '#records/blending'
import {
  type CentrifugeFeed,
  freeKg,
  heldElsewhere,
  lineOf,
  type TankLines,
  mergeLines,
  nextRun,
  relink,
  tankCode,
  totalsOf,
} from './allocations'
import { readTruck } from '#eudr/trucks/core/truck-days'

const day = '2026-07-19'
const truck = (id: string, soXe: string, more = {}) => ({
  ...readTruck({ id, soXe, importDate: day, muNuoc: 4000, qkMuNuoc: 1400, wexDvcs: 'A01' }),
  ...more,
})
/**
 * The id "gone" belongs to no loaded truck, so the holding is matched by plate and day unless a
 * case names another id.
 */
const tank = (allocation: Partial<Allocation>, more: Partial<Tank> = {}): Tank => ({
  id: 'other',
  code: 'H1',
  date: day,
  factory: 'A1',
  allocations: [{ deliveryId: 'gone', soXe: '1-25A', ngay: day, tripNo: 1, doi: '', allocatedKg: 1000, ...allocation }],
  ...more,
})

test('what is left of a truck', () => {
  const one = truck('one', '1-25A')
  const free = (tanks: Tank[], trucks = [one], centrifuge = [] as CentrifugeFeed[]) =>
    freeKg(one, heldElsewhere([one], { tanks, except: 'mine', trucks, centrifuge }).get('one'))
  const secondTrip = truck('two', '1-25A', { _tripNo: 2 })

  expect(free([tank({ deliveryId: 'one' })])).toBe(3000)
  expect(free([tank({})])).toBe(3000) // imported again under a new id
  expect(free([tank({ tripNo: 3 })])).toBe(3000) // another trip is named, but the vehicle came once
  // With two trucks of one plate that day the trip number decides, and trip 2 is not this truck's.
  expect(free([tank({ tripNo: 2 })], [one, secondTrip])).toBe(4000)
  expect(free([tank({ deliveryId: 'two' })], [one, secondTrip])).toBe(4000)
  expect(free([tank({ wexDvcs: 'A02' })])).toBe(4000)
  expect(free([tank({}, { factory: 'A3' })])).toBe(4000)
  expect(free([tank({}, { id: 'mine' })])).toBe(4000)
  expect(free([tank({ allocatedKg: 9000 })])).toBe(0)
  expect(free([], [one], [{ soXe: '1-25A', ngay: day, tripNo: 1, allocatedKg: 500 }])).toBe(3500)
  // The weighbridge has put the truck on another day since.
  const before = { deliveryId: 'one', soXe: '1-25A', ngay: '2026-07-18', tripNo: 1, allocatedKg: 1500 }
  // Tank and centrifuge both name the truck by id, so both count despite the older day: 4000 -
  // 1500 - 1500.
  expect(free([tank(before)], [one], [before])).toBe(1000)
})

test('a truck that was imported again keeps its place in the tank', () => {
  const line = (
    id: string,
    kg: number,
    soXe = '1-25A',
    tripNo = 1,
  ): [string, TankLines extends Map<string, infer One> ? One : never] => [id, { kg, soXe, ngay: day, tripNo }]
  const kgs = (lines: TankLines) => Object.fromEntries([...lines].map(([id, { kg }]) => [id, kg]))
  const now = truck('new', '1-25A')
  expect(kgs(relink(new Map([line('old', 700)]), [now], 'A1'))).toEqual({ new: 700 })
  // The areas conflict, so the line stays under its old id instead of being dropped.
  expect(kgs(relink(new Map([line('old', 700)]), [now], 'A3'))).toEqual({ old: 700 })
  // Both lines end on one truck and are added up, at most to its 4000 kg.
  expect(kgs(relink(new Map([line('old', 3000), line('new', 700)]), [now], 'A1'))).toEqual({ new: 3700 })
  // The same seller came twice.
  const twice = [truck('a', 'K1'), truck('b', 'K1', { muNuoc: 50 })]
  // The 60 kg do not fit the load of 50, so they take "a", which leaves "b" to the second line.
  expect(kgs(relink(new Map([line('x', 60, 'K1'), line('y', 50, 'K1')]), twice, 'A1'))).toEqual({ a: 60, b: 50 })
})

test('dry rubber is what the factory accepted', () => {
  const one = truck('one', '1-25A')
  const dry = (kg: number) => totalsOf(new Map([['one', lineOf(one, kg)]]), () => one).dry
  // Half the load gives half of the accepted 1400; 3999.99 is within TOLERANCE of the full load
  // and gets all of it.
  expect([dry(2000), dry(3999.99), dry(4000)]).toEqual([700, 1400, 1400])
  const lost = new Map([['gone', { kg: 100, soXe: '', ngay: day, tripNo: 1, drc: 30 }]])
  expect(totalsOf(lost, () => undefined)).toEqual({ fresh: 100, dry: 30, drc: 30, nVeh: 1 })
})

test('code and run of a tank', () => {
  // Tank number 3 and "3" count as the same tank, so two runs precede the new one; yesterday's
  // record does not count.
  const stored = [1, 2].map((at) => tank({}, { id: `t${at}`, tankNo: at === 1 ? 3 : '3', dailySeq: 7 }))
  const run = nextRun([...stored, tank({}, { tankNo: 3, date: '2026-07-18' })], {
    id: 'new',
    tankNo: '3',
    date: day,
    factory: 'A1',
  })
  expect(tankCode('H', 3, run, day)).toBe('H3/3-19/07/26')
})

test('two people change one tank', () => {
  const lines = (kgs: Record<string, number>): TankLines =>
    new Map(Object.entries(kgs).map(([id, kg]) => [id, { kg, soXe: id, ngay: day, tripNo: 1 }]))
  const { merged, theirs, replaced } = mergeLines({
    shown: lines({ same: 1, mine: 1, dropped: 1 }),
    mine: lines({ same: 1, mine: 5, added: 9, both: 3 }),
    stored: lines({ same: 2, mine: 1, dropped: 1, others: 4, both: 2 }),
  })
  // "dropped" is missing because this form removed it and the stored line had not changed since.
  expect(Object.fromEntries([...merged].map(([id, { kg }]) => [id, kg]))).toEqual({
    same: 2,
    mine: 5,
    added: 9,
    others: 4,
    both: 3,
  })
  expect([theirs, replaced]).toEqual([['same', 'others'], ['both']])
})
