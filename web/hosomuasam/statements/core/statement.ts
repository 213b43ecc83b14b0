// A payment statement's sums, payment sheets and defaults.
import { dayFirst } from '#hosomuasam/core/dates'
import { boDau } from '#hosomuasam/core/names'
import { lamTron, asNumber } from '#hosomuasam/core/numbers'
import { banSao } from '#hosomuasam/core/package'
import { indexedInvoices } from '#hosomuasam/core/paid-twice'
import { rateNote } from '#hosomuasam/statements/constants'
import type { Policy, RateRecord, Statement, StatementLine, Voucher } from '#records/payment-statements'

export const currencyOf = ({ tien_te }: Pick<StatementLine, 'tien_te'>) => tien_te?.trim().toUpperCase() || 'USD'

/** Whole dong: the printed lines add up to the printed total. */
export function vndDong(lines: Pick<StatementLine, 'tien_te' | 'so_tien' | 'ty_gia' | 'vnd_sao_ke'>): number {
  if (currencyOf(lines) === 'VND') return asNumber(lines.so_tien)
  const charged = asNumber(lines.vnd_sao_ke)
  return charged > 0 ? charged : lamTron(asNumber(lines.so_tien) * asNumber(lines.ty_gia))
}

export type CountedLine = StatementLine & { number: number; vnd: number }
/** What one person gets back. */
export interface Payee {
  name: string
  lines: CountedLine[]
  total: number
}

export function tinhBangKe(statement: Statement) {
  const lines = statement.dong.map((line, at): CountedLine => ({ ...line, number: at + 1, vnd: vndDong(line) }))
  const groups = new Map<string, Payee>()
  for (const line of lines) {
    const person = (statement.gop_mot_nguoi && statement.nguoi_nhan_gop) || line.nguoi || ''
    const group = groups.get(person) ?? { name: person, lines: [], total: 0 }
    group.lines.push(line)
    group.total += line.vnd
    groups.set(person, group)
  }
  return { lines, total: lines.reduce((sum, { vnd }) => sum + vnd, 0), payees: [...groups.values()] }
}

/** "a, b; c" or a list, without blanks and empty parts. */
export const splitList = (list: string[] | string | undefined, by: RegExp = /[,;]/) =>
  (Array.isArray(list) ? list : (list ?? '').split(by)).map((one) => one.trim()).filter(Boolean)

export function chuTruongCua(
  { ct, ncc, mo_ta }: Pick<StatementLine, 'ct' | 'ncc' | 'mo_ta'>,
  { chu_truong }: Pick<Statement, 'chu_truong'>,
): Policy | undefined {
  if (ct === '-') return undefined
  if (ct) return chu_truong.find(({ id }) => id === ct)
  const text = boDau(`${ncc} ${mo_ta}`)
  return chu_truong.find(({ ncc_khop }) =>
    splitList(ncc_khop)
      .map(boDau)
      .some((word) => word && text.includes(word)),
  )
}

/** The lines of a person's payment sheet: one for each policy, or supplier without one. */
export function dienGiaiNguoi(
  { lines }: Pick<Payee, 'lines'>,
  statement: Statement,
): { wording: string; amount: number }[] {
  const [year, month] = (statement.thang || '').split('-')
  const period = month ? `tháng ${month} năm ${year}` : ''
  const gathered = new Map<unknown, { policy?: Policy; lines: CountedLine[] }>()
  for (const line of lines) {
    const policy = chuTruongCua(line, statement)
    const key = policy ?? boDau(line.ncc)
    const found = gathered.get(key) ?? { policy, lines: [] }
    found.lines.push(line)
    gathered.set(key, found)
  }
  return [...gathered.values()].map(({ policy, lines }) => {
    const days = lines.filter(({ ngay_tt }) => ngay_tt).map(({ ngay_tt }) => dayFirst(ngay_tt).slice(0, 5))
    const text = [
      'Thanh toán',
      policy ? policy.ten : `chi phí ${lines[0]!.ncc}`,
      period,
      days.length ? `(thanh toán ngày ${[...new Set(days)].join(', ')})` : '',
      policy?.can_cu ? `theo ${policy.can_cu}` : '',
    ]
    return {
      wording: text.join(' ').replace(/\s+/g, ' ').trim(),
      amount: lines.reduce((sum, { vnd }) => sum + vnd, 0),
    }
  })
}

export function bangKeMoi(thang: string, before?: Statement): Statement {
  const loai_ty_gia = before?.loai_ty_gia ?? 'chuyen_khoan'
  const { ten = '', chu_truong = [], nguoi = [], gop_mot_nguoi = false, nguoi_nhan_gop = '' } = before ?? {}
  return {
    thang,
    ten,
    chu_truong: banSao(chu_truong),
    nguoi: banSao(nguoi),
    gop_mot_nguoi,
    nguoi_nhan_gop,
    dong: [],
    tep: [],
    loai_ty_gia,
    vcb: {},
    ghi_chu_ty_gia: before?.ghi_chu_ty_gia ?? rateNote(loai_ty_gia),
  }
}

/** As the pages know it: older statements lack fields. */
export const wholeStatement = <Stored extends Partial<Statement>>(stored: Stored): Statement & Stored => ({
  ...bangKeMoi(stored.thang ?? ''),
  ...stored,
})

// ---- the bank's rates

/** Where a day's rates stand in `vcb`. Those of USD have always stood under the day alone. */
export const rateKey = (day: string, currency: string) => (currency === 'USD' ? day : `${day}_${currency}`)

export function tyGiaGoiY(statement: Pick<Statement, 'vcb' | 'loai_ty_gia'>, line: StatementLine): number {
  const currency = currencyOf(line)
  if (currency === 'VND' || !line.ngay_tt) return 0
  const rates: Partial<RateRecord> | undefined = statement.vcb[rateKey(line.ngay_tt, currency)]
  return asNumber(rates?.[statement.loai_ty_gia])
}

/** Changes day or currency of a line: the bank's rate of before goes with them, a typed one stays. */
export function changeDayOrCurrency(statement: Statement, line: StatementLine, change: () => void) {
  const known = asNumber(line.ty_gia)
  const isOfBank = known > 0 && known === tyGiaGoiY(statement, line)
  change()
  if (isOfBank) line.ty_gia = tyGiaGoiY(statement, line) || ''
}

/** Another kind of rate: the note below the printed statement names it, unless somebody has written one of his own. */
export function changeRateKind(statement: Statement, change: () => void) {
  const isOwn = statement.ghi_chu_ty_gia !== rateNote(statement.loai_ty_gia)
  change()
  if (!isOwn) statement.ghi_chu_ty_gia = rateNote(statement.loai_ty_gia)
}

/** Answers how many lines got the bank's rate; `overwrite`: also those that have another one. */
export function fillRates(statement: Statement, overwrite: boolean): number {
  let filled = 0
  for (const line of statement.dong) {
    const rate = tyGiaGoiY(statement, line)
    if (!rate || (!overwrite && asNumber(line.ty_gia) > 0)) continue
    line.ty_gia = rate
    filled++
  }
  return filled
}

// ---- names, and the order of the vouchers

export const tenBk = ({ ten, thang }: Pick<Statement, 'ten' | 'thang'>) =>
  ten.trim() || `Bảng kê tháng ${thang.split('-').reverse().join('/')}`

export const soHoaDonCua = ({ dong }: Pick<Statement, 'dong'>) =>
  (dong ?? []).map(({ so_hd }) => String(so_hd ?? '').trim()).filter(Boolean)

/** What colleagues may know of it. */
export const statementIndexEntry = (statement: Statement) => ({
  la_bk: true,
  ten_goi: tenBk(statement).slice(0, 300),
  tao_boi: statement.tao_boi ?? '',
  tao_boi_ten: statement.tao_boi_ten ?? '',
  da_xoa: !!statement.da_xoa,
  chung_tu: statement.dong.flatMap(({ so_hd, ncc }) => indexedInvoices(so_hd, ncc)),
})

/** Numbers of vouchers compare by their letters and digits alone. */
export const voucherKey = (text: unknown) =>
  String(text ?? '')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')

/** As the merged PDF has them: those that name a line's number in the order of the lines, then the others. */
export function thuTuTepBk({ dong, tep }: Pick<Statement, 'dong' | 'tep'>): Voucher[] {
  const taken = new Set<Voucher>()
  for (const { so_hd, so_bn } of dong)
    for (const number of [voucherKey(so_hd), voucherKey(so_bn)])
      if (number.length >= 4) for (const file of tep) if (voucherKey(file.ten).includes(number)) taken.add(file)
  return [...taken, ...tep.filter((file) => !taken.has(file))]
}
