/*
 * Checks the pure functions that turn weighbridge records and typed receipts into one day's list,
 * and those that compare the field's DRC with the factory's. Most cases build a list with
 * receiptsOf and then read it through trucksOf, miscKg, latexCheck or drcPairs, so they also fix
 * what these expect of its entries. The expected numbers are small enough to work out by hand.
 */
import { expect, test } from 'vitest'
import {
  drcGap,
  drcMeans,
  drcPairs,
  factoryKind,
  latexCheck,
  miscKg,
  receiptsOf,
  trucksOf,
  typedTwice,
} from './receipts'

const day = '2026-02-14'
const here = ({ wexDvcs }: { wexDvcs?: string }) => wexDvcs === 'A02'
/**
 * The ticket is the id unless a case overrides it, so two trucks are separate loads by default.
 */
const truck = (id: string, more: object = {}) => ({ id, wexDvcs: 'A02', soCt: id, soXe: `1-${id}`, ...more })

test('a day lists each truck of the reception area once, then what was typed in, numbered without gaps', () => {
  // Three drop out: b is a purchase, c repeats the ticket of a, and d is of another area. With a
  // blank ticket e and f are told apart by their ids.
  const list = receiptsOf(
    day,
    [
      truck('a', { muNuoc: 5000, drc: 27.5, qkMuNuoc: 1375, tongQKho: 1375 }),
      truck('b', { source: 'WEX_PURCHASE' }),
      truck('c', { soCt: 'a' }),
      truck('d', { wexDvcs: 'A01' }),
      truck('e', { soCt: '', soXe: '', vehicleNo: '9A', muChen: 80, assignedTo: 'H1' }),
      truck('f', { soCt: '', source: 'EXCEL' }),
    ],
    [{ id: 'm', receiptNo: 'PC1', vehicleNo: '93C-1', netWeight: 2000, drcPercent: 19, grossWeight: 4500 }],
    here,
  )
  expect(list.map(({ stt, id, receiptNo, source }) => [stt, id, receiptNo, source])).toEqual([
    [1, 'a', 'WEX-20260214-1', 'WEX'],
    [2, 'e', 'WEX-20260214-2', 'WEX'],
    [3, 'f', 'WEX-20260214-3', 'WEX'],
    [4, 'm', 'PC1', 'MANUAL'],
  ])
  // For a weighed truck the net weight is field latex alone, so 80 kg of `muChen` leaves it at 0.
  expect(list[1]).toMatchObject({ vehicleNo: '9A', materialType: 'misc', netWeight: 0, status: 'assigned' })
  expect(list[3]).toMatchObject({ materialType: 'latex', status: 'weighed', grossWeight: 4500 })
  // (27.5 + 19) / 2 = 23.25, and only 19 lies below the least DRC of 20. Trucks without field
  // latex don't count.
  expect(latexCheck(list)).toEqual({ mean: 23.25, low: 1, count: 2 })
})

test('a typed truck whose own weighing arrives later is one truck; an equal load that nobody weighed is another', () => {
  const typed = (id: string, more = {}) => ({
    id,
    vehicleNo: '61c 123.45',
    plantation: 'đội J',
    netWeight: 5200,
    ...more,
  })
  // 'm' takes the 5200 kg of truck a, so 'again' finds nothing left to match and stays a load of
  // its own. 'scrap' matches b as all coagulum in one, 300 + 20 = 320, by a plate that is
  // contained in the longer one.
  const list = receiptsOf(
    day,
    [truck('a', { muNuoc: 5200, donVi: 'Đội J' }), truck('b', { muChen: 300, muDay: 20, soXe: '3L-93C-1' })],
    [
      typed('m'),
      typed('again'),
      typed('scrap', { netWeight: 320, materialType: 'misc', vehicleNo: '93C-1', plantation: '' }),
    ],
    here,
  )
  expect(list.map(({ id, weighedAs }) => [id, weighedAs])).toEqual([
    ['a', undefined],
    ['b', undefined],
    ['m', 1],
    ['again', undefined],
    ['scrap', 2],
  ])
  // Five entries less the two that are tied to a weighed truck.
  expect(trucksOf(list)).toHaveLength(3)
  expect(
    list.map(({ muNuoc = 0 }) => muNuoc),
    'each load is weighed once',
  ).toEqual([5200, 0, 0, 5200, 0])
  // The 320 kg come from truck b's own entry; the slip tied to it is not added again.
  expect(miscKg(list)).toBe(320)
})

test('of two equal loads that were typed in, each keeps its own ticket when the other one is withdrawn', () => {
  const slip = (id: string, ticket: string) => ({ id, ticket, plantation: 'Đội J', netWeight: 5200 })
  // Slip m names a ticket that is no longer there. Truck b would fit it by weight and team, but
  // slip n names b, so m stays a truck of its own.
  const list = receiptsOf(day, [truck('b', { muNuoc: 5200, donVi: 'Đội J' })], [slip('m', 'a'), slip('n', 'b')], here)
  expect(trucksOf(list).map(({ id }) => id)).toEqual(['b', 'm'])
})

test('latex that was typed in is in the totals of its kind', () => {
  const misc = { vehicleNo: '93C-1', materialType: 'misc', drcPercent: 50 } as const
  const list = receiptsOf(
    day,
    [truck('a', { muDong: 100, tongQKho: 40 })],
    [
      { ...misc, id: 'cup', miscSubType: 'chen', netWeight: 300, dryWeight: 150 },
      { ...misc, id: 'ground', miscSubType: 'dat', netWeight: 20, dryWeight: 10 },
    ],
    here,
  )
  expect(list[1]).toMatchObject({ muChen: 300, qkMuChen: 150 })
  // 100 + 300 + 20 = 420: the latex from the ground has no column of its own and is counted by its
  // net weight.
  expect([miscKg(list), list.map(({ tongQKho }) => tongQKho)]).toEqual([420, [40, 150, 10]])
})

// The order of the checks decides mixed factories: LatexHA wins over SVR10. No products at all
// gives the same kind as SVR3L.
test.each([
  [['SVR10', 'SVR20'], 'mutap'],
  [['LatexHA', 'SVR10'], 'latex'],
  [['SVR3L'], 'munuoc'],
  [[], 'munuoc'],
])('a factory that makes %j is %s', (products, kind) => expect(factoryKind(products)).toBe(kind))

test("the field's DRC stands beside the factory's of the same vehicle and day", () => {
  const note = (id: string, createdAt: string, drcPercent: number, more = {}) => ({
    id,
    createdAt,
    drcPercent,
    vehicleNo: id,
    materialType: 'latex' as const,
    ...more,
  })
  // The first truck x has no DRC and can't be paired, so its note must go to x2.
  const receipts = [
    ...receiptsOf('2026-02-28', [truck('x', { soXe: 'x' }), truck('x2', { soXe: 'x', drc: 29 })], [], here),
    ...receiptsOf(
      '2026-02-10',
      [truck('y', { soXe: 'y', drc: 31.5 }), truck('z', { soXe: '93C-1', drc: 30 })],
      [],
      here,
    ),
  ]
  const notes = [
    note('x', '2026-02-28T16:30:00Z', 31.5), // 23:30 in Vietnam, the last day of the month
    note('y', '2026-02-10T02:00:00Z', 30),
    note('93C1', '2026-02-10T02:00:00Z', 30),
    note('y', '2026-02-28T17:30:00Z', 30), // March
    note('y', '2026-02-10T02:00:00Z', 30, { materialType: 'coagulum' }),
    note('y', '2026-02-10T02:00:00Z', 0),
  ]
  const pairs = drcPairs(notes, receipts, '2026-02')
  // x: 31.5 - 29 = 2.5; y: 30 - 31.5 = -1.5. Plates are compared exactly here, so the note of 93C1
  // does not find the truck 93C-1 and stays without a partner.
  expect(pairs.map(({ vehicle, factory, difference }) => [vehicle, factory, difference, drcGap(difference)])).toEqual([
    ['x', 29, 2.5, 'wide'],
    ['y', 31.5, -1.5, 'some'],
    ['93C1', null, null, 'none'],
  ])
  // Means over the two matched pairs only: (31.5 + 30) / 2, (29 + 31.5) / 2 and (2.5 - 1.5) / 2.
  expect(drcMeans(pairs)).toEqual({ matched: 2, field: 30.75, factory: 30.25, difference: 0.5 })
  // The limits themselves still belong to the milder class, and the sign plays no part.
  expect([drcGap(2), drcGap(-1)]).toEqual(['some', 'close'])
})

test('the DRC of a load is held against its own note when the truck came twice that day', () => {
  const createdAt = '2026-12-31'
  const note = { createdAt, materialType: 'latex', vehicleNo: '61C-1' } as const
  const notes = [
    { ...note, id: 'evening', grossWeight: 1350, drcPercent: 30 },
    { ...note, id: 'morning', grossWeight: 7414, drcPercent: 26.8 },
  ]
  const typed = (id: string, netWeight: number, drcPercent: number) => ({
    id,
    vehicleNo: '61C-1',
    netWeight,
    drcPercent,
  })
  const found = (...loads: ReturnType<typeof typed>[]) =>
    drcPairs(
      notes,
      receiptsOf(createdAt, [], loads, () => true),
      '2026-12',
    ).map(({ factory }) => factory)
  // The closest weights are paired first: 1350 with 1340 (10 kg apart), then 7414 with 7400 (14
  // kg). The result follows the order of the notes, not of the loads.
  expect(found(typed('a', 7400, 27), typed('b', 1340, 29.8))).toEqual([29.8, 27])
  // A single load goes to the nearer note; the other gets null rather than the same load twice.
  expect(found(typed('b', 1340, 29.8))).toEqual([29.8, null])
})

test('a load that is typed in twice from one ticket is named, whatever number the second receipt gets', () => {
  const first = { id: 'a', receiptNo: 'PN1', date: new Date('2026-12-31'), vehicleNo: '93C-110.40', netWeight: 1240 }
  const again = { date: '2026-12-31', vehicleNo: '93c 11040', netWeight: 1240 }
  // A Date and a text of the same day are equal here, and so are plates that differ in case,
  // spaces and punctuation.
  expect(typedTwice(again, [first])).toContain('đã có phiếu PN1')
  // One difference each: the receipt itself by its id, the next day, and another weight.
  const others = [
    { ...again, id: 'a' },
    { ...again, date: '2027-01-01' },
    { ...again, netWeight: 1250 },
  ]
  expect(others.map((one) => typedTwice(one, [first]))).toEqual(['', '', ''])
})
