// What a signed letter means by its own words: which product, which department, and how it differs from the order.
import type { OrderLine, SupplyProduct } from '#records/supplies'
import { unaccented } from '#utils/text'
import { hasSameUnit } from '#vpp/core/lines'
import { DONG_NGHIA, COLOURS, NGUONG_GOI_Y } from '#vpp/constants'

type Product = Pick<SupplyProduct, 'id' | 'name' | 'tenGoiKhac'>

/** Names with the same key are the same name: "Bìa 20 x 30 cm", "bìa 20x30cm". */
export const khoaTen = (name: unknown) =>
  String(name ?? '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/(\d)\s*[*×x]\s*(?=\d)/g, '$1x')
    .replace(/(\d)\s+(?=(?:mm|cm|ml|m|gsm|kg|g)\b)/g, '$1')
    .replace(/[()[\]{},;:"“”']/g, ' ')
    .replace(/\s*\p{Pd}\s*/gu, ' ') // Word makes a dash of a hyphen between blanks
    .trim()
    .split(/\s+/)
    .map((word) => DONG_NGHIA[word] ?? word)
    .join(' ')

const words = (name: unknown) => khoaTen(name).split(' ').filter(Boolean)
/** Sizes and weights: other numbers are another product. */
const soCua = (name: unknown) =>
  (khoaTen(String(name ?? '').replace(/(\d),(?=\d)/g, '$1.')).match(/\d+(\.\d+)?/g) ?? [])
    .map(Number)
    .sort((a, b) => a - b)
    .join(' ')
const mauCua = (name: unknown) => words(name).filter((word) => COLOURS.includes(word))

/** 0 to 1: the words that two names have in common. */
export function doGiong(one: unknown, other: unknown) {
  if (soCua(one) !== soCua(other)) return 0
  const [a, b] = [words(one).map(unaccented), words(other).map(unaccented)]
  if (!a.length || !b.length) return 0
  const left = [...b]
  const common = a.filter((word) => {
    const at = left.indexOf(word)
    if (at >= 0) left.splice(at, 1)
    return at >= 0
  }).length
  const [colours, others] = [mauCua(one), mauCua(other)]
  const clash = colours.length && others.length && !colours.some((colour) => others.includes(colour))
  return ((2 * common) / (a.length + b.length)) * (clash ? 0.3 : 1)
}

export interface ProductMatch {
  productId: string | null
  /** "goi-khac": by another name of the product; "trung-ten": by its own; '' when none was found. */
  cach: '' | 'goi-khac' | 'trung-ten'
  goiY: { id: string; diem: number }[]
}

export function khopSanPham(name: unknown, products: readonly Product[]): ProductMatch {
  const key = khoaTen(name)
  const found = (cach: ProductMatch['cach'], one?: Product) => one && { productId: one.id, cach, goiY: [] }
  if (!key) return { productId: null, cach: '', goiY: [] }
  const plain = products.filter((one) => unaccented(khoaTen(one.name)) === unaccented(key))
  return (
    found(
      'goi-khac',
      products.find(({ tenGoiKhac = [] }) => tenGoiKhac.some((other) => khoaTen(other) === key)),
    ) ??
    found(
      'trung-ten',
      products.find((one) => one.name === name) ?? products.find((one) => khoaTen(one.name) === key),
    ) ??
    found('trung-ten', plain.length === 1 ? plain[0] : undefined) ?? {
      productId: null,
      cach: '',
      goiY: products
        .map(({ id, name: own, tenGoiKhac = [] }) => ({
          id,
          diem: Math.max(...[own, ...tenGoiKhac].map((one) => doGiong(name, one))),
        }))
        .filter(({ diem }) => diem >= NGUONG_GOI_Y)
        .sort((a, b) => b.diem - a.diem)
        .slice(0, 5)
        .map(({ id, diem }) => ({ id, diem: Math.round(diem * 100) / 100 })),
    }
  )
}

/** Letters write "gram" for a ream of paper, and often no unit at all. */
const unitIn = (written: string) => ({ unit: unaccented(written) === 'gram' ? 'Ram' : written })
export const areCountedAlike = (one = '', other = '') => !one || !other || hasSameUnit(unitIn(one), unitIn(other))

/** "PHÒNG KẾ HOẠCH", "P. Kế hoạch" and "Kế hoạch" are one department. */
const khoaPhong = (name: unknown) =>
  String(name ?? '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .replace(/^(phòng|phong|ban|bộ phận|p|bp) (?=\S)/, '')
const vietTat = (name: unknown) =>
  unaccented(khoaPhong(name))
    .split(' ')
    .map((word) => word.charAt(0))
    .join('')

export function khopDonVi<Row extends { name: string; code?: string }>(text: unknown, departments: readonly Row[]) {
  const key = khoaPhong(text)
  if (!key) return null
  const keys = ({ name, code }: Row) => [khoaPhong(name), khoaPhong(code), vietTat(name)].filter(Boolean)
  const same =
    departments.find((one) => keys(one).includes(key)) ??
    departments.find((one) => keys(one).some((own) => unaccented(own) === unaccented(key)))
  if (same) return same
  const initials = vietTat(text)
  const short =
    initials.length >= 3 &&
    departments.find(({ name, code }) => unaccented(khoaPhong(code)) === initials || vietTat(name) === initials)
  if (short) return short
  const longer = key.length >= 5 ? departments.filter(({ name }) => khoaPhong(name).startsWith(key)) : []
  return longer.length === 1 ? longer[0]! : null
}

export interface LetterLine {
  /** As the letter writes it. */
  ten: string
  sl: number
  productId: string | null
}

export interface Comparison {
  khop: number
  khac: { ten: string; slDon: number; slVB: number }[]
  them: { ten: string; sl: number }[]
  thieu: { ten: string; sl: number }[]
}

function sums(lines: readonly { id: string | null; ten: string; sl: number }[]) {
  const all = new Map<string, { ten: string; sl: number }>()
  for (const { id, ten, sl } of lines) {
    const key = id || `ten:${khoaTen(ten)}`
    all.set(key, { ten, sl: (all.get(key)?.sl ?? 0) + (Number(sl) || 0) })
  }
  return all
}

export function soVoiDon(letter: readonly LetterLine[], order: readonly OrderLine[]): Comparison {
  const asked = sums(order.map(({ productId, name, quantity }) => ({ id: productId, ten: name, sl: quantity })))
  const signed = sums(letter.map(({ productId, ten, sl }) => ({ id: productId, ten, sl })))
  const result: Comparison = { khop: 0, khac: [], them: [], thieu: [] }
  for (const [key, { ten, sl }] of signed) {
    const line = asked.get(key)
    if (!line) result.them.push({ ten, sl })
    else if (line.sl === sl) result.khop++
    else result.khac.push({ ten: line.ten || ten, slDon: line.sl, slVB: sl })
  }
  for (const [key, line] of asked) if (!signed.has(key)) result.thieu.push(line)
  return result
}
