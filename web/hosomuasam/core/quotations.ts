// A quotation as the AI read it: brought into form, its rates and sums checked, its rows matched with the package's goods.
import type { Contractor, GoodsLine } from '#records/procurement'
import { round, sum } from '#utils/numbers'
import { codeKey, oneLine } from '#utils/text'
import { boDau, doGiongTen } from './names'
import { dinhDangSo, lamTron, percentOf, asNumber } from './numbers'

/**
 * Sums and checks work with `dg`. `dgGom` is kept beside it so that `applyQuotations` can take the
 * tax out again with the rate the person settled on.
 */
export interface QuotedRow {
  ten: string
  dvt: string
  sl: number
  /** Unit price before VAT. */
  dg: number
  /** As printed, where that includes VAT. */
  dgGom: number | null
  /** Amount as printed; 0 for none. */
  tt: number
  /** Percent; null: not stated in the row. */
  vat: number | null
  /** Technical details. */
  kt: string
}
/** A tax line at the foot. */
export interface TaxLine {
  /**
   * 0 also where no rate could be read.
   */
  pct: number
  /** What is taxed; null where the line does not say it. */
  coSo: number | null
  /**
   * Compared with the tax computed from the rows; it plays no part in finding their rates.
   */
  tien: number
}
/**
 * What `chuanHoaBaoGia` makes of a raw answer and the rest works with. Null in the totals means
 * not printed, and the check for it is then left out, whereas a printed 0 is compared.
 */
export interface ReadQuotation {
  donVi: string
  so: string
  /** `YYYY-MM-DD` if the AI kept to it. */
  ngay: string
  /** Currency of its prices; '' for dong. */
  ngoaiTe: string
  /** The printed unit prices include VAT. */
  gomVat: boolean
  /**
   * Only rows with a name, so row numbers in warnings count these and may differ from the paper.
   */
  items: QuotedRow[]
  vatNhom: TaxLine[]
  /**
   * Without the firm's name, which is in `donVi`; `takeSupplier` puts the two together.
   */
  ncc: Pick<Contractor, 'dc' | 'mst' | 'dt' | 'dd' | 'cv' | 'tk' | 'nh'>
  tienHang: number | null
  tongCong: number | null
  ghiChu: string
}

type Raw = Record<string, unknown>
const listOf = (value: unknown): Raw[] =>
  Array.isArray(value) ? value.filter((one): one is Raw => !!one && typeof one === 'object') : []
/**
 * Objects, lists and booleans become '' and not text such as "[object Object]".
 */
const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '')
const line = (value: unknown) => oneLine(text(value))
const isBlank = (value: unknown) => value === '' || value == null
/**
 * Expects composed capitals, as the caller makes them: "đ" arrives as "Đ" and counts as dong, like
 * no currency at all. "USD" is returned as it is.
 */
const foreign = (currency: string) => (/^(|VN[DĐ]|[Đ₫]|ĐỒNG)$/.test(currency) ? '' : currency)

export function chuanHoaBaoGia(raw: Raw): ReadQuotation {
  // Only a real `true` counts; a text "true" leaves the prices as prices without tax.
  const includesTax = raw.gia_gom_vat === true
  const amount = (value: unknown) => (value == null ? null : asNumber(value))
  const code = (value: unknown) => codeKey(text(value))
  return {
    donVi: line(raw.don_vi),
    so: line(raw.so),
    ngay: line(raw.ngay),
    ngoaiTe: foreign(text(raw.tien_te).normalize('NFC').toLocaleUpperCase('vi')),
    gomVat: includesTax,
    items: listOf(raw.items)
      .map((row) => {
        // With tax inside and 8%, 1,080,000 becomes 1,000,000. Without a rate nothing can be taken
        // out, so `dg` then still holds the taxed price and `dgGom` must be consulted before it is
        // used.
        const vat = percentOf(row.vat_pct)
        const price = asNumber(row.don_gia)
        return {
          ten: line(row.ten),
          dvt: line(row.dvt),
          sl: asNumber(row.sl),
          dg: includesTax && vat !== null ? lamTron(price / (1 + vat / 100)) : price,
          dgGom: includesTax ? price : null,
          tt: asNumber(row.thanh_tien),
          vat,
          kt: text(row.ky_thuat).replace(/[^\S\r\n]+/g, ' '),
        }
      })
      .filter(({ ten }) => ten),
    vatNhom: listOf(raw.vat_nhom).map((tax) => ({
      pct: percentOf(tax.pct) ?? 0,
      coSo: isBlank(tax.co_so) ? null : asNumber(tax.co_so),
      tien: asNumber(tax.tien),
    })),
    ncc: {
      dc: line(raw.dia_chi),
      mst: code(raw.mst),
      dt: line(raw.dien_thoai),
      dd: line(raw.nguoi_dai_dien),
      cv: line(raw.chuc_vu),
      tk: code(raw.so_tai_khoan),
      nh: line(raw.ngan_hang),
    },
    tienHang: amount(raw.tien_hang),
    tongCong: amount(raw.tong_cong),
    ghiChu: isBlank(raw.ghi_chu) ? '' : String(raw.ghi_chu),
  }
}

// ---- rates by the tax lines at the foot

const money = ({ dg, sl }: QuotedRow) => lamTron(dg * sl)
/** A discount: it stands among the goods and is none. */
export const isDiscount = (row: QuotedRow) => money(row) < 0
const MOST_ROWS = 24
/** Of placements that are tried. Past it nobody can say that there is only one, and the page must not stand still. */
const MOST_TRIES = 300_000

/** The rate of each row, if the rows fit the tax lines in exactly one way. */
export function suyVatTheoNhom(items: QuotedRow[], taxLines: TaxLine[]): number[] | null {
  if (!taxLines.length || !items.length || items.length > MOST_ROWS) return null
  // A missing base becomes -1 and is refused together with negative ones: with one base unknown,
  // no placement could be proved.
  const bases = taxLines.map(({ coSo }) => coSo ?? -1)
  if (bases.some((base) => base < 0)) return null
  // The printed amount comes first, since the bases at the foot were added up from the paper;
  // price times quantity stands in where none is printed.
  const amounts = items.map((row) => row.tt || money(row))
  const gap = Math.abs(sum(amounts) - sum(bases))
  // A single line needs no search: all rows get its rate if the sums agree within one dong per
  // row. Three rows of 10 still fit a base of 27, but not 26.
  if (taxLines.length === 1) return gap <= Math.max(1, items.length) ? items.map(() => taxLines[0]!.pct) : null
  // Each base may be off by less than one dong in the end, so a gap as large as their number rules
  // out every placement beforehand.
  const found = gap < bases.length ? onlyPlacement(amounts, bases) : null
  return found && found.map((line) => taxLines[line]!.pct)
}

/** Which base each amount belongs to; null for none, several, or too many to try. */
function onlyPlacement(amounts: number[], bases: number[]): number[] | null {
  // Large amounts first: they leave the fewest ways. A discount in between must keep its place.
  const order = amounts.map((_, row) => row)
  if (amounts.every((amount) => amount >= 0)) order.sort((a, b) => amounts[b]! - amounts[a]!)
  // What is still to be filled of each base; `place` subtracts from it and puts back.
  const left = [...bases]
  const placed: number[] = []
  // Positions from which no placement worked out. How the earlier rows were spread doesn't matter,
  // only what is left of the bases.
  const failed = new Set<string>()
  let solution: number[] | null = null
  let [count, tries] = [0, 0]

  // Tries the row at this position in every base and goes on with the next. For 15, 6, 4 and bases
  // 19, 6: 15 fits only 19, leaving 4; then 6 fits only 6, and 4 fills the rest, so there is one
  // way.
  const place = (at: number) => {
    if (at === order.length) {
      if (left.some((rest) => Math.abs(rest) >= 1)) return
      // Copied, because `placed` is overwritten while the search goes on for a second way.
      if (++count === 1) solution = [...placed]
      return
    }
    const state = `${at}:${left.join()}`
    if (failed.has(state)) return
    const before = count
    const row = order[at]!
    // Two solutions are enough to know that the rates are ambiguous, so the search ends there.
    for (let line = 0; line < left.length && count < 2 && tries <= MOST_TRIES; line++) {
      // One dong too much is let through for rounding; the final test above is stricter and wants
      // less than one.
      if (amounts[row]! > left[line]! + 1) continue
      tries++
      left[line]! -= amounts[row]!
      placed[row] = line
      place(at + 1)
      // Has to mirror the subtraction, or the next base would be tried with wrong remainders.
      left[line]! += amounts[row]!
    }
    if (count === before) failed.add(state)
  }
  place(0)
  // A solution found before the tries ran out is dropped too, as a second one may not have been
  // reached.
  return count === 1 && tries <= MOST_TRIES ? solution : null
}

// ---- checks

export interface QuotationCheck {
  /**
   * One for each row, in the rows' order; null where the person must type it.
   */
  vat: (number | null)[]
  canhBao: string[]
  dat: string[]
}

/**
 * A difference of exactly one dong still passes as rounding.
 */
const differs = (a: number, b: number) => Math.abs(a - b) > 1

/**
 * Rates from the tax lines take precedence over those read in the rows, and the later tax and
 * total checks use the result. Problems go to `canhBao`, checks that held to `dat`; nothing in the
 * quotation is changed.
 */
export function kiemBaoGia(bg: ReadQuotation): QuotationCheck {
  const { items, vatNhom, gomVat, tienHang, tongCong, ngoaiTe } = bg
  // Leaves before the sums: the amounts are not in dong, and the rates are passed on as read.
  if (ngoaiTe) {
    const text = `Giá ghi bằng ${ngoaiTe}, không phải đồng — app KHÔNG điền giá. Đề nghị đơn vị chào bằng đồng, hoặc quy đổi rồi nhập tay.`
    return { vat: items.map((row) => row.vat), canhBao: [text], dat: [] }
  }
  const warnings: string[] = []
  const met: string[] = []
  const show = dinhDangSo
  const rows = items.map(money)
  const goods = sum(rows)
  const taxOf = (base: number, rate: number) => lamTron((base * rate) / 100)

  for (const [at, row] of items.entries())
    if (isDiscount(row))
      warnings.push(
        `Dòng ${at + 1} (${row.ten}) là khoản giảm ${show(-rows[at]!)} đ, không phải hàng hoá — trừ vào đơn giá các dòng được giảm.`,
      )
  // Where prices include tax, the printed amounts and the goods total do too, so comparing them
  // with untaxed rows would only raise false warnings.
  if (!gomVat) {
    let taxed = 0
    for (const [at, { dg, sl, tt, vat }] of items.entries()) {
      if (!tt || !differs(tt, rows[at]!)) continue
      if (vat !== null && !differs(tt, lamTron(rows[at]! * (1 + vat / 100)))) taxed++
      else
        warnings.push(
          `Dòng ${at + 1}: ${show(dg)} × ${show(sl)} = ${show(rows[at])} nhưng báo giá ghi thành tiền ${show(tt)}.`,
        )
    }
    if (taxed) met.push(`Cột thành tiền của báo giá đã cộng thuế (${taxed} dòng) — app lấy đơn giá chưa thuế, khớp.`)
    if (tienHang !== null) {
      if (differs(tienHang, goods)) warnings.push(`Cộng tiền hàng ${show(goods)} ≠ báo giá ghi ${show(tienHang)}.`)
      else met.push(`Cộng tiền hàng khớp: ${show(goods)} đ.`)
    }
  }

  const derived = suyVatTheoNhom(items, vatNhom)
  const vat = derived ?? items.map((row) => row.vat)
  for (const [at, row] of items.entries())
    if (derived && row.vat !== null && row.vat !== derived[at])
      warnings.push(
        `Dòng ${at + 1} (${row.ten}): AI đọc VAT ${row.vat}% nhưng cộng theo các dòng thuế cuối báo giá thì phải là ${derived[at]}% — lấy ${derived[at]}%.`,
      )
  if (derived && vatNhom.length > 1) {
    const linesOf = (rate: number) => derived.flatMap((one, at) => (one === rate ? at + 1 : [])).join(', ') || '—'
    const parts = vatNhom.map((line) => `${line.pct}% ← dòng ${linesOf(line.pct)}`)
    met.push(`Thuế suất từng dòng khớp các dòng thuế cuối báo giá: ${parts.join('; ')}.`)
  }
  // Silent if no line states its base, since then there was nothing to match the rows with.
  if (!derived && vatNhom.length > 1 && vatNhom.some(({ coSo }) => coSo !== null))
    warnings.push(
      'Không ghép được các dòng hàng vào đúng các dòng thuế cuối báo giá (cộng không khớp) — kiểm tay cột VAT.',
    )
  for (const [at, { ten }] of items.entries())
    if (vat[at] === null) warnings.push(`Dòng ${at + 1} (${ten}): báo giá không ghi rõ thuế suất — nhập tay cột VAT.`)

  const baseOf = (rate: number) => sum(rows.filter((_, at) => vat[at] === rate))
  for (const { pct: rate, tien } of vatNhom) {
    const computed = taxOf(baseOf(rate), rate)
    if (differs(computed, tien))
      warnings.push(`VAT ${rate}%: tính ra ${show(computed)} nhưng báo giá ghi ${show(tien)}.`)
  }
  if (tongCong !== null && !gomVat && !vat.includes(null)) {
    // Tax is rounded once per rate on the sum of its rows, not row by row: 20,000,000 at 8% and
    // 500,000 at 10% give 20,500,000 + 1,600,000 + 50,000 = 22,150,000.
    const total = goods + sum([...new Set(vat as number[])].map((rate) => taxOf(baseOf(rate), rate)))
    if (differs(total, tongCong))
      warnings.push(`Tổng cộng tính lại ${show(total)} ≠ báo giá ghi ${show(tongCong)} — xem lại đơn giá / thuế suất.`)
    else met.push(`Tổng cộng (gồm VAT) khớp báo giá: ${show(total)} đ.`)
  }
  return { vat, canhBao: warnings, dat: met }
}

// ---- rows and goods

type Named = Pick<GoodsLine, 'ten' | 'dvt' | 'sl'>

/** For each row the index of the item that it fills, or -1. */
export function ghepDong(itemsCo: Named[], dongBg: Named[]): number[] {
  // Scores every pair of row and item, then gives out the best pairs first, so that each item is
  // filled by one row at most.
  const found = dongBg.map(() => -1)
  const taken = new Set<number>()
  const pairs = dongBg.flatMap((line, row) =>
    itemsCo.flatMap((one, item) => {
      const alike = doGiongTen(one.ten, line.ten)
      if (alike < 0.5) return []
      const sameCount = asNumber(one.sl) > 0 && Math.abs(asNumber(one.sl) - asNumber(line.sl)) < 1e-9
      const sameUnit = boDau(one.dvt) !== '' && boDau(one.dvt) === boDau(line.dvt)
      // Quantity and unit only add to names that are alike already: 0.7 with both comes to 1.1 and
      // beats an identical name with neither. Rounding keeps equal scores equal, so that order
      // decides between them.
      return { row, item, score: round(alike + (sameCount ? 0.3 : 0) + (sameUnit ? 0.1 : 0), 9) }
    }),
  )
  for (const { row, item } of pairs.sort((a, b) => b.score - a.score || a.row - b.row || a.item - b.item)) {
    if (found[row] !== -1 || taken.has(item)) continue
    found[row] = item
    taken.add(item)
  }
  // With equal counts the leftovers are paired in order, however unlike their names. As each match
  // used up one row and one item, there is a free item for every open row.
  if (itemsCo.length !== dongBg.length) return found
  const free = itemsCo.map((_, item) => item).filter((item) => !taken.has(item))
  return found.map((item) => (item === -1 ? free.shift()! : item))
}
