// Which quotation is the best one, and the technical requirements that quotations give for lines without their own.
import type { ProcurementPackage } from '#records/procurement'
import { asNumber } from './numbers'
import { tinhHopDong } from './prices'

export interface RankedQuotation {
  /** Column of the quotation, from 0. */
  column: number
  name: string
  /** It prices every line. */
  isComplete: boolean
  /** Goods and VAT; null while lines are missing. */
  price: number | null
  /** The lowest of at least two. */
  isLowest: boolean
}

type Quoted = Pick<ProcurementPackage, 'items' | 'bao_gia' | 'vat_pct'>

export function luaChonNhaThau({ items, bao_gia, vat_pct }: Quoted): RankedQuotation[] {
  const all = bao_gia.flatMap((head, column) => {
    const name = (head?.ten ?? '').trim()
    if (!name) return []
    const isComplete = items.length > 0 && items.every(({ g }) => asNumber(g?.[column]) > 0)
    const priced = () =>
      tinhHopDong(
        items.map((line) => ({ ...line, dg: line.g[column]! })),
        vat_pct,
      ).gia
    return [{ column, name, isComplete, price: isComplete ? priced() : null, isLowest: false }]
  })
  const values = all.flatMap(({ price }) => price ?? [])
  const lowest = Math.min(...values)
  return all.map((one) => ({ ...one, isLowest: values.length > 1 && one.price === lowest }))
}

/** The first lowest one, else the only complete one. */
function baoGiaTot(ranked: RankedQuotation[]): number | null {
  const complete = ranked.filter(({ isComplete }) => isComplete)
  return ranked.find(({ isLowest }) => isLowest)?.column ?? (complete.length === 1 ? complete[0]!.column : null)
}

/** What is required of each line: as typed, else as the best quotation that describes it. `sourceColumns`: where that one stands. */
export function ycKyThuat(pack: Quoted) {
  const ranked = luaChonNhaThau(pack)
  const bestColumn = baoGiaTot(ranked)
  const byPrice = ranked.filter(({ price }) => price !== null).sort((a, b) => a.price! - b.price!)
  const order = [
    ...new Set([...(bestColumn === null ? [] : [bestColumn]), ...byPrice.map((one) => one.column), 0, 1, 2]),
  ]
  const found = (pack.items ?? []).map(({ yc, kt }) => {
    if (yc?.trim()) return { text: yc, source: null }
    const source = order.find((at) => kt?.[at]?.trim()) ?? null
    return { text: source === null ? '' : kt![source]!.trim(), source }
  })
  return { bestColumn, texts: found.map(({ text }) => text), sourceColumns: found.map(({ source }) => source) }
}
