// Without a hosted model: invoices and receipts that came as text are read by the names in front of their values, in
// English or Vietnamese: "Invoice number: INV-0012". Scans are pictures, and are refused as unread.
import { scriptAnswers } from '#backend/outside/ai'
import { onFileThread } from '#backend/threads/index'
import { docNgay } from '#hosomuasam/core/dates'
import { VOUCHER_PROMPT } from '#hosomuasam/statements/core/vouchers'
import { unaccented } from '#utils/text'

/**
 * The first form that fits decides. Forms cover the whole name and are in small letters without
 * accents, since they are tested on what unaccented returns; a form written with accents would not
 * match.
 */
const names: [string, RegExp][] = [
  ['so_hd', /^(invoice (number|no|#)|so hoa don|hoa don so)$/],
  ['so_bien_nhan', /^(receipt (number|no|#)|so bien (nhan|lai)|bien (nhan|lai) so)$/],
  ['ncc', /^(from|seller|supplier|nha cung cap|don vi ban)$/],
  ['mo_ta', /^(description|product|plan|noi dung|dich vu|goi dich vu)$/],
  ['ky_dich_vu', /^(billing period|service period|period|ky( dich vu| cuoc)?)$/],
  ['ngay_hd', /^(date of issue|invoice date|issue date|ngay( hoa don| lap)?)$/],
  ['ngay_tt', /^(date paid|payment date|paid on|ngay (thanh toan|tra))$/],
  ['tong', /^(total|amount (paid|due)|tong( cong)?|so tien|da tra)$/],
  ['the4', /^(payment method|card|the|the thanh toan)$/],
]
const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ')
const signs: [string, RegExp][] = [
  ['USD', /\$|usd/i],
  ['EUR', /€|eur/i],
  ['SGD', /sgd/i],
  ['VND', /₫|vnd|vnđ|đ(ồng)?\s*$/i],
]

/** "August 5, 2026", "5 Aug 2026", "05/08/2026" */
function dayIn(text: string) {
  // Without a month's name findIndex gives -1, so the sum is 0 and the text goes to docNgay as it
  // stands. "August 5, 2026" gives 8, then day 5 and year 2026, and is passed on as "5/8/2026".
  const month = MONTHS.findIndex((name) => new RegExp(`\\b${name}`, 'i').test(text)) + 1
  const [, day] = /\b(\d{1,2})\b(?!\d)/.exec(text.replace(/\d{4}/, '')) ?? []
  const [year] = /\d{4}/.exec(text) ?? []
  return month && day && year ? docNgay(`${day}/${month}/${year}`) : docNgay(text)
}

/** "$1,020.50" and "1.020.500 đ" */
function amountIn(text: string, vietnamese: boolean) {
  const digits = /\d[\d.,]*/.exec(text)?.[0] ?? ''
  // "$1,020.50" keeps its point and becomes 1020.5; "1.020.500 đ" loses its points and becomes
  // 1020500. Text without digits gives 0, and both 0 and NaN turn into null.
  return Number(vietnamese ? digits.replace(/[.,]/g, '') : digits.replaceAll(',', '')) || null
}

export function printedVoucher(text: string) {
  const read: Record<string, unknown> = {}
  // Three or more spaces also end a field, so columns printed side by side are read apart.
  for (const line of text.split(/\n| {3,}/)) {
    const [, name = '', value = ''] = /^\s*([^:]+?)\s*:\s*(.*?)\s*$/.exec(line) ?? []
    const field = value && names.find(([, form]) => form.test(unaccented(name)))?.[0]
    if (!field) continue
    // Here the first value that can be read stays, while an unread one leaves room for a later
    // line. The total below works the other way: a later line replaces it together with its
    // currency.
    if (field.startsWith('ngay')) read[field] ??= dayIn(value)
    else if (field === 'the4') read.the4 ??= /\d{4}(?!.*\d)/.exec(value)?.[0]
    else if (field === 'tong') {
      const currency = signs.find(([, sign]) => sign.test(value))?.[0] ?? 'VND'
      read.tien_te = currency
      read.tong = amountIn(value, currency === 'VND')
    } else read[field] ??= value
  }
  // A paper without a total, or with neither number, is no voucher, and readVouchers leaves it
  // out. With both numbers it counts as a receipt.
  if (!read.tong || !(read.so_hd || read.so_bien_nhan)) return undefined
  return { loai: read.so_bien_nhan ? 'bien_nhan' : 'hoa_don', ...read }
}

export const readVouchers = onFileThread(import.meta.url, 'readVouchers', async (files: { base64: string }[]) => {
  const { pageTexts } = await import('#utils/papers/pdf-reading')
  const papers: string[] = []
  for (const { base64 } of files) papers.push(...(await pageTexts(Buffer.from(base64, 'base64'))))
  const chung_tu = papers.flatMap((paper) => printedVoucher(paper) ?? [])
  return chung_tu.length ? JSON.stringify({ chung_tu }) : undefined
})

scriptAnswers('hosomuasam', ({ system, files = [] }) =>
  system !== VOUCHER_PROMPT || files.some(({ mimeType }) => mimeType !== 'application/pdf')
    ? undefined
    : readVouchers(files),
)
