// What a lot weighs, by the factories' lots: they number theirs apart, by grade, source and year.
import { gradeKey, sameFactory } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { gradeOfProduct } from '#chatluong/terms/core/constants'
import { numberedOn } from '#sanxuat/lots/core/finished-lots'
import { hasNumber, lotRange } from '#sanxuat/lots/core/lot-ranges'
import { round } from '#utils/numbers'
import { codeKey } from '#utils/text'

/** Tonnes; some lots have no weight on record. They mostly have 5 to 20. */
export const HEAVIEST_LOT = 100

/** What a lot may weigh that no book weighs, in tonnes: it may be packed otherwise than was said when it was sampled. */
export function heaviestOf({ baleWeight, balesPerPackage, packagesPerLot }: Partial<SvrSample> = {}): number {
  const packed = [baleWeight, balesPerPackage, packagesPerLot].reduce<number>((kg, one) => kg * (Number(one) || 0), 1)
  return Math.min((packed * 2) / 1000 || HEAVIEST_LOT, HEAVIEST_LOT)
}

type Named = Pick<
  SvrSample,
  'factory' | 'grade' | 'testedAs' | 'sampleDate' | 'batchNM' | 'materialSource' | 'materialSuffix' | 'lotWeightTon'
>

/**
 * The factory's lot that was sampled, also where its day, grade or source was corrected since: `isSampleOf` of `known-by`, by
 * which results count, asks for all of them. `lots`: those of its production day, and those of its number.
 */
export function lotOf(sample: Named, lots: readonly FinishedLot[]): FinishedLot | undefined {
  const { factory, grade, testedAs = [], sampleDate = '', batchNM, materialSource, materialSuffix } = sample
  const alike = lots.filter(
    (one) =>
      !one.deletedAt &&
      sameFactory(one.factory, factory) &&
      codeKey(one.materialSuffix) === codeKey(materialSuffix) &&
      hasNumber(one, batchNM),
  )
  // Two sources may have no suffix. A lot that names none is meant only where no other has that of the sample.
  const ofSource = alike.filter((one) => (one.materialSource || '') === (materialSource || ''))
  const unsourced = alike.filter((one) => !ofSource.includes(one) && (!one.materialSource || !materialSource))
  const isOfDay = (one: FinishedLot) => numberedOn(one) === sampleDate
  // The factory may correct the day afterwards, and bought lots have the day on which they came. Their makers' numbers may come
  // twice in a year.
  const isOfYear = (one: FinishedLot) => numberedOn(one).slice(0, 4) === sampleDate.slice(0, 4)
  const bought = [...ofSource, ...unsourced].filter((one) => one.origin === 'external' && isOfYear(one))
  const isOnly = (one: FinishedLot) =>
    bought.every((other) => numberedOn(other) === numberedOn(one) || gradeKey(other.product) !== gradeKey(one.product))
  const isKnown = (one: FinishedLot) => isOfYear(one) && (one.origin !== 'external' || isOnly(one))
  // A lot that fell to another grade in the laboratory may still bear its first one in the factory's book.
  const [lot] = [ofSource, unsourced].flatMap((named) =>
    [isOfDay, isKnown].flatMap((isMeant) =>
      [grade, ...testedAs].flatMap(
        (name) =>
          named.find(
            (one) =>
              [one.product, ...(one.sampledAs ?? [])].some((own) => gradeKey(gradeOfProduct(own)) === gradeKey(name)) &&
              isMeant(one),
          ) ?? [],
      ),
    ),
  )
  return lot
}

/** Tonnes of a sampled lot; 0 when it is not known. */
export const weightOf = (sample: Named, lots: readonly FinishedLot[], lot = lotOf(sample, lots)): number =>
  round((lot ? lotRange(lot).weightEach : 0) / 1000, 3) || Number(sample.lotWeightTon) || 0
