/*
 * Runs made-up deliveries and blending tanks through the monthly transport summary and compares
 * the result by vehicle and day. acceptanceLine makes the lines and tankAllocations sorts out what
 * the tanks took; transportSummary joins both and groups the vehicles by team. The first test
 * follows the kilograms, the second the order and the names.
 */
import { expect, test } from 'vitest'
import type { BlendingTank } from '#records/blending'
import { acceptanceLine, doiKeyOf, tankAllocations, transportSummary } from './transport-rules'

const teams = [{ ten_doi: 'Đội sản  xuất Jalvo' }, { ten_doi: 'Đội sản xuất Veloa' }]
/**
 * Each truck belongs to A01 and Veloa unless more says otherwise, for it is spread last.
 */
const truck = (id: string, day: string, soXe: string, muNuoc: number, more: object = {}) =>
  acceptanceLine(id, {
    importDate: `2026-10-${day}`,
    soXe,
    muNuoc,
    wexDvcs: 'A01',
    donVi: 'NT Veloa',
    soCt: id,
    ...more,
  })
const tank = (factory: string, date: string, ...allocations: [id: string, soXe: string, day: string, kg: number][]) =>
  ({
    factory,
    date,
    allocations: allocations.map(([deliveryId, soXe, ngay, allocatedKg]) => ({ deliveryId, soXe, ngay, allocatedKg })),
  }) as BlendingTank

const summary = (lines: ReturnType<typeof truck>[], tanks: BlendingTank[], closed = '') =>
  transportSummary({ month: '2026-10', lines, ...tankAllocations('2026-10', tanks) }, teams, closed)
/**
 * The four figures of a vehicle's day add up to what it delivered, which makes a kilogram that is
 * lost or counted twice visible.
 */
const figures = (result: ReturnType<typeof summary>) =>
  Object.fromEntries(
    result.groups.flatMap(({ vehicles }) =>
      vehicles.flatMap(({ plate, days }) =>
        days.map(({ ngay, bMn, lMn, uMn, pMn }) => [`${plate} ${ngay.slice(8)}`, [bMn, lMn, uMn, pMn]]),
      ),
    ),
  )

test('field latex goes where the tanks say, also tanks of the next month, and after the records got new ids', () => {
  const lines = [
    truck('a', '31', '1-9A', 1000),
    truck('b', '10', '1-9A', 600),
    truck('c', '10', '1-9A-2', 400),
    truck('d', '10', '1-10A', 500),
    truck('e', '11', '1-10A', 300),
    truck('f', '12', '1-9A', 200, { wexDvcs: 'a02' }),
    truck('g', '12', '1-9A', 200),
  ]
  // The gone ids match no line, so their kilograms find the truck by plate and day, where 1-9A,
  // 1-9A-2 and 9A are one vehicle. The deleted tank and the one at A3 give nothing to truck e.
  const tanks = [
    tank('A1', '2026-11-02', ['a', '1-9A', '2026-10-31', 700]),
    tank('A1', '2026-10-10', ['gone1', '1-9A', '2026-10-10', 600], ['gone2', '1-9A-2', '2026-10-10', 150]),
    tank('A2', '2026-10-10', ['gone3', '9A', '2026-10-10', 250]),
    tank(
      'A2',
      '2026-10-12',
      ['f', '1-9A', '2026-10-12', 50],
      ['x', '1-77A', '2026-10-12', 9],
      ['y', 'N0012', '2026-10-12', 9],
    ),
    { ...tank('A1', '2026-10-11', ['e', '1-10A', '2026-10-11', 300]), deletedAt: '2026-10-12' },
    tank('A3', '2026-10-11', ['e', '1-10A', '2026-10-11', 300]),
  ]
  const result = summary(lines, tanks)
  // On the 10th vehicle 9A brought 600 + 400 kg: the tanks at A1 took 600 + 150 and those at A2
  // 250.
  expect(figures(result)).toEqual({
    '9A 31': [700, 300, 0, 0],
    '9A 10': [750, 250, 0, 0],
    '10A 10': [0, 500, 0, 0], // A1 filled tanks that day
    '10A 11': [0, 0, 300, 0],
    '9A 12': [0, 50, 150, 200],
  })
  // The lost 9 kg are those of 1-77A, which has no delivery that day; the 9 kg under N0012 are not
  // counted as lost.
  expect(result).toMatchObject({
    lostKg: 9,
    lostCount: 1,
    hasUnallocated: true,
    unallocated: { '2026-10-11': 300, '2026-10-12': 150 },
    counts: { lines: 7, a1: 3, a2: 4, intakeDays: 2 },
  })
  // With the 11th closed, the 300 kg of that day that no tank accounts for move from the third
  // figure to the first.
  expect(figures(summary(lines, tanks, '2026-10-11'))).toMatchObject({
    '9A 10': [750, 250, 0, 0],
    '10A 11': [300, 0, 0, 0],
  })
})

test('vehicles stand under their teams in the order of the reports, others below', () => {
  const { groups, others, noPlate, noArea } = summary(
    [
      truck('a', '10', '1-12A', 1, { donVi: 'JALVO', muChen: '2,5' }),
      truck('b', '10', '1-9T', 1),
      truck('c', '10', '1-25A2', 1),
      truck('d', '10', '1-61C-123.45', 1),
      truck('e', '10', '', 1, { wexDvcs: '', donVi: '' }),
    ],
    [],
  )
  // Veloa comes first although Jalvo leads both the team list and the lines, so neither decides
  // the order. The leading 1- falls away, and 1-25A2 stands as 25A.
  expect(groups.map(({ name, vehicles }) => [name, ...vehicles.map(({ plate }) => plate)])).toEqual([
    ['Đội Sản Xuất Veloa', '9T', '25A'],
    ['Đội Sản Xuất Jalvo', '12A'],
  ])
  expect(groups[1]!.vehicles[0]!.bMt).toBe(2.5)
  // Vehicles outside the report order keep their team's name, and a line without plate or team is
  // still shown, under a label in brackets.
  expect(others.map(({ plate, team }) => [plate, team])).toEqual([
    ['61C12345', 'Đội Sản Xuất Veloa'],
    ['(không số xe)', '(không rõ đội)'],
  ])
  expect([noPlate, noArea]).toEqual([1, 1])
  // A team that is not in the list gets its own tidied name as key and 99 as its place.
  expect(doiKeyOf('Hợp tác xã  x', teams)).toEqual({ key: 'Hợp Tác Xã X', name: 'Hợp Tác Xã X', idx: 99 })
})
