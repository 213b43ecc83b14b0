// The company's yield report: what the factories accepted from each delivering unit in a period and since New Year,
// beside the plans.
import type { ReturnedRubber, YearPlan } from '#records/plans'
import { type TeamPrefix, teams as companyTeams } from '#records/teams'
import type { Unit } from '#records/units'
import { readNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { type HarvestBucket, type HarvestDays, PURCHASES_UNIT } from '#sanluong/yield/core/harvest-days'
import { teamsByUnit, withFormerTeams } from '#sanluong/core/unit-team'

/** Kg; dry rubber includes what was returned outside the weighings. */
export interface ReportRow extends Omit<HarvestBucket, 't'> {
  ten: string
  /** The unit as the harvest records name it. */
  donVi: string
  /** '' when no team matches. */
  idphongban: string
  /** DRC of the field latex in percent; 0 without any. */
  drcM: number
  /** Dry rubber of the period, and from New Year to its end. */
  tongM: number
  lkNam: number
  /** What of `lkNam` was returned outside the weighings; may be negative. */
  qtNam: number
  /** The year's plan; 0 without one. */
  khNam: number
  /** Kg per hectare since the cycle start, without returned rubber; 0 when unknown. */
  nangsuat: number
}

/** Day → name of the report's row → fresh and dry field latex, where both are known. */
export type DrcDays = Record<string, Record<string, { mn: number; qk: number }>>

export interface ReportSource {
  from: string
  to: string
  /** Of every year that the period touches. */
  days: HarvestDays
  returned: readonly Partial<ReturnedRubber>[]
  plan: Partial<YearPlan>
  /** Kg per hectare by team. */
  yields: Record<string, number>
  /** Teams that were deleted. */
  former?: readonly Unit[]
}

export interface CompanyReport {
  rows: ReportRow[]
  purchases: ReportRow
  /** Tonnes; 0 without a plan. */
  khTapDoan: number
  khThuMua: number
  drc: DrcDays
}

const KINDS = ['mn', 'qkn', 'chenF', 'chenQ', 'dayF', 'dayQ', 'dongF', 'dongQ'] as const
const positive = (value: unknown) => Math.max(0, readNumber(value) ?? 0)

const blank = (ten: string, donVi = ten): ReportRow => ({
  ten,
  donVi,
  idphongban: '',
  mn: 0,
  qkn: 0,
  chenF: 0,
  chenQ: 0,
  dayF: 0,
  dayQ: 0,
  dongF: 0,
  dongQ: 0,
  drcM: 0,
  tongM: 0,
  lkNam: 0,
  qtNam: 0,
  khNam: 0,
  nangsuat: 0,
})
const withDrc = (row: ReportRow): ReportRow => ({ ...row, drcM: row.mn ? (row.qkn / row.mn) * 100 : 0 })

/** Place of a team in reports; those that came later, and units without a team, follow by their names. */
export function teamOrder(team: Unit | undefined) {
  const place = Object.keys(companyTeams).indexOf((team?.prefix ?? '').toUpperCase() as TeamPrefix)
  return place < 0 ? (team ? 100 : 101) : place
}

/** Units under several names of one team share its row, so that its plan and returned rubber count once. */
export function companyReport(source: ReportSource, live: readonly Unit[]): CompanyReport {
  const { from, to, days, returned, plan, yields, former = [] } = source
  const teams = withFormerTeams(live, former)
  const year = to.slice(0, 4)
  const purchases = blank('Thu mua', PURCHASES_UNIT)
  const rows = new Map<string, ReportRow>()
  const drc: DrcDays = {}

  const rowOfTeam = (team: Unit, unit = team.ten_doi || team.idphongban) => {
    const { idphongban } = team
    let row = rows.get(idphongban)
    if (!row) {
      row = { ...blank(team.ten_doi || unit, unit), idphongban, nangsuat: yields[idphongban] ?? 0 }
      row.khNam = positive(plan.doi?.[idphongban]?.khNam)
      rows.set(idphongban, row)
    }
    return row
  }
  const teamOf = teamsByUnit(teams)
  const rowOf = (unit: string, day: string) => {
    if (unit === PURCHASES_UNIT) return purchases
    const team = teamOf(unit, day)
    if (team) return rowOfTeam(team, unit)
    const row = rows.get(` ${unit}`) ?? blank(unit)
    rows.set(` ${unit}`, row)
    return row
  }

  for (const [day, units] of Object.entries(days)) {
    if (day > to) continue
    for (const [unit, sums] of Object.entries(units)) {
      const ofYear = day.startsWith(year)
      if (!ofYear && day < from) continue
      const row = rowOf(unit, day)
      if (ofYear) row.lkNam += sums.t
      if (day < from) continue
      row.tongM += sums.t
      for (const kind of KINDS) row[kind] += sums[kind]
      if (row === purchases || !(sums.mn > 0) || !(sums.qkn > 0)) continue
      const latex = ((drc[day] ??= {})[row.ten] ??= { mn: 0, qk: 0 })
      latex.mn += sums.mn
      latex.qk += sums.qkn
    }
  }

  for (const { idphongban, year: itsYear, month, amount } of returned) {
    const kg = readNumber(amount)
    const team = teams.find((one) => one.idphongban === idphongban)
    if (!kg || !month || !team) continue
    const entered = `${itsYear}-${month.padStart(2, '0')}`
    const ofYear = entered.startsWith(year) && entered <= to.slice(0, 7)
    const ofPeriod = entered >= from.slice(0, 7) && entered <= to.slice(0, 7)
    if (!ofYear && !ofPeriod) continue
    const row = rowOfTeam(team)
    if (ofPeriod) row.tongM += kg
    if (ofYear) {
      row.lkNam += kg
      row.qtNam += kg
    }
  }

  const order = new Map(teams.map((team) => [team.idphongban, teamOrder(team)]))
  const place = ({ idphongban }: ReportRow) => order.get(idphongban) ?? teamOrder(undefined)
  return {
    rows: [...rows.values()].map(withDrc).sort((a, b) => place(a) - place(b) || compareText(a.ten, b.ten)),
    purchases: withDrc(purchases),
    khTapDoan: positive(plan.khTapDoan),
    khThuMua: positive(plan.thuMua?.khNamTan),
    drc,
  }
}

/** One row of them all; `khNam` is the sum of their plans. */
export function totalRow(rows: readonly ReportRow[], label: string): ReportRow {
  const all = blank(label)
  for (const row of rows)
    for (const name of [...KINDS, 'tongM', 'lkNam', 'qtNam', 'khNam'] as const) all[name] += row[name]
  return withDrc(all)
}

/** Percent of a plan; null without one. */
export const percentOfPlan = (value: number, plan: number) => (plan > 0 ? (value / plan) * 100 : null)

/** The lines under the rows: their sum, and with purchases also those and everything together. */
export function totalRows({ rows, purchases, khTapDoan, khThuMua }: CompanyReport, withPurchases: boolean) {
  const units = totalRow(rows, `${rows.length} đơn vị`)
  if (!withPurchases) return { units }
  const bought = { ...purchases, khNam: khThuMua * 1000 }
  // Without the group's plan the purchase plan alone would measure everything.
  const plan = khTapDoan ? (khTapDoan + khThuMua) * 1000 : 0
  return { units, bought, all: { ...totalRow([...rows, purchases], 'Tổng cộng'), khNam: plan } }
}

// ---- yield per hectare

/** Of each team's lots whose area is known. */
export function teamYields(lots: readonly { idphongban: string; dienTich: number; qk: number }[]) {
  const sums: Record<string, { qk: number; area: number }> = {}
  for (const { idphongban, dienTich, qk } of lots) {
    if (!(dienTich > 0)) continue
    const team = (sums[idphongban] ??= { qk: 0, area: 0 })
    team.qk += qk
    team.area += dienTich
  }
  return Object.fromEntries(Object.entries(sums).map(([team, { qk, area }]) => [team, qk / area]))
}

export const average = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length

/** Standard deviation of a whole population. */
export function standardDeviation(values: readonly number[]) {
  const middle = average(values)
  return Math.sqrt(average(values.map((value) => (value - middle) ** 2)))
}

/** How the teams' yields lie: mean, variation in percent, the ends, and who is below 70 % of the mean. */
export function compareYields(rows: readonly ReportRow[]) {
  const ranked = rows.filter(({ nangsuat }) => nangsuat > 0).sort((a, b) => b.nangsuat - a.nangsuat)
  if (!ranked.length) return undefined
  const values = ranked.map(({ nangsuat }) => nangsuat)
  const mean = average(values)
  return {
    mean,
    cv: (standardDeviation(values) / mean) * 100,
    highest: ranked[0]!,
    lowest: ranked[ranked.length - 1]!,
    weak: ranked.filter(({ nangsuat }) => nangsuat < 0.7 * mean),
  }
}
