// What a sampled lot weighs. Which one of the factory's book it is, says `lotOfSample`.
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { lotRange } from '#sanxuat/lots/core/lot-ranges'
import { round } from '#utils/numbers'

/** Tonnes; some lots have no weight on record. They mostly have 5 to 20. */
export const HEAVIEST_LOT = 100

/** What a lot may weigh that no book weighs, in tonnes: it may be packed otherwise than was said when it was sampled. */
export function heaviestOf({ baleWeight, balesPerPackage, packagesPerLot }: Partial<SvrSample> = {}): number {
  const packed = [baleWeight, balesPerPackage, packagesPerLot].reduce<number>((kg, one) => kg * (Number(one) || 0), 1)
  return Math.min((packed * 2) / 1000 || HEAVIEST_LOT, HEAVIEST_LOT)
}

/** Tonnes of a sample's lot; 0 when it is not known. */
export const weightOf = ({ lotWeightTon }: Pick<SvrSample, 'lotWeightTon'>, lot: FinishedLot | undefined): number =>
  round((lot ? lotRange(lot).weightEach : 0) / 1000, 3) || Number(lotWeightTon) || 0
