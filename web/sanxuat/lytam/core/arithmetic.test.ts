/*
 * Checks the workbook's arithmetic with small hand-made records and results that can be worked out
 * on paper: typed numbers and times, limits, tank treatment, machine hours, lot stock and the
 * daily balance. The functions under test get plain values or day records, with no screen
 * involved. The parameters are the exception: `applySettings` changes what the imported `SPEC`,
 * `TY_TRONG` and `PTN` hold, so each test has to start from the defaults again.
 */
import { afterEach, expect, test } from 'vitest'
import type { FeedBatch, StorageLot, WorkbookDay } from '#records/latex-workbook'
import { canDoi, tanksCountedTwice } from './balance'
import { kiemBo, textCT } from './limits'
import { checkState, drcLo } from './lot-tests'
import { toNumber } from './numbers'
import { tonLo } from './stock'
import { beginsTooEarly, gioChuan, tongMay } from './times'
import { huongXuLyHo, nh3CanSac, nuocPhaLoang } from './treatment'
import { readCells } from '#sanxuat/lytam/parameters'
import { layOver, applySettings, defaultSettings, PTN, SPEC, TY_TRONG } from '#sanxuat/lytam/specification'

// Without this reset, the density of 0.95 set in the parameter test would stay in force for
// whatever runs after it.
afterEach(() => applySettings(null))

// The readings part where a single separator stands before three digits: "12.500" is 12 500 kg but
// an indicator of 12.5. "0.500" stays 0.5 even as a mass, because a group of thousands cannot
// follow a lone zero. The letter O in "8O01" gives null, not 801.
test.each<[typed: unknown, mass: number | null, indicator: number | null]>([
  ['12.500', 12_500, 12.5],
  ['1.234,5', 1234.5, 1234.5],
  ['1.234.567,5', 1_234_567.5, 1_234_567.5],
  ['-1.200', -1200, -1.2],
  ['0.500', 0.5, 0.5],
  ['1234.5', 1234.5, 1234.5],
  ['0,065', 0.065, 0.065],
  [' 5 000 ', 5000, 5000],
  ['8O01', null, null],
  ['18,520', 18_520, 18.52],
  ['', null, null],
  ['abc', null, null],
  [Number.NaN, null, null],
])('%j is %s kg, or a reading of %s', (typed, mass, indicator) => {
  expect([toNumber(typed, true), toNumber(typed)]).toEqual([mass, indicator])
})

test('typed times', () => {
  // The last two digits of "630" are the minutes, while "6:3" means three minutes past, not half
  // past. Midnight written as 24 is refused with an empty string, like any unreadable text.
  const typed = ['6', '6h', '6h30', '630', '06.30', '6:30', '6:3', '2400', '24', '7:60', 'x', '']
  const times = ['06:00', '06:00', '06:30', '06:30', '06:30', '06:30', '06:03', '', '', '', '', '']
  expect(typed.map(gioChuan)).toEqual(times)
})

test('a set is judged by its own limits, strict ones too', () => {
  // The 61 passes because a plain minimum includes its bound; 0.06 fails because `maxEx` shuts its
  // bound out. `koh` has no limit and is not counted; `mg` has a limit but no reading, hence
  // `chua` 1.
  const limits = { tsc: { min: 61 }, vfa: { max: 0.06, maxEx: true }, mg: { max: 40 } }
  expect(kiemBo({ tsc: 61, vfa: 0.06, koh: 9 }, limits)).toEqual({
    dat: false,
    loi: ['VFA 0,060 (< 0,06)'],
    du: 2,
    chua: 1,
  })
  // With nothing to judge the answer is null, so an untested set does not pass as a good one.
  expect(kiemBo({ koh: 9 }, limits).dat).toBe(null)
  expect([textCT({ min: 0.25, max: 0.29 }), textCT({ min: 1, minEx: true, max: 2 })]).toEqual([
    '0,25 – 0,29',
    '> 1 và ≤ 2',
  ])
})

test.each([
  [{ vfa: 0.101, drc: 40 }, 'db', [18, 22]],
  [{ vfa: 0.051, drc: 40 }, 'a', [22, 34]],
  [{ vfa: 0.05, koh: 0.5, drc: 34.1 }, 'b', [30, 34]],
  [{ vfa: 0.05, koh: 0.5, drc: 34 }, 'c', null],
  [{ mg: 60 }, '', null],
] as const)('a feed tank with %j is case "%s"', (readings, code, drcMuc) => {
  expect(huongXuLyHo(readings, 'HA')).toMatchObject({ ma: code, drcMuc, phaLoang: !!drcMuc, dap: false })
  // Magnesium adds to a case that the other readings have set; alone it yields neither a code nor
  // `dap`.
  const withMagnesium = huongXuLyHo({ ...readings, mg: 60 }, 'HA')
  expect(withMagnesium.dap).toBe(code !== '')
  expect(withMagnesium.moTa.includes('(d) Mg > 50 ppm')).toBe(code !== '')
})

test('water and ammonia of a feed tank', () => {
  // 10 000 × 38 / 32 = 11 875 kg after dilution, so 1875 kg is water. The ammonia is reckoned on
  // the diluted mass: 0.5 % of 11 875 less the 0.2 % already in 10 000, 59.375 − 20.
  const water = nuocPhaLoang(10_000, 38, 32)!
  expect(water).toBe(1875)
  expect(nh3CanSac(10_000, 0.5, 0.2, water)).toBeCloseTo(39.375)
})

// `hd` is minutes run, `vs` minutes between cycles. An overlap gives a gap of 0, not a negative
// one. An open cycle adds neither its run nor the gap before it, and 06:10 to 05:30 is dropped
// instead of counting as 23 hours 20 minutes.
test.each([
  [
    'across midnight',
    [
      ['22:00', '01:30'],
      ['02:00', '05:00'],
    ],
    { hd: 390, vs: 30, n: 2 },
  ],
  [
    'midnight between cycles',
    [
      ['20:00', '23:30'],
      ['00:30', '02:00'],
    ],
    { hd: 300, vs: 60, n: 2 },
  ],
  [
    'overlapping',
    [
      ['08:00', '10:00'],
      ['07:30', '09:00'],
    ],
    { hd: 210, vs: 0, n: 2 },
  ],
  [
    'still running',
    [
      ['06:00', '08:00'],
      ['08:30', ''],
    ],
    { hd: 120, vs: 0, n: 1 },
  ],
  [
    'with a slip of the pen',
    [
      ['06:10', '05:30'],
      ['09:00', '11:00'],
    ],
    { hd: 120, vs: 0, n: 1 },
  ],
] as const)('a machine that ran %s', (_, cycles, expected) => {
  expect(tongMay(cycles.map(([bd, kt]) => ({ bd, kt })))).toEqual(expected)
})

test('a cycle that begins before the one above it has ended, also past midnight', () => {
  const above = { bd: '22:00', kt: '01:30' }
  // Starting at the very minute the cycle above ends is allowed, and an empty start is not judged.
  const early = ['21:59', '22:00', '01:29', '01:30', ''].map((bd) => beginsTooEarly({ bd }, above))
  expect(early).toEqual([false, true, true, false, false])
})

const lot = {
  status: 'day',
  nhap: { '2026-03-01': { kg: 10_000, lit: 0, n: 1, drc: 60 }, '2026-03-03': { kg: 30_000, lit: 0, n: 1, drc: 61 } },
  xuLy: { l1: { ngay: '2026-03-04', kgThayDoi: -120 } },
  xuat: { d1: { ngay: '2026-03-05', kg: 4000 } },
  kn: { k1: { ngay: '2026-03-09', drc: 60.5 }, k2: { ngay: '2026-03-10', ghiChu: 'chưa có kết quả' } },
} as unknown as StorageLot

test('stock, DRC and checks of a storage lot, up to a day', () => {
  // 10 000 + 30 000 − 120 − 4000 = 35 880; an earlier day leaves out what came after it.
  expect([tonLo(lot).ton, tonLo(lot, '2026-03-04').ton, tonLo(lot, '2026-03-02').ton]).toEqual([35_880, 39_880, 10_000])
  // The latest test with a DRC wins, so the one of the 10th is passed over. Before any test it is
  // the mean weighted by mass: (10 000 × 60 + 30 000 × 61) / 40 000 = 60.75.
  expect([drcLo(lot), drcLo(lot, '2026-03-08')]).toEqual([60.5, 60.75])
  // Born on the 3rd (1.5 days after the first fill); the test of the 9th stands for the check of the 10th.
  expect(checkState(lot, '2026-03-18')).toEqual({ sn: '2026-03-03', ke: '2026-03-17', tre: true, tuoi: 15 })
  expect(checkState({ ...lot, status: 'nap' }, '2026-03-18')).toMatchObject({ ke: '', tre: false })
})

test('the balance finds the feed tanks of a centrifuge day in the two days before', () => {
  const truck = (ho: string | null, nhan: number, drc: number | null) => ({ ho, nhan, drc })
  const days: Record<string, WorkbookDay> = {
    '2026-03-01': {
      xe: { x1: truck('1', 5000, 30), x2: truck('1', 4000, 25), x3: truck('2', 1000, null), x4: truck('9', 700, 30) },
      ho: {
        h1: { hoSo: '1', ngayLT: '2026-03-03' },
        h2: { hoSo: '2', ngayLT: '2026-03-03', tl: { drc: 20 } },
        h3: { hoSo: '3', ngayLT: '2026-03-03' },
        h4: { hoSo: '9', ngayLT: '2026-03-05' }, // too late: nobody looks back so far
      },
    },
    '2026-03-02': { xe: { x5: truck(null, 800, 30) }, phuPham: { skim: { nKg: 50, nDrc: 50 } } },
    '2026-03-03': {
      tc: { t1: { loai: 'HA', kg: 3000 }, t2: { loai: 'LA', lit: 1000, tyTrong: 0.95 } },
      clNgay: { HA: { drc: 60 } },
      phuPham: { skim: { nKg: 400, nDrc: 50 }, dong: { nKg: 40, nDrc: null } },
    },
  }
  const { rows, tong, xeChuaHo } = canDoi(days, '2026-03-03', '2026-03-05')
  expect(rows).toHaveLength(1)
  // `qkTP` is 3000 × 60 % plus 400 × 50 % of skim; LA, lacking a DRC, adds mass but no dry rubber.
  expect(rows[0]).toMatchObject({
    soHo: 3,
    kgNL: 10_000,
    qkNL: 2700, // 1500 + 1000 by truck, 200 by the tank's DRC
    hoThieuQk: 1,
    kg: { HA: 3000, LA: 950 },
    thieuDRC: ['LA'],
    qkTP: 2000,
    chenh: null, // a tank and a kind without a DRC: nothing is lost yet
  })
  expect([tong.chenh, tong.thuHoi, xeChuaHo]).toEqual([null, null, 1])
  // This changes `days` in place, and the tank checks further down read the same records. Now 3000
  // went in and 1800 + 570 + 200 came out, which leaves 430.
  Object.assign(days['2026-03-01']!.ho!.h3!, { kgMu: 1000, qkMu: 300 })
  days['2026-03-03']!.clNgay!.LA = { drc: 60 }
  const complete = canDoi(
    { ...days, '2026-03-05': { tc: { t: { loai: 'HA', kg: 9000 } } } },
    '2026-03-03',
    '2026-03-05',
  )
  // The 5th has output without a DRC, so its loss is null and the totals leave that day out.
  expect(complete.rows.map(({ chenh }) => chenh)).toEqual([430, null])
  expect(complete.tong).toMatchObject({ qkNL: 3000, chenh: 430 })
  expect(complete.tong.thuHoi).toBeCloseTo(85.667, 3)

  // Tank 1 was filled again: its trucks count for both batches until each names its own latex.
  const { xe, ho } = days['2026-03-01']!
  const again = (h5: FeedBatch) => tanksCountedTwice({ xe, ho: { ...ho, h5 } })
  const named = { hoSo: '1', kgMu: 4000, qkMu: 1000 }
  // Tank 3 is also filled twice, but no truck names it, so nothing can be counted double.
  expect([again(named), again({ hoSo: '3' })]).toEqual([['1'], []])
  expect(tanksCountedTwice({ xe, ho: { h1: named, h5: named } })).toEqual([])
})

test('changed parameters lie over the defaults, leaf by leaf, and go again', () => {
  // A null leaf keeps the default, and `min` survives a change of `max` beside it. Lists are
  // replaced whole, not merged item by item.
  applySettings({ SPEC: { HA: { nap: { drc: { max: 30 } }, xlVFA: null } }, TY_TRONG: 0.95, PTN: { cKOH: 0.5 } })
  expect(SPEC.HA.nap.drc).toEqual({ min: 22, max: 30 })
  expect([SPEC.HA.xlVFA, SPEC.LA, TY_TRONG, PTN]).toEqual([
    0.05,
    defaultSettings.SPEC.LA,
    0.95,
    { nHCl: 0.1, cKOH: 0.5 },
  ])
  expect(layOver({ list: [1, 2], kept: 1 }, { list: [3], kept: null })).toEqual({ list: [3], kept: 1 })
  // Each call starts from the defaults, not from the previous settings: the density returns to
  // 0.94.
  applySettings({ SPEC: {}, TCVN6314: {}, TY_TRONG: null })
  expect([SPEC, TY_TRONG, PTN]).toEqual([defaultSettings.SPEC, 0.94, { nHCl: 0.1, cKOH: null }])
})

test('the dialog of parameters is read by paths; what is no number stops it', () => {
  const cell = (path: string, text: string) => ({ path, text })
  const cells = [cell('SPEC.HA.nap.drc.max', '33,5'), cell('SPEC.LA.xlVFA', ''), cell('PTN.nHCl', '0.1')]
  // An emptied cell is left out of the settings, so its default applies again.
  expect(readCells(cells)).toEqual({
    settings: {
      SPEC: { HA: { nap: { drc: { max: 33.5 } } }, LA: {} },
      TCVN6314: { HA: {}, LA: {} },
      PTN: { nHCl: 0.1 },
    },
  })
  // One unreadable cell holds back the whole result, including the cells that were read.
  expect(readCells([...cells, cell('SPEC.LA.xlKOH', '0,5o')])).toEqual({ wrong: '0,5o' })
})
