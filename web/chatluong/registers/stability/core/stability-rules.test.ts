/*
 * Tries the stability rules as pure functions on hand-made samples, sheets and readings. Each
 * object holds little more than the fields that the rule under test reads, so casts stand in for
 * the rest. Most cases reckon from one sample whose inner limits are 48 and 52 and whose outer
 * ones are 46 and 54.
 */
import { expect, test } from 'vitest'
import type { ControlReading, ControlSheet, ControlSnapshot } from '#records/laboratory-registers'
import {
  conclude,
  controlLimits,
  controlOutdated,
  controlRefusal,
  controlUntil,
  isPlasticity,
  runRules,
} from './stability-rules'

const mooney = { mean: 50, S: 2, buoc: 1, chiTieuTen: 'Độ nhớt Mooney' } as ControlSnapshot
/**
 * The same limits under a name that isPlasticity recognises, so a difference between the two
 * samples comes from the four-of-five rule alone.
 */
const po = { ...mooney, chiTieuTen: 'Độ dẻo P0' }
const readings = (...values: number[]) => values.map((giaTri) => ({ giaTri }) as ControlReading)

test('limits come from the mean before it is rounded, and narrow by the uncertainty', () => {
  // High is 50.24 + 1.02 = 51.26, shown as 51.3. Reckoned from the rounded mean 50.2 it would be
  // 51.22 and give 51.2.
  expect(controlLimits({ mean: 50.24, S: 1.02, buoc: 0.1 })).toMatchObject({
    mean: 50.2, low: 49.2, high: 51.3, min: 48.2, max: 52.3,
  }) // prettier-ignore
  const verdicts = (u: number) => [52, 53, 54, 55].map((value) => conclude(value, { ...mooney, u }).ma)
  expect(verdicts(0)).toEqual(['dat', 'canhbao', 'canhbao', 'khongdat'])
  // With u = 0.5 the bands shrink to 48.5–51.5 and 46.5–53.5, so 52 drops to a warning and 54
  // fails.
  expect(verdicts(0.5)).toEqual(['canhbao', 'canhbao', 'khongdat', 'khongdat'])
  expect(conclude(52, { ...mooney, mean: null }).ma).toBe('')
})

// 60 lies above the band, 40 below, 50 inside. Four readings yield no rule, however far out they
// are.
test.each([
  [mooney, [60, 60, 60, 60], []],
  [mooney, [60, 60, 60, 60, 60], ['5-cung-phia', '4-tren-5']],
  [po, [60, 60, 60, 60, 60], ['5-cung-phia']],
  [mooney, [60, 40, 60, 40, 60], ['4-tren-5', '5-ngau-nhien']],
  [po, [60, 40, 60, 40, 60], ['5-ngau-nhien']],
  [mooney, [60, 40, 50, 40, 60], ['4-tren-5']],
  [po, [60, 40, 50, 40, 60], []],
])('runs of five readings, %#', (ts, values, rules) =>
  expect(runRules(readings(...values), ts).map(({ ma }) => ma)).toEqual(rules),
)

test('Po is a word of its own', () =>
  expect(['Pound', 'Poise', 'độ dẻo Po', 'P₀ (SVR)'].map((chiTieuTen) => isPlasticity({ chiTieuTen }))).toEqual([
    false, false, true, true,
  ])) // prettier-ignore

test('a sheet takes one reading a day, from its first day to the last of the sample, and asks what was done', () => {
  const first = { ngay: '2026-03-02', giaTri: 50 } as ControlReading
  const sheet = { ngayBatDau: '2026-03-02', ts: { ...mooney, hanDung: '2026-06-02' }, dongDo: [first] } as ControlSheet
  const refuse = (ngay: string, giaTri = 50, xuLy = '') =>
    controlRefusal(sheet, { ngay, giaTri, xuLy } as ControlReading)?.[0].slice(0, 12)
  expect(refuse('2026-03-01')).toBe('Ngày 01/03/2')
  expect(refuse('2026-06-03')).toBe('Ngày 03/06/2')
  expect(refuse('2026-03-02')).toBe('Đã có số liệ')
  expect(refuse('2026-06-02')).toBeUndefined()
  expect(refuse('2026-03-03', 60)).toBe('Phải ngừng s')
  expect(refuse('2026-03-03', 60, 'dừng máy')).toBeUndefined()
})

test('a sheet whose sample was calibrated anew ends with its last reading', () => {
  const begun = (ngayBatDau: string, ts: object, ...days: string[]) =>
    ({
      thietBiId: 'cb',
      ngayBatDau,
      ts: { ...mooney, mauId: 'qc', ...ts },
      dongDo: days.map((ngay) => ({ ngay })),
    }) as ControlSheet
  // The later day stands first on purpose: the end must be the greatest day, not the last entry.
  const first = begun('2026-10-30', { hanDung: '2027-10-30' }, '2026-12-29', '2026-12-28')
  const next = begun('2026-12-30', { hanDung: '2027-10-30', mean: 51 })
  expect([first, next].map((one) => controlOutdated(one, next.ts))).toEqual([true, false])
  expect([first, next].map((one) => controlUntil(one, [first, next]))).toEqual(['2026-12-29', '2027-10-30'])
})
