/*
 * Checks with small in-memory sheets how driversOf groups vehicles by driver, and how newAddress
 * numbers namesakes when the caller adds each address to the used set.
 */
import { expect, test } from 'vitest'
import { driversOf, newAddress } from './fleet'

test('the fleet sheet gives the drivers of transport with their vehicles', () => {
  const sheet = (name: string, rows: unknown[][]) => ({ name, rows })
  const fleet = sheet('Đội xe', [
    ['DANH SÁCH XE'],
    ['STT', 'Đội xe', 'Số xe (mã)', 'Tên tài xế'],
    [1, ' Vận chuyển ', '61h-01', 'Vũ Văn Lái'],
    [2, 'Văn phòng', '61H-02', 'Hồ Tải'],
    [3, 'VẬN CHUYỂN', '61H-03', 'VŨ  VĂN LÁI'],
    [4, 'Vận chuyển', '', 'Hồ Tải'],
  ])
  const idle: string[] = []
  // The sheet is found by its name although it stands second. Rows 1 and 3 merge under the first
  // spelling; row 2 is of another group, and row 4 has no code, so its driver lands in idle.
  expect([...driversOf([sheet('Khác', []), fleet], idle)]).toEqual([['Vũ Văn Lái', ['61H-01', '61H-03']]])
  expect(idle).toEqual(['Hồ Tải'])
  expect(
    driversOf([
      sheet('Xe', [
        ['Số xe', 'Tên tài xế'],
        ['1', 'A'],
      ]),
    ]).size,
  ).toBe(0)
})

test('two drivers of one name get two addresses', () => {
  const used = new Set<string>()
  const next = () => {
    const address = newAddress('Đỗ Văn Xe', used, 'x.vn')!
    used.add(address)
    return address
  }
  expect([next(), next(), newAddress('–', used, 'x.vn')]).toEqual([
    'taixe.dovanxe@x.vn',
    'taixe.dovanxe2@x.vn',
    undefined,
  ])
})
