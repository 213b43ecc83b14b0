/*
 * Checks a record that stands for lots 200 to 211: its figures per lot, the numbers not yet
 * shipped, and what typed ranges choose from it with the reason for a refusal.
 */
import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import { chosenNumbers, lotRange, rangeText, remainingNumbers } from './lot-ranges'

const run: FinishedLot = {
  id: 'x',
  batchNM: '200',
  fromBatchNM: '200',
  toBatchNM: '211',
  soBanh: 1728,
  weightKg: 60480,
}

test('a run of lots is chosen from by its numbers', () => {
  expect(lotRange(run)).toMatchObject({ count: 12, balesEach: 144, weightEach: 5040 })
  const left = (lot: Partial<FinishedLot>) => rangeText(remainingNumbers({ ...run, ...lot }))
  expect(left({ shippedThroughNM: '205' })).toBe('206–211')
  // A list in `shippedNMs` wins over `shippedThroughNM`, so 204 and 205 remain; 'x' is no number
  // and drops out.
  expect(left({ shippedThroughNM: '205', shippedNMs: ['203', 'x'] })).toBe('200–202, 204–211')
  expect(left({ fromBatchNM: '', toBatchNM: '' })).toBe('200')
  expect(rangeText([7, 3, 4, 5, 9])).toBe('3–5, 7, 9')
})

test.each([
  [['200-201', '205-205', '-'], '200–201, 205', ''],
  [['200-202', '202-203'], '200–203', 'Lô 202 bị chọn trùng'],
  [['208-209'], '208', 'Lô 209 đã xuất trước đó'],
  [['205-204', '206-206'], '206', 'Đến lô phải ≥ Từ lô (205→204)'],
  [['199-201'], '', 'Lô 199–201 ngoài phạm vi 200–211'],
  [['205-'], '', 'Nhập đủ Từ/Đến lô'],
])('%j chooses %s %s', (typed, numbers, reason) => {
  const rows = typed.map((row) => ({ from: row.split('-')[0]!, to: row.split('-')[1]! }))
  // A range that leaves the run is refused whole, so 199–201 gives nothing, while 208–209 loses
  // just the shipped 209. The reason stands beside the numbers that were still accepted.
  const chosen = chosenNumbers({ ...run, shippedNMs: ['209'] }, rows)
  expect([rangeText(chosen.numbers), chosen.reason]).toEqual([numbers, reason])
})
