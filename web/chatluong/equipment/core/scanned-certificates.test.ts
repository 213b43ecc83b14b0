/*
 * Follows a scanned certificate from joined page ranges to a matching device, a cycle and a figure
 * for U. The cases stress where the code must hold back: near codes, ambiguous names and formulas
 * give no automatic answer.
 */
import { expect, test } from 'vitest'
import {
  codeForm,
  cycleBy,
  deviceByText,
  deviceOf,
  joinCertificates,
  nearDevices,
  pagesOf,
  uncertaintyIn,
} from './scanned-certificates'

test('a certificate that a batch has cut is whole again; two with one number far apart stay two', () => {
  const head = { certNo: 'HC-12', pageStart: 5, pageEnd: 6, deviceName: 'Cân', calibratedAt: '2026-03-01' }
  const results = [{ standard: 1, indicated: 1.1 }]
  // Page 7 follows directly on page 6 and the number matches despite case and spaces, so it joins.
  // Page 13 is too far from 7, and both sides have a head, so it starts a new row. The row without
  // a number cannot join anything.
  const rows = joinCertificates([
    [{ certNo: 'A', pageStart: 1, pageEnd: 2, deviceName: 'x' }, head],
    [
      { certNo: ' hc-12 ', pageStart: 7, pageEnd: 7, results, uncertainty: '0,1' },
      { pageStart: 8, deviceName: 'y' },
    ],
    [{ ...head, pageStart: 13, pageEnd: 14 }],
  ])
  expect(rows.map((one) => [one.certNo, one.pageStart, one.pageEnd])).toEqual([
    ['A', 1, 2],
    ['HC-12', 5, 7],
    [undefined, 8, undefined],
    ['HC-12', 13, 14],
  ])
  expect(rows[1]).toMatchObject({ results, uncertainty: '0,1', deviceName: 'Cân' })
  // Pages become zero-based and are cut to the file's length: 5 to 7 of 6 pages gives 4 and 5. A
  // missing end means a single page.
  expect([pagesOf(rows[1]!, 6), pagesOf(rows[2]!, 20)]).toEqual([[4, 5], [7]])
})

const device = (id: string, code: string, name = id, serial = '') => ({ id, code, name, serial })
const devices = [
  device('a', 'ĐNM-07 (QL-3)'),
  device('b', 'PO-02', 'Máy ép', 'SN-991'),
  device('c', 'CB-01', 'Cân 01'),
  device('d', 'CB-02', 'Cân 02'),
]

test('only the very code assigns; near ones are offered', () => {
  expect(codeForm('CB-03 (M-7)')).toBe('cb03')
  expect(deviceOf({ idCode: 'ĐMN-07' }, devices)).toBeUndefined()
  // Two swapped neighbouring letters cost one step, not two.
  expect(nearDevices('ĐMN-07', devices).map(({ device: { id }, away }) => [id, away])).toEqual([['a', 1]])
  // Forms shorter than three characters are not compared at all.
  expect(nearDevices('P2', devices)).toEqual([])
  // A trailing position word is stripped when the full code finds nothing.
  expect(deviceOf({ idCode: 'po 02 UPPER' }, devices)?.device.id).toBe('b')
  expect(deviceOf({ serial: 'sn-991' }, devices)?.device.id).toBe('b')
  expect(deviceOf({ idCode: 'CB-01', serial: 'sn-991' }, devices)?.device.id).toBe('b') // it was CB-01 when it was calibrated
  const label = ({ code, name }: (typeof devices)[number]) => `${code} — ${name}`
  // "cân" is part of two labels and no whole name, so nothing is chosen.
  expect(['cb01', 'cân', 'Máy ép', 'CB-02 — Cân 02'].map((text) => deviceByText(text, devices, label)?.id)).toEqual([
    'c',
    undefined,
    'b',
    'd',
  ])
})

test('a cycle is never guessed', () => {
  const plan = { hieuchuan: { chuKy: 24, moc: '' } }
  expect(cycleBy({ cycleMonths: 12.2 }, { plan })).toBe(12)
  // One day short of a year still counts as 12 months, and the certificate's dates go before the
  // device's 24.
  expect(cycleBy({ calibratedAt: '2026-03-01', calibDueAt: '2027-02-28' }, { plan })).toBe(12)
  expect(cycleBy({ calibratedAt: '2026-03-01' }, { plan })).toBe(24)
  expect(cycleBy({}, {})).toBe(0)
})

// Bracketed text and factors such as k = 2 are removed before the figure is read. That empties the
// bracketed formula, while "x" after 2,5 marks a power of ten, so 2,5 alone is not taken.
test.each([
  ['0,3 mg (k = 2)', 0.3, 'mg'],
  ['U = ± 0,08 °C; k = 2; P = 95 %', 0.08, '°C'],
  ['1.2%', 1.2, '%'],
  ['0,5', 0.5, ''],
  ['(0,2 + 0,001·L) µm', null, ''],
  ['2,5 x 10-3 g', null, ''],
  ['không nêu', null, ''],
])('the uncertainty in "%s"', (text, uValue, unit) => {
  expect(uncertaintyIn(text)).toEqual({ uValue, unit })
})
