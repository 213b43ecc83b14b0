// What a sampled lot weighs. Which one of the factory's book it is, says `lotOfSample`.
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { lotRange } from '#sanxuat/lots/core/lot-ranges'
import { round } from '#utils/numbers'

/** Tonnes of a sample's lot; 0 when it is not known. */
export const weightOf = ({ lotWeightTon }: Pick<SvrSample, 'lotWeightTon'>, lot: FinishedLot | undefined): number =>
  round((lot ? lotRange(lot).weightEach : 0) / 1000, 3) || Number(lotWeightTon) || 0
