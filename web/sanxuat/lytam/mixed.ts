// Latex that was pumped from one storage tank into another. The books know it by what left the one and came into the other by
// hand.
import type { Adjustment, StorageLot } from '#records/latex-workbook'
import { addDays, daysBetween, isDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { MOST_CORRECTED, TOLERANCE } from './specification'

type Treated = Pick<StorageLot, 'id' | 'nhap' | 'xuLy'>
export interface Mixed<Lot> {
  ngay: string
  kg: number
  /** The lots that it can have come from; none for a correction, or for a filling that was forgotten. */
  from: Lot[]
}

const changesOf = ({ xuLy }: Treated) =>
  Object.values(xuLy ?? {}).flatMap(({ ngay, kgThayDoi: kg }) => (kg && isDay(ngay) ? { ngay, kg } : []))

/** Two tanks hardly measure the same. */
const MEASURED = 1.02

/** Of latex that was pumped from one tank into another the line in the other lot. */
export function otherLine<Lot extends Treated>({ ngay, kgThayDoi: kg }: Adjustment, id: string, lots: readonly Lot[]) {
  const isOther = (change: { ngay: string; kg: number }) =>
    !!kg &&
    kg * change.kg < 0 &&
    Math.abs(daysBetween(ngay, change.ngay)) <= 1 &&
    Math.abs(kg + change.kg) <= Math.abs(kg) * (MEASURED - 1) + TOLERANCE
  return lots
    .filter((lot) => lot.id !== id)
    .flatMap((lot) => changesOf(lot).map((change) => ({ lot, ...change })))
    .find(isOther)
}

/** All that was added to the lot by hand. `lots`: those of the factory. Some write the two lines a day apart. */
export function mixedInto<Lot extends Treated>(lot: Treated, lots: readonly Lot[]): Mixed<Lot>[] {
  const filled = sum(Object.values(lot.nhap ?? {}).map(({ kg }) => kg))
  const sources = ({ ngay, kg }: { ngay: string; kg: number }): Lot[] => {
    const near = new Set([-1, 0, 1].map((days) => addDays(ngay, days)))
    const gone = lots.flatMap((one) => {
      const left = -sum(changesOf(one).map((change) => (near.has(change.ngay) ? Math.min(0, change.kg) : 0)))
      return one.id !== lot.id && left > 0 ? { one, left } : []
    })
    const covers = (left: number) => left * MEASURED + TOLERANCE >= kg
    const same = gone.filter(({ left }) => covers(left) && left <= kg * MEASURED + TOLERANCE)
    // Tank bottoms are written off every day.
    if (!same.length && kg <= filled * (MOST_CORRECTED - 1)) return []
    const one = gone.filter(({ left }) => covers(left))
    const all = covers(sum(gone.map(({ left }) => left))) ? gone : []
    return [same, one, all].find(({ length }) => length)?.map((found) => found.one) ?? []
  }
  return changesOf(lot)
    .filter(({ kg }) => kg > 0)
    .map((change) => ({ ...change, from: sources(change) }))
    .sort((a, b) => (a.ngay < b.ngay ? -1 : 1))
}
