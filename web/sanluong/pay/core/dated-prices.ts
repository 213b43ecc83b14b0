// Prices by month: a new one holds from its month on, and what was paid before stays.
import type { DatedPrices, KindPrices } from '#records/pay-prices'
import { LOAI, type Loai } from '#records/weighings'
import { addMonths, monthRange } from '#utils/dates'

/** Months of prices that nobody dated: older than any weighing. */
const ALWAYS = '2000-01'

/** Null: the price is taken away. */
export type TypedPrices = Partial<Record<Loai, number | null>>

const NONE: KindPrices = {}

const kinds = (prices: TypedPrices): KindPrices =>
  Object.fromEntries(
    LOAI.flatMap((kind) => (Number.isFinite(Number(prices[kind] ?? NaN)) ? [[kind, Number(prices[kind])]] : [])),
  )

/** The prices of a month. The first ones also hold for what was before them. */
export function pricesIn(prices: DatedPrices | undefined, month: string): KindPrices {
  const { tuThang = ALWAYS, truoc = {} } = prices ?? {}
  const starts = Object.keys(truoc).sort()
  if (month >= tuThang || !starts.length) return prices ?? NONE
  return truoc[starts.filter((start) => start <= month).at(-1) ?? starts[0]!]!
}

/**
 * The record in which `typed` holds from a month until the next prices. `inherits`: without prices of its own it had those
 * of others, which earlier months keep.
 */
export function withPrices(
  stored: DatedPrices | undefined,
  month: string,
  typed: TypedPrices,
  inherits = false,
): DatedPrices {
  const known = pricesIn(stored, month)
  const changed = kinds({ ...known, ...typed })
  // Saved without a change it is no price of its own: a correction of the month before holds on.
  if (stored && LOAI.every((kind) => changed[kind] === known[kind])) return stored
  const newest = kinds(stored ?? {})
  const isFirst = !Object.keys(newest).length && !stored?.tuThang && !inherits
  const { tuThang = isFirst ? month : ALWAYS, truoc = {} } = stored ?? {}
  if (month > tuThang) return { ...changed, tuThang: month, truoc: { ...truoc, [tuThang]: newest } }
  if (month === tuThang) return { ...changed, tuThang, truoc }
  return { ...newest, tuThang, truoc: { ...truoc, [month]: changed } }
}

/** A period in pieces of equal prices; `month` is one of each. */
export function pricePeriods(prices: DatedPrices | undefined, from: string, to: string) {
  const pieces: { from: string; to: string; month: string }[] = []
  for (let month = from.slice(0, 7); month <= to.slice(0, 7); month = addMonths(month, 1)) {
    const last = pieces.at(-1)
    const end = month === to.slice(0, 7) ? to : monthRange(month).to
    if (last && pricesIn(prices, last.month) === pricesIn(prices, month)) last.to = end
    else pieces.push({ from: last ? `${month}-01` : from, to: end, month })
  }
  return pieces
}
