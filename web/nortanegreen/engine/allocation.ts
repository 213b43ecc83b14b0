// Shares the quantity of an inventory line out over the products, by the mass of finished dry rubber.
import { ALLOCATION_RULES } from './constants'
import type { LineInput, ProductInput } from './input'

/** From product code to its part of the whole, in the products' order. */
export type Ratios = Record<string, number>

/**
 * One product's part of a line. `so_luong` is the line's quantity times `ty_le`, unrounded and in
 * the line's own unit.
 */
export interface Share {
  ma_san_pham: string
  ty_le: number
  so_luong: number
}

/**
 * A product without an output weighs 0 and so takes no part of a shared line.
 */
const massOf = (product: ProductInput) => product.san_luong_kg ?? 0
const totalMass = (products: readonly ProductInput[]) => products.reduce((sum, product) => sum + massOf(product), 0)

export function heSoTheoKhoiLuong(products: readonly ProductInput[]): Ratios {
  // Outputs of 300 and 100 kg give 0.75 and 0.25. Without any mass each ratio is 0, which avoids a
  // division by zero.
  const total = totalMass(products)
  return Object.fromEntries(products.map((product) => [product.ma, total > 0 ? massOf(product) / total : 0]))
}

export class BoPhanBo {
  readonly tongSanLuong: number
  readonly heSoToanHe: Ratios
  /** By the products' source site; '' for products without one. */
  readonly heSoTheoDiaDiem: Record<string, Ratios>

  constructor(readonly sanPham: readonly ProductInput[]) {
    this.tongSanLuong = totalMass(sanPham)
    this.heSoToanHe = heSoTheoKhoiLuong(sanPham)
    const sites = [...new Set(sanPham.map((product) => product.dia_diem_nguon ?? ''))]
    this.heSoTheoDiaDiem = Object.fromEntries(sites.map((site) => [site, heSoTheoKhoiLuong(this.madeAt([site]))]))
  }

  private madeAt(sites: readonly string[]) {
    return this.sanPham.filter((product) => sites.includes(product.dia_diem_nguon ?? ''))
  }

  private ratiosFor(line: LineInput): Ratios {
    if (line.quy_tac_phan_bo !== ALLOCATION_RULES.KHOI_LUONG_THEO_DIA_DIEM) return this.heSoToanHe
    // Only null falls back to the line's own site. An empty list would match no product and spread
    // the line over all of them, which is why `engineInput` sends null instead.
    const receiving = this.madeAt(line.dia_diem_nhan_phan_bo ?? [line.dia_diem ?? ''])
    return receiving.length ? heSoTheoKhoiLuong(receiving) : this.heSoToanHe
  }

  chia(line: LineInput): Share[] {
    const quantity = Number.isFinite(line.so_luong) ? line.so_luong! : 0
    // The code isn't looked up among the products here; QA-04 reports emission that lands outside
    // them.
    if (line.quy_tac_phan_bo === ALLOCATION_RULES.TRUC_TIEP)
      return line.ma_san_pham ? [{ ma_san_pham: line.ma_san_pham, ty_le: 1, so_luong: quantity }] : []
    const ratios = this.ratiosFor(line)
    // A quantity of 10 at 0.75 and 0.25 becomes 7.5 and 2.5. Products absent from the ratios get
    // no entry, not a zero one.
    return this.sanPham
      .filter(({ ma }) => Object.hasOwn(ratios, ma))
      .map(({ ma }) => ({ ma_san_pham: ma, ty_le: ratios[ma]!, so_luong: quantity * ratios[ma]! }))
  }

  /** Must be 1. */
  kiemTraTongTyLe() {
    return Object.values(this.heSoToanHe).reduce((sum, ratio) => sum + ratio, 0)
  }
}
