import { expect, test } from 'vitest'
import type { FuelDay } from '#records/fuel'
import { chuoiDu, changeBetween, gomChieu, periodBefore, periodLook, shiftsOf, tinhPreset, tongKhoang } from './period'

test('presets follow the calendar', () => {
  const cases = [
    ['thangtruoc', '2026-01-15', '2025-12-01', '2025-12-31'],
    ['thangtruoc', '2026-03-31', '2026-02-01', '2026-02-28'],
    ['thangnay', '2026-03-01', '2026-03-01', '2026-03-01'],
    ['namnay', '2026-01-01', '2026-01-01', '2026-01-01'],
    ['7', '2026-01-03', '2025-12-28', '2026-01-03'],
    ['toString', '2026-03-30', '2026-03-01', '2026-03-30'],
  ]
  for (const [key, day, tu, den] of cases) expect(tinhPreset(key!, day)).toEqual({ tu, den })
  expect(periodBefore({ tu: '2026-03-01', den: '2026-03-01' })).toEqual({ tu: '2026-02-28', den: '2026-02-28' })
  expect([31, 32, 45, 46, 62, 63].map(periodLook)).toEqual([
    { line: false, values: true, sparkLine: false },
    { line: false, values: false, sparkLine: false },
    { line: false, values: false, sparkLine: false },
    { line: false, values: false, sparkLine: true },
    { line: false, values: false, sparkLine: true },
    { line: true, values: false, sparkLine: true },
  ])
})

test('days without a row count as nothing, and a change is told only where there is one', () => {
  const series = [
    { d: '2026-03-01', lit: 5, tien: 10, luot: 1 },
    { d: '2026-03-03', lit: 0, tien: 0, luot: 0 },
    { d: '2026-03-04', lit: 7, tien: 14, luot: 2 },
  ]
  expect(tongKhoang(series, '2026-03-01', '2026-03-03')).toEqual({ lit: 5, tien: 10, luot: 1, ngayCo: 1 })
  expect(chuoiDu(series, '2026-03-01', '2026-03-04').map(({ lit }) => lit)).toEqual([5, 0, 0, 7])
  expect(changeBetween(0, 0)).toBe(null)
  expect(changeBetween(5, 0)?.text).toBe('Kỳ trước chưa có số')
  expect(changeBetween(1000.4, 1000)?.text).toBe('= kỳ trước')
  expect(changeBetween(90, 100)).toEqual({ text: '10,0%', look: 'down' })
})

test('dimensions are summed by key; of two equal shifts the first that was met is the busiest', () => {
  const days: FuelDay[] = [
    {
      date: 'a',
      theoCa: { Đêm: { lit: 4 }, Phụ: { lit: 1 }, Sáng: { lit: 2 } },
      theoLoai: { 2: { lit: 1 }, 1: { lit: 1 } },
    },
    { date: 'b', theoCa: { Sáng: { lit: 2 } }, theoLoai: { 2: { lit: 1, ten: 'Xăng' } } },
  ]
  const { busiest, rows } = shiftsOf(days)
  expect([busiest, rows.map(({ k, lit }) => `${k} ${lit}`)]).toEqual(['Đêm', ['Sáng 4', 'Chiều 0', 'Đêm 4', 'Phụ 1']])
  expect(gomChieu(days, 'theoLoai', (id) => `NL ${id}`).map(({ ten, lit }) => `${ten} ${lit}`)).toEqual([
    'NL 2 2',
    'NL 1 1',
  ])
})
