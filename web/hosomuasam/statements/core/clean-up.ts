// What a statement is tidied of when it is opened, who is offered as a payer, and what its checks find.
import { dayFirst } from '#hosomuasam/core/dates'
import { boDau } from '#hosomuasam/core/names'
import { dinhDangSo, asNumber } from '#hosomuasam/core/numbers'
import {
  indexedInvoices,
  entriesWithInvoices,
  shareInvoice,
  isSameSeller,
  entryName,
} from '#hosomuasam/core/paid-twice'
import type { Payer, Statement, StatementLine } from '#records/payment-statements'
import type { IndexEntry } from '#records/procurement'
import { voucherKey, splitList, currencyOf, tyGiaGoiY, vndDong } from './statement'
import { areTwoPayments } from './vouchers'

/** Not a department, a company or an account's address. */
export const laTenNguoi = (name: string) =>
  /^\p{L}+\.?(?: \p{L}+\.?){1,6}$/u.test(name.normalize('NFC').trim()) &&
  !/^(cong ty|phong|ban|to|doi|van phong|xi nghiep|nha may|cua hang|quan tri|tai khoan|ke toan)\b/.test(boDau(name))

export const newPayer = (ten = ''): Payer => ({ ten, the4: '', tk: '', nh: '' })

/** Persons of the policies, then whoever makes the statement. */
export function nguoiGoiY({ chu_truong, nguoi }: Pick<Statement, 'chu_truong' | 'nguoi'>, maker: string): string[] {
  // Names are compared in folded form, so one typed without accents counts as known. Each accepted
  // name joins the set, and a person named by two policies is offered once.
  const known = new Set(nguoi.map(({ ten }) => boDau(ten)))
  return [...chu_truong.flatMap((one) => splitList(one.nguoi)), maker.trim()].filter((name) => {
    if (!laTenNguoi(name) || known.has(boDau(name))) return false
    known.add(boDau(name))
    return true
  })
}

/**
 * Trimmed text makes 20 and "20" equal, and a missing value equal to an empty one. The seller is
 * left out because `isSameSeller` has to compare it, not plain equality.
 */
const sign = (line: StatementLine) =>
  JSON.stringify(
    [line.so_hd, line.so_bn, line.tien_te, line.so_tien, line.ngay_tt].map((value) => String(value ?? '').trim()),
  )

/** Lines that were read again and again; those without any number always stay. */
export function withoutDuplicates(lines: readonly StatementLine[]): StatementLine[] {
  // Sellers already kept for each sign. Of three lines with equal numbers, amount and day from
  // sellers A, A and B, the first and the third remain.
  const kept = new Map<string, string[]>()
  return lines.filter((line) => {
    if (!String(line.so_hd ?? '').trim() && !String(line.so_bn ?? '').trim()) return true
    const sellers = kept.get(sign(line)) ?? []
    if (sellers.some((seller) => isSameSeller(seller, line.ncc))) return false
    // `set` returns the map, so this records the seller and answers true in one step.
    return !!kept.set(sign(line), [...sellers, line.ncc])
  })
}

/** Records that are no person, and that nothing was written in. */
export const withoutEmptyPayers = ({ nguoi, dong }: Pick<Statement, 'nguoi' | 'dong'>): Payer[] =>
  nguoi.filter(
    ({ ten, the4, tk }) =>
      laTenNguoi(ten) || !!the4?.trim() || !!tk?.trim() || (!!ten && dong.some((line) => line.nguoi === ten)),
  )

/**
 * `loi` is for an invoice found elsewhere or an amount without a rate, `luuy` for a rate unlike
 * the bank's or a missing payer.
 */
export interface StatementFinding {
  muc: 'loi' | 'luuy'
  noi: string
}
export interface OtherStatement {
  ten: string
  dong: readonly StatementLine[]
}

/** `others`: the person's own; `index`: dossiers of everybody, this one left out. */
export function kiemBangKe(
  statement: Statement,
  others: readonly OtherStatement[],
  index: readonly IndexEntry[] = [],
): StatementFinding[] {
  const findings: StatementFinding[] = []
  for (const [at, line] of statement.dong.entries()) {
    const say = (muc: StatementFinding['muc'], text: string) =>
      findings.push({ muc, noi: `Dòng ${at + 1}${line.ncc ? ` (${line.ncc})` : ''}: ${text}` })
    const number = String(line.so_hd ?? '').trim()
    const invoice = indexedInvoices(number, line.ncc)
    const above = statement.dong
      .slice(0, at)
      .findIndex((one) => shareInvoice(indexedInvoices(one.so_hd, one.ncc), invoice))
    const isTwin = (one: StatementLine) => voucherKey(one.so_hd) === voucherKey(number) && !areTwoPayments(one, line)
    // Without a number the key is empty and would match every other line that has none, hence the
    // first condition.
    const twin = voucherKey(number) && others.find(({ dong }) => dong.some(isTwin))
    const [elsewhere] = twin ? [] : entriesWithInvoices(invoice, index)
    // One place is named per line: this statement first, then the person's others, then the index.
    const place = above >= 0 ? `dòng ${above + 1}` : twin ? `bộ “${twin.ten}”` : elsewhere && entryName(elsewhere)
    if (place) say('loi', `hoá đơn ${number} đã có ở ${place} — kiểm để không thanh toán hai lần`)
    // Zero for VND, for a line without a day and where no bank rate is stored; the comparison
    // below is then skipped.
    const suggested = tyGiaGoiY(statement, line)
    const rate = asNumber(line.ty_gia)
    // 20 USD with neither a rate nor `vnd_sao_ke` comes to 0 and is reported. With a positive
    // `vnd_sao_ke` the line passes, since that amount is used instead of the rate.
    if (!vndDong(line) && asNumber(line.so_tien))
      say('loi', `chưa có tỷ giá ${currencyOf(line)} — số tiền VNĐ đang là 0`)
    else if (suggested && rate && rate !== suggested)
      say(
        'luuy',
        `tỷ giá ${dinhDangSo(rate)} khác Vietcombank ngày ${dayFirst(line.ngay_tt)} — ngân hàng là ${dinhDangSo(suggested)}`,
      )
    // When everything goes to one named person, `tinhBangKe` ignores the payer of the line, so a
    // blank one does no harm.
    if (!line.nguoi?.trim() && !(statement.gop_mot_nguoi && statement.nguoi_nhan_gop))
      say('luuy', 'chưa chọn người thanh toán')
  }
  return findings
}

export const otherStatements = (
  rows: readonly (Statement & { id: string })[],
  id: string,
  name: (bk: Statement) => string,
) => rows.filter((one) => one.id !== id).map((one) => ({ ten: name(one), dong: one.dong ?? [] }))
