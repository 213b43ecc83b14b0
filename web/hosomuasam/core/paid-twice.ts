// One invoice in two dossiers, packages or payment statements, also those of colleagues: paid for both, it is paid twice.
import type { IndexedInvoice, IndexEntry } from '#records/procurement'
import { boDau, doGiongTen } from './names'

/** As an index entry names it: the number by its letters and digits alone. */
export function chungTu(number: unknown, seller: unknown): IndexedInvoice[] {
  const so = String(number ?? '')
    .toUpperCase()
    .replace(/[^A-Z\d]/g, '')
    .replace(/^0+(?=.)/, '')
  const ncc = String(seller ?? '').trim()
  return so && ncc ? [{ so, ncc: ncc.slice(0, 100) }] : []
}

/** What many firms have in common. */
const FORMS =
  /\b(?:cong ty|tnhh|mtv|mot thanh vien|co phan|cp|thuong mai|tm|dich vu|dv|san xuat|sx|chi nhanh|inc|ltd|llc)\b/g
/**
 * Sellers abroad have no tax code here, and the AI reads their names now longer, now shorter. 0: not a word in common;
 * 1 also where one of them is not named.
 */
export function giongNguoiBan(a: string, b: string): number {
  const [one, other] = [a, b].map((name) => boDau(name).replace(FORMS, '')) as [string, string]
  return one.trim() && other.trim() ? doGiongTen(one, other) : 1
}
export const laMotNguoiBan = (a: string, b: string) => giongNguoiBan(a, b) >= 0.6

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

export const hoSoCo = ([invoice]: IndexedInvoice[], index: readonly IndexEntry[]): IndexEntry[] =>
  invoice
    ? (byNumber(index).get(invoice.so) ?? []).flatMap(({ entry, ncc }) =>
        laMotNguoiBan(ncc, invoice.ncc) ? entry : [],
      )
    : []

export const laMotHoaDon = ([one]: IndexedInvoice[], [other]: IndexedInvoice[]) =>
  !!one && !!other && one.so === other.so && laMotNguoiBan(one.ncc, other.ncc)

/** "gói “mua máy in” (An)" */
export const tenHoSo = ({ la_bk, ten_goi, tao_boi_ten }: IndexEntry) =>
  `${la_bk ? 'bảng kê' : 'gói'} “${ten_goi}”${tao_boi_ten ? ` (${tao_boi_ten})` : ''}`

/** Where a payment statement stands in the index. */
export const maChiMucBk = (id: string) => `${id}_bk`
