// Which quotation is the best one, and the technical requirements that quotations give for lines without their own.
import type { ProcurementPackage } from '#records/procurement'
import { asNumber } from './numbers'
import { tinhHopDong } from './prices'

export interface RankedQuotation {
  /** Column of the quotation, from 0. */
  j: number
  ten: string
  /** It prices every line. */
  du: boolean
  /** Goods and VAT; null while lines are missing. */
  gia: number | null
  /** The lowest of at least two. */
  thapNhat: boolean
}

type Quoted = Pick<ProcurementPackage, 'items' | 'bao_gia' | 'vat_pct'>

export function luaChonNhaThau({ items, bao_gia, vat_pct }: Quoted): RankedQuotation[] {
  const all = bao_gia.flatMap((head, j) => {
    const ten = (head?.ten ?? '').trim()
    if (!ten) return []
    const du = items.length > 0 && items.every(({ g }) => asNumber(g?.[j]) > 0)
    const priced = () =>
      tinhHopDong(
        items.map((line) => ({ ...line, dg: line.g[j]! })),
        vat_pct,
      ).gia
    return [{ j, ten, du, gia: du ? priced() : null, thapNhat: false }]
  })
  const values = all.flatMap(({ gia }) => gia ?? [])
  const lowest = Math.min(...values)
  return all.map((one) => ({ ...one, thapNhat: values.length > 1 && one.gia === lowest }))
}

/** The first lowest one, else the only complete one. */
function baoGiaTot(ranked: RankedQuotation[]): number | null {
  const complete = ranked.filter(({ du }) => du)
  return ranked.find(({ thapNhat }) => thapNhat)?.j ?? (complete.length === 1 ? complete[0]!.j : null)
}

/** What is required of each line: as typed, else as the best quotation that describes it. `nguon` names that one. */
export function ycKyThuat(pack: Quoted) {
  const ranked = luaChonNhaThau(pack)
  const j = baoGiaTot(ranked)
  const byPrice = ranked.filter(({ gia }) => gia !== null).sort((a, b) => a.gia! - b.gia!)
  const order = [...new Set([...(j === null ? [] : [j]), ...byPrice.map((one) => one.j), 0, 1, 2])]
  const found = (pack.items ?? []).map(({ yc, kt }) => {
    if (yc?.trim()) return { yc, nguon: null }
    const source = order.find((at) => kt?.[at]?.trim()) ?? null
    return { yc: source === null ? '' : kt![source]!.trim(), nguon: source }
  })
  return { j, yc: found.map(({ yc }) => yc), nguon: found.map(({ nguon }) => nguon) }
}
