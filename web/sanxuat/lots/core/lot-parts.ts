// What each tank gave to a lot, out of the three fields that tell it.
import type { FinishedLot } from '#records/finished-lots'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { sum } from '#utils/numbers'
import { lotBales, lotWeight } from './finished-lots'
import { takenBack } from './top-up'

/** Bales that came into a lot together. */
export interface LotPart {
  /**
   * The batch or compartment by which they were counted. Where not all were, the tanks that they came from: of several nobody knows
   * how much each gave, and what was there before the system was used names none.
   */
  from: readonly string[]
  bales: number
  kg: number
}

/** Once its bales do not add up, the counts of a lot tell nothing: bales were taken out or added by hand. */
export function partsOf(lot: Partial<FinishedLot>): LotPart[] {
  if (lot.deletedAt) return []
  const { hoBanh = {}, blendingRefs = [], topUps = [] } = lot
  const [bales, kg] = [lotBales(lot) ?? 0, Number(lotWeight(lot)) || 0]
  const counts = Object.entries(hoBanh).map(([id, count]) => [id, wholeNumber(count)] as const)
  if (bales && sum(counts.map(([, count]) => count)) === bales)
    return counts.flatMap(([id, count]) => (count ? { from: [id], bales: count, kg: (kg * count) / bales } : []))

  const before = takenBack(lot as FinishedLot)
  // Corrected since, its history no longer tells.
  const isOther = before.totalBales >= bales || before.blendingRefs.some((id) => !blendingRefs.includes(id))
  if (!topUps.length || isOther) return [{ from: blendingRefs, bales, kg }]
  const fresh = blendingRefs.filter((id) => !before.blendingRefs.includes(id))
  const totalWeight = (kg * before.totalBales) / bales
  const added = {
    hoBanh: Object.fromEntries(counts.map(([id, count]) => [id, count - wholeNumber(before.hoBanh[id])])),
    blendingRefs: fresh.length ? fresh : blendingRefs,
    totalBales: bales - before.totalBales,
    totalWeight: kg - totalWeight,
  }
  return [...partsOf({ ...before, totalWeight }), ...partsOf(added)]
}
