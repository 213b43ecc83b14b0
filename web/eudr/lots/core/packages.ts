// How the bales of a lot fall into packages: the labels, the trace and the factory count the same way.
import type { FinishedLot } from '#records/finished-lots'
import { round } from '#utils/numbers'

export interface LotPackage {
  /** A to H; beyond the eighth "K9", "K10" … */
  letter: string
  seq: number
  bales: number
  /** Kilograms. */
  weight: number
}
type Packed = Pick<
  FinishedLot,
  'totalBales' | 'balesPerPackage' | 'packagesPerLot' | 'baleWeight' | 'totalWeight' | 'isRange'
>

const whole = (value: unknown) => parseInt(String(value ?? ''), 10) || 0
export const packageLetter = (seq: number) => 'ABCDEFGH'[seq - 1] ?? `K${seq}`

export const weightOfBale = ({ baleWeight, totalWeight, totalBales }: Packed) =>
  Number(baleWeight) || (whole(totalBales) ? round((Number(totalWeight) || 0) / whole(totalBales), 2) : 0)

/** Of the longest purchase. Strangers ask for them, and one package for each of a million bales would hold up everybody. */
const MOST_OF_RUN = 40_000

/** Bales beyond the last package belong to none; a run holds the packages of all its lots. */
export function splitLot(lot: Packed): LotPackage[] {
  const bales = whole(lot.totalBales)
  if (!bales) return []
  const perPackage = whole(lot.balesPerPackage)
  const most = lot.isRange ? MOST_OF_RUN : whole(lot.packagesPerLot) || 4
  const count = perPackage ? Math.min(most, Math.ceil(bales / perPackage)) : 1
  const each = weightOfBale(lot)
  return Array.from({ length: count }, (_, at) => {
    const own = perPackage ? Math.min(perPackage, bales - at * perPackage) : bales
    return { letter: packageLetter(at + 1), seq: at + 1, bales: own, weight: round(own * each, 2) }
  })
}
