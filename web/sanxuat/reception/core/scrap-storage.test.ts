/*
 * Checks, on plain in-memory records, which trucks are offered with scrap, how ticked trucks add
 * up, and which kinds of scrap occupy the same weight of a truck.
 */
import { expect, test } from 'vitest'
import { holderOf, scrapTrucks, truckTotals } from './scrap-storage'

const truck = (id: string, more: object) => ({
  id,
  importDate: '',
  month: '',
  source: 'WEX' as const,
  soCt: id,
  ...more,
})

test('trucks with scrap are offered once; ticked ones fill the fields', () => {
  const trucks = scrapTrucks(
    [
      truck('a', { muDong: 120, qkMuDong: 60, soXe: '1-9A' }),
      truck('b', { muDong: 80, qkMuDong: 44, muChen: 10, vehicleNo: '93C' }),
      truck('a', { muDong: 7 }),
      truck('c', { muNuoc: 900 }),
      truck('d', { muChen: 5, wexDvcs: 'A01' }),
      { ...truck('e', { muChen: 5 }), source: 'WEX_PURCHASE' as const },
    ],
    ({ wexDvcs }) => !wexDvcs,
  )
  // The second 'a' repeats a ticket, 'c' has fresh latex only, 'd' fails the area check and 'e' is
  // a purchase.
  expect(trucks.map(({ ticket, vehicleNo }) => [ticket, vehicleNo])).toEqual([
    ['a', '1-9A'],
    ['b', '93C'],
  ])
  // Dry over fresh is (60 + 44) / (120 + 80) = 52 %; averaging the trucks' own 50 % and 55 % would
  // give 52.5.
  expect(truckTotals(trucks, 'dong')).toEqual({ weight: 200, drcPercent: 52, dryWeight: 104 })
  expect(truckTotals(trucks, 'chen')).toEqual({ weight: 10, drcPercent: null, dryWeight: null })
})

test('kinds that are weighed as coagulum share the weight of a truck, others do not', () => {
  const entries = [{ sourceReceipts: ['a'], miscType: 'dam', compartment: '4' }]
  expect((['dong', 'chen'] as const).map((column) => holderOf(entries, 'a', column))).toEqual(['4', ''])
})
