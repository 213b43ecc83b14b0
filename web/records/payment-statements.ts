// Payment statements ("bảng kê"): what staff paid with their own cards in a month, under an approved policy.
// Sums are computed from the record each time and never stored in it. An empty input is the empty text, not 0.
import type { Amount, StoredFile } from './procurement'
import type { StoredDate } from './values'

export interface Policy {
  /** Within the statement: its lines point to it. */
  id: string
  /** What is paid, as worded behind "Thanh toán". */
  ten: string
  can_cu: string
  /** Keywords of the suppliers, parted by commas or semicolons. */
  ncc_khop: string
  /** Names of those who pay; a list, or one text parted like the keywords. */
  nguoi: string[] | string
}

export interface Payer {
  ten: string
  /** Last four digits of the card; of several cards parted by commas, semicolons or blanks. */
  the4: string
  /** Account and bank for the payout. */
  tk: string
  nh: string
}

export interface StatementLine {
  ncc: string
  so_hd: string
  /** A line with a receipt number is, or contains, a receipt. */
  so_bn: string
  mo_ta: string
  /** Service period as written on the voucher. */
  ky_dv: string
  /** `YYYY-MM-DD`: of the invoice, and of the payment. */
  ngay_hd: string
  ngay_tt: string
  /** "USD" when absent. */
  tien_te: string
  so_tien: Amount
  the4: string
  /** The payer's name; '' until there is one. */
  nguoi: string
  /** Dong for one unit of the currency. */
  ty_gia: Amount
  /** Dong that the card was really charged with. */
  vnd_sao_ke: Amount
  /** Id of the policy; '': found by the supplier; "-": none. */
  ct: string
}

export interface Voucher extends Pick<StoredFile, 'ten' | 'path' | 'co'> {
  luc: string
}

export type RateKind = 'chuyen_khoan' | 'tien_mat' | 'ban'
/** Dong for one unit of a currency, as the bank published them for a day. */
export interface RateRecord extends Record<RateKind, number> {
  /** Invented by a server that is not connected to the bank. */
  mau?: boolean
}

export interface Statement {
  /** `YYYY-MM` */
  thang: string
  ten: string
  chu_truong: Policy[]
  nguoi: Payer[]
  /** All lines are paid out to `nguoi_nhan_gop`. */
  gop_mot_nguoi: boolean
  nguoi_nhan_gop: string
  dong: StatementLine[]
  tep: Voucher[]
  loai_ty_gia: RateKind
  /** By `YYYY-MM-DD` for USD, by `YYYY-MM-DD_EUR` for others. */
  vcb: Record<string, RateRecord>
  ghi_chu_ty_gia: string

  tao_boi?: string
  tao_boi_ten?: string
  tao_luc?: StoredDate
  sua_luc?: StoredDate
  sua_boi?: string
  sua_boi_ten?: string
  _ver?: number
  da_xoa?: boolean
}
