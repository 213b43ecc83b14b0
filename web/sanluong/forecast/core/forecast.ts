// What the gardens will yield while planning takes lot after lot, and what each handover takes away.
import type { Panel } from '#records/panels'
import type { PlanningLink } from '#records/planning'
import type { AgeYield } from '#records/yield-tracking'
import { YEARS_TO_TAPPING, NAM_CUOI, NAM_DAU, NORM_YIELDS, TOO_EARLY_PERCENT } from '#sanluong/tracking/constants'
import { seasonPassed, type MonthShares } from '#sanluong/tracking/core/season'
import { type Actuals, COMPANY_CODE } from '#sanluong/tracking/core/series'

export interface YieldTable {
  /** Kg per hectare and year, by tapping age. */
  kg: Map<number, number>
  /** True: the technical department's own figures are in it. */
  real: boolean
}
export function yieldTable(curve: readonly AgeYield[]): YieldTable {
  const kg = new Map(NORM_YIELDS.map((norm, at) => [at + 1, norm]))
  for (const { tuoi, nsNam } of curve) if (tuoi >= 1 && nsNam > 0) kg.set(Math.floor(tuoi), nsNam)
  return { kg, real: curve.length > 0 }
}

/** Planted in 2010, a lot is tapped from 2017 on: that is its first tapping year. */
const tappingAge = ({ namTrong }: PlanningLink, year: number) =>
  Number(namTrong) ? year - Number(namTrong) - YEARS_TO_TAPPING + 1 : 0
export const yieldOf = (link: PlanningLink, year: number, { kg }: YieldTable) => kg.get(tappingAge(link, year)) ?? 0
const isTapped = ({ laConLai, namBanGiao }: PlanningLink, year: number) =>
  !!laConLai || !namBanGiao || year < namBanGiao

const area = ({ dienTich }: PlanningLink) => Number(dienTich) || 0
const teamOf = ({ doi }: PlanningLink) => doi || '?'

export interface ForecastRow {
  nam: number
  ha: number
  /** By the table alone, and brought to the level of the real harvest. */
  kgTho: number
  kg: number
  /** Kg per hectare, by the table alone. */
  ns: number
  doi: Map<string, { ha: number; kg: number }>
}

function rawRow(links: readonly PlanningLink[], year: number, table: YieldTable): ForecastRow {
  const row: ForecastRow = { nam: year, ha: 0, kgTho: 0, kg: 0, ns: 0, doi: new Map() }
  for (const link of links) {
    const ns = isTapped(link, year) ? yieldOf(link, year, table) : 0
    if (!ns) continue
    const team = row.doi.get(teamOf(link)) ?? { ha: 0, kg: 0 }
    row.doi.set(teamOf(link), team)
    for (const sums of [row, team]) sums.ha += area(link)
    row.kgTho += area(link) * ns
    team.kg += area(link) * ns
  }
  row.ns = row.ha ? row.kgTho / row.ha : 0
  return row
}

export interface Anchor {
  co: boolean
  /** Kg harvested so far, and in the full year. */
  thuc: number
  uoc: number
  pct: number
  nam: number
  /** Where the full year's figure comes from. */
  nguon: string
}
const LOOSE: Anchor = { co: false, thuc: 0, uoc: 0, pct: 0, nam: 0, nguon: '' }

export interface KnownYear {
  actuals?: Actuals
  /** Official estimate and plan of the full year, in kg. */
  estimate?: number
  plan?: number
  shares?: MonthShares
}

export function anchorOf({ actuals, estimate, plan = 0, shares }: KnownYear): Anchor {
  const { ngay = {}, ngayCuoi = '', nam = 0 } = actuals ?? {}
  if (!ngayCuoi) return LOOSE
  let actual = 0
  for (const [day, sums] of Object.entries(ngay)) if (day <= ngayCuoi) actual += sums[COMPANY_CODE] ?? 0
  if (actual <= 0) return LOOSE
  const on = (uoc: number, nguon: string): Anchor => ({
    co: true,
    thuc: actual,
    uoc,
    pct: (actual / uoc) * 100,
    nam,
    nguon,
  })
  if (estimate && estimate > 0) return on(estimate, 'ước chính thức của phòng Kỹ thuật')
  if (plan > 0) return on(plan, 'kế hoạch sản lượng năm trong app')
  const share = shares ? seasonPassed(shares, ngayCuoi) : 0
  if (share < TOO_EARLY_PERCENT) return LOOSE
  return on((actual * 100) / share, 'ước từ nghiệm thu Wex + mô hình mùa vụ')
}

export interface Forecast {
  rows: ForecastRow[]
  goc: ForecastRow
  neo: Anchor
  /** Real harvest for each kg of the table. */
  hs: number
}

/** `manual` counts only while nothing real is known. */
export function forecastOf(
  links: readonly PlanningLink[],
  table: YieldTable,
  anchor: Anchor,
  manual: number,
): Forecast {
  const years = Array.from({ length: NAM_CUOI - NAM_DAU + 1 }, (_, at) => NAM_DAU + at)
  const rows = years.map((year) => rawRow(links, year, table))
  const base = rows.find(({ nam }) => nam === anchor.nam) ?? rows[0]!
  const hs = anchor.co && base.kgTho > 0 ? anchor.uoc / base.kgTho : manual
  for (const row of rows) row.kg = row.kgTho * hs
  return { rows, goc: rows[0]!, neo: anchor, hs }
}

// ---- what the handovers take

export interface PlanningLoss {
  ha: number
  /** Kg in a year. */
  kg: number
  lo: Set<string>
  cn: Set<string>
  cay: number
}
export interface YearLoss extends PlanningLoss {
  nam: number
}
export interface TeamLoss extends PlanningLoss {
  doi: string
  theoNam: Map<number, number>
}

type Tapped = Pick<Panel, 'idvc_danhmuc_lo' | 'idnhanvien' | 'so_cay_cao'>

export function lossesOf(
  links: readonly PlanningLink[],
  panels: readonly Tapped[],
  keyOf: (code: unknown) => string,
  table: YieldTable,
  factor: number,
) {
  const lots = new Map<string, { cn: Set<string>; cay: number }>()
  for (const { idvc_danhmuc_lo, idnhanvien, so_cay_cao } of panels) {
    if (!idvc_danhmuc_lo) continue
    const key = keyOf(idvc_danhmuc_lo)
    const lot = lots.get(key) ?? { cn: new Set(), cay: 0 }
    lots.set(key, lot)
    if (idnhanvien) lot.cn.add(idnhanvien)
    lot.cay += parseInt(String(so_cay_cao ?? ''), 10) || 0
  }
  const years = new Map<number, YearLoss>()
  const teams = new Map<string, TeamLoss>()
  const none = (): PlanningLoss => ({ ha: 0, kg: 0, lo: new Set(), cn: new Set(), cay: 0 })
  for (const link of links) {
    const inYear = Number(link.namBanGiao) || 0
    if (link.laConLai || !inYear) continue
    const teamCode = teamOf(link)
    const year = years.get(inYear) ?? { nam: inYear, ...none() }
    const team = teams.get(teamCode) ?? { doi: teamCode, theoNam: new Map<number, number>(), ...none() }
    years.set(inYear, year)
    teams.set(teamCode, team)
    const key = link.loKey || keyOf(link.maLo)
    const lot = lots.get(key)
    for (const loss of [year, team]) {
      loss.ha += area(link)
      loss.kg += area(link) * yieldOf(link, inYear - 1, table) * factor // the last year in which it would have been tapped
      if (!loss.lo.has(key)) loss.cay += lot?.cay ?? 0 // a lot that goes in parts has its trees once
      loss.lo.add(key)
      for (const worker of lot?.cn ?? []) loss.cn.add(worker)
    }
    team.theoNam.set(inYear, (team.theoNam.get(inYear) ?? 0) + area(link))
  }
  return {
    nam: [...years.values()].sort((a, b) => a.nam - b.nam),
    doi: [...teams.values()].sort((a, b) => b.ha - a.ha),
    coPc: panels.length > 0,
  }
}
