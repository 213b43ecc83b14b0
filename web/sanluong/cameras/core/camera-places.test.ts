/*
 * Checks the pure rules for cameras without a page or a database: shortening names, finding the
 * camera a pasted line means, and telling which devices are free.
 */
import { expect, test } from 'vitest'
import { freeDevices, readCameraLine, shortName } from './camera-places'

test('short names', () => {
  // "Cam cong lo 10" has 14 characters, so it is cut after 12, the last being a space.
  expect(['Camera  Cổng lô 10', 'Cam Đội 3', 'Nhà máy A1', ''].map(shortName)).toEqual([
    'Cam cong lo …',
    'Cam doi 3',
    'NM a1',
    '',
  ])
})

/**
 * The first name is contained in the second, so an exact match must be tried before a partial one;
 * "Cổng lô" alone fits both.
 */
const rows = [
  { key: 'id:a', ten: 'Cổng lô 10', serial: 'AB12' },
  { key: 'id:b', ten: 'Cổng lô 101', serial: '' },
  { key: 'sn:CD34', ten: 'Chốt đội 3', serial: 'CD34' },
]
const at = '11.2105, 106.779'
test.each([
  [`Cổng lô 10\t${at}`, 'id:a'],
  [`tên khác ab 12\t11.2105\t106.779`, 'id:a'],
  [`Chốt Đội 3: ${at}`, 'sn:CD34'],
  [`https://maps.example/@11.2105,106.779,17z CD34`, 'sn:CD34'],
  [`Cổng lô\t${at}`, 'Cổng lô 11.2105, 106.779 — khớp 2 camera, ghi rõ hơn (dùng số sê-ri)'],
  [`Kho\t${at}`, 'Kho 11.2105, 106.779 — không thấy camera nào khớp'],
  ['Chốt đội 3', 'Chốt đội 3 — không thấy toạ độ'],
  ['Tên camera\tToạ độ', undefined],
])('the pasted line "%s"', (line, expected) => {
  const read = readCameraLine(line, rows)
  expect(read && (read.fault ?? read.row.key)).toBe(expected ?? null)
})

test('a device is free until a camera has its number, however that is written', () => {
  const device = (serial: string) => ({ serial, ten: serial, kenh: '0' })
  expect(freeDevices([device('AB12'), device('CD34')], [{ serial: 'ab12' }, { serial: '' }])).toEqual([device('CD34')])
})
