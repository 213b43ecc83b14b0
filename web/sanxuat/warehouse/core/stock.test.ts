/*
 * Checks the stock arithmetic on small hand-made lots and vouchers: what was shipped and packed in
 * all and on one day, how both sources add up by product, and which lots a typed number means. The
 * builders fill in only what a case leaves out, and one fixed day stands for today, so the
 * expected kilograms can be added up by hand.
 */
import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import type { WarehouseVoucher } from '#records/warehouse-vouchers'
import { lotsMeant, packedOn, shippedOn, shippedWeight, stockOf } from './stock'

const day = '2026-03-05'
const lot = (more: Partial<FinishedLot> & { shippedDate?: string }): FinishedLot => ({
  id: '',
  product: 'SVR3L',
  ...more,
})
const voucher = (type: 'in' | 'out', quantity: number, product = 'SVR3L', date: Date | string = new Date(day)) =>
  ({ code: 'PK', type, quantity, product, date }) as WarehouseVoucher

// Columns: fields of the lot, kilograms shipped in all, kilograms shipped on the day. An empty
// list of shipments falls back on `shippedDate`, and a weight shipped without any date counts only
// in the total. In the last row 100 + 50 are of the day and 150 are not.
test.each([
  [{ totalWeight: 0, weightKg: 500, status: 'shipped' }, 0, 0],
  [{ weightKg: 500, status: 'shipped', shippedDate: `${day}T08:00` }, 500, 500],
  [{ weightKg: 500, status: 'shipped', shippedDate: day, shipments: [] }, 500, 500],
  [{ weightKg: 500, status: 'packed', shippedWeight: 300 }, 300, 0],
  [
    {
      weightKg: 500,
      shippedWeight: 300,
      shipments: [
        { date: day, weight: 100 },
        { date: day, weight: 50 },
        { date: '2026-03-01', weight: 150 },
      ],
    },
    300,
    150,
  ],
] as const)('what was shipped of %o', (fields, all, today) => {
  const one = lot(fields as unknown as FinishedLot)
  expect([shippedWeight(one), shippedOn(one, day)]).toEqual([all, today])
})

test('lots and vouchers together are the stock', () => {
  const lots = [
    lot({ weightKg: 4000, packDate: day, productionDate: '2026-03-01', materialSource: 'congty' }),
    // Filled up twice, the second time on the day.
    lot({
      weightKg: 1000.1,
      shippedWeight: 500.1,
      packDate: day,
      topUps: [
        { addBales: 1, prev: { totalWeight: 500, packDate: '2026-03-01' } },
        { addBales: 1, prev: { totalWeight: 900, packDate: '2026-03-02' } },
      ],
    }),
    lot({ product: undefined, grade: 'SVR 10', weightKg: 1000, productionDate: '2026-03-01' }),
    lot({ product: 'SVR20', weightKg: 70, productionDate: '2026-03-01' }),
  ]
  const vouchers = [
    voucher('in', 12.5),
    voucher('out', 2.5, 'SVR3L', '2026-03-04'),
    voucher('out', 1000, 'SVR5'),
    voucher('in', 1000, 'SVR5', '2026-03-04'),
  ]
  const { all, today, products } = stockOf(lots, vouchers, ['SVR3L', 'SVR5', 'SVR10'], day)
  // In: lots 4000 + 1000.1 + 1000 + 70, vouchers 12.5 + 1000. The 70 of SVR20 count here although
  // that product isn't asked for and gets no row.
  expect(all).toEqual({ in: 7082.6, out: 1502.6, stock: 5580 })
  // In: 4000 + 12.5 + the last filling, 1000.1 - 900 = 100.1.
  expect(today).toMatchObject({ in: 4112.6, out: 1000 })
  // 'SVR 10' is found under SVR10, and exactly 1000 is still low, while a stock of 0 is not.
  expect(products).toMatchObject([
    {
      stock: 4510,
      low: false,
      sources: [
        { source: '', in: 1000.1, out: 500.1, stock: 500 },
        { source: 'congty', stock: 4000 },
      ],
    },
    { product: 'SVR5', stock: 0, low: false, sources: [] },
    { product: 'SVR10', stock: 1000, low: true },
  ])
})

test('bales that filled up an older lot are packed on the day of the filling, though they were pressed the day before', () => {
  const [earlier, pressed] = ['2026-03-02', '2026-03-04']
  const prev = { totalWeight: 3333, packDate: earlier }
  const filled = lot({ weightKg: 4800, packDate: pressed, topUps: [{ addBales: 44, prev, at: `${day}T02:00:00Z` }] })
  // The filling's own time goes before `packDate`, so the day of pressing gets 0 and the day of
  // filling 4800 - 3333 = 1467.
  expect([earlier, pressed, day].map((one) => packedOn(filled, one))).toEqual([3333, 0, 1467])
  const packedTrolleys = [{ recId: 'r', trolleyNo: '1', packedAt: `${day}T02:00:00Z` }]
  const fresh = lot({ weightKg: 4800, packDate: pressed, packedTrolleys })
  expect([pressed, day].map((one) => packedOn(fresh, one))).toEqual([0, 4800])
})

test('a typed lot number means the lots of which something can go out or come back; a year settles it', () => {
  const goods = { code: '9', factory: 'A1', weightKg: 4800 }
  const lots = [
    lot({ ...goods, id: 'gone', productionDate: '2024-09-01', shippedWeight: 4800 }),
    lot({ ...goods, id: 'old', productionDate: '2025-09-01' }),
    lot({ ...goods, id: 'new', productionDate: '2026-01-05' }),
  ]
  const meant = (batchNo: string, type: 'in' | 'out' = 'out', date = day) =>
    lotsMeant({ type, batchNo, date, product: 'SVR3L', factory: 'A1' }, lots, []).map(({ id }) => id)
  expect(meant('9')).toEqual(['new', 'old'])
  expect(meant('9/2025')).toEqual(['old'])
  // The lot of 2026 begins on 5 January, a day after this voucher.
  expect(meant('9', 'out', '2026-01-04')).toEqual(['old'])
  // Only a lot of which more than 1 kg has left can take goods back.
  expect(meant('9', 'in')).toEqual(['gone'])
  expect(meant('9/2024')).toEqual(['gone']) // the server says that nothing is left
  expect(meant('10')).toEqual([])
})
