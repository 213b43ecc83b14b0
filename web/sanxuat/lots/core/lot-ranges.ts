// A record of the lot book may stand for a run of lot numbers, bought in as one: which numbers it has, which have left, and
// what a choice of them weighs.
import type { FinishedLot } from '#records/finished-lots'
import type { BaleType } from '#records/packaging'
import { round } from '#utils/numbers'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { capacityOf, lotBales, lotWeight } from './finished-lots'

export function lotRange(lot: FinishedLot) {
  const first = wholeNumber(lot.fromBatchNM || lot.batchNM)
  const last = wholeNumber(lot.toBatchNM || lot.batchNM) || first
  const isRange = !!first && last > first
  const count = isRange ? last - first + 1 : 1
  const [bales, weight] = [lotBales(lot) ?? 0, lotWeight(lot)]
  return { first, last, isRange, count, bales, weight, balesEach: bales / count, weightEach: weight / count }
}

/** A record of bought lots stands for a run of numbers, each of which has a sample of its own. */
export function hasNumber(lot: FinishedLot, batchNM: string | undefined): boolean {
  const { isRange, first, last } = lotRange(lot)
  return isRange ? first <= Number(batchNM) && Number(batchNM) <= last : lot.batchNM === batchNM
}

/** As samples name them. */
export function numbersOf(lot: FinishedLot): string[] {
  const { isRange, first, count } = lotRange(lot)
  return isRange ? from(first, count).map(String) : [String(lot.batchNM)]
}

const from = (first: number, count: number) => Array.from({ length: Math.max(0, count) }, (_, at) => first + at)

/** Shipped by hand, in earlier years. */
function shippedNumbers(lot: FinishedLot): Set<number> {
  if (lot.shippedNMs)
    return new Set(lot.shippedNMs.map((number) => Number.parseInt(number, 10)).filter(Number.isFinite))
  const { first } = lotRange(lot)
  return new Set(lot.shippedThroughNM ? from(first, wholeNumber(lot.shippedThroughNM) - first + 1) : [])
}

export function remainingNumbers(lot: FinishedLot): number[] {
  const [{ first, last }, shipped] = [lotRange(lot), shippedNumbers(lot)]
  return from(first, last - first + 1).filter((number) => !shipped.has(number))
}

/** "200–201, 205" */
export function rangeText(numbers: readonly number[]): string {
  const runs: [number, number][] = []
  for (const number of [...numbers].sort((one, other) => one - other)) {
    const run = runs.at(-1)
    if (run && number <= run[1] + 1) run[1] = number
    else runs.push([number, number])
  }
  return runs.map(([first, last]) => (first === last ? `${first}` : `${first}–${last}`)).join(', ')
}

export interface TypedRange {
  from: string
  to: string
}

/** The numbers that the typed ranges choose, and what is wrong with the last bad one. */
export function chosenNumbers(lot: FinishedLot, rows: readonly TypedRange[]) {
  const { first, last, isRange } = lotRange(lot)
  if (!isRange) return { numbers: remainingNumbers(lot), reason: '' }
  const shipped = shippedNumbers(lot)
  const chosen = new Set<number>()
  let reason = ''
  for (const row of rows) {
    if (!row.from.trim() && !row.to.trim()) continue
    const [start, end] = [Number.parseInt(row.from, 10), Number.parseInt(row.to, 10)]
    if (Number.isNaN(start) || Number.isNaN(end)) reason = 'Nhập đủ Từ/Đến lô'
    else if (end < start) reason = `Đến lô phải ≥ Từ lô (${start}→${end})`
    else if (start < first || end > last) reason = `Lô ${start}–${end} ngoài phạm vi ${first}–${last}`
    else
      for (const number of from(start, end - start + 1))
        if (shipped.has(number)) reason = `Lô ${number} đã xuất trước đó`
        else if (chosen.has(number)) reason = `Lô ${number} bị chọn trùng`
        else chosen.add(number)
  }
  return { numbers: [...chosen], reason }
}

/** Lots that were bought in, each full; undefined while something is missing. */
export function boughtIn(first: number, last: number, type: BaleType | undefined) {
  if (!first || !last || last < first || !type) return undefined
  const { lot: capacity, baleWeight } = capacityOf(type)
  const lots = last - first + 1
  const bales = lots * capacity
  return { lots, capacity, baleWeight, bales, weight: round(bales * baleWeight, 2) }
}
