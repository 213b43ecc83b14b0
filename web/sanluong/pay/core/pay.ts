// Piece-rate pay: what the dry rubber of a period is worth to each tapper, and to the funds of other latex sources. Pages
// and the server reckon with the same rules.
import { ALL_TEAMS, type DatedPrices, type FundPrices } from '#records/pay-prices'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { latexSourceOf, laTrangThung, NGUON_QUY } from '#sanluong/workers/core/latex-sources'
import type { FieldRules } from '#sanluong/yield/core/yield-factors'
import { round, sum } from '#utils/numbers'
import { pricesIn } from './dated-prices'

export type ByKind = Record<Loai, number>

/** What a tapper got back of the accepted rubber of a period, in dry kg. */
export interface Earned {
  idnhanvien: string
  ten: string
  idphongban: string
  idbophan: string
  qk: number
  byLoai: ByKind
  /** `qk` by reception point, '' where only the team is known; without it all is of `idbophan`. */
  byPoint?: Record<string, number>
}
/** With the share of what was rinsed out of the buckets of the reception point. */
export type Paid<One extends Earned = Earned> = One & { _qkTT: number }
/** What somebody earned at the prices of one month. */
type Piece = Pick<Paid, 'byLoai' | '_qkTT'> & { month: string }
export type PaidPieces = Paid & { pieces: Piece[] }

const total = (kinds: ByKind) => LOAI.reduce((sum, kind) => sum + kinds[kind], 0)

/**
 * Latex rinsed out of the buckets belongs to all tappers of the point, by what each of them brought there. Where nobody brought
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
  const broughtBy = ({ idbophan, qk, byPoint = { '': qk } }: Earned) =>
    Object.entries(byPoint).map(([point, kg]) => [point || idbophan, kg] as const)
  const brought = new Map<string, number>()
  for (const [point, kg] of earned.flatMap(broughtBy)) brought.set(point, (brought.get(point) ?? 0) + kg)
  const shareOf = (point: string, kg: number) => {
    const all = brought.get(point)!
    return all > 0 ? ((pools.get(point) ?? 0) * kg) / all : 0
  }
  return earned.map((one) => ({ ...one, _qkTT: sum(broughtBy(one).map(([point, kg]) => shareOf(point, kg))) }))
}

/** One list of a period that was reckoned in pieces; team and point are those of the latest. */
export function joinedPay(lists: readonly { month: string; rows: readonly Paid[] }[]): PaidPieces[] {
  const all = new Map<string, PaidPieces>()
  for (const { month, rows } of lists)
    for (const row of rows) {
      const piece: Piece = { month, byLoai: row.byLoai, _qkTT: row._qkTT }
      const known = all.get(row.idnhanvien)
      const byLoai = { ...row.byLoai }
      if (known) for (const kind of LOAI) byLoai[kind] += known.byLoai[kind]
      all.set(row.idnhanvien, {
        ...row,
        ten: row.ten || (known?.ten ?? ''),
        byLoai,
        qk: row.qk + (known?.qk ?? 0),
        _qkTT: row._qkTT + (known?._qkTT ?? 0),
        pieces: [...(known?.pieces ?? []), piece],
      })
    }
  return [...all.values()]
}

/** In whole đồng. The share of the buckets is field latex. */
export const luongOf = ({ pieces }: Pick<PaidPieces, 'pieces'>, dated: DatedPrices) =>
  round(
    pieces.reduce((sum, { month, byLoai, _qkTT }) => {
      const prices = pricesIn(dated, month)
      return LOAI.reduce((all, kind) => all + byLoai[kind] * (prices[kind] ?? 0), sum + _qkTT * (prices.nuoc ?? 0))
    }, 0),
  )

// ---- funds

/** The team's own price goes before the one for all teams; none: nobody has set it. */
const _dgN = (prices: FundPrices['dongia'], source: string, team: string, kind: Loai, month: string) =>
  pricesIn(prices?.[source]?.[team], month)[kind] ?? pricesIn(prices?.[source]?.[ALL_TEAMS], month)[kind]

export interface FundRow {
  source: string
  /** '' for weighings without a team. */
  team: string
  byLoai: ByKind
  byMonth: Map<string, ByKind>
  qk: number
}

const noKg = (): ByKind => ({ nuoc: 0, chen: 0, dong: 0, day: 0 })

/** Dry rubber of every source that makes a fund, by source and team: sources in their order, teams as they come. */
export function fundRows(weighings: readonly Weighing[], { fieldQkByLoai }: Pick<FieldRules, 'fieldQkByLoai'>) {
  type Fund = Pick<FundRow, 'byLoai' | 'byMonth'>
  const funds = new Map<string, Map<string, Fund>>(NGUON_QUY.map((source) => [source, new Map<string, Fund>()]))
  for (const weighing of weighings) {
    const teams = funds.get(latexSourceOf(weighing))
    if (!teams) continue
    const { idphongban: team = '' } = weighing
    const { byLoai, byMonth } = teams.get(team) ?? { byLoai: noKg(), byMonth: new Map<string, ByKind>() }
    const month = weighing.ngay.slice(0, 7)
    const ofMonth = byMonth.get(month) ?? noKg()
    const dry = fieldQkByLoai(weighing)
    for (const kind of LOAI) {
      byLoai[kind] += dry[kind]
      ofMonth[kind] += dry[kind]
    }
    teams.set(team, { byLoai, byMonth: byMonth.set(month, ofMonth) })
  }
  return [...funds].flatMap(([source, teams]) =>
    [...teams]
      .map(([team, fund]): FundRow => ({ source, team, ...fund, qk: total(fund.byLoai) }))
      .filter(({ qk }) => qk > 0),
  )
}

/** `unpriced`: some of the latex has no price, and the amount lacks it. */
export function fundAmount({ source, team, byMonth }: FundRow, prices: FundPrices['dongia']) {
  let [amount, unpriced] = [0, false]
  for (const [month, kg] of byMonth)
    for (const kind of LOAI) {
      const price = _dgN(prices, source, team, kind, month)
      amount += kg[kind] * (price ?? 0)
      unpriced ||= kg[kind] > 0 && price === undefined
    }
  return { amount, unpriced }
}
