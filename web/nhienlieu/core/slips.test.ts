import { expect, test } from 'vitest'
import type { LedgerEntry } from '#records/fuel'
import { problemOf, type Slip, twinOf } from './slips'

const slip: Slip = { kieu: 'cap', uid: 'an', loaiId: '1', lit: 45, canCu: '', ghiChu: '' }
const adjustment: Slip = { ...slip, kieu: 'dieuChinh', lit: -10, ghiChu: 'Quên quẹt thẻ' }

test.each<[string, Slip, number]>([
  ['', slip, 45],
  ['Chưa chọn người nhận.', { ...slip, uid: '' }, 45],
  ['Chưa chọn loại nhiên liệu.', { ...slip, loaiId: '' }, 45],
  ['Nhập số lít lớn hơn 0.', slip, NaN],
  ['Nhập số lít lớn hơn 0.', { ...adjustment, lit: 10 }, -10],
  ['Điều chỉnh cần ghi lý do.', { ...adjustment, ghiChu: '' }, 10],
  ['', adjustment, 10],
])('a slip is refused: "%s"', (problem, typed, litres) => expect(problemOf(typed, litres)).toBe(problem))

const [yesterday, lastMonth] = [{ ngay: '2026-03-30' }, { ngay: '2026-02-28' }]
test.each<[string, boolean, Slip, Partial<LedgerEntry>]>([
  ['without a paper', false, slip, yesterday],
  ['by the same words', true, { ...slip, canCu: 'định mức' }, { ...yesterday, canCu: 'Định mức' }],
  ['by the words of each month', false, { ...slip, canCu: 'Định mức' }, { ...lastMonth, canCu: 'Định mức' }],
  ['by the same numbered paper', true, { ...slip, canCu: 'giấy 118' }, { ...lastMonth, canCu: 'Giấy 118', lit: 60 }],
  ['that was cancelled', false, { ...slip, canCu: 'Giấy 118' }, { ...yesterday, canCu: 'Giấy 118', daHoan: true }],
  ['of another fuel', false, { ...slip, canCu: 'Giấy 118' }, { ...yesterday, canCu: 'Giấy 118', loaiId: '2' }],
  ['of one mistake', true, adjustment, { ...yesterday, ghiChu: 'Không quẹt thẻ' }],
  ['of a mistake of last month', false, adjustment, lastMonth],
  ['in the other direction', false, adjustment, { ...yesterday, lit: 10 }],
])('a slip %s has been made already: %s', (_, isMade, typed, entry) => {
  const made = { ...typed, canCu: '', ...entry } as LedgerEntry
  expect(twinOf(typed, [made], '2026-03-31')).toBe(isMade ? made : undefined)
})
