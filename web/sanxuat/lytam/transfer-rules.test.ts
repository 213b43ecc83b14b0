/*
 * Checks both answers given before a filling is stored: the one problem that refuses it, and the
 * questions to confirm. Both tables start from the same acceptable filling of 10,000 litres and
 * change just what a case is about.
 */
import { expect, test } from 'vitest'
import type { StorageLot, TransferRow } from '#records/latex-workbook'
import { problemOf, questionsOf } from './transfer-rules'

const day = '2027-01-01'
const row: TransferRow = { bonTC: '1', loai: 'HA', gioDay: '00:10', lit: 10_000, kgTay: null, bonTT: '7' }
const lot = (more: Partial<StorageLot> = {}) =>
  ({
    id: 'l',
    code: '7.1',
    bon: 7,
    nam: 2027,
    lan: 1,
    loai: 'HA',
    status: 'nap',
    ngayBatDau: day,
    ...more,
  }) as StorageLot
/**
 * As stored: with loId and an unchanged bonTT the filling stays in its lot, so a correction
 * replaces the 9,500 kg counted there.
 */
const counted = { ...row, loId: 'l', kg: 9500 }

// The last two cases lower the same filling to 9,000 litres; the second is refused because all
// 9,500 kg have left the lot.
test.each<[string, Partial<TransferRow>, TransferRow?, StorageLot?]>([
  ['', {}],
  ['Nhập sản lượng (lít) hoặc khối lượng (kg)', { lit: null }],
  ['Chọn bồn tồn trữ mủ được bơm lên', { bonTT: null }],
  ['', { lit: 9000 }, counted, lot({ nhap: { [day]: { kg: 9500, lit: 10_000, n: 1, drc: null, tsc: null } } })],
  [
    'Lô 7.1 đã xuất nhiều hơn',
    { lit: 9000 },
    counted,
    lot({
      nhap: { [day]: { kg: 9500, lit: 10_000, n: 1, drc: null, tsc: null } },
      xuat: { s: { kg: 9500, ngay: day } },
    } as Partial<StorageLot>),
  ],
])('a filling is refused: "%s"', (problem, typed, shown, into) => {
  // The text after the first colon names the missing kilograms, so it is cut off.
  expect(problemOf({ ...row, ...typed }, shown, into).split(':')[0]).toBe(problem)
})

const afterMidnight = new Date('2026-12-31T17:20Z') // 00:20 in Vietnam
test.each<[string, string[], Partial<Parameters<typeof questionsOf>[0]>]>([
  ['into the lot of its tank', [], {}],
  ['that lacks a digit', ['950 kg cho 10.000 lít: có đúng không?'], { row: { ...row, kgTay: 950 } }],
  [
    'of the night before, in the new day’s book',
    ['Ngày 01/01/2027 chưa tới 23:50. Lượt của đêm qua ghi ở sổ ngày 31/12/2026.'],
    { row: { ...row, gioDay: '23:50' } },
  ],
  ['of the night, in its own book', [], { row: { ...row, gioDay: '23:50' }, to: '2026-12-31' }],
  [
    'that stands there already',
    ['Sổ ngày này đã có bồn TC 1 đầy lúc 00:10, 9.500 kg. Vẫn ghi thêm?'],
    { others: { t: { ...row, kg: 9500 } } },
  ],
  ['into an empty tank', ['Bồn 7 đang trống. Mở LÔ MỚI Zudor AD cho bồn 7 bắt đầu từ ngày 01/01/2027?'], { lots: [] }],
  [
    'of another kind than a lot without latex',
    ['Lô 7.1 chưa có mủ. Đổi cả lô sang Zudor AD?'],
    { lots: [lot({ loai: 'LA' })] },
  ],
])('a filling %s', (_, titles, more) => {
  // No case gives shown, so each is a new filling. At 00:20, 23:50 is still to come in today's
  // book, not in yesterday's.
  const asked = questionsOf({ row, day, to: day, now: afterMidnight, lots: [lot()], ...more })
  expect(asked.map(({ title }) => title)).toEqual(titles)
})
