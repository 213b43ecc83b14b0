// The verdict on a lot under the active standard: waiting for results, its grade, its grade with a warning, or failed.
import { getGradeIndicatorsAt, isInternalGrade } from './core/constants'
import { type Check, evaluate, hasResults, resultsOf, type SvrLot, type Verdict } from './core/evaluate'
import { flagOf, quantityOf, svrIndicators } from './core/indicators'
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import { publish } from '#utils/modules'
import { getAllowableRange, getDecisionRules, uncertaintyNow } from './decision-rules'
import { getAutoSampleQty } from './sampling/quantities'
import { lots } from './samples'
import { activeStandard, getActiveSpecs } from './standards'

export type LotStatus = 'pending' | Verdict['status']

/** By the active standard, unless another is named. */
export const _evalLotChecks = (lot: SvrLot, grade = lot.grade, standard = activeStandard()): Verdict =>
  evaluate(lot, {
    spec: getActiveSpecs(grade, standard),
    rules: getDecisionRules(standard),
    range: getAllowableRange(grade, standard),
    uncertainty: uncertaintyNow(),
  })

/** Samples that a lot needs of an indicator; 0: none, or not known. */
export function neededResults(sample: SvrSample, indicator: SvrIndicator, grade = sample.grade) {
  const flag = flagOf(indicator)
  const { factory, materialSource, sampleDate, batchPKN } = sample
  return (
    getAutoSampleQty(factory, sample.grade || grade, flag, materialSource, sampleDate, batchPKN) ||
    Number(sample[quantityOf(flag)]) ||
    0
  )
}

export const sampleOfLot = ({ key, lot }: SvrLot) => (key ? lots().get(key) : lots().latest(lot))

/** Is the indicator asked for, by the sample and by its grade? */
export function isRequired(sample: SvrSample, indicator: SvrIndicator) {
  const flag = flagOf(indicator)
  const set = getGradeIndicatorsAt(sample.grade, sample.sampleDate)
  return !!sample[flag] && (!set || set[flag])
}

/** Indicators that wait for results, with how many there are and how many it takes. */
export const missingResults = (lot: SvrLot) => {
  const sample = sampleOfLot(lot)
  if (!sample) return []
  return svrIndicators.flatMap((indicator) => {
    if (!isRequired(sample, indicator)) return []
    const [needed, done] = [neededResults(sample, indicator, lot.grade), resultsOf(lot, indicator).length]
    return done < needed ? [{ indicator, done, needed }] : []
  })
}

export function _getLotStatus(lot: SvrLot, standard = activeStandard()): LotStatus {
  const grade = lot.grade || sampleOfLot(lot)?.grade || ''
  if (!hasResults(lot) || missingResults(lot).length) return 'pending'
  // Readings that nobody measured do not make a verdict.
  if (lot.generated && !sampleOfLot(lot)) return 'pending'
  return isInternalGrade(grade) ? 'A' : _evalLotChecks(lot, grade, standard).status
}

/** Why a lot failed. */
export const failures = (lot: SvrLot): Check[] => _evalLotChecks(lot).items.filter(({ status }) => status === 'RH')

const names = { _evalLotChecks, _getLotStatus }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
