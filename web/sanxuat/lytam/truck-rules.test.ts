/*
 * Checks when a truck row is refused, what is asked first, and how rows of one truck affect each
 * other. The base row is weighed by hand, 5,300 − 2,300 = 3,000 kg; wex marks a row that came from
 * a ticket.
 */
import { expect, test } from 'vitest'
import type { TruckRow } from '#records/latex-workbook'
import { otherPartsOf, problemOf, questionsOf, typedBefore } from './truck-rules'

const wex = { id: 'w1', soXe: '61H-1', ngay: '2026-03-02', trip: 1, dvcs: 'A01', soCt: '', thuMua: false }
const row: TruckRow = { xe: '61H-1', can1: 5300, can2: 2300, nhan: 3000, drc: 30 }
const unweighed = { can1: null, can2: null }

// With a ticket both weights may be missing, but not just one. An empty drc passes, 0 does not.
test.each<[string, Partial<TruckRow>, TruckRow?]>([
  ['', {}],
  ['', { drc: null }],
  ['Nhập số xe', { xe: null }],
  ['Nhập đủ Cân lần 1 và Cân lần 2', unweighed],
  ['Nhập đủ Cân lần 1 và Cân lần 2', { can2: null }, { wex }],
  ['Cân lần 1 phải lớn hơn Cân lần 2 (KL mủ nhà máy nhận > 0)', { can2: 5300 }],
  ['', unweighed, { wex }],
  ['Nhập KL nhà máy nhận (kg)', { ...unweighed, nhan: 0 }, { wex }],
  ['DRC phải trong khoảng 0–100%', { drc: 0 }],
])('a truck is refused: "%s"', (problem, typed, shown) => expect(problemOf({ ...row, ...typed }, shown)).toBe(problem))

// Twins need equal weights: 5,400 against 5,300 raises no question. A row with shown is a
// correction, so it is not asked about as a duplicate.
test.each<[string, string[], TruckRow | undefined, TruckRow[], string?]>([
  ['once', [], undefined, [{ ...row, can1: 5400 }]],
  ['twice', ['Sổ ngày này đã có xe 61H-1, cân 5.300 – 2.300 kg. Vẫn ghi thêm?'], undefined, [row]],
  ['twice on purpose, of which one is corrected', [], { ...row, ph: 10 }, [row]],
  ['by hand, after its ticket', ['Xe 61H-1 đã nạp từ WEX trong ngày'], undefined, [{ xe: '61H-1', wex }]],
  ['of which a part is corrected', [], { ...row, wex }, [{ xe: '61H-1', wex }]],
  ['with more than it brought', ['Xe chỉ còn 5 kg. Vẫn lưu?'], { ...row, wex }, [], 'Xe chỉ còn 5 kg'],
])('a truck %s', (_, titles, shown, others, more) => {
  expect(questionsOf(row, shown, others, more).map(({ title }) => title)).toEqual(titles)
})

test('the next trip of a truck that was typed in is another load', () => {
  // 9a matches 1-9A without prefix or case; 1-9A2 is a further trip, and the row of 1-10A has a
  // ticket.
  const weighed = ['1-9A', '1-9A2', '1-10A'].map((soXe) => ({ soXe }))
  expect(typedBefore(weighed, [{ xe: '9a' }, { xe: '1-10A', wex }])).toEqual([{ soXe: '1-9A' }])
})

test('the other parts of a truck take the readings that they shared', () => {
  const shown = { ...row, wex, ph: 10 }
  // Both parts had drc 30, so it follows to 31; ph 9 already differed from 10 and stays.
  const others = [
    { xe: '61H-1', wex, drc: 30, ph: 9 },
    { xe: '61H-2', drc: 30 },
  ]
  expect(otherPartsOf(others, shown, { ...shown, drc: 31, ph: 11 })).toEqual([
    { one: others[0], readings: { drc: 31 } },
  ])
})
