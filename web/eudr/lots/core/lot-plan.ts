// Numbers of new lots and how typed bales are spread: incomplete lots of the same kind are filled up, the rest makes new
// ones.
import type { FinishedLot } from '#records/finished-lots'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { bookOrder, firstFree, lotYear, mayGrow, storeOf } from '#sanxuat/lots/core/finished-lots'
import { round } from '#utils/numbers'
import { capacityOfLot, totalOf } from './lot-filter'

/** The leading digits of a lot number; undefined when it begins with something else. */
export const numberOf = ({ batchNM }: Pick<FinishedLot, 'batchNM'>) => {
  const number = Number.parseInt(String(batchNM ?? ''), 10)
  return Number.isNaN(number) ? undefined : number
}

/** What is not known yet does not narrow the series. */
export interface LotSeries {
  suffix: string
  factory?: string
  product?: string
  /** In which the lot is made. */
  year?: number
}
const ofSeries = (lots: readonly FinishedLot[], { suffix, factory, product }: LotSeries) =>
  lots.filter(
    (lot) =>
      (lot.materialSuffix ?? '') === suffix &&
      (!factory || lot.factory === factory) &&
      (!product || lot.product === product),
  )

const highest = (lots: readonly FinishedLot[]) => lots.reduce((most, lot) => Math.max(most, numberOf(lot) ?? 0), 0)

/**
 * Numbers go on over New Year, until the factory's page has begun the year at 1. From then on a lot counts among those of its
 * year: else one that is made here would lead the factory's next ones hundreds ahead.
 */
function beginsAnew(lots: readonly FinishedLot[], year: number) {
  const [earlier, now, later] = [-1, 0, 1].map((side) =>
    lots.filter((lot) => Math.sign((lotYear(lot) ?? year) - year) === side),
  ) as [FinishedLot[], FinishedLot[], FinishedLot[]]
  const overlap = (first: FinishedLot[], then: FinishedLot[]) => {
    const last = highest(first)
    return then.some((lot) => (numberOf(lot) ?? Infinity) <= last)
  }
  return overlap(earlier, now) || overlap(now, later)
}

/** The first of so many numbers in a row that no lot of the series has, nor one of a factory that shares the store. */
export function nextNumber(lots: readonly FinishedLot[], series: LotSeries, { count = 1, typed = 0 } = {}) {
  const { factory, product, suffix, year } = series
  const all = ofSeries(lots, series)
  const isOfYear = year && beginsAnew(all, year) ? (lot: FinishedLot) => (lotYear(lot) ?? year) === year : () => true
  const stored = ofSeries(lots, { suffix, product }).filter(
    (lot) => storeOf(lot.factory) === storeOf(factory) && isOfYear(lot),
  )
  return firstFree(factory && product ? stored : [], Math.max(highest(all.filter(isOfYear)) + 1, typed), count)
}

/** The oldest incomplete lot of the series goes on; else the next number. */
export function suggestedNumber(lots: readonly FinishedLot[], series: LotSeries, baleTypeId = '') {
  const [oldest] = ofSeries(lots, series)
    .filter((lot) => mayGrow(lot, capacityOfLot(lot)) && (!baleTypeId || lot.baleTypeId === baleTypeId))
    .sort(bookOrder) // over New Year the highest numbers are last year's
  return String(oldest?.batchNM || nextNumber(lots, series))
}

export interface PlanInput {
  total: number
  balesPerPackage: number
  packagesPerLot: number
  baleWeight: number
  baleTypeId: string
  materialSource: string
  /** What was typed into the field of the lot number. */
  typed: string
  series: LotSeries
}
export interface LotPlan {
  topUps: { lot: FinishedLot; cur: number; add: number; newBales: number }[]
  newLots: { batchNM: string; bales: number; weight: number }[]
  capacity: number
  baleWeight: number
  balesPerPackage: number
  packagesPerLot: number
  total: number
}

/** Undefined without a number of bales or a capacity: then one lot is made as it was typed. */
export function planLots(lots: readonly FinishedLot[], input: PlanInput): LotPlan | undefined {
  const { total, balesPerPackage, packagesPerLot, baleWeight, baleTypeId, materialSource, series } = input
  const capacity = balesPerPackage * packagesPerLot
  if (!total || !capacity) return undefined
  const plan: LotPlan = { topUps: [], newLots: [], capacity, baleWeight, balesPerPackage, packagesPerLot, total }
  let left = total
  const incomplete = lots
    .filter(
      (lot) =>
        mayGrow(lot, capacity) &&
        // Bales go into no lot that lies in another warehouse.
        (!series.factory || storeOf(lot.factory || series.factory) === storeOf(series.factory)) &&
        lot.materialSource === materialSource &&
        lot.product === series.product &&
        lot.baleTypeId === baleTypeId &&
        Number(lot.baleWeight) === baleWeight,
    )
    .sort(bookOrder)
  for (const lot of incomplete) {
    const cur = totalOf(lot)
    const add = Math.min(capacity - cur, left)
    if (add > 0) plan.topUps.push({ lot, cur, add, newBales: cur + add })
    left -= add
  }
  const typed = /^\d+$/.test(input.typed.trim()) ? wholeNumber(input.typed) : 0
  const first = nextNumber(lots, series, { typed, count: Math.ceil(left / capacity) })
  for (let number = first; left > 0; number++) {
    const bales = Math.min(capacity, left)
    plan.newLots.push({ batchNM: String(number), bales, weight: round(bales * baleWeight, 2) })
    left -= bales
  }
  return plan
}
