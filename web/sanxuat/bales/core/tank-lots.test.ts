/*
 * Pins the arithmetic that carries bales from a tank into lots: what is left of each grade, which
 * trolleys the next bales came from, and how rows filled by hand are limited. Most tests draw on
 * one `batch` fixture, and its id 'h' joins the pieces, as lots count bales under it and the
 * drying record links its trolleys to it. The expected numbers follow from the counts in that
 * fixture, so changing one shifts results in several tests.
 */
import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import type { ProductionBatch } from '#records/production-batches'
import { baleLines, type MappingRow, mappedLots, type PackingGroup, rowProblem, rowsWith } from './tank-lots'
import { heldOf, leftOf, lotsOfTanks, packingGroups, trolleysOfRun } from './tank-lots'
import { shiftGroups } from './tank-balance'
import { trolleysByTank } from './tank-trolleys'

/**
 * Gives 40 bales in three lines: 30 of the main grade, 6 of SVR5 that fall back to type 'a', and 4
 * that fall back to the product's grade. The extra with count 0 must make no line.
 */
const batch: ProductionBatch = {
  processStage: 'taodong',
  status: 'completed',
  id: 'h',
  batchNo: 'H1',
  product: 'SVR3L',
  baleTypeId: 'a',
  soBanhByCa: { '2026-03-04|1': 20, '2026-03-04|2': 10 },
  hoBanhExtra: [
    { key: '2026-03-04|1', grade: 'SVR5', count: 6 },
    { key: '2026-03-04|2', baleTypeId: 'b', count: 4 },
    { key: '', grade: 'SVR5', count: 0 },
  ],
}
const lot = (id: string, bales: number, more: Partial<FinishedLot> = {}): FinishedLot => ({
  id,
  code: id,
  product: 'SVR 3L',
  baleTypeId: 'a',
  hoBanh: { h: bales },
  ...more,
})
const left = (...lots: FinishedLot[]) =>
  baleLines(batch, lotsOfTanks(lots).get('h')).map(
    ({ grade, baleTypeId, remain }) => `${grade} ${baleTypeId} ${remain}`,
  )

test('each packed bale is taken off once, from the grade and type that it fits', () => {
  expect(left()).toEqual(['SVR3L a 30', 'SVR5 a 6', 'SVR3L b 4'])
  // The deleted lot gives its 9 bales back, so only 25 and 4 are taken off.
  expect(left(lot('1', 25), lot('2', 4, { product: 'SVR5' }), lot('3', 9, { deletedAt: new Date() }))).toEqual([
    'SVR3L a 5',
    'SVR5 a 2',
    'SVR3L b 4',
  ])
  // Exact matches go first and use up the 30. The other 2 then need only the same grade, so they
  // skip SVR5 and come from type 'b'.
  expect(left(lot('1', 32))).toEqual(['SVR3L a 0', 'SVR5 a 6', 'SVR3L b 2'])
  expect(left(lot('1', 5, { product: 'SVR10' }))).toEqual(['SVR3L a 25', 'SVR5 a 6', 'SVR3L b 4']) // graded down since
})

test('lots of the traceability page took their bales out of the tanks that they name', () => {
  const named = (id: string, totalBales: number, ...blendingRefs: string[]) => ({ id, totalBales, blendingRefs })
  const tank = (id: string, bales: number) => ({ ...batch, id, sourceTankId: `t${id}`, soBanhThucTe: bales })
  // With the shift counts and extras removed, `soBanhThucTe` alone sets what each tank has.
  const tanks = [tank('a', 100), tank('b', 80)].map(({ soBanhByCa: _, hoBanhExtra: __, ...one }) => one)
  const left = (...lots: FinishedLot[]) => {
    const held = lotsOfTanks(lots, tanks)
    return tanks.map((one) => leftOf(one, held.get(one.id)))
  }
  expect(left(named('1', 90, 'ta'))).toEqual([10, 80])
  // Tanks are drained in the order named: 'ta' gives its 100 and 'tb' the other 44, then 30 more,
  // which leaves 6.
  expect(left(named('1', 144, 'ta', 'tb'), named('2', 30, 'tb'))).toEqual([0, 6])
  // One of the two named tanks is known here, so it is charged half of the 60.
  expect(left(named('1', 60, 'ta', 'elsewhere'))).toEqual([70, 80])
  const filled = { addBales: 44, prev: { totalBales: 50, blendingRefs: ['ta'] } }
  // The 44 counted for 'b' are taken off first. The 50 uncounted ones fall to 'ta', the only tank
  // named before the top-up.
  expect(left({ ...named('1', 94, 'ta', 'tb'), hoBanh: { b: 44 }, topUps: [filled] })).toEqual([50, 36])
})

test('a lot and its tank are corrected, in either order: the tank gave what was counted last', () => {
  const corrected = lot('1', 45, { totalBales: 38 }) // of 45, which the tank had by its first count
  const held = (...lots: FinishedLot[]) => heldOf(batch, lotsOfTanks(lots).get('h')).map(({ bales }) => bales)
  // Seven bales left the lot, but only five exceed the 40 that the tank gave, so five are dropped.
  expect(held(corrected)).toEqual([40])
  expect(held(lot('1', 45, { totalBales: 45 }))).toEqual([45]) // nobody has looked at the lot yet
  expect(held(lot('1', 30, { totalBales: 20 }), lot('2', 10, { totalBales: 20 }))).toEqual([30, 10]) // ten went over
})

const trolley = (trolleyNo: number, timeOut: string) => ({
  trolleyNo,
  muongNos: [1],
  dateIn: '2026-03-04',
  timeIn: '05:00',
  timeOut,
})
const tanks = trolleysByTank([
  {
    id: 'r',
    factory: 'A1',
    productionLine: 'MN1',
    taodongDate: '2026-03-03',
    linkedBatches: [{ batchId: 'h', batchNo: 'H1', muongs: [1] }],
    stageData: { say: { trolleyDrying: [trolley(1, '09:00'), trolley(2, '10:00'), trolley(3, '15:00')] } },
  },
])
const shift = (code: string) => ({ code, crew: '', day: '2026-03-04', endDay: '2026-03-04' })
/**
 * Zero-padded times compare correctly as text. Trolleys 1 and 2 fall into the shift with 20 bales
 * and trolley 3 into the one with 10, ten for each.
 */
const { groups } = shiftGroups(tanks.h!, ({ timeOut }) => shift(timeOut < '14:00' ? '1' : '2'))

test('the next bales come from the trolleys that follow the packed ones', () => {
  const work = { batch, tank: tanks.h!, name: 'H1', out: 3 }
  const packed = lot('1', 15, { packedTrolleys: ['1', '2'].map((trolleyNo) => ({ recId: 'r', trolleyNo })) })
  const [line] = baleLines(batch, lotsOfTanks([packed]).get('h'))
  // Both entries must pass the same `line` object, since the second one goes on from the shares
  // kept under it.
  const run = trolleysOfRun([
    { work, line: line!, groups, bales: 12 },
    { work, line: line!, groups, bales: 3 },
  ])
  // Of the 15 bales left, trolley 3 is in no lot and accounts for 10, so the other 5 are the rest
  // of trolley 2, and they go first.
  expect(run.trolleys.map(({ trolleyNo, bales }) => [trolleyNo, bales])).toEqual([
    ['2', 5],
    ['3', 7],
    ['3', 3],
  ])
  expect(run.hoBanh).toEqual([
    ['h', 12],
    ['h', 3],
  ])

  const [, , last] = Object.values(tanks.h!.thungs)
  const next = { ...work, tank: { ...tanks.h!, thungs: { next: { ...last!, recordId: 's', sheetDay: '2026-03-05' } } } }
  // Copying `line` gives each tank shares of its own. Without groups, the counts spread over the
  // trolleys that have left.
  const both = trolleysOfRun([work, next].map((one) => ({ work: one, line: { ...line! }, groups: [], bales: 15 })))
  expect(Object.keys(both.recordOfTrolley)).toEqual(['2', '3', '3~0305'])
})

test('rows by hand share the bales of a tank and the room of a lot', () => {
  const [group] = packingGroups([{ batch, tank: tanks.h!, name: 'H1', out: 3 }], []).values() as Iterable<PackingGroup>
  const targets = { cap: 24, open: [{ id: 'o', code: '7', cur: 20 }], isTaken: (number: string) => number === '9' }
  const row = (more: Partial<MappingRow>): MappingRow => ({
    lot: 'new',
    num: '8',
    hoId: 'h',
    banh: '',
    wrapTypeId: '',
    palletTypeId: '',
    ...more,
  })
  const set = (rows: MappingRow[], at: number, field: keyof MappingRow, value: string) =>
    rowsWith(group!, rows, at, field, value, targets)
  let rows = set([row({}), row({})], 0, 'banh', '18a')
  rows = set(rows, 1, 'banh', '99')
  expect(rows.map(({ banh }) => banh)).toEqual(['18', '6']) // one lot of 24
  rows = set(rows, 1, 'num', '12')
  // Typed again because a new number only lowers a row's bales and never raises them: the 6 would
  // have stayed.
  rows = set(rows, 1, 'banh', '99')
  expect(rows[1]!.banh).toBe('12') // 30 of the tank
  // The open lot holds 20 of 24, so 12 is cut to 4. `rows` itself keeps its 12 for the checks
  // below.
  expect(set(rows, 1, 'lot', 'o')[1]).toMatchObject({ num: '', banh: '4' })
  const problems = ['12A', '', '9', '10'].map((num) => rowProblem(group!, set(rows, 1, 'num', num), 1, targets))
  expect(problems.map(Boolean)).toEqual([true, true, true, false])
  // "08" and "8" are one lot, hence 5 + 2 = 7, and the unfinished lot moves to the front.
  const lots = mappedLots([row({ banh: '5' }), row({ lot: 'o', num: '', banh: '4' }), row({ num: '08', banh: '2' })])
  expect(lots.map(({ lot: id, nm, bales }) => [id ?? nm, bales])).toEqual([
    ['o', 4],
    ['8', 7],
  ])
})
