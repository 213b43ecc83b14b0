// What a package costs: the estimate from its quotations, the contract, the VAT by rates, the instalments.
import type { Amount, GoodsLine, ProcurementPackage } from '#records/procurement'
import { round, sum } from '#utils/numbers'
import { totalPercent } from './document-sets'
import { lamTron, percentOf, asNumber } from './numbers'

/** Mean of the prices that were quoted, in whole dong: printed, it gives the line's amount. */
export function giaTrungBinh(prices: unknown[] = []): number {
  const quoted = prices.map(asNumber).filter((price) => price > 0)
  return quoted.length ? lamTron(sum(quoted) / quoted.length) : 0
}

type WithVat = Pick<GoodsLine, 'vat'>

/** The line's rate, else the package's. */
export const vatCua = (line: WithVat, packageVat: unknown) => percentOf(line.vat) ?? asNumber(packageVat)

/** The lines with one rate; `muc` are their numbers from 1. */
export interface VatGroup {
  pct: number
  co: number
  muc: number[]
  tien: number
}

/** Tax is rounded once for each rate, not for each line. */
function nhomVat<Field extends string>(
  lines: (WithVat & Record<Field, number>)[],
  field: Field,
  packageVat: unknown,
): VatGroup[] {
  const groups = new Map<number, VatGroup>()
  for (const [at, line] of lines.entries()) {
    const rate = vatCua(line, packageVat)
    const group = groups.get(rate) ?? { pct: rate, co: 0, muc: [], tien: 0 }
    group.co += line[field]
    group.muc.push(at + 1)
    groups.set(rate, group)
  }
  return [...groups.values()]
    .sort((a, b) => a.pct - b.pct)
    .map((group) => ({ ...group, tien: lamTron((group.co * group.pct) / 100) }))
}

/** `tc` is the estimate price, VAT included: procedures are judged by it. */
export function tinhDuToan(items: GoodsLine[], packageVat: unknown) {
  const lines = items.map((line) => {
    const gtb = giaTrungBinh(line.g)
    return { ...line, gtb, ttdt: lamTron(gtb * asNumber(line.sl)) }
  })
  const tong = sum(lines.map((line) => line.ttdt))
  const vats = nhomVat(lines, 'ttdt', packageVat)
  const vat = sum(vats.map((group) => group.tien))
  return { dong: lines, tong, vats, vat, tc: tong + vat }
}

/** `gia` is the contract price, VAT included. */
export function tinhHopDong(items: GoodsLine[], packageVat: unknown) {
  const lines = items.map((line) => ({ ...line, tt: lamTron(asNumber(line.dg) * asNumber(line.sl)) }))
  const tienHang = sum(lines.map((line) => line.tt))
  const vats = nhomVat(lines, 'tt', packageVat)
  const vat = sum(vats.map((group) => group.tien))
  return { dong: lines, tienHang, vats, vat, gia: tienHang + vat }
}

/** Until every line has the contractor's price, a package has only its estimate. */
export const hasContractPrices = ({ items }: { items: GoodsLine[] }) =>
  items.length > 0 && items.every((line) => asNumber(line.dg) > 0)

/** Whole steps for all instalments but the last, which takes the rest. */
export function chiaDot<Part extends { pct: Amount }>(price: number, parts: Part[], step: unknown = 1000) {
  const unit = asNumber(step) > 0 ? asNumber(step) : 1
  let left = price
  return parts.map((part, at) => {
    // 15 figures: 7 % of 100 million is not a step less.
    const share = Number(((price * asNumber(part.pct)) / 100 / unit).toPrecision(15))
    const tien = at === parts.length - 1 ? left : Math.floor(share) * unit
    left -= tien
    return { ...part, so: at + 1, tien }
  })
}

/** The instalments that get something, numbered anew: the last one takes what the others leave. */
export function chiaDotHieuLuc(price: number, hd: Pick<ProcurementPackage['hd'], 'dot' | 'buoc_dot'> | undefined) {
  const parts = hd?.dot ?? []
  const before = parts.slice(0, -1).filter((part) => asNumber(part.pct) > 0)
  const rest = round(100 - totalPercent(before), 6)
  const last = parts.at(-1)
  return chiaDot(price, last && rest > 0 ? [...before, { ...last, pct: rest }] : before, hd?.buoc_dot)
}

/** The instalment that is paid in advance. */
export const advanceInstalment = <Part extends { so: number }>(
  parts: readonly Part[],
  { tu }: Pick<ProcurementPackage, 'tu'>,
) => parts.find((one) => one.so === asNumber(tu?.dot || 1)) ?? parts[0]
