// The stock of finished goods in kilograms: what the lots weigh and what of them was shipped, with the store's vouchers.
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { WarehouseVoucher } from '#records/warehouse-vouchers'
import { dayOf } from '#utils/dates'
import { readNumber, round } from '#utils/numbers'
import { firstDay, lotCode, lotGrade, lotWeight, lotYear, storeOf } from '#sanxuat/lots/core/finished-lots'
import { codeKey, compareText } from '#utils/text'

export const weightOfLot = (lot: FinishedLot) => readNumber(lotWeight(lot)) ?? 0

/** Partial shipments are in it. */
export const shippedWeight = (lot: FinishedLot) =>
  readNumber(lot.shippedWeight) || (lot.status === 'shipped' ? weightOfLot(lot) : 0)

/** `shippedDate`: of lots from before there was a list of shipments. */
export function shippedOn(lot: FinishedLot & { shippedDate?: string }, day: string): number {
  if (lot.shipments?.length)
    return lot.shipments.reduce(
      (sum, { date, weight }) => sum + (date?.startsWith(day) ? (readNumber(weight) ?? 0) : 0),
      0,
    )
  return lot.status === 'shipped' && lot.shippedDate?.startsWith(day) ? weightOfLot(lot) : 0
}

/**
 * Kilograms that were packed on a day: a lot that is filled up later has some of several days. Its own day is that of the
 * bales, which may have waited since the day before; it counts where nobody knows when they were packed.
 */
export function packedOn(lot: FinishedLot, day: string): number {
  const { topUps = [] } = lot
  const states = [...topUps.map(({ prev }) => (prev ?? {}) as FinishedLot), lot]
  return states.reduce((sum, state, at) => {
    const packed = dayOf(at ? topUps[at - 1]!.at : state.packedTrolleys?.[0]?.packedAt)
    const isOfDay = (packed || state.packDate || state.productionDate)?.startsWith(day)
    return isOfDay ? sum + weightOfLot(state) - (at ? weightOfLot(states[at - 1]!) : 0) : sum
  }, 0)
}

export interface Flow {
  in: number
  out: number
  stock: number
}
/** Without the traces that adding decimals leaves. */
const flow = (into: number, out: number): Flow => ({
  in: round(into, 3),
  out: round(out, 3),
  stock: round(into - out, 3),
})

const total = <Item>(items: readonly Item[], of: (item: Item) => number) =>
  items.reduce((sum, item) => sum + of(item), 0)
const moved = (vouchers: readonly WarehouseVoucher[], way: WarehouseVoucher['type']) =>
  total(vouchers, ({ type, quantity }) => (type === way ? (readNumber(quantity) ?? 0) : 0))

type Named = Pick<WarehouseVoucher, 'batchNo' | 'lotId' | 'product' | 'date' | 'factory'>

/** The lots of the number that a voucher names, the last one first: numbers begin again each year. */
function lotsOfNumber({ batchNo, product, date, factory }: Named, lots: readonly FinishedLot[]) {
  const [number, day] = [codeKey(batchNo), dayOf(date)]
  return lots
    .filter(
      (lot) =>
        !lot.deletedAt &&
        codeKey(lotCode(lot)) === number &&
        gradeKey(lotGrade(lot)) === gradeKey(product) &&
        (!factory || storeOf(lot.factory) === storeOf(factory)) &&
        firstDay(lot) <= day,
    )
    .sort((one, other) => compareText(firstDay(other), firstDay(one)))
}

/** Goods came in before their lot was in the book: whatever lot gets the number, nothing of it had left and came back. */
const isOfNoLot = ({ type, lotId }: Partial<WarehouseVoucher>) => type === 'in' && lotId === ''
/** The lot that a voucher names. Where it has no more than the number it is the last one that was there on that day. */
export const lotOfVoucher = (
  voucher: Named & Partial<Pick<WarehouseVoucher, 'type'>>,
  lots: readonly FinishedLot[],
): FinishedLot | undefined =>
  isOfNoLot(voucher) ? undefined : lotsOfNumber(voucher, lots).find(({ id }) => !voucher.lotId || id === voucher.lotId)

/**
 * The lots that somebody may mean by a typed number: of several years those of which something is there to go out, or
 * outside to come back. "9/2026" names the year.
 */
export function lotsMeant(
  typed: Named & Pick<WarehouseVoucher, 'type'>,
  lots: readonly FinishedLot[],
  vouchers: readonly WarehouseVoucher[],
) {
  const [, number = typed.batchNo, year] = /^(.+)\/(20\d\d)$/.exec(typed.batchNo ?? '') ?? []
  const found = lotsOfNumber({ ...typed, batchNo: number }, lots).filter(
    (lot) => !year || lotYear(lot) === Number(year),
  )
  const fits = found.filter((lot) => {
    const gone = shippedWeight(lot) + outByVouchers(lot, vouchers, lots)
    return typed.type === 'out' ? gone < weightOfLot(lot) - 1 : gone > 1
  })
  const years = fits.map(lotYear)
  // Older books have a number twice in one year: nobody could tell them apart.
  return fits.length ? fits.filter((lot, at) => years.indexOf(lotYear(lot)) === at) : found.slice(0, 1)
}

/** Kilograms of a lot that went out by vouchers, without what came back. */
export const outByVouchers = (
  lot: FinishedLot,
  vouchers: readonly WarehouseVoucher[],
  lots: readonly FinishedLot[],
): number => {
  const own = vouchers.filter((voucher) => lotOfVoucher(voucher, lots)?.id === lot.id)
  return round(moved(own, 'out') - moved(own, 'in'), 3)
}

/** What the lots of a grade, as it is spelt, and a source weigh: ten years of lots are a few of these. */
interface Group {
  grade: string
  source: string
  in: number
  out: number
}
function groupsOf(lots: readonly FinishedLot[]): Group[] {
  const groups = new Map<string, Group>()
  for (const lot of lots) {
    const [grade, source] = [lotGrade(lot), lot.materialSource ?? '']
    const key = `${grade}|${source}`
    const group = groups.get(key) ?? { grade, source, in: 0, out: 0 }
    group.in += weightOfLot(lot)
    group.out += shippedWeight(lot)
    groups.set(key, group)
  }
  return [...groups.values()]
}
const flowOf = (groups: readonly Group[], vouchers: readonly WarehouseVoucher[] = []) =>
  flow(total(groups, (one) => one.in) + moved(vouchers, 'in'), total(groups, ({ out }) => out) + moved(vouchers, 'out'))

export interface ProductStock extends Flow {
  product: string
  /** Enough for less than a tonne. */
  low: boolean
  /** What the lots have of it, by material source; '' for none. */
  sources: (Flow & { source: string })[]
}

const LOW_STOCK = 1000

export function stockOf(
  lots: readonly FinishedLot[],
  vouchers: readonly WarehouseVoucher[],
  products: readonly string[],
  today: string,
) {
  const groups = groupsOf(lots)
  const ofToday = vouchers.filter(({ date }) => dayOf(date) === today)
  return {
    all: flowOf(groups, vouchers),
    today: flow(
      moved(ofToday, 'in') + total(lots, (lot) => packedOn(lot, today)),
      moved(ofToday, 'out') + total(lots, (lot) => shippedOn(lot, today)),
    ),
    products: products.map((product): ProductStock => {
      const key = gradeKey(product)
      const own = groups.filter(({ grade }) => gradeKey(grade) === key)
      const sources = [...new Set(own.map(({ source }) => source))].sort()
      const now = flowOf(
        own,
        vouchers.filter((voucher) => gradeKey(voucher.product) === key),
      )
      return {
        product,
        ...now,
        low: now.stock > 0 && now.stock <= LOW_STOCK,
        sources: sources.map((source) => ({ source, ...flowOf(own.filter((one) => one.source === source)) })),
      }
    }),
  }
}
export type Stock = ReturnType<typeof stockOf>
