/*
 * Runs one day of sample records through gardenMonths and checks the kilograms per garden, then
 * the limits of the judged difference and the days listed for a month.
 */
import { expect, test } from 'vitest'
import type { RegisteredGarden } from './outside-codes'
import {
  daysUntil,
  weightDifference,
  gardenMonths,
  judgeDifference,
  totalGardenKg,
  type DayRecords,
} from './outside-month'

const ngay = '2026-10-01'
/**
 * VĐ4 also lists TLL, which is another garden's own code; the 8 kg expected under TLL show that
 * the own code wins.
 */
const gardens = [
  { ma: 'VĐ4', ten: 'Vành đai 4', maWexKhac: ['X', 'TLL'] },
  { ma: 'TLL', ten: 'Thanh lý', active: false },
] as RegisteredGarden[]

test('three sources of a day meet in one line; corrections count once; unknown ends stand apart', () => {
  const wex = (soXe: string, more: object) => ({
    importDate: ngay,
    month: '2026-10',
    source: 'WEX' as const,
    soXe,
    ...more,
  })
  const day: DayRecords = {
    ngay,
    weighings: [
      { ngay, ma_vuon: 'VD4', nuoc: '100,5', chen: 2 },
      { ngay, idnhanvien: 'vn_VĐ4', nuoc: 10 },
      { ngay, ma_vuon: 'VD4', nuoc: 50, deleted: true },
    ],
    handovers: [
      { ngay, ma_vuon: 'VĐ4', vehicleNo: '9A', idbophan: 'P', nuoc: 60, version: 1 },
      { ngay, ma_vuon: 'VD4', vehicleNo: '9 a', tripNo: 1, idbophan: 'P', nuoc: 100, version: 2 },
      { ngay, ma_vuon: 'TLL', vehicleNo: '9A', idbophan: 'P', nuoc: 0 },
    ],
    harvest: [
      wex('1-9A-VĐ4', { muNuoc: 90, tongQKho: 30 }),
      wex('1-9A-2-X', { muNuoc: 15, tongQKho: 0, qkMuNuoc: 4, qkMuChen: 1 }),
      wex('1-10A-TLL-4', { muNuoc: 8, tongQKho: 2 }),
      wex('1-9A-ABC', { muChen: 5, tongQKho: 3 }),
      wex('1-25A-100P', { muNuoc: 999, tongQKho: 300 }),
    ],
  }
  const groups = gardenMonths([day], gardens)
  // For VĐ4: 100.5 + 2 + 10 = 112.5 weighed, without the deleted 50; version 2 of the handover
  // replaces 60 by 100; 90 + 15 = 105 fresh; 30 + (4 + 1) = 35 dry, as a total of 0 gives way to
  // its two parts. 100P is no garden, so its 999 kg appear nowhere.
  expect(groups.map(({ ma, declared, vuon, giao, tuoi, kho }) => [ma, declared, vuon, giao, tuoi, kho])).toEqual([
    ['ABC', false, 0, 0, 5, 3],
    ['TLL', true, 0, 0, 8, 2],
    ['VĐ4', true, 112.5, 100, 105, 35],
  ])
  expect(groups[2]!.days[0]!.xe).toEqual(['1-9A-VĐ4', '1-9A-2-X'])
  expect(totalGardenKg(groups).tuoi).toBe(118)
})

test('how far the factory is from what was handed over', () => {
  const percent = (tuoi: number, giao: number) => weightDifference({ vuon: 0, kho: 0, tuoi, giao })
  // Both limits belong to the milder word: 5 % is still good and 10 % still doubtful.
  expect([105, 95, 110, 110.1].map((tuoi) => judgeDifference(percent(tuoi, 100)!))).toEqual([
    'good',
    'good',
    'doubtful',
    'bad',
  ])
  expect(percent(5, 0)).toBe(null)
  expect([daysUntil('2026-10', '2026-10-03').length, daysUntil('2026-09', '2026-10-03').length]).toEqual([3, 30])
  expect(daysUntil('2026-11', '2026-10-03')).toEqual([])
})
