// What is in stock of each grade, for delivery instructions and containers. Latex is counted in kilograms.
import type { FinishedLot } from '#records/finished-lots'

export interface GradeStock {
  /** Units: bales, or kilograms of latex. */
  bales: number
  kg: number
  lots: number
  baleWeight: number
  baleTypeId: string
  baleTypeName: string
}
export const noStock = (): GradeStock => ({
  bales: 0,
  kg: 0,
  lots: 0,
  baleWeight: 0,
  baleTypeId: '',
  baleTypeName: '',
})

/**
 * Lots that the factory can pack: storage tanks marked done of a latex factory, else its lots and those without a factory.
 * `tanks`: storage tanks that the lot book may not have yet.
 */
export function packableOf(
  lots: readonly FinishedLot[],
  tanks: readonly FinishedLot[],
  { factory, latex }: { factory: string; latex: boolean },
): FinishedLot[] {
  if (!latex) return lots.filter((lot) => !lot.latexStorage && (!factory || !lot.factory || lot.factory === factory))
  const ready = (lot: FinishedLot) => lot.status === 'done' && lot.factory === factory
  const known = lots.filter((lot) => lot.latexStorage && ready(lot))
  const ids = new Set(known.map(({ id }) => id))
  return [...known, ...tanks.filter((tank) => ready(tank) && !ids.has(tank.id))]
}

export function stockByGrade(
  lots: readonly FinishedLot[],
  units: { remaining: (lot: FinishedLot) => number; inContainers: (id: string) => number; latex: boolean },
): Map<string, GradeStock> {
  const stock = new Map<string, GradeStock>()
  for (const lot of lots) {
    const latex = !!lot.latexStorage || units.latex
    let left = units.remaining(lot)
    // Older tanks have no units.
    if (latex && left <= 0 && !lot.totalBales) {
      const kg = Math.round(lot.totalKg || lot.totalWeight || 0)
      left = Math.max(0, kg - units.inContainers(lot.id))
    }
    if (left <= 0) continue
    const weight = latex ? 1 : Number(lot.baleWeight) || 0
    const grade = lot.product || '?'
    const sum = stock.get(grade) ?? {
      ...noStock(),
      baleWeight: weight,
      baleTypeId: lot.baleTypeId ?? '',
      baleTypeName: lot.baleTypeName ?? '',
    }
    sum.bales += left
    sum.kg += left * weight
    sum.lots++
    sum.baleWeight ||= weight
    stock.set(grade, sum)
  }
  return stock
}
