/*
 * Feeds small hand-made sheets and texts to the readers of the device list, from finding the heads
 * and pulling numbers out of symbols to the verdict and whole devices with their notes.
 */
import { expect, test } from 'vitest'
import { readColumnMap, calcKetLuan, devicesIn, fixSymbolFont, parseNumericValue } from './device-list'

test('the heads are found under a title, whole names before parts of names', () => {
  const head = ['STT', 'Tên thiết bị', 'Số hiệu', 'Năm SD', 'KĐBĐ', 'KĐ', 'HC']
  expect(readColumnMap([['DANH MỤC THIẾT BỊ'], [], head])).toEqual({
    headerIdx: 2,
    colMap: { stt: 0, tenThietBi: 1, soHieu: 2, namSD: 3, kdbdd: 4, kiemSoatKD: 5, kiemSoatHC: 6 },
  })
  // The first row has two known heads where three are needed, and the full one is seventh, beyond
  // the five searched, so the usual column order applies.
  const unknown = readColumnMap([['Tên thiết bị', 'Số hiệu'], [], [], [], [], [], head])
  expect([unknown.headerIdx, unknown.colMap.kdbdd, unknown.colMap.ngayCapNhat]).toEqual([0, 7, 14])
})

test.each([
  ['± 0,05 °C', 0.05],
  ['≤ 0,5 %', 0.5],
  ['0,1 ÷ 100', 100],
  ['\uF0B10,1\uF06FC', 0.1],
  ['-', null],
  ['không', null],
])('%s', (text, number) => expect(parseNumericValue(text)).toBe(number))

test('a device is fit when it measures as well as the tests ask', () => {
  expect(fixSymbolFont('\uF0B10,1\uF06FC')).toBe('±0,1°C')
  // Equal values still fit, and a missing requirement gives no verdict.
  expect([calcKetLuan('±0,05', '0,05 g'), calcKetLuan('0,06', '0,05'), calcKetLuan('0,06', '')]).toEqual([
    'PH',
    'KPH',
    '',
  ])
})

test("the list's own form is read back: heads of two lines, below a title of any length", () => {
  const shared = [
    'STT',
    'Tên thiết bị',
    'Số hiệu',
    'KĐBĐ',
    'Yêu cầu sử dụng',
    'HÌNH THỨC KIỂM SOÁT',
    '',
    'Ngày cập nhật',
  ]
  // The company line fills just two cells, so the table starts at the shared heads, the eighth
  // row. Two head lines follow, which makes "Quả cân" row 11.
  const { devices, notes } = devicesIn([
    ['CÔNG TY', '', '', '', '', '', '', 'Phụ lục 2'],
    ...Array.from({ length: 5 }, () => []),
    ['DANH MỤC THIẾT BỊ'],
    shared,
    ['', '', '', '', '', 'HC', 'KT', ''],
    [1, 'Cân', 'CB-01', '\uF0B10,05', '0,1 g', 'X', '-', '14/10/2026'],
    [2, 'Quả cân', '', '', '', '', '', ''],
    ['NGƯỜI DUYỆT'],
  ])
  expect([devices.length, notes]).toEqual([1, ['Dòng 11 (Quả cân): không có số hiệu, không nhập']])
  // No column states a verdict here: PH comes from 0,05 ≤ 0,1.
  expect(devices[0]).toMatchObject({
    soHieu: 'CB-01',
    kdbdd: '±0,05',
    ketLuan: 'PH',
    kiemSoatHC: true,
    kiemSoatKT: false,
    kiemSoatKD: false,
    ngayCapNhat: '2026-10-14',
  })
})
