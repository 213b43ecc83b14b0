/*
 * Checks how typed slips and the weighbridge's records merge: the ids that come out show which
 * loads were taken for one and the same. The makers give slips and records the same day, seller
 * and weight, so a case names just what differs.
 */
import { expect, test } from 'vitest'
import type { FactoryReceipt } from '#records/factory-receipts'
import type { HarvestRecord } from '#records/harvest'
import { withSlips } from './typed-slips'

/**
 * Date counts months from 0, so month 11 is the December of the slips.
 */
const at = (minute: number) => ({ createdAt: new Date(2026, 11, 1, 8, minute) })
const slip = (id: string, more: object) =>
  ({ id, date: '2026-12-01', factory: 'A1', vehicleNo: '70C-1', plantation: 'Hộ Tám', netWeight: 4000, ...more }) as {
    id: string
  } & FactoryReceipt
const record = (id: string, more: object) =>
  ({ id, importDate: '2026-12-01', soXe: 'K1', donVi: 'Hộ Tám', muNuoc: 4000, ...more }) as {
    id: string
  } & HarvestRecord

// Records come out first, then the slips that found none. Slip b is listed before a, yet a was
// typed at 8:02 and takes w, so b of 8:03 stays.
test.each<[string, ReturnType<typeof record>[], ReturnType<typeof slip>[], string[]]>([
  [
    'weighed after somebody had typed it as bought',
    [record('p', { manual: true, ...at(1) })],
    [slip('s', at(2))],
    ['p'],
  ],
  ['beside one that is typed later', [record('p', { manual: true, ...at(3) })], [slip('s', at(2))], ['p', 's']],
  ['that turned round to the other area', [record('w', { wexDvcs: 'A02' })], [slip('s', at(2))], ['w']],
  ['typed by two people, before its ticket came', [record('w', {})], [slip('b', at(3)), slip('a', at(2))], ['w', 'b']],
  ['whose weight was rounded', [record('w', { muNuoc: 3999.5 })], [slip('s', {})], ['w']],
])('a truck %s', (_, harvest, slips, trucks) => {
  expect(withSlips(harvest, slips).map(({ id }) => id)).toEqual(trucks)
})

test('until its ticket is tested, a truck has the DRC that was typed', () => {
  const drcNow = (drc: number) => withSlips([record('w', { drc })], [slip('s', { drcPercent: 28 })])[0]!.drc
  expect([drcNow(0), drcNow(26.8)]).toEqual([28, 26.8])
})
