// The yield of the company, a team, a point, a lot or a worker over a year, and where it should stand.
import type { Panel } from '#records/panels'
import type { YearPlan } from '#records/plans'
import { teams, type TeamPrefix } from '#records/teams'
import type { DayRow, Kilograms, LotRow, YieldTracking } from '#records/yield-tracking'
import { teamOfUnit } from '#sanluong/core/unit-team'
import { type HarvestDays, PURCHASES_UNIT } from '#sanluong/yield/core/harvest-days'
import { readNumber, sum } from '#utils/numbers'
import { TOO_EARLY_PERCENT } from '#sanluong/tracking/constants'
import { daysOfYear, seasonPassed, runningSum, type MonthShares } from './season'

/** The teams in the order of the workbook. */
export const DOI = Object.keys(teams) as TeamPrefix[]
export const COMPANY_CODE = 'Cty'
export const THANG = Array.from({ length: 12 }, (_, at) => `T${at + 1}`)
export const teamName = (code: string) => (Object.hasOwn(teams, code) ? teams[code as TeamPrefix] : code)

export interface Actuals {
  nam: number
  ngay: Record<string, Kilograms>
  /** Last day on which something was accepted; '' for none. */
  ngayCuoi: string
}

const named = DOI.map((code) => ({ code, ten_doi: teams[code] }))
/** "NT Veloa" is VA. */
export const teamCodeOfUnit = (unit: string) => teamOfUnit(unit, named)?.code

/** Accepted harvest by day and team. What is bought is not the company's own; units of no team count in the company. */
export function actualsOf(nam: number, days: HarvestDays): Actuals {
  const date: Actuals['ngay'] = {}
  const codes = new Map<string, string | undefined>()
  for (const [day, units] of Object.entries(days))
    for (const [unit, { t }] of Object.entries(units)) {
      const kg = Number(t) || 0
      if (unit === PURCHASES_UNIT || !kg) continue
      if (!codes.has(unit)) codes.set(unit, teamCodeOfUnit(unit))
      const sums = (date[day] ??= {})
      for (const column of [COMPANY_CODE, codes.get(unit)]) if (column) sums[column] = (sums[column] ?? 0) + kg
    }
  const last = Object.keys(date)
    .filter((day) => date[day]![COMPANY_CODE]! > 0)
    .sort()
    .at(-1)
  return { nam, ngay: date, ngayCuoi: last ?? '' }
}

/** The year's plan in kg by column; the company's own is stored in tonnes, and goes before the teams' sum. */
export function yearPlanKg(plan: Partial<YearPlan> | undefined, prefixOf: (team: string) => string): Kilograms {
  const kg: Kilograms = {}
  let all = 0
  for (const [team, { khNam }] of Object.entries(plan?.doi ?? {})) {
    const planned = Number(khNam) || 0
    if (planned <= 0) continue
    all += planned
    const code = prefixOf(team)
    if (code) kg[code] = (kg[code] ?? 0) + planned
  }
  const group = Number(plan?.khTapDoan) || 0
  if (group > 0) kg[COMPANY_CODE] = group * 1000
  else if (all > 0) kg[COMPANY_CODE] = all
  return kg
}

export type UnitLevel = 'cty' | 'doi' | 'to' | 'lo' | 'cn'
export interface YieldSeries {
  nhan: string[]
  /** Kg for each label. */
  thuc: number[]
  donVi: 'ngày' | 'tháng'
  tong: number
  /** Kg planned for the year; 0 where there is no plan. */
  kh: number
  ten: string
  /** Last day that monthly figures hold: a month may have only begun. */
  den?: string
  /** Only the workbook knows lots, points and workers. */
  thieuFile?: true
}

export interface Sources {
  nam: number
  actuals?: Actuals
  plan?: Kilograms
  record?: YieldTracking
  panels: readonly Pick<Panel, 'idvc_danhmuc_lo' | 'idnhanvien' | 'ten_congnhan' | 'dien_tich'>[]
  keyOf: (code: unknown) => string
}

const daily = (ten: string, nhan: string[], thuc: number[], kh: number): YieldSeries => ({
  nhan,
  thuc,
  donVi: 'ngày',
  tong: sum(thuc),
  kh,
  ten,
})
const monthly = (ten: string, thuc: number[], tong = sum(thuc)): YieldSeries => ({
  nhan: THANG,
  thuc,
  donVi: 'tháng',
  tong,
  kh: 0,
  ten,
})
const months = (lots: readonly LotRow[], part: (lot: LotRow) => number = () => 1) =>
  THANG.map((_, at) => sum(lots.map((lot) => (Number(lot.thang[at]) || 0) * part(lot))))

/** Nothing where there are no figures for the unit. */
export function seriesOf(sources: Sources, level: UnitLevel, unit: string): YieldSeries | undefined {
  const { nam, actuals, plan, record } = sources
  if (!actuals && !record) return undefined
  if (level === 'cty' || level === 'doi') {
    const column = level === 'cty' ? COMPANY_CODE : unit
    if (!column) return undefined
    const planned = plan?.[column] || record?.kh[column] || 0
    const name = level === 'cty' ? 'Toàn công ty' : `Đội ${teamName(column)}`
    if (actuals && Object.keys(actuals.ngay).length) {
      const days = daysOfYear(nam)
      const kg = days.map((day) => actuals.ngay[day]?.[column] ?? 0)
      return daily(name, days, kg, planned)
    }
    const rows: readonly DayRow[] = record?.ngay ?? []
    const days = rows.map(({ d }) => d)
    const kg = rows.map((row) => Number(row[column]) || 0)
    return daily(name, days, kg, planned)
  }
  if (!record) return { ...monthly('Điểm tiếp nhận / Lô / Công nhân', []), thieuFile: true }
  const den = record.ngayCuoi
  if (level === 'cn') return { ...workerSeries(sources, record, unit), den }
  const [team, point] = unit.split('|')
  const lots = record.lo.filter((lot) =>
    level === 'to' ? lot.doi === team && lot.to === point : lot.loKey === unit || lot.ma === unit,
  )
  if (!lots.length) return undefined
  const name = level === 'to' ? `Điểm tiếp nhận ${unit.replace('|', ' — ')}` : `Lô ${lots[0]!.ma || unit}`
  return { ...monthly(name, months(lots)), den }
}

/** A worker's part of a lot is that of the panels' area. */
function workerSeries({ panels, keyOf }: Sources, record: YieldTracking, worker: string) {
  const areas = new Map<string, { all: number; own: number }>()
  for (const { idvc_danhmuc_lo, idnhanvien, dien_tich } of panels) {
    const key = idvc_danhmuc_lo ? keyOf(idvc_danhmuc_lo) : ''
    if (!key) continue
    const lot = areas.get(key) ?? { all: 0, own: 0 }
    areas.set(key, lot)
    const hectares = readNumber(dien_tich) ?? 0
    lot.all += hectares
    if (idnhanvien === worker) lot.own += hectares
  }
  const part = ({ loKey }: LotRow) => {
    const { all = 0, own = 0 } = areas.get(keyOf(loKey)) ?? {}
    return all ? own / all : 0
  }
  const exact = months(record.lo, part)
  const name = panels.find(({ idnhanvien, ten_congnhan }) => idnhanvien === worker && ten_congnhan)?.ten_congnhan
  return monthly(`Công nhân ${name || worker}`, exact.map(Math.round), Math.round(sum(exact)))
}

export interface Track {
  /** Kg of the whole year that the standard leads to; 0 while there is no plan and the year has only begun. */
  target: number
  /** False: there is no plan, and the target follows from what was harvested so far. */
  planned: boolean
  standard: number[]
  /** Empty after the last label with yield: a flat line would read as standing still. */
  actual: (number | null)[]
  /** Place of the last label with yield; -1 for none. */
  last: number
  byMonth: { actual: number[]; standard: number[] }
}

/** Where a series should stand at each of its labels. `percents` is the standard there, `shares` that of the months. */
export function trackOf(
  { nhan, thuc, donVi, kh, den }: YieldSeries,
  percents: readonly number[],
  shares: MonthShares,
): Track {
  const totals = runningSum(thuc)
  const last = thuc.reduce((latest, value, at) => (value > 0 ? at : latest), -1)
  const isKnown = !!den && Number(den.slice(5, 7)) > last
  const reached = last < 0 ? 0 : isKnown ? seasonPassed(shares, den) : percents[last]!
  const target = kh > 0 ? kh : reached >= TOO_EARLY_PERCENT ? (totals[last]! / reached) * 100 : 0
  const actual = THANG.map((_, at) =>
    donVi === 'tháng' ? thuc[at]! : sum(thuc.filter((_kg, day) => Number(nhan[day]!.slice(5, 7)) === at + 1)),
  )
  return {
    target,
    planned: kh > 0,
    standard: percents.map((percent) => (target * percent) / 100),
    actual: totals.map((total, at) => (last >= 0 && at > last ? null : total)),
    last,
    byMonth: { actual, standard: shares.map((share) => (target * share) / 100) },
  }
}
