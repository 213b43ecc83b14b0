/*
 * Checks the forecast arithmetic on five small pieces of land, 40 ha together, so that the results
 * can be worked out by hand. The links and the yield table are shared by the tests, and a changed
 * area or handover year moves the expected numbers in several of them. An anchor is built from one
 * day's harvest and then passed to the forecast, while the losses get their factor directly.
 */
import { expect, test } from 'vitest'
import type { PlanningLink } from '#records/planning'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { SEASON_SHARES } from '#sanluong/tracking/constants'
import { anchorOf, forecastOf, lossesOf, yieldOf, yieldTable } from './forecast'

const link = (lotCode: string, dienTich: number, more: Partial<PlanningLink> = {}): PlanningLink => ({
  maLo: lotCode,
  loKey: lotCode,
  doi: lotCode.slice(0, 2),
  dienTich,
  namTrong: 2010,
  ...more,
})
const links = [
  link('VA1', 10, { namBanGiao: 2028, duAn: 'A' }),
  link('VA1', 5, { namBanGiao: 2028, duAn: 'B' }),
  link('VA1', 5, { laConLai: true }),
  link('QB1', 10, { namBanGiao: 2029 }),
  link('QB2', 10),
]
/**
 * The zero at age 12 is skipped by yieldTable, so the norm has to remain there.
 */
const table = yieldTable([
  { tuoi: 10, nsNam: 1000 },
  { tuoi: 11, nsNam: 1100 },
  { tuoi: 12, nsNam: 0 },
])
const actuals = (ngayCuoi: string, kg = 1000) => ({ nam: 2026, ngay: { [ngayCuoi]: { Cty: kg } }, ngayCuoi })

test('real yields go before the norm, and fill it in', () => {
  expect(table.real).toBe(true)
  expect([10, 11, 12].map((age) => table.kg.get(age))).toEqual([1000, 1100, yieldTable([]).kg.get(12)])
  expect(yieldOf(link('VA1', 1), 2026, table)).toBe(1000) // planted 2010, tapped since 2017
  expect(yieldOf(link('VA1', 1, { namTrong: 0 }), 2026, table)).toBe(0)
})

test('the level comes from the official estimate, the plan, or the season, but not from its first days', () => {
  const year = actuals('2026-01-10')
  // January is set to 6 percent here, so 1000 kg by 31 January stands for 1000 × 100 / 6, about
  // 16,667 kg in the year.
  const shares = [6, ...SEASON_SHARES.slice(1)]
  expect(anchorOf({ actuals: year, estimate: 4000, plan: 9000 })).toMatchObject({ uoc: 4000, pct: 25 })
  expect(anchorOf({ actuals: year, plan: 5000, shares })).toMatchObject({
    uoc: 5000,
    nguon: 'kế hoạch sản lượng năm trong app',
  })
  expect(anchorOf({ actuals: year, shares }).co).toBe(false)
  expect(anchorOf({ actuals: actuals('2026-01-31'), shares }).uoc).toBeCloseTo(1000 / 0.06)
  expect(anchorOf({ actuals: actuals('', 0), estimate: 4000 }).co).toBe(false)
})

test('what was handed over yields nothing any more; the anchored year is the real one', () => {
  const { rows, hs } = forecastOf(links, table, anchorOf({ actuals: actuals('2026-06-30'), estimate: 20_000 }), 3)
  // 2028 loses the 15 ha of VA1 and 2029 the 10 ha of QB1.
  expect(rows.slice(0, 4).map(({ ha }) => ha)).toEqual([40, 40, 25, 15])
  expect(rows[0]).toMatchObject({ kgTho: 40_000, kg: 20_000, ns: 1000 })
  expect(hs).toBe(0.5)
  // No row has the year 1999, so the first row is the base: 20,000 / 40,000 gives 0.5 again, not
  // the manual 3.
  const old = forecastOf(
    links,
    table,
    { ...anchorOf({ actuals: actuals('2026-06-30'), estimate: 20_000 }), nam: 1999 },
    3,
  )
  expect(old.rows[0]!.kg).toBe(20_000)
  expect(forecastOf(links, table, anchorOf({}), 3).hs).toBe(3)
})

test('a lot in parts counts once, with its trees and people; a worker once in each year', () => {
  const panel = (idvc_danhmuc_lo: string, idnhanvien: string) => ({ idvc_danhmuc_lo, idnhanvien, so_cay_cao: 100 })
  const panels = [panel('VA1', 'a'), panel('QB-1', 'a'), panel('QB1', 'b')]
  const { nam, doi } = lossesOf(links, panels, lotKeyOf, table, 0.5)
  expect(nam.map((year) => [year.nam, year.ha, year.lo.size, year.cay, year.cn.size])).toEqual([
    [2028, 15, 1, 100, 1],
    [2029, 10, 1, 200, 2],
  ])
  // The loss is measured in 2027, at tapping age 11.
  expect(nam[0]!.kg).toBe(15 * 1100 * 0.5)
  expect(doi.map((team) => team.doi)).toEqual(['VA', 'QB'])
})
