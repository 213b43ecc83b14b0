// Piece-rate pay: what the dry rubber of a period is worth to each tapper, and to the funds of other latex sources. Pages
// and the server reckon with the same rules.
import { ALL_TEAMS, type FundPrices, type KindPrices } from '#records/pay-prices'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { _wgNguon, laTrangThung, NGUON_QUY } from '#sanluong/workers/core/latex-sources'
import type { FieldRules } from '#sanluong/yield/core/yield-factors'
import { round } from '#utils/numbers'

export type ByKind = Record<Loai, number>

/** What a tapper got back of the accepted rubber of a period, in dry kg. */
export interface Earned {
  idnhanvien: string
  ten: string
  idphongban: string
  idbophan: string
  qk: number
  byLoai: ByKind
}
/** With the share of what was rinsed out of the buckets of the reception point. */
export type Paid<One extends Earned = Earned> = One & { _qkTT: number }

const total = (kinds: ByKind) => LOAI.reduce((sum, kind) => sum + kinds[kind], 0)

/**
 * Latex rinsed out of the buckets belongs to all tappers of the point, by what each of them brought. Where nobody brought
 * anything it goes to nobody.
 */
export function withBucketShares<One extends Earned>(
  earned: readonly One[],
  weighings: readonly Weighing[],
  { fieldQkByLoai }: Pick<FieldRules, 'fieldQkByLoai'>,
): Paid<One>[] {
  const pools = new Map<string, number>()
  for (const weighing of weighings)
    if (laTrangThung(weighing)) {
      const point = weighing.idbophan ?? ''
      pools.set(point, (pools.get(point) ?? 0) + total(fieldQkByLoai(weighing)))
    }
  const brought = new Map<string, number>()
  for (const { idbophan, qk } of earned) brought.set(idbophan, (brought.get(idbophan) ?? 0) + qk)
  return earned.map((one) => {
    const all = brought.get(one.idbophan)!
    return { ...one, _qkTT: all > 0 ? ((pools.get(one.idbophan) ?? 0) * one.qk) / all : 0 }
  })
}

/** In whole đồng. The share of the buckets is field latex. */
export const luongOf = ({ byLoai, _qkTT }: Pick<Paid, 'byLoai' | '_qkTT'>, prices: KindPrices) =>
  round(LOAI.reduce((sum, kind) => sum + byLoai[kind] * (prices[kind] ?? 0), _qkTT * (prices.nuoc ?? 0)))

// ---- funds

/** The team's own price goes before the one for all teams. */
const _dgN = (prices: FundPrices['dongia'], source: string, team: string, kind: Loai) =>
  prices?.[source]?.[team]?.[kind] ?? prices?.[source]?.[ALL_TEAMS]?.[kind] ?? 0

export interface FundRow {
  source: string
  /** '' for weighings without a team. */
  team: string
  byLoai: ByKind
  qk: number
}

/** Dry rubber of every source that makes a fund, by source and team: sources in their order, teams as they come. */
export function fundRows(weighings: readonly Weighing[], { fieldQkByLoai }: Pick<FieldRules, 'fieldQkByLoai'>) {
  const funds = new Map<string, Map<string, ByKind>>(NGUON_QUY.map((source) => [source, new Map<string, ByKind>()]))
  for (const weighing of weighings) {
    const teams = funds.get(_wgNguon(weighing))
    if (!teams) continue
    const { idphongban: team = '' } = weighing
    const sum = teams.get(team) ?? { nuoc: 0, chen: 0, dong: 0, day: 0 }
    const dry = fieldQkByLoai(weighing)
    for (const kind of LOAI) sum[kind] += dry[kind]
    teams.set(team, sum)
  }
  return [...funds].flatMap(([source, teams]) =>
    [...teams]
      .map(([team, byLoai]): FundRow => ({ source, team, byLoai, qk: total(byLoai) }))
      .filter(({ qk }) => qk > 0),
  )
}

export const fundAmount = ({ source, team, byLoai }: FundRow, prices: FundPrices['dongia']) =>
  LOAI.reduce((sum, kind) => sum + byLoai[kind] * _dgN(prices, source, team, kind), 0)
