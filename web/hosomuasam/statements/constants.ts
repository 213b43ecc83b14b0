// What the company sets for payment statements.
import type { RateKind } from '#records/payment-statements'

/** Suppliers who are paid by card every month. */
export const MONTHLY_SUPPLIERS =
  /anthropic|claude|openai|chatgpt|gemini|google (?:cloud|workspace|one)|amazon web|\baws\b|azure|microsoft 365|github|cloudflare|canva|zoom/i

/** Names of invoice and receipt files, in the folded form. */
export const INVOICE_FILE_NAMES = /\b(?:invoice|receipt|hoa ?don|bien ?(?:nhan|lai))/

/** The bank's rates, as the selection names them. */
export const RATE_KIND_NAMES: Record<RateKind, string> = {
  chuyen_khoan: 'Mua chuyển khoản',
  tien_mat: 'Mua tiền mặt',
  ban: 'Bán',
}

export const rateNote = (kind: RateKind) =>
  `Tỷ giá USD - VND lấy từ giá ${kind === 'ban' ? 'bán' : 'mua'} USD của ngân hàng Vietcombank tại thời điểm thanh toán`

/** Offered for a line; any other code can be typed. */
export const CURRENCIES = ['USD', 'VND', 'EUR', 'SGD', 'GBP', 'JPY', 'AUD', 'THB', 'CNY']
