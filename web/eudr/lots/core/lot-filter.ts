// Which finished lots the book shows, in which order, and how they are exported.
import type { FinishedLot } from '#records/finished-lots'
import { csvCell, matchesQuery } from '#utils/text'
import { bookOrder } from '#sanxuat/lots/core/finished-lots'
import { wholeNumber } from '#sanxuat/bales/core/bales'

/**
 * Every field is text, and an empty one sets no limit. `sort` is the exception: it picks an order
 * and hides nothing.
 */
export interface LotFilter {
  from: string
  to: string
  factory: string
  product: string
  /** `sfx:` and a suffix. */
  source: string
  bale: string
  /** `company`, `toll`, or `toll:` and a partner. */
  origin: string
  coc: string
  /**
   * `full`, `nocap` for lots without a capacity; any other value means not yet full.
   */
  fill: string
  /**
   * `in`, `out`, `part`; any other value means nothing shipped yet.
   */
  stock: string
  trace: string
  balesMin: string
  balesMax: string
  kgMin: string
  kgMax: string
  sort: string
}
/**
 * A new object each time, so one screen's changes don't leak into the next. `stock` starts at
 * `in`, which `activeFilters` counts as one filter.
 */
export const emptyFilter = (): LotFilter => ({
  from: '',
  to: '',
  factory: '',
  product: '',
  source: '',
  bale: '',
  origin: '',
  coc: '',
  fill: '',
  stock: 'in',
  trace: '',
  balesMin: '',
  balesMax: '',
  kgMin: '',
  kgMax: '',
  sort: 'lot',
})

/** Filters that hold, the two days counted as one. */
export const activeFilters = (filter: LotFilter) =>
  Object.entries(filter).filter(([key, value]) => value && !['from', 'to', 'sort'].includes(key)).length +
  (filter.from || filter.to ? 1 : 0)

export const plotsOf = ({ declaredSource }: Pick<FinishedLot, 'declaredSource'>) => declaredSource?.plotCodes ?? []
export const totalOf = ({ totalBales }: Pick<FinishedLot, 'totalBales'>) => wholeNumber(totalBales)
/**
 * 36 bales in each of 4 packages give 144. Zero means that no capacity is known, and `filterLots`
 * treats it so.
 */
export const capacityOfLot = (lot: Pick<FinishedLot, 'balesPerPackage' | 'packagesPerLot'>) =>
  wholeNumber(lot.balesPerPackage) * wholeNumber(lot.packagesPerLot)

/**
 * Both ends are included. A missing or unreadable value counts as 0, so a minimum of 1 drops it.
 */
const within = (value: unknown, from: string, to: string) => {
  if (!from && !to) return true
  const [number, least, most] = [Number(value) || 0, parseFloat(from), parseFloat(to)]
  // Written as two negations because a blank end parses to NaN, and every comparison with NaN is
  // false: that end then lets everything through.
  return !(number < least) && !(number > most)
}

/**
 * Each condition can only reject a lot, so all filters must agree. The given list is not changed.
 */
export function filterLots(
  lots: readonly FinishedLot[],
  filter: LotFilter,
  { search = '', shipped }: { search?: string; shipped?: (lot: FinishedLot) => number },
) {
  const { from, to, factory, product, source, bale, origin, coc, fill, stock, trace } = filter
  return lots.filter((lot) => {
    const day = lot.productionDate ?? ''
    // Days are compared as text, which needs one year-first form throughout. Both days are
    // included, and a lot without a date drops out as soon as either is set.
    if ((from || to) && (!day || (from && day < from) || (to && day > to))) return false
    if (factory && (factory === '__none' ? !!lot.factory : lot.factory !== factory)) return false
    if (product && lot.product !== product) return false
    // A lot without a suffix answers to the bare `sfx:`, which is not empty and so differs from no
    // filter.
    if (source && `sfx:${lot.materialSuffix ?? ''}` !== source) return false
    if (bale && lot.baleTypeId !== bale) return false
    const toll = lot.origin === 'toll'
    if (origin === 'company' && toll) return false
    // Plain `toll` takes toll lots of all partners; `toll:` with an id takes only that partner's.
    if (origin.startsWith('toll') && !(toll && (origin === 'toll' || origin === `toll:${lot.tollPartnerId ?? ''}`)))
      return false
    if (coc && (coc === 'none' ? !!lot.coc : lot.coc !== coc)) return false
    const capacity = capacityOfLot(lot)
    // `>=` binds before `!==`. With a capacity of 144, a lot of 144 passes `full` and one of 100
    // passes the opposite; a lot without capacity passes neither.
    if (fill === 'nocap' ? !!capacity : fill && (!capacity || totalOf(lot) >= capacity !== (fill === 'full')))
      return false
    // Skipped when the caller gives no `shipped`, whatever the filter says.
    if (stock && shipped) {
      const out = shipped(lot)
      const left = Math.max(0, totalOf(lot) - out)
      // Each branch names what is rejected. Of 144 bales with 40 shipped, 104 are left: the lot
      // passes `in` and `part`, but not `out`. A lot with no bales counts as out.
      if (stock === 'in' ? !left : stock === 'out' ? !!left : stock === 'part' ? !out || !left : !!out) return false
    }
    if (trace && !!plotsOf(lot).length !== (trace === 'has')) return false
    if (!within(lot.totalBales, filter.balesMin, filter.balesMax)) return false
    if (!within(lot.totalWeight, filter.kgMin, filter.kgMax)) return false
    return (
      !search ||
      matchesQuery(
        search,
        lot.code,
        lot.batchNM,
        lot.product,
        lot.baleTypeName,
        lot.notes,
        lot.factory,
        ...plotsOf(lot),
      )
    )
  })
}

/**
 * An undefined text counts as '', so it comes first in rising order and last in falling order.
 */
const text = (one = '', other = '') => (one < other ? -1 : one > other ? 1 : 0)
type Order = (one: FinishedLot, other: FinishedLot) => number

/**
 * The first three settle ties by `bookOrder`. The last two answer 0 for equal amounts, which
 * leaves such lots in the order they came.
 */
const orders: Record<string, Order> = {
  lot: (one, other) => text(one.materialSuffix, other.materialSuffix) || bookOrder(one, other),
  date_desc: (one, other) => text(other.productionDate, one.productionDate) || bookOrder(one, other),
  date_asc: (one, other) => text(one.productionDate, other.productionDate) || bookOrder(one, other),
  kg_desc: (one, other) => (Number(other.totalWeight) || 0) - (Number(one.totalWeight) || 0),
  bales_desc: (one, other) => totalOf(other) - totalOf(one),
}
/**
 * An unknown key falls back to the lot order.
 */
export const lotOrder = (key: string): Order => orders[key] ?? orders.lot!

/**
 * Lookups that the caller supplies, since a lot holds only ids and not what was shipped.
 */
export interface ExportNames {
  source: (lot: FinishedLot) => string
  partner: (id: string) => string
  shipped: (lot: FinishedLot) => number
}

/**
 * Heading and value stand in one pair, so the header row and the lot rows stay aligned when a
 * column is moved or added.
 */
const columns: [string, (lot: FinishedLot, names: ExportNames) => unknown][] = [
  ['Mã lô TP', ({ code }) => code],
  ['Số lô NM', ({ batchNM }) => batchNM],
  ['Cấp hạng', ({ product }) => product],
  ['Nguồn NL', (lot, { source }) => source(lot)],
  ['Nhà máy', ({ factory }) => factory],
  [
    'Xuất xứ',
    (lot, { partner }) => {
      // Not toll: with plots it is the company's own, without them bought in. The `company` filter
      // above takes both kinds.
      if (lot.origin !== 'toll') return plotsOf(lot).length ? 'Công ty' : 'Thu mua'
      const name = partner(lot.tollPartnerId ?? '')
      return name ? `Gia công - ${name}` : 'Gia công'
    },
  ],
  ['Ngày SX', ({ productionDate }) => productionDate],
  ['Ngày tiếp nhận', ({ receptionDate }) => receptionDate],
  ['Loại bành', ({ baleTypeName }) => baleTypeName],
  ['KL/bành (kg)', ({ baleWeight }) => baleWeight],
  ['Số bành', totalOf],
  ['Đã xuất (bành)', (lot, { shipped }) => shipped(lot)],
  ['Còn trong kho (bành)', (lot, { shipped }) => Math.max(0, totalOf(lot) - shipped(lot))],
  [
    'Trạng thái kho',
    (lot, { shipped }) =>
      totalOf(lot) - shipped(lot) <= 0 ? 'Đã xuất' : shipped(lot) > 0 ? 'Xuất một phần' : 'Chưa xuất',
  ],
  ['KL (kg)', ({ totalWeight }) => totalWeight ?? 0],
  ['KL khô vào (kg)', ({ massBalance }) => massBalance?.inputDryKg],
  ['Hiệu suất %', ({ massBalance }) => massBalance?.yieldPct],
  ['CoC', ({ coc }) => (coc === 'CS' ? 'XP' : coc)],
  ['Số hồ/ngăn', ({ blendingRefs }) => blendingRefs?.length ?? 0],
  ['Số lô vườn', (lot) => plotsOf(lot).length],
  ['Danh sách lô vườn', (lot) => plotsOf(lot).join(' | ')],
  ['Ghi chú', ({ notes }) => notes],
]

/** Numbers as a Vietnamese spreadsheet reads them. */
const written = (value: unknown) => (typeof value === 'number' ? String(value).replace('.', ',') : value)

/** Spreadsheets take a field that begins like a formula for one. */
export const lotsAsCsv = (lots: readonly FinishedLot[], names: ExportNames) =>
  `\uFEFF${[
    columns.map(([head]) => csvCell(head)),
    ...lots.map((lot) => columns.map(([, value]) => csvCell(written(value(lot, names))))),
  ]
    .map((row) => row.join(';'))
    .join('\r\n')}`
