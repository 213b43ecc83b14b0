// What a signed letter means by its own words: which product, which department, and how it differs from the order.
import type { OrderLine, SupplyProduct } from '#records/supplies'
import { unaccented } from '#utils/text'
import { hasSameUnit } from '#vpp/core/lines'
import { SYNONYMS, COLOURS, LEAST_LIKENESS } from '#vpp/constants'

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
    .map((word) => SYNONYMS[word] ?? word)
    .join(' ')

/**
 * Splitting an empty key gives one empty word; the filter drops it, so a blank name has no words
 * at all.
 */
const words = (name: unknown) => khoaTen(name).split(' ').filter(Boolean)
/** Sizes and weights: other numbers are another product. */
const sizesIn = (name: unknown) =>
  (khoaTen(String(name ?? '').replace(/(\d),(?=\d)/g, '$1.')).match(/\d+(\.\d+)?/g) ?? [])
    .map(Number)
    .sort((a, b) => a - b)
    .join(' ')
const coloursIn = (name: unknown) => words(name).filter((word) => COLOURS.includes(word))

/** 0 to 1: the words that two names have in common. */
export function doGiong(one: unknown, other: unknown) {
  // A size on one side only also counts as different: "Giấy A4" against "Giấy A4 70gsm" gives 0.
  if (sizesIn(one) !== sizesIn(other)) return 0
  const [a, b] = [words(one).map(unaccented), words(other).map(unaccented)]
  if (!a.length || !b.length) return 0
  // Each word of the other name can be used up once. "bút bút" against "bút" shares one word, not
  // two, and gives 2 / 3.
  const left = [...b]
  const common = a.filter((word) => {
    const at = left.indexOf(word)
    if (at >= 0) left.splice(at, 1)
    return at >= 0
  }).length
  const [colours, others] = [coloursIn(one), coloursIn(other)]
  // Colours clash only when both names state one and share none; a name without a colour is not
  // marked down.
  const clash = colours.length && others.length && !colours.some((colour) => others.includes(colour))
  return ((2 * common) / (a.length + b.length)) * (clash ? 0.3 : 1)
}

export interface ProductMatch {
  productId: string | null
  /** "other-name": by another name of the product; "name": by its own; '' when none was found. */
  foundBy: '' | 'other-name' | 'name'
  /**
   * Filled only when no product was found: best first, at most five, with the likeness rounded to
   * two decimals.
   */
  suggestions: { id: string; likeness: number }[]
}

/**
 * Goes from the surest evidence to the weakest: another name by key, the product's own exact name,
 * its own name by key, then the name without accents. Likeness alone never chooses a product; it
 * only yields suggestions.
 */
export function khopSanPham(name: unknown, products: readonly Product[]): ProductMatch {
  const key = khoaTen(name)
  // Gives undefined when there is no product, which lets the chain of ?? below go on to the next
  // way of searching.
  const found = (foundBy: ProductMatch['foundBy'], one?: Product) =>
    one && { productId: one.id, foundBy, suggestions: [] }
  if (!key) return { productId: null, foundBy: '', suggestions: [] }
  // Without accents different products can fall together, as "Mã vạch" and "Má vạch" do, so this
  // match is used only when it is the single one.
  const plain = products.filter((one) => unaccented(khoaTen(one.name)) === unaccented(key))
  return (
    found(
      'other-name',
      products.find(({ tenGoiKhac = [] }) => tenGoiKhac.some((other) => khoaTen(other) === key)),
    ) ??
    found('name', products.find((one) => one.name === name) ?? products.find((one) => khoaTen(one.name) === key)) ??
    found('name', plain.length === 1 ? plain[0] : undefined) ?? {
      productId: null,
      foundBy: '',
      suggestions: products
        .map(({ id, name: own, tenGoiKhac = [] }) => ({
          id,
          likeness: Math.max(...[own, ...tenGoiKhac].map((one) => doGiong(name, one))),
        }))
        .filter(({ likeness }) => likeness >= LEAST_LIKENESS)
        .sort((a, b) => b.likeness - a.likeness)
        .slice(0, 5)
        .map(({ id, likeness }) => ({ id, likeness: Math.round(likeness * 100) / 100 })),
    }
  )
}

/** Letters write "gram" for a ream of paper, and often no unit at all. */
const unitIn = (written: string) => ({ unit: unaccented(written) === 'gram' ? 'Ram' : written })
/**
 * A missing unit on either side is no contradiction. Otherwise "gram" is read as "Ram" on both
 * sides before hasSameUnit decides.
 */
export const areCountedAlike = (one = '', other = '') => !one || !other || hasSameUnit(unitIn(one), unitIn(other))

/** "PHÒNG KẾ HOẠCH", "P. Kế hoạch" and "Kế hoạch" are one department. */
const departmentKey = (name: unknown) =>
  String(name ?? '')
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .replace(/^(phòng|phong|ban|bộ phận|p|bp) (?=\S)/, '')
const initialsOf = (name: unknown) =>
  unaccented(departmentKey(name))
    .split(' ')
    .map((word) => word.charAt(0))
    .join('')

/**
 * Tries the full key, code or initials first, then the initials of a longer text, then the
 * beginning of a name. It gives null when the text has no letters or digits, or when nothing fits.
 */
export function khopDonVi<Row extends { name: string; code?: string }>(text: unknown, departments: readonly Row[]) {
  const key = departmentKey(text)
  if (!key) return null
  // A department without a code yields an empty key, which is filtered out here.
  const keys = ({ name, code }: Row) => [departmentKey(name), departmentKey(code), initialsOf(name)].filter(Boolean)
  // All departments are tried with accents before any is tried without, so an exact spelling wins
  // over a similar one that stands earlier in the list.
  const same =
    departments.find((one) => keys(one).includes(key)) ??
    departments.find((one) => keys(one).some((own) => unaccented(own) === unaccented(key)))
  if (same) return same
  // At least three initials are asked for, since two would fit too much: "Kho tàng" would become
  // the department with the code KT.
  const initials = initialsOf(text)
  const short =
    initials.length >= 3 &&
    departments.find(({ name, code }) => unaccented(departmentKey(code)) === initials || initialsOf(name) === initials)
  if (short) return short
  // A beginning counts from five characters on, and only if a single department has it. "Tài
  // chính" finds "Phòng Tài chính Kế toán" this way.
  const longer = key.length >= 5 ? departments.filter(({ name }) => departmentKey(name).startsWith(key)) : []
  return longer.length === 1 ? longer[0]! : null
}

export interface LetterLine {
  /** As the letter writes it. */
  ten: string
  sl: number
  /**
   * Null for a line without a product; soVoiDon then goes by the name's key.
   */
  productId: string | null
}

export interface Comparison {
  same: number
  changed: { ten: string; ordered: number; signed: number }[]
  added: { ten: string; sl: number }[]
  missing: { ten: string; sl: number }[]
}

/**
 * Adds up the lines of each product, so a product split over several lines counts once. Lines
 * without an id are grouped by name, with a prefix that keeps those keys apart from ids. The last
 * line's name is kept, and a quantity that is no number adds 0.
 */
function sums(lines: readonly { id: string | null; ten: string; sl: number }[]) {
  const all = new Map<string, { ten: string; sl: number }>()
  for (const { id, ten, sl } of lines) {
    const key = id || `ten:${khoaTen(ten)}`
    all.set(key, { ten, sl: (all.get(key)?.sl ?? 0) + (Number(sl) || 0) })
  }
  return all
}

/**
 * Both sides are summed before they are compared, so "same" counts products and not lines. Nothing
 * here looks at isDropped: lines that should not count must be left out before the call.
 */
export function soVoiDon(letter: readonly LetterLine[], order: readonly OrderLine[]): Comparison {
  const asked = sums(order.map(({ productId, name, quantity }) => ({ id: productId, ten: name, sl: quantity })))
  const signed = sums(letter.map(({ productId, ten, sl }) => ({ id: productId, ten, sl })))
  const result: Comparison = { same: 0, changed: [], added: [], missing: [] }
  for (const [key, { ten, sl }] of signed) {
    const line = asked.get(key)
    // A letter line without a product has a name key and cannot meet an ordered product that has
    // an id, even under the same name. It is then reported as added, and the ordered one as
    // missing.
    if (!line) result.added.push({ ten, sl })
    else if (line.sl === sl) result.same++
    else result.changed.push({ ten: line.ten || ten, ordered: line.sl, signed: sl })
  }
  for (const [key, line] of asked) if (!signed.has(key)) result.missing.push(line)
  return result
}
