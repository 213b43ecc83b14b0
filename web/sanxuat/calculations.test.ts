/*
 * Runs the exported calculations on fixed inputs and compares the number together with the
 * Vietnamese formula text, so a change of rounding or wording in either fails here. No state is
 * shared and the tests may run in any order. The pH case also depends on the band that the
 * standards give for SVR3L.
 */
import { expect, test } from 'vitest'
import { SanxuatCalculations as calculations } from './calculations'

// Rows hold input, filled fields and formula. In the second, 30 × 10.000 / 12.000 gives 25.0.
// Raising the DRC from 25 to 30 would need negative water, so that row stays empty.
test.each([
  [{ drcBefore: 30, drcAfter: 25, changed: 'sau' }, { water: 2000 }, 'V = 10.000 x (30/25 - 1) = 2000.0 L'],
  [
    { drcBefore: 30, water: 2000, changed: 'nuoc' },
    { drcAfter: 25 },
    'DRC sau = 30 x 10.000 / (10.000 + 2000) = 25.0%',
  ],
  [
    { drcAfter: 25, water: 2000, changed: 'sau' },
    { drcBefore: 30 },
    'DRC trước = 25 x (10.000 + 2000) / 10.000 = 30.0%',
  ],
  [{ drcBefore: 25, drcAfter: 30, changed: 'sau' }, {}, ''],
  [{ drcAfter: 25, water: 2000, changed: 'truoc' }, {}, ''],
  [{ weight: 0, drcBefore: 30, drcAfter: 25, changed: 'sau' }, {}, 'Nhập NL Đầu Vào (kg) trước để tự tính'],
] as const)('dilution of %o', (given, result, formula) => {
  const nothing = { drcBefore: null, drcAfter: null, water: null }
  // The spread lets a row replace the weight of 10.000, as the last one does with 0; fields that a
  // row does not name must be null.
  expect(calculations.calcDilution({ weight: 10_000, ...given })).toEqual({ ...nothing, ...result, formula })
})

test('doses and efficiency come with their formulas', () => {
  const { calcNa2S2O5, calcLatexEfficiency, calcDAHP } = calculations
  const formula = 'Q.khô = 10.000 x 25% = 2500 kg = 2.500 tấn × 1.2 kg/t = 3.00 kg'
  expect(calcNa2S2O5(10_000, 25, 'SVR3L')).toEqual({ value: 3, formula })
  expect(calcNa2S2O5(10_000, 25, 'SVRL').formula).toContain('× 1 kg/t = 2.50 kg')
  expect(calcLatexEfficiency(60, 30, 30, 60).formula).toBe('HS = (60 × 30) / (30 × 60) × 100 = 100.0%')
  // 0.2 × 5.43 is 1.086, which rounds to 1.09.
  expect(calcDAHP(0.2)).toEqual({ value: 1.09, formula: 'DAHP = 0.2 × 5.43 = 1.09 (TCCS 107 Đ8.6)' })
})

test('typed times never show an hour or minute that no clock has', () => {
  // 2561 is clamped twice: 25 becomes 23, then 61 becomes 59. In 730 the leading 7 cannot begin an
  // hour, so a 0 goes before it.
  const times = {
    730: '07:30',
    2561: '23:59',
    1275: '12:59',
    12345: '12:34',
    '3a4b5': '03:45',
    7: '07',
    24: '23',
    '': '',
  }
  // The typed text stands on both sides so that a failure names its case.
  for (const [typed, formatted] of Object.entries(times))
    expect([typed, calculations.maskTime24(typed)]).toEqual([typed, { formatted, valid: formatted.length === 5 }])
})

test('all readings of a trough are checked against the band of the product', () => {
  // The mean runs over readings, not troughs: (5.4 + 5.1 + 5.3 + 5.8) / 4 = 5.4. The null of the
  // third trough counts nowhere.
  const troughs = [
    { muong: 1, ph: 5.4 },
    { muong: 2, phDau: 5.1, phGiua: 5.3, phCuoi: 5.8 },
    { muong: 3, ph: null },
  ]
  const { channels, avgPH, warnings } = calculations.analyzeMuongPH(troughs, 'SVR3L')
  expect([channels.map((trough) => trough.warnings), avgPH, warnings]).toEqual([[0, 2, 0], 5.4, 2])
})
