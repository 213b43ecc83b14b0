/*
 * Checks the bale arithmetic with small numbers: totals of a tank, what is free for a row, and the
 * split over packages, trolleys and grades. Each function is called on plain objects and shares no
 * state with the others, so the tests can run in any order.
 */
import { expect, test } from 'vitest'
import type { LineRecord } from '#records/line-records'
import { balesByTrolley, balesLeft, balesOf, compartmentBales, packageShares, packLines } from './bales'

test('counts by shift replace the total of a tank, and no row takes more than the others leave', () => {
  // A stored 0 is a readable count, so the total of 50 is not used.
  expect(balesOf({ soBanhByCa: { '2026-03-10|SX-1': 0 }, soBanhThucTe: 50 })).toBe(0)
  expect(balesOf({ soBanhByCa: {}, soBanhThucTe: '50' })).toBe(50)
  const rows = [
    { hoId: 'a', banh: '25' },
    { hoId: 'a', banh: 20 },
    { hoId: 'a', banh: 7 },
    { hoId: 'b', banh: 9 },
  ]
  const group = { hos: [{ id: 'a', remain: 40 }] }
  // Row 2 finds 25 + 20 taken of 40, which is held at 0 instead of -5. Row 0 has 40 - 20 - 7 = 13
  // left, and an unknown tank has nothing.
  expect([balesLeft(group, rows, 'a', 2), balesLeft(group, rows, 'a', 0), balesLeft(group, rows, 'x', 0)]).toEqual([
    0, 13, 0,
  ])
})

test('added bales fall into the packages that are next', () => {
  const shares = (...numbers: [number, number, number, number]) =>
    packageShares(...numbers).map(({ letter, count, full }) => `${letter}${count}${full ? '!' : ''}`)
  // Bales 30 to 55 fill B up to 40 and put 15 into C, which ends at 60.
  expect(shares(30, 25, 20, 4)).toEqual(['B10!', 'C15'])
  // D ends at 80, so the other 15 bales are in no share.
  expect(shares(70, 25, 20, 4)).toEqual(['D10!'])
  expect(shares(30, 0, 20, 4)).toEqual([])
})

test('a total goes over trolleys by weight, and all of it', () => {
  const bales = (total: number, ...weights: (number | undefined)[]) =>
    balesByTrolley(
      weights.map((dryKg, at) => ({ trolleyNo: at + 1, dryKg })),
      total,
    ).map((share) => share.bales)
  // By weight 10 bales give 5, 3 and 1, and the one left over goes to the first trolley. Without
  // weights all 5 are dealt out in turn.
  expect([bales(10, 300, 200, 100), bales(5, undefined, 0, 0), bales(5)]).toEqual([[6, 3, 1], [2, 2, 1], []])
})

test('the bales of a compartment lie on several campaigns; the main one goes first', () => {
  const trolleyDrying = [{ trolleyNo: 1 }]
  const main: LineRecord = { id: 'm', factory: 'A4', soBanhByCa: { x: 5 }, stageData: { say: { trolleyDrying } } }
  const other: LineRecord = { id: 'a', factory: 'A4', soBanhByCa: { x: 1, y: 2 }, baleTypeId: 'b35' }
  // For x the main campaign's 5 replaces the 1 and is not added to it. The bale type comes from
  // the other campaign because the main one has none.
  const merged = { main, ca: { x: 5, y: 2 }, ghi: {}, extra: [], bt: 'b35' }
  expect([compartmentBales([main, other]), compartmentBales([other, main])]).toEqual([merged, merged])
  expect(compartmentBales([]).main).toBeUndefined()
})

test('the bales of another grade are lines of their own', () => {
  const extras = [
    { grade: 'SVR20', src: 's', banh: '4' },
    { grade: 'SVR20', banh: 0 },
  ]
  // The extra line without bales is dropped, and the other takes its bale type from the main
  // settings.
  expect(packLines({ banh: 12, bt: 'b35', extras }, 'SVR10')).toEqual([
    { grade: 'SVR10', bt: 'b35', src: '', banh: 12, topUp: 'auto', startNum: null, phu: false },
    { grade: 'SVR20', bt: 'b35', src: 's', banh: 4, topUp: 'auto', startNum: null, phu: true },
  ])
})
