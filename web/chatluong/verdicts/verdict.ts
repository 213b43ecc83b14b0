// The verdict on a lot under the active standard: waiting for results, its grade, its grade with a warning, or failed.
import { type Check, judgeResults, hasResults, type SvrLot, type Verdict } from './core/evaluate'
import { flagOf, quantityOf } from '#chatluong/terms/core/indicators'
import { type LotStatus, missingIndicators, statusOf } from './core/lot-status'
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import { publish } from '#utils/modules'
import { getAllowableRange, getDecisionRules, uncertaintyNow } from './decision-rules'
import { isLotPublished } from '#chatluong/reports/report-locks'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { getAutoSampleQty } from '#chatluong/sampling/sampling-quantities'
import { labLots } from '#chatluong/samples/samples'
import { activeStandard, getActiveSpecs } from './standards'

export { isRequired, type LotStatus } from './core/lot-status'

/** By the active standard, unless another is named. */
export const verdictOf = (lot: SvrLot, grade = lot.grade, standard = activeStandard()): Verdict =>
  judgeResults(lot, {
    spec: getActiveSpecs(grade, standard),
    rules: getDecisionRules(standard),
    range: getAllowableRange(grade, standard),
    uncertainty: uncertaintyNow(),
  })

/**
 * Results without which a lot waits for its verdict; 0: none, as where the quantity table asks for no samples any more, or the
 * verdict is published.
 */
export const requiredResults = (sample: SvrSample, indicator: SvrIndicator, grade = sample.grade) => {
  if (isLotPublished(lotKey(sample))) return 0
  const { factory, materialSource, sampleDate, batchPKN } = sample
  return getAutoSampleQty(factory, sample.grade || grade, flagOf(indicator), materialSource, sampleDate, batchPKN)
}
/** Samples that are tested of a lot, and whose results count: also those that were agreed and are not required now. */
export const neededResults = (sample: SvrSample, indicator: SvrIndicator, grade = sample.grade) =>
  requiredResults(sample, indicator, grade) || Number(sample[quantityOf(flagOf(indicator))]) || 0

const sampleOfLot = ({ key, lot }: SvrLot) => (key ? labLots().get(key) : labLots().latest(lot))

/** Indicators that wait for results, with how many there are and how many it takes. */
export const missingResults = (lot: SvrLot) => missingIndicators(lot, sampleOfLot(lot), requiredResults)

export const lotStatus = (lot: SvrLot, standard = activeStandard()): LotStatus =>
  statusOf(lot, sampleOfLot(lot), requiredResults, (one, grade) => verdictOf(one, grade, standard))

/** It has all its results, but nothing to be held against: administrators have entered no limits of its grade. */
export const lacksLimits = (lot: SvrLot, standard = activeStandard()) =>
  hasResults(lot) && !missingResults(lot).length && !lot.generated && lotStatus(lot, standard) === 'pending'
export const NO_LIMITS = 'Chưa có giới hạn'

/** Why a lot failed. */
export const failedChecks = (lot: SvrLot): Check[] => verdictOf(lot).items.filter(({ status }) => status === 'RH')

publish({ _evalLotChecks: verdictOf, _getLotStatus: lotStatus })
