/*
 * Checks the reckoning on small hand-made records, without a database. Tanks, batches and lots go
 * through balanceOfDays, whose days mergeDays turns into one row per tank; the totals by source
 * are then built from those rows. Compartments take a path of their own, from bins and their
 * balances to rows and totals. Most expectations name only the fields that matter, so further
 * fields may be there.
 */
import { today } from '#utils/dates'
import { expect, test } from 'vitest'
import type { Tank } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import type { ProductionBatch } from '#records/production-batches'
import { bySource, judgeLoss, shortLabel } from './by-source'
import { compartmentRows, compartmentTotals, type CompartmentBalanceRow } from './compartment-rows'
import { balanceOfDays, baleWeights, mergeDays, tankCodeOf } from './tank-balance'

const day = '2026-03-05'
/**
 * The delivery id is the truck's number, so the same number in two tanks stands for one divided
 * delivery.
 */
const truck = (soXe: string) => ({ deliveryId: soXe, soXe, tripNo: 1, doi: '', ngay: day, allocatedKg: 1 })
const tank = (id: string, more: Partial<Tank>): Tank => ({ id, date: day, factory: 'A1', tankNo: 1, ...more })
/**
 * The id doubles as batch number unless told otherwise; the test of the broken link needs this, as
 * the tank is found by that number.
 */
const batch = (id: string, more: Partial<ProductionBatch>) =>
  ({ id, factory: 'A1', date: day, product: 'SVR3L', batchNo: id, ...more }) as ProductionBatch

test('each tank has what its batches gave: by lots, by counted bales, also over a broken link', () => {
  const tanks = [
    tank('t1', { inputDryKg: 1000, allocations: [truck('9A'), truck('9B')], sourceType: 'congty' }),
    tank('t2', { code: 'H2/1-05/03/26', tankNo: 2, inputDryKg: 500, allocations: [truck('9B')] }),
    tank('t3', { tankNo: 3, vehicleRefs: [{ vehicleNo: '9C' }] }),
    tank('far', { factory: 'A3', code: 'H9' }),
    tank('bin', { materialType: 'coagulum' }),
  ]
  const batches = [
    batch('b1', { sourceTankId: 't1', soBanhThucTe: 30, baleTypeId: 'big' }),
    batch('H02/01_05/03/26', {
      sourceTankId: 'deleted',
      materialSource: 'thumua',
      soBanhByCa: { a: 10 },
      hoBanhExtra: [{ key: 'a', count: 2, baleTypeId: 'big', grade: 'SVR5' }],
    }),
    batch('gone', { sourceTankId: 't1', soBanhThucTe: 99, deletedAt: new Date() }),
    batch('lost', { sourceTankId: 'nowhere' }),
  ]
  const lots = [
    { id: 'l1', hoBanh: { b1: 28 }, totalBales: 36, baleWeight: 35 },
    { id: 'l2', hoBanh: { b1: 5 }, deletedAt: new Date() },
  ] as unknown as FinishedLot[]
  const baleWeight = baleWeights([{ id: 'big', baleWeight: '20' }, { id: 'none' }])
  const found = balanceOfDays({ factory: 'A1', from: day, to: day, tanks, batches, lots, baleWeight })
  // Trucks 9A, 9B and 9C make three, though 9B stands in two tanks. The tank of another factory
  // and the compartment are left out and reported.
  expect(found).toMatchObject({ others: ['H9: NM A3'], compartments: 1, days: [{ date: day, nXe: 3 }] })
  // The batch names a tank that does not exist, but its number leads to t2 in spite of the other
  // spelling. Ten bales of 35 kg and two of 20 kg make 390 kg.
  expect(found.rescued).toEqual([{ batchNo: 'H02/01_05/03/26', code: 'H2/1-05/03/26', kg: 390 }])
  // For t1 the lot decides, not the shift: 28 bales of 35 kg are 980 kg. The deleted lot and the
  // deleted batch add nothing. A loss has a negative difference but a positive percentage: -20 kg
  // of 1000 is 2.
  expect(mergeDays(found.days)).toMatchObject([
    { id: 't1', numXe: 2, nl: 1000, tp: 980, tpSrc: 'lô', pb: 1, diff: -20, hh: 2 },
    { id: 't2', source: 'thumua', nl: 500, tp: 390, tpSrc: 'hồ', pb: 1 },
    { id: 't3', numXe: 1, nl: 0, tp: 0, tpSrc: '', pb: 0, hh: 0 },
  ])
  const together = mergeDays(found.days).map((row) => ({ ...row, source: 'congty' }))
  expect(bySource(together)).toMatchObject([{ ho: 3, xe: 3 }]) // 9B was divided between two tanks
  expect(tankCodeOf('PX-1')).toBeNull()
})

const named = (totalBales: number, blendingRefs: string[], more: Partial<FinishedLot> = {}) =>
  ({ totalBales, totalWeight: totalBales * 33.33, blendingRefs, ...more }) as FinishedLot
/**
 * A lot that was topped up keeps what it was before. Here 123 bales from t1 became 144, so 21
 * belong to the tank that was added.
 */
const filled = (prev: Partial<FinishedLot>) => ({ topUps: [{ addBales: 0, prev }] })

test.each<[string, FinishedLot[], number[]]>([
  [
    'a lot of one is filled up from the next one',
    [named(144, ['t1', 't2'], filled({ totalBales: 123, blendingRefs: ['t1'] })), named(103, ['t2'])],
    [],
  ],
  [
    'the factory counts what it adds to a lot that others have made',
    [
      named(144, ['t1', 't2'], { hoBanh: { b2: 21 }, ...filled({ totalBales: 123, blendingRefs: ['t1'] }) }),
      named(103, ['t2'], { hoBanh: { b2: 103 } }),
    ],
    [0, 124],
  ],
  [
    'one gave bales that were counted into a lot, and others',
    [named(103, ['t2'], { hoBanh: { b2: 103 } }), named(21, ['t2']), named(123, ['t1'])],
    [0, 124],
  ],
  ['nobody knows what each gave to a lot, but the shifts counted', [named(200, ['t1', 't2'])], [123, 124]],
])('two tanks have the losses that they had: %s', (_, lots, counts) => {
  const tanks = [tank('t1', { inputDryKg: 4115 }), tank('t2', { inputDryKg: 4133, tankNo: 2 })]
  const batches = counts.map((soBanhThucTe, at) => batch(`b${at + 1}`, { sourceTankId: `t${at + 1}`, soBanhThucTe }))
  const about = { factory: 'A1', from: day, to: day, tanks, batches, lots, baleWeight: () => 33.33 }
  const losses = mergeDays(balanceOfDays(about).days).map(({ hh }) => hh.toFixed(1))
  // Each case has to end at 123 and 124 bales, in the first one as 21 + 103 for t2. 123 × 33.33 is
  // 4099.59 of 4115 kg, a loss of 0.4 %; 124 × 33.33 is 4132.92 of 4133 kg, which rounds to 0.0.
  expect(losses).toEqual(['0.4', '0.0'])
})

test('a tank that stands in several days is one row with its highest figures', () => {
  const row = { id: 't', label: 'H1', date: '2026-03-01' }
  const days = [
    { date: '2026-03-01', rows: [{ ...row, nl: 1000, nlDay: 1000 }] },
    { date: '2026-03-02', rows: [{ ...row, nl: 1800, nlDay: 800, pb: 0 }] },
    {
      date: '2026-03-03',
      rows: [
        { ...row, nl: 1800, nlDay: 0, tp: 1890 },
        { label: 'H0', date: '2026-03-01' },
      ],
    },
  ]
  // Totals are the highest and not the sum: 1800 kg and not 4600. The daily inputs stay apart, as
  // 1000 and 800. 1890 against 1800 kg is a gain of 90, so the loss is -5 %. With no day telling
  // the batches pb is null, while a known 0 stays 0.
  expect(mergeDays(days)).toMatchObject([
    { label: 'H0', pb: null, nlByDay: { '2026-03-01': 0 }, hh: 0 },
    { nl: 1800, nlByDay: { '2026-03-01': 1000, '2026-03-02': 800 }, pb: 0, tp: 1890, diff: 90, hh: -5 },
  ])
})

test('losses are judged by the limit, sources add up, open compartments have no loss yet', () => {
  expect([5, 5.1, -5.1].map((hh) => judgeLoss(hh, 5))).toEqual(['within', 'loss', 'gain'])
  expect(['H3/1-07/07/2026', 'H1/1-30/06/26', 'H1/1-30/06/26_x'].map(shortLabel)).toEqual([
    'H3/1-07/07',
    'H1/1-30/06',
    'H1/1-30/06',
  ])
  // The tanks of today count as still worked, even where they have some product; the one of the
  // past day is through.
  const rows = mergeDays([
    {
      date: day,
      rows: [
        { label: 'a', date: day, source: 's', nl: 10, tp: 9 },
        { label: 'b', date: today(), source: 's', nl: 30, tp: 2 },
        { label: 'c', date: today(), source: 'z', nl: 50 },
        { label: 'without a DRC', date: day, source: 'z', nl: 0, tp: 9 },
      ],
    },
  ])
  // z leads with 50 kg against 40. The product of s includes the 2 kg of the tank in work, but its
  // loss is that of the other alone: 1 of 10 kg.
  expect(bySource(rows)).toMatchObject([
    { id: 'z', hoDone: 0 },
    { id: 's', nl: 40, tp: 11, ho: 2, hoDone: 1, nlPend: 30, diff: -1, hh: 10 },
  ])
  const bin = (A: number, D: number, xong: boolean) => ({ A, B: 0, C: 0, D, lots: 1, xong }) as CompartmentBalanceRow
  // The missing 40 kg and the gain of 10 leave 30 of 1500 kg, which is 2 %. The open compartment
  // with its 900 kg does not enter.
  expect(compartmentTotals([bin(1000, 40, true), bin(500, -10, true), bin(900, 900, false)])).toMatchObject({ hh: 2 })
  expect(compartmentTotals([bin(900, 900, false)]).hh).toBeNull()
})

test('coagulum that December left in a compartment stands in the balances of January until the compartment is closed', () => {
  const filled = {
    materialType: 'coagulum',
    startDate: '2026-12-21',
    lastInputDate: '2026-12-30',
    inputDryKg: 900,
  } as const
  // Three compartments filled alike: one still open, and two done, of which only "closed" has a
  // balance with a closing day.
  const bins = ['open', 'closed', 'old'].map((id) => tank(id, { ...filled, status: id === 'open' ? 'full' : 'done' }))
  const closed = { A: 900, B: 880, C: 0, D: 20, hh: 2.2, lots: 1, closedOn: '2027-01-05' }
  const inUse = (from: string, to: string) =>
    compartmentRows(bins, { closed }, { factory: 'A1', from, to }).map(({ id }) => id)
  expect(inUse('2026-12-01', '2026-12-31')).toEqual(['open', 'closed', 'old'])
  // "old" has no closing day and its last input was on 30 December, so it ends with that year.
  // "closed" was closed on 5 January and stays for that month; in February only the open one is
  // left.
  expect(inUse('2027-01-01', '2027-01-31')).toEqual(['open', 'closed'])
  expect(inUse('2027-02-01', '2027-02-28')).toEqual(['open'])
  expect(inUse('2026-11-01', '2026-11-30')).toEqual([])
})
