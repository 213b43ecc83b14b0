// How many samples a lot needs of each indicator: by the quantity table, else by what is stored on it, else by the plan.
import { QTY_RULES, QTY_SETTINGS, type QtyRule } from '#records/laboratory-plan'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import {
  getGradeIndicatorsAt,
  INTERNAL_QTY,
  isInternalGrade,
  SAMPLE_GRADE_OPTIONS,
  SVR10_ML_FIXED_QTY,
} from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, quantityOf } from '#chatluong/terms/core/indicators'
import { ANY_NUMBER, productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import { isLotPublished } from '#chatluong/reports/report-locks'
import { labList } from '#chatluong/frame/lists'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { labLots } from '#chatluong/samples/samples'
import { labSetting, readSettings } from '#chatluong/frame/setting'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { getCurrentInspectionMode, getPhaseForFactoryGrade } from './sampling-plan'

// ---- the table

let book: RuleBook | undefined
export const ruleList = labList<QtyRule>(QTY_RULES, {
  order: 'createdAt',
  followed: true,
  renewed() {
    book = undefined
    changed('standards')
  },
})
export const sampleQtyRules = ruleList.rows
export const ruleBook = () => (book ??= new RuleBook(sampleQtyRules))

export const getQtyRuleForLot = (
  factory: string | undefined,
  grade: string | undefined,
  source: string | undefined,
  indicator: SvrFlag,
  day = '',
  batchNM: unknown = '',
) => ruleBook().inForce(factory, grade, source, indicator, { day, number: productionNumber(batchNM) })

/** The version by which a sample goes. A published lot keeps the quantities by which it was judged. */
function ruleOf(sample: SvrSample, indicator: SvrFlag) {
  const { factory, grade, materialSource, sampleDate, batchNM } = sample
  return isLotPublished(lotKey(sample))
    ? undefined
    : getQtyRuleForLot(factory, grade, materialSource, indicator, sampleDate, batchNM)
}

/** What holds for lots that are made today. */
export const currentRule = (factory: string, grade: string, source: string, indicator: SvrFlag) =>
  ruleBook().inForce(factory, grade, source, indicator, { day: today(), number: ANY_NUMBER })
export const getCurrentQtyForCombo = (factory = '', grade = '', source = '', indicator: SvrFlag) =>
  whole(currentRule(factory, grade, source, indicator)?.qty)

const whole = (value: unknown) => Math.trunc(Number(value)) || 0
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

// ---- the older settings, by grade alone

const defaults = () =>
  Object.fromEntries(
    SAMPLE_GRADE_OPTIONS.map((grade) => {
      const set = getGradeIndicatorsAt(grade, today())
      const usual = isInternalGrade(grade) ? INTERNAL_QTY : 13
      return [grade, Object.fromEntries(INDICATOR_KEYS.map((flag) => [flag, !set || set[flag] ? usual : 0]))]
    }),
  ) as Record<string, Partial<Record<SvrFlag, number>>>
const settings = labSetting('qualitySampleQtySettings', defaults)

export const loadSampleQtySettings = () => readSettings(QTY_SETTINGS, (stored) => settings.take(stored))
export const loadSampleQtyRules = () => ruleList.load()

export function getSampleQty(grade = '', indicator: SvrFlag) {
  if (grade === 'SVR 10' && indicator === 'chkML') return SVR10_ML_FIXED_QTY
  return whole((settings.value[grade] ?? {})[indicator])
}

// ---- the answer

/** Without a day by the season of today. */
export function quantityByStandard(factory = '', grade = '', indicator: SvrFlag, source = '', day?: string): number {
  if (isInternalGrade(grade)) return INTERNAL_QTY
  if (grade === 'SVR 10' && indicator === 'chkML') return SVR10_ML_FIXED_QTY
  const phase = getPhaseForFactoryGrade(factory, grade, source, day)
  const mode = phase === 1 ? 'normal' : getCurrentInspectionMode(factory, grade, source, day)
  return getSampSizeTCVN(indicator, phase, mode)
}

/**
 * What a stored sample should ask for. One answer for all devices and repairs: the table's, else what was agreed, else the
 * plan's. Undefined where it was agreed that there are none.
 */
export function requiredQty(sample: SvrSample, indicator: SvrFlag): number | undefined {
  const { factory, grade, materialSource, sampleDate, batchNM } = sample
  const rule = ruleOf(sample, indicator)
  if (rule) return whole(rule.qty)
  const stored = sample[quantityOf(indicator)]
  if (whole(stored) > 0) {
    const asked = { day: sampleDate ?? '', number: productionNumber(batchNM), qty: whole(stored) }
    if (!ruleBook().isBySlip(factory, grade, materialSource, indicator, asked)) return asked.qty
    // With more than the plan asks the lot would wait for results that nobody makes.
    return Math.min(asked.qty, quantityByStandard(factory, grade, indicator, materialSource, sampleDate))
  }
  return isGiven(stored) && !isInternalGrade(grade)
    ? undefined
    : quantityByStandard(factory, grade, indicator, materialSource)
}

/** Of a stored sample: by the table, else as it is stored. */
export function getSampleQtyForLot(sample: SvrSample | undefined, indicator: SvrFlag): number {
  if (!sample) return 0
  const rule = ruleOf(sample, indicator)
  return whole(rule ? rule.qty : sample[quantityOf(indicator)])
}

/** The lot of a combination by its number; numbers begin again each year, so its production day tells which one. */
function findSample(factory = '', grade = '', source = '', batchPKN: unknown = '', day = '') {
  const key = day ? `${day.slice(0, 4)}/${String(batchPKN)}` : undefined
  const latest = key ? undefined : labLots().latest(batchPKN)
  return labLots()
    .all(key ?? (latest ? lotKey(latest) : ''))
    .find(
      (one) =>
        !one.deletedAt &&
        (one.factory ?? '') === factory &&
        (one.grade ?? '') === grade &&
        (one.materialSource ?? '') === source,
    )
}

export function getAutoSampleQty(
  factory: string | undefined,
  grade: string | undefined,
  indicator: SvrFlag,
  source: string | undefined,
  day: string | undefined,
  batchPKN?: string | null,
  batchNM?: string | null,
): number {
  const usual = () => quantityByStandard(factory, grade, indicator, source)
  if (isGiven(batchNM)) {
    const rule = getQtyRuleForLot(factory, grade, source, indicator, day, batchNM)
    return rule ? whole(rule.qty) : usual()
  }
  if (isGiven(batchPKN)) {
    const sample = findSample(factory, grade, source, batchPKN, day)
    const rule = sample && ruleOf(sample, indicator)
    if (rule) return whole(rule.qty)
    const stored = sample?.[quantityOf(indicator)]
    return isGiven(stored) ? whole(stored) : usual()
  }
  return getCurrentQtyForCombo(factory, grade, source, indicator) || usual()
}

publish({
  sampleQtyRules,
  loadSampleQtySettings,
  loadSampleQtyRules,
  getSampleQty,
  getSampleQtyForLot,
  getAutoSampleQty,
  getQtyRuleForLot,
  getCurrentQtyForCombo,
  _findSampleByPkn: findSample,
})
