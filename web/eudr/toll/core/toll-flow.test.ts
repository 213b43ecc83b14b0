/*
 * Checks how receipts are shared out to trucks and how a transshipment becomes vehicles to the
 * company, on small records held in memory. `take` sends the common receipts through stockRows and
 * allocateStock and flattens the outcome to "receipt kilograms" entries with the shortage last, so
 * one array shows order, amounts and what is missing. The vehicle test builds its own shipments
 * and outputs, but reuses the ids of the same receipts.
 */
import { expect, test } from 'vitest'
import type { TollReceipt, TollShipment, TollTransshipment } from '#records/toll'
import { allocateStock, changedOutputs, companyVehicles, plotsOf, stockRows, type Stock } from './toll-flow'

const receipt = (id: string, ngay: string, freshKg: number, more: Partial<TollReceipt> = {}) =>
  ({ id, ngay, freshKg, subtype: 'dong', receptionPointId: 'p', plotCodes: [id, 'chung'], ...more }) as TollReceipt
const shipment = (id: string, more: Partial<TollShipment>) =>
  ({ id, receiptRefs: [], plotCodes: [], ...more }) as unknown as TollShipment

/**
 * Out of day order on purpose, since stockRows has to sort them. "day" and "other" are the oldest
 * and largest, so a filter by kind or point that let them through would change nearly every
 * expected result.
 */
const receipts = [
  receipt('b', '2024-05-03', 50),
  receipt('c', '2024-05-02', 80, { subtype: 'chen' }),
  receipt('a', '2024-05-01', 100),
  receipt('day', '2024-01-01', 900, { subtype: 'day' }),
  receipt('other', '2024-01-01', 900, { receptionPointId: 'q' }),
]
const stock: Stock = { receipts, shipments: [], category: 'dongchen', pointId: 'p' }
const take = (kg: number, more: Partial<Stock> = {}) => {
  const { entries, short } = allocateStock(stockRows({ ...stock, ...more }), kg)
  return [...entries.map((one) => `${one.receiptId} ${one.kg}`), short]
}

test('a truck takes from the oldest receipts of its kind and point', () => {
  expect(take(150)).toEqual(['a 100', 'c 50', 0])
  expect(take(300)).toEqual(['a 100', 'c 80', 'b 50', 70])
  // Below ROUNDING_KG, so the loop ends before the first receipt and the rest rounds to 0.
  expect(take(0.00005)).toEqual([0])
  expect(take(-5)).toEqual([0])
  const shipments = [
    shipment('old', { receiptRefs: ['a'] }), // took its receipts whole
    shipment('new', { receiptRefs: ['c'], allocations: [{ receiptId: 'c', ngay: '', kg: 30.5 }] }),
  ]
  // "a" counts as given whole, 100 kg, and is skipped with 0 left; "c" has 80 - 30.5 = 49.5. With
  // 50 from "b" that makes 99.5 of 150, so 50.5 is short.
  expect(take(150, { shipments })).toEqual(['c 49.5', 'b 50', 50.5])
  // Leaving out "new" gives "c" its full 80 again, as when that shipment is being edited.
  expect(take(60, { shipments, except: 'new' })).toEqual(['c 60', 0])
  expect(take(300, { until: '2024-05-02' })).toEqual(['a 100', 'c 80', 120]) // entered late, it left before "b" came
  // An id without a receipt adds nothing, and the shared plot "chung" appears once, where it was
  // first met.
  expect(plotsOf(['a', 'gone', 'c'], receipts)).toEqual(['a', 'chung', 'c'])
})

test('each vehicle to the company carries all receipts and plots; accepted ones keep their place', () => {
  const outputs = [{ vehicleNo: '61C-1', weighedKg: 1950, drc: 52.5 }, { vehicleNo: '61C-2' }]
  const transship = {
    id: 't',
    inputShipmentIds: ['s1', 'gone', 's2'],
    outputs,
    plotCodes: ['x'],
  } as unknown as TollTransshipment
  const shipments = [shipment('s1', { receiptRefs: ['a', 'b'] }), shipment('s2', { receiptRefs: ['b', 'c'] })]
  // 1950 kg at a DRC of 52.5 gives 1023.75 dry. The missing shipment "gone" is passed over.
  expect(companyVehicles(transship, shipments)).toMatchObject([
    { id: 't#0', freshKg: 1950, dryKg: 1023.75, accepted: true, receiptRefs: ['a', 'b', 'c'], plotCodes: ['x'] },
    { id: 't#1', freshKg: 0, dryKg: null, accepted: false, receiptRefs: ['a', 'b', 'c'] },
  ])
  // The blank is dropped before positions are compared, so the third plate moves up to the second
  // place, where the unaccepted 61C-2 gives way.
  expect(changedOutputs(['61C-1', ' ', ' 61c-3'], outputs)).toEqual([outputs[0], { vehicleNo: '61C-3' }])
  // The accepted plate would slip from the first place to the second.
  expect(() => changedOutputs(['61C-0', '61C-1'], outputs)).toThrow('61C-1')
  expect(changedOutputs(['61C-7'], outputs)).toEqual([{ ...outputs[0], vehicleNo: '61C-7' }]) // its plate was misread
})
