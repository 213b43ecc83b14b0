// The harvest year so far, from the tables that the server has computed: lots, teams, and what they have reached of the plan.
import type { YearPlan } from '#records/plans'
import type { StoredDate } from '#records/values'
import type { LotYieldRecord, YieldState } from '#records/yield-tables'
import { closingDay } from '#sanluong/yield/core/closing-day'
import { addDays, instantOf } from '#utils/dates'
import { readNumber } from '#utils/numbers'

type Triple = [number, number, number]

export interface CumLot {
  code: string
  ten_lo: string
  /** Hectares. */
  dienTich: number
  idphongban: string
  idbophan: string
  /** Dry kg. */
  qk: number
  /** Weighings. */
  n: number
  byLoai: Partial<LotYieldRecord['byLoai']>
  /** Dry kg per hectare; 0 without an area. */
  nangsuat: number
}

export interface Cumulative {
  lots: CumLot[]
  /** Of the table: on New Year's Day it still holds the old year, which is then complete. */
  year: number
  asOf: string
  /** Last day that counts in full. */
  ngayChot: string
  /** When the server computed, by Vietnam's clock: "2026-11-10 02:15:07"; '' when nobody knows. */
  chayLuc: string
  /** No table has been computed yet. */
  noBase: boolean
  /** Accepted dry kg that no lot has got. */
  chuaQuiTra: number
}

const clock = (at: StoredDate) => {
  const instant = instantOf(at)
  return instant ? new Date(+instant + 7 * 3_600_000).toISOString().slice(0, 19).replace('T', ' ') : ''
}

/** `day` is today. Rows without a year count. */
export function cumulative(
  rows: readonly { id: string; data: Partial<LotYieldRecord> }[],
  { asOf = '', computedAt, chuaQuiTra = 0 }: Partial<YieldState>,
  day: string,
): Cumulative {
  const year = Number((asOf || day).slice(0, 4))
  const lots = new Map<string, CumLot>()
  for (const { id, data } of rows) {
    if (data.year && data.year !== year) continue
    const { code = id, ten_lo = '', idphongban = '', byLoai } = data
    const [dienTich, qk, n] = [data.dienTich, data.qk, data.n].map((value) => readNumber(value) ?? 0) as Triple
    const nangsuat = dienTich > 0 ? qk / dienTich : 0
    lots.set(code, { code, ten_lo, dienTich, idphongban, idbophan: '', qk, n, byLoai: { ...byLoai }, nangsuat })
  }
  const ngayChot = closingDay(asOf, computedAt) || addDays(day, -1)
  return { lots: [...lots.values()], year, asOf, ngayChot, chayLuc: clock(computedAt), noBase: !asOf, chuaQuiTra }
}

export interface TeamYield {
  team: string
  qk: number
  dienTich: number
  lots: number
}

/** Largest first. */
export function aggByDoi(lots: readonly Pick<CumLot, 'idphongban' | 'qk' | 'dienTich'>[]): TeamYield[] {
  const teams = new Map<string, TeamYield>()
  for (const { idphongban: team, qk, dienTich } of lots) {
    const sums = teams.get(team) ?? { team, qk: 0, dienTich: 0, lots: 0 }
    sums.qk += qk
    sums.dienTich += dienTich
    sums.lots++
    teams.set(team, sums)
  }
  return [...teams.values()].sort((a, b) => b.qk - a.qk)
}

/** Kg by team code, and the company's under `Cty`, which is missing without a plan. */
export type Plans = Record<string, number>

/** The plan names teams by the ids of their documents: `codes` leads from these to the team codes. */
export function plansOf(plan: Partial<YearPlan> | undefined, codes: Readonly<Record<string, string>>): Plans {
  if (!plan) return {}
  const plans: Plans = {}
  for (const [id, { khNam }] of Object.entries(plan.doi ?? {}))
    if (Number(khNam) > 0) plans[codes[id] ?? id] = Number(khNam)
  const teams = Object.values(plans).reduce((sum, kg) => sum + kg, 0)
  const group = Number(plan.khTapDoan)
  return { ...plans, Cty: group > 0 ? group * 1000 : teams }
}

/** In percent; undefined without a plan. */
export const completion = (kg: number, plan: number | undefined) => (plan && plan > 0 ? (kg / plan) * 100 : undefined)

/** Green from the whole plan on; amber from `near` percent. */
export const planLevel = (percent: number, near: number) =>
  percent >= 100 ? ('ok' as const) : percent >= near ? ('warn' as const) : ('bad' as const)
/** The overview warns earlier than the plan. */
export const nearPlan = { overview: 80, plan: 70 }
