// From vouchers that the AI has read to the lines of a statement; a receipt joins its invoice.
import { docNgay } from '#hosomuasam/core/dates'
import { asNumber } from '#hosomuasam/core/numbers'
import { sellerLikeness, isSameSeller } from '#hosomuasam/core/paid-twice'
import type { Payer, Statement, StatementLine } from '#records/payment-statements'
import { daysBetween } from '#utils/dates'
import { oneLine } from '#utils/text'
import { voucherKey, splitList, currencyOf } from './statement'

/**
 * The keys asked for here are those that dongTuChungTu reads; a key renamed on one side only
 * leaves its field blank. The invoice number is wanted on receipts too, because it is the surest
 * way to join the two papers.
 */
export const VOUCHER_PROMPT = `Bạn đọc chứng từ thanh toán bằng thẻ của Công ty: hoá đơn (invoice) và biên nhận (receipt) của các dịch vụ trả theo tháng, tiếng Anh hoặc tiếng Việt, có thể là PDF hoặc ảnh chụp. Một tệp có thể chứa nhiều chứng từ.

Trả về ĐÚNG MỘT tài liệu JSON dạng {"chung_tu": [ ... ]}, các chứng từ theo thứ tự xuất hiện, mỗi chứng từ có các khoá:
- "loai": "bien_nhan" nếu là biên nhận đã trả tiền (receipt), "hoa_don" nếu là hoá đơn.
- "so_hd": số hoá đơn (invoice number), kể cả khi nó ghi trên biên nhận; không có thì null.
- "so_bien_nhan": số biên nhận (receipt number); không có thì null.
- "ncc": tên nhà cung cấp như ghi trên chứng từ.
- "mo_ta": tên dịch vụ hoặc gói dịch vụ, ngắn gọn.
- "ky_dich_vu": kỳ dịch vụ như ghi trên chứng từ; không có thì null.
- "ngay_hd": ngày hoá đơn, "ngay_tt": ngày trả tiền, dạng "YYYY-MM-DD"; không ghi thì null.
- "tien_te": mã tiền tệ ("USD", "VND", "EUR" …).
- "tong": tổng số tiền phải trả hoặc đã trả, gồm thuế, là số viết trơn với dấu chấm thập phân.
- "the4": 4 số cuối của thẻ đã trả; không có thì null.

QUY TẮC: chép đúng như chứng từ, không bịa số nào; ô không đọc được thì null.`

/** One voucher as the AI answers it; anything may be missing or of another kind. */
type Read = Partial<Record<string, unknown>>

const text = oneLine
/**
 * Only the first ten characters count, so a time after "2026-08-01" is dropped; what cannot be
 * read as a day becomes blank.
 */
const day = (value: unknown) => docNgay(text(value).slice(0, 10)) ?? ''
/**
 * "Visa •••• 4242" gives "4242"; with fewer than four digits, those there are remain.
 */
const last4 = (value: unknown) => text(value).replace(/\D/g, '').slice(-4)

/** The payer of a card. */
const payerOf = (payers: readonly Payer[], the4: string) =>
  the4 ? (payers.find((one) => splitList(one.the4, /[,;\s]/).includes(the4))?.ten ?? '') : ''

/**
 * Each field starts falsy, which lets dongTuChungTu fill it from whichever paper has it first.
 */
const empty = (): StatementLine => ({
  ncc: '',
  so_hd: '',
  so_bn: '',
  mo_ta: '',
  ky_dv: '',
  ngay_hd: '',
  ngay_tt: '',
  tien_te: '',
  so_tien: 0,
  the4: '',
  nguoi: '',
  ty_gia: '',
  vnd_sao_ke: '',
  ct: '',
})
export const newStatementLine = (): StatementLine => ({ ...empty(), tien_te: 'USD', so_tien: '' })

/** Amounts are the same within half a cent. */
const TOLERANCE = 0.005
/**
 * The extra 1e-9 absorbs binary rounding: 20.005 − 20 need not come out as exactly 0.005 but must
 * still pass.
 */
const sameAmount = (a: Paid, b: Paid) => Math.abs(asNumber(a.so_tien) - asNumber(b.so_tien)) <= TOLERANCE + 1e-9 // of two decimals

type Paid = Pick<StatementLine, 'ncc' | 'so_tien' | 'tien_te' | 'so_bn'>
/** Invoices are numbered by each seller, anew each year: two of one number may be two payments. */
export function areTwoPayments(a: Paid, b: Paid): boolean {
  // For one seller the amounts do not matter, so a receipt of 9 can still belong to an invoice of
  // 20 with its number.
  if (isSameSeller(a.ncc, b.ncc)) return false
  // A bank's receipt says in dong what a card has paid abroad.
  if (currencyOf(a) !== currencyOf(b)) return !text(a.so_bn) && !text(b.so_bn)
  // An amount that is missing or 0 proves nothing, so such a paper is not held to be a second
  // payment.
  return asNumber(a.so_tien) > 0 && asNumber(b.so_tien) > 0 && !sameAmount(a, b)
}

/**
 * Papers that share a number are gathered into one entry in reading order, then gopCapTach joins
 * receipts whose invoice was not found that way. Anything but a list gives no lines.
 */
export function dongTuChungTu({ chung_tu }: { chung_tu?: unknown }, { nguoi }: Pick<Statement, 'nguoi'>) {
  const entries: { key: unknown; line: StatementLine }[] = []
  for (const item of Array.isArray(chung_tu) ? (chung_tu as (Read | null)[]) : []) {
    if (!item || typeof item !== 'object') continue
    // A paper without any number is its own key: objects are compared by identity, so two such
    // papers cannot fall together here.
    const key = text(item.so_hd) || text(item.so_bien_nhan) || item
    const amount = asNumber(typeof item.tong === 'number' ? item.tong : text(item.tong).replaceAll(',', ''))
    const [ncc, so_bn, tien_te] = [item.ncc, item.so_bien_nhan, item.tien_te].map(text) as [string, string, string]
    // A paper that states no currency borrows the line's, so the gap does not count as a
    // difference.
    const isOther = (line: StatementLine) =>
      areTwoPayments(line, { ncc, so_bn, so_tien: amount, tien_te: tien_te || line.tien_te })
    // Several entries may hold one key when sellers share a number; the first that is not another
    // payment takes the paper.
    let line = entries.find((one) => one.key === key && !isOther(one.line))?.line
    if (!line) entries.push({ key, line: (line = empty()) })
    line.ncc ||= ncc
    line.so_bn ||= so_bn
    line.mo_ta ||= text(item.mo_ta)
    line.ky_dv ||= text(item.ky_dich_vu)
    line.ngay_hd ||= day(item.ngay_hd)
    line.so_hd = text(item.so_hd) || line.so_hd
    const paid = day(item.ngay_tt)
    // A receipt's day of payment overrides an earlier one; from other papers the first day found
    // is kept.
    line.ngay_tt = item.loai === 'bien_nhan' && paid ? paid : line.ngay_tt || paid
    line.tien_te = (tien_te || line.tien_te || 'USD').toUpperCase()
    line.so_tien = amount || line.so_tien
    line.the4 = last4(item.the4) || line.the4
  }
  // The payer is looked up after the joining, because the card may stand only on the receipt.
  return gopCapTach(entries.map(({ line }) => line)).lines.map((line) => ({
    ...line,
    ngay_tt: line.ngay_tt || line.ngay_hd,
    nguoi: payerOf(nguoi, line.the4),
    ty_gia: '',
    vnd_sao_ke: '',
    ct: '',
  }))
}

/** Days between an invoice and a receipt of the same amount, at most. */
const MAX_DAYS_APART = 31

/**
 * Either day may stand in for the other. If one side has none, the pair counts as exactly 31 days
 * apart: still allowed, but behind any closer invoice.
 */
function distance(invoice: StatementLine, receipt: StatementLine) {
  const [from, to] = [invoice.ngay_hd || invoice.ngay_tt, receipt.ngay_tt || receipt.ngay_hd].map((one) => day(one))
  return from && to ? Math.abs(daysBetween(from, to)) : MAX_DAYS_APART
}

/** Positions of invoices with their receipts: by number first, then by amount and date. */
export function timCapTach(lines: readonly StatementLine[]): [invoice: number, receipt: number][] {
  const at = lines.map((_, position) => position)
  // A line with a receipt number is not an invoice even if it also has an invoice number, so the
  // two lists never overlap.
  const invoices = at.filter((n) => voucherKey(lines[n]!.so_hd) && !text(lines[n]!.so_bn))
  const receipts = at.filter((n) => text(lines[n]!.so_bn))
  const pairs: [number, number][] = []
  const taken = new Set<number>()
  const pair = (invoice: number, receipt: number) => {
    pairs.push([invoice, receipt])
    taken.add(invoice).add(receipt)
  }
  // Numbers go first, so that a receipt matched merely by amount cannot take an invoice whose own
  // receipt is present.
  for (const invoice of invoices) {
    const number = voucherKey(lines[invoice]!.so_hd)
    const receipt = receipts.find(
      (n) => !taken.has(n) && voucherKey(lines[n]!.so_hd) === number && !areTwoPayments(lines[invoice]!, lines[n]!),
    )
    if (receipt !== undefined) pair(invoice, receipt)
  }
  for (const receipt of receipts) {
    const paid = lines[receipt]!
    // A receipt that names an invoice number is not matched by amount, even when that invoice is
    // not among the lines.
    if (taken.has(receipt) || voucherKey(paid.so_hd)) continue
    const [nearest] = invoices
      .filter((n) => {
        const invoice = lines[n]!
        // Without the test for more than 0, two papers with unread amounts would pair as equal.
        const same =
          asNumber(invoice.so_tien) > 0 && sameAmount(invoice, paid) && currencyOf(invoice) === currencyOf(paid)
        return !taken.has(n) && same && sellerLikeness(invoice.ncc, paid.ncc) > 0 // many services cost the same
      })
      .map((n) => ({ n, days: distance(lines[n]!, paid) }))
      .filter(({ days }) => days <= MAX_DAYS_APART)
      .sort((a, b) => a.days - b.days || a.n - b.n)
    if (nearest) pair(nearest.n, receipt)
  }
  return pairs
}

/**
 * For these fields the receipt wins wherever it has something; those of FROM_RECEIPT only fill
 * what the invoice leaves blank.
 */
const OF_RECEIPT = ['so_bn', 'ngay_tt', 'the4', 'nguoi', 'ty_gia', 'vnd_sao_ke', 'ct'] as const
const FROM_RECEIPT = ['ncc', 'mo_ta', 'ky_dv', 'ngay_hd'] as const

/** Each pair becomes one line in the invoice's place; amount and currency are the invoice's. */
export function gopCapTach(lines: readonly StatementLine[]): { lines: StatementLine[]; pairCount: number } {
  const pairs = new Map(timCapTach(lines))
  const gone = new Set(pairs.values())
  const merged = lines.map((invoice, at) => {
    // An unpaired line looks up position -1, finds undefined and is passed on as the same object.
    const receipt = lines[pairs.get(at) ?? -1]
    if (!receipt) return invoice
    // The invoice is spread last, so even its blank fields cover the receipt's; the two loops
    // below then put back what the receipt should give.
    const line = { ...receipt, ...invoice }
    for (const field of OF_RECEIPT) if (text(receipt[field])) Object.assign(line, { [field]: receipt[field] })
    for (const field of FROM_RECEIPT) if (!text(line[field])) line[field] = receipt[field]
    return line
  })
  // Receipts are dropped only now: positions in merged must still equal those in lines for the
  // filter to hit the right ones.
  return { lines: merged.filter((_, at) => !gone.has(at)), pairCount: pairs.size }
}

/** Gives lines without a payer the one whose card paid; answers how many. */
export function ganNguoiTheoThe({ dong, nguoi }: Pick<Statement, 'dong' | 'nguoi'>): number {
  let changed = 0
  for (const line of dong) {
    // A payer already named is left alone, even if the card belongs to someone else.
    const payer = !text(line.nguoi) && payerOf(nguoi, last4(line.the4))
    if (!payer) continue
    line.nguoi = payer
    changed++
  }
  return changed
}
