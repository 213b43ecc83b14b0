/*
 * Checks what is held against a delivery instruction before it is stored: a missing field refuses
 * it, while a number in use, an early date or too little stock only brings up words to ask about.
 */
import { expect, test } from 'vitest'
import type { Instruction } from '#records/orders'
import { beyondStock, doubtsOf, problemOf } from './instruction'

const record = { diCode: 'CT2610-A', orderId: 'hd', factory: 'A1', product: 'SVR3L', tons: 40 }

test.each<[string, Partial<Instruction>]>([
  ['', {}],
  ['Nhập số chỉ thị', { diCode: '', orderId: '' }],
  ['Chọn hợp đồng trước', { orderId: '' }],
  ['Chọn nhà máy giao hàng', { factory: '' }],
])('a delivery instruction is refused: "%s"', (problem, typed) => {
  expect(problemOf({ ...record, ...typed })).toBe(problem)
})

test.each<[string, string[], Partial<Instruction>]>([
  ['its own number, as it stood', [], { notes: 'gấp' }],
  ['the number of another one', ['Đã có chỉ thị ct2610-b của hợp đồng HD-1'], { diCode: 'CT2610-B' }],
  [
    'a day before its contract',
    ['Ngày giao 01/10/2026 trước ngày hợp đồng 14/10/2026.'],
    { deliveryDate: '2026-10-01' },
  ],
])('a delivery instruction with %s', (_, doubts, changes) => {
  const all = [{ id: 'mine' }, { id: 'b', diCode: 'ct2610-b', orderCode: 'HD-1' }]
  // Only changed fields are passed, so the case with new notes has no number to look for and no
  // day to compare.
  expect(doubtsOf(changes, 'mine', all, { contractDate: '2026-10-14' })).toEqual(doubts)
})

test('more than the stock has is asked about, a rounding is not', () => {
  // 40 - 39.9996 is 0.0004, which is within the TOLERANCE of 0.0005.
  expect(beyondStock(record, 39.9996)).toBe('')
  expect(beyondStock(record, 12.5)).toContain('(40 tấn) VƯỢT tồn còn lại (12,5 tấn) của SVR3L')
})
