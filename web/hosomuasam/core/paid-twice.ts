// One invoice in two dossiers, packages or payment statements, also those of colleagues: paid for both, it is paid twice.
import type { IndexedInvoice, IndexEntry } from '#records/procurement'
import { boDau, doGiongTen } from './names'

/** Goods that came in several deliveries have an invoice for each, all in one field: "0000123, 0000124". */
export const splitInvoiceNumbers = (numbers: unknown) => String(numbers ?? '').split(/[,;+&\n]|\svà\s/iu)

/** As an index entry names them: each number by its letters and digits alone. */
export function indexedInvoices(numbers: unknown, seller: unknown): IndexedInvoice[] {
  const ncc = String(seller ?? '')
    .trim()
    .slice(0, 100)
  const found = splitInvoiceNumbers(numbers).map((number) =>
    number
      .toUpperCase()
      .replace(/[^A-Z\d]/g, '')
      .replace(/^0+(?=.)/, ''),
  )
  return ncc ? [...new Set(found)].filter(Boolean).map((so) => ({ so, ncc })) : []
}

/** What many firms have in common. */
const FORMS =
  /\b(?:cong ty|tnhh|mtv|mot thanh vien|co phan|cp|thuong mai|tm|dich vu|dv|san xuat|sx|chi nhanh|inc|ltd|llc)\b/g
/**
 * Sellers abroad have no tax code here, and the AI reads their names now longer, now shorter. 0: not a word in common;
 * 1 also where one of them is not named.
 */
export function sellerLikeness(a: string, b: string): number {
  const [one, other] = [a, b].map((name) => boDau(name).replace(FORMS, '')) as [string, string]
  return one.trim() && other.trim() ? doGiongTen(one, other) : 1
}
export const isSameSeller = (a: string, b: string) => sellerLikeness(a, b) >= 0.6
/** Where an account follows from it: "An Phát" is "CÔNG TY TNHH AN PHÁT", "Thiết bị Miền Nam" not "Thiết bị Miền Đông". */
export const isSameFirmName = (a: string, b: string) => sellerLikeness(a, b) === 1

type Found = { entry: IndexEntry; ncc: string }[]
/** It is asked for each line at each key that somebody types. */
let read: { index?: readonly IndexEntry[]; byNumber: Map<string, Found> } = { byNumber: new Map() }
function byNumber(index: readonly IndexEntry[]) {
  if (read.index === index) return read.byNumber
  const all = new Map<string, Found>()
  for (const entry of index)
    for (const { so, ncc } of entry.da_xoa ? [] : (entry.chung_tu ?? []))
      all.set(so, [...(all.get(so) ?? []), { entry, ncc }])
  read = { index, byNumber: all }
  return all
}

export const entriesWithInvoices = (invoices: IndexedInvoice[], index: readonly IndexEntry[]): IndexEntry[] => [
  ...new Set(
    invoices.flatMap((invoice) =>
      (byNumber(index).get(invoice.so) ?? []).flatMap(({ entry, ncc }) =>
        isSameSeller(ncc, invoice.ncc) ? entry : [],
      ),
    ),
  ),
]

export const shareInvoice = (some: IndexedInvoice[], others: IndexedInvoice[]) =>
  some.some((one) => others.some(({ so, ncc }) => one.so === so && isSameSeller(one.ncc, ncc)))

/** "gói “mua máy in” (An)" */
export const entryName = ({ la_bk, ten_goi, tao_boi_ten }: IndexEntry) =>
  `${la_bk ? 'bảng kê' : 'gói'} “${ten_goi}”${tao_boi_ten ? ` (${tao_boi_ten})` : ''}`

/** Where a payment statement stands in the index. */
export const statementIndexId = (id: string) => `${id}_bk`
