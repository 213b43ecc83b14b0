// The samples of block rubber. A result of a lot counts until somebody who may delete or approve says otherwise: a lot that has
// failed keeps its sample, and what a report or a certificate says of a lot stays until it is withdrawn. All else is corrected by
// whoever works in the laboratory, with results too; what stood there before is in its log (`jobs/laboratory-evidence`). What
// the factory's lot keeps on its side says `sampled-lots`.
import { type Container, CONTAINERS } from '#records/containers'
import { gradeKey, sameFactory } from '#records/factories'
import { RECEIVE_LOG, SAMPLES } from '#records/laboratory'
import { RECEIPT_OF_DAY_HELD, SAMPLE_HELD } from '#records/laboratory-held'
import { LAB_STATS, QTY_RULES, type QtyRule } from '#records/laboratory-plan'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import {
  getGradeIndicatorsAt,
  INTERNAL_QTY,
  isInternalGrade,
  SVR10_ML_FIXED_QTY,
} from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, INDICATOR_LABELS, quantityOf } from '#chatluong/terms/core/indicators'
import { lotKey, type Numbered, productionYear } from '#chatluong/terms/core/lot-identity'
import { leftBeside } from '#eudr/containers/core/beside'
import { hasLeft } from '#eudr/settled'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { lotsOfSample } from '#sanxuat/lots/core/known-by'
import { codeKey } from '#utils/text'
import { comesFromBin } from '#backend/rules/bin'
import { type Condition, meets } from '#backend/rules/conditions'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { isAdmin } from '#backend/rules/people'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { keepsSettled } from '#backend/rules/settled'
import { intoTrash, record, worksInLab } from './laboratory'
import { judgeLots } from './lot-verdicts'
import { lotsNumbered } from './sampled-lots'

/** Who answers for the results: he hides the sample of a lot that failed, and gives it to another lot. */
export const mayCorrect = (ask: Ask) => ask.may('laboratory.canDelete') || ask.may('laboratory.canApprove')

/** Older books hold some numbers and lots twice, and come back whole from a backup. */
const isBackup = (ask: Ask) => isAdmin(ask) && !comesFromBin(ask, SAMPLES)

const samplesWith = (ask: Ask, field: 'batchNM' | 'batchPKN', value: string | undefined) =>
  ask.find(SAMPLES, field, '==', value ?? '') as unknown as SvrSample[]

const sampleBook: NumberBook = {
  name: SAMPLES,
  placeOf: (one) => [productionYear(one as Numbered), productionNumber(one.batchPKN)],
  ofSeries: (year) => ['sampleDate', '>=', `${year}-`],
  skips: 1000,
  begins: 999_999,
}
/** Behind a slip of the keys the whole year would go on. */
function isNext(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as (SvrSample | null)[]
  if (!is || (was && lotKey(was) === lotKey(is)) || isAdmin(ask)) return true
  // Mostly the number before is there: the whole year need not be looked through.
  const before = samplesWith(ask, 'batchPKN', String(productionNumber(is.batchPKN) - 1))
  return before.some((one) => productionYear(one) === productionYear(is)) || runsOn(ask, sampleBook)
}

/** Is it the sample of the same lot? Also of one that had this grade when it was tested. */
const isOfSameLot = (is: SvrSample) => (one: SvrSample) =>
  !one.deletedAt &&
  one.batchNM === is.batchNM &&
  productionYear(one) === productionYear(is) &&
  sameFactory(one.factory, is.factory ?? '') &&
  (codeKey(one.materialSuffix) === codeKey(is.materialSuffix) || one.materialSource === is.materialSource) &&
  [one.grade, ...(one.testedAs ?? [])].includes(is.grade)

/** Samples that an indicator of the lot is to have. */
const askedOf = (one: SvrSample, flag: SvrFlag) => (one[flag] ? (one[quantityOf(flag)] ?? Infinity) : 0)
/** The least that the grade needs: by the quantity table, or by the sampling plan at its lowest. */
function leastOf(ask: Ask, is: SvrSample, flag: SvrFlag) {
  const { grade, factory, materialSource, sampleDate: day = '', batchNM } = is
  if (!getGradeIndicatorsAt(grade, day)?.[flag]) return 0
  const table = new RuleBook(ask.earlier(QTY_RULES, 'indicator', '==', flag) as unknown as QtyRule[])
  const rule = table.inForce(factory, grade, materialSource, flag, { day, number: productionNumber(batchNM) })
  const hasFixedMooney = grade === 'SVR 10' && flag === 'chkML'
  const planned = hasFixedMooney ? SVR10_ML_FIXED_QTY : getSampSizeTCVN(flag, 2, 'reduced')
  return Math.min(isInternalGrade(grade) ? INTERNAL_QTY : planned, rule?.qty ?? Infinity)
}

/** The finished lot of a sample, if any of it has left. */
const soldLot = (ask: Ask, was: SvrSample) =>
  lotsOfSample(was, lotsNumbered(ask.find, was.batchNM!), samplesWith(ask, 'batchNM', was.batchNM)).find(
    (lot) =>
      leftBeside(lot) > 0 ||
      (ask.find(CONTAINERS, 'lotIds', 'array-contains', lot.id) as unknown as Container[]).some(hasLeft),
  )

function hasFailed(ask: Ask, was: SvrSample) {
  const { allResults, judge } = judgeLots(ask, new Set([lotKey(was)]))
  const lot = allResults().get(lotKey(was))
  return !!lot && judge(lot, was.grade ?? '').status === 'RH'
}

const LOT = ['batchNM', 'factory', 'materialSource', 'materialSuffix'] as const

/** Why a sample is refused, beside what reports and certificates say of its lot (`sampleSettled`). */
const CONDITIONS: readonly Condition<{ was: SvrSample | null; is: SvrSample }>[] = [
  // Test sheets, labels and reports name the number: a sample keeps it, unless it becomes one of another year.
  ({ was, is }, ask) =>
    !!was &&
    was.batchPKN !== is.batchPKN &&
    productionYear(was) === productionYear(is) &&
    !ask.may('laboratory.canDelete') &&
    'Nhờ người có quyền xóa mẫu đổi số P.KN ("Mã hóa lại số P.KN").',

  // A number is given once a year, hidden samples keep theirs.
  ({ was, is }, ask) => {
    const isOld = !!was && lotKey(was) === lotKey(is)
    if (!is.batchPKN || isOld || isBackup(ask)) return undefined
    const isTaken = samplesWith(ask, 'batchPKN', is.batchPKN).some((one) => lotKey(one) === lotKey(is))
    const way = comesFromBin(ask, SAMPLES) ? ': đổi số P.KN của mẫu mới rồi khôi phục lại' : ''
    return isTaken && `Số P.KN ${is.batchPKN} đã có trong năm ${productionYear(is)}${way}.`
  },

  // A lot has one sample. One that was hidden doesn't stand in the way: whoever hid it has decided.
  ({ was, is }, ask) => {
    const isOld = !!was && was.grade === is.grade && isOfSameLot(is)(was)
    if (!is.batchNM || is.deletedAt || isOld || isBackup(ask)) return undefined
    const other = samplesWith(ask, 'batchNM', is.batchNM).find(isOfSameLot(is))
    const now = other?.grade === is.grade ? '' : `, nay là hạng ${other?.grade}: bỏ dòng này`
    return other && `Lô NM ${is.batchNM} hạng ${is.grade} đã có mẫu số P.KN ${other.batchPKN}${now}.`
  },

  // Fewer tests than the grade asks for are the word of whoever issues quantities.
  ({ was, is }, ask) => {
    const before = (flag: SvrFlag) => (was?.grade === is.grade ? askedOf(was!, flag) : Infinity)
    const isLess = (flag: SvrFlag) => askedOf(is, flag) < before(flag) && askedOf(is, flag) < leastOf(ask, is, flag)
    const less = ask.may('laboratory.canEditSampleQty') ? undefined : INDICATOR_KEYS.find(isLess)
    return less && `${INDICATOR_LABELS[less]}: nhờ người có quyền ban hành số mẫu giảm số mẫu của lô.`
  },

  // Buyers have what left under its label.
  ({ was, is }, ask) => {
    const isRegraded = !!was?.batchNM && gradeKey(was.grade) !== gradeKey(is.grade)
    const sold = isRegraded && !isAdmin(ask) && soldLot(ask, was)
    return sold && `Lô ${lotCode(sold)} đã xuất với hạng ${was!.grade}: kết quả phải theo hạng đó.`
  },

  // A lot that has failed is neither hidden nor given another lot's name by the way.
  ({ was, is }, ask) =>
    !!was &&
    !was.deletedAt &&
    (!!is.deletedAt || LOT.some((name) => was[name] && was[name] !== is[name])) &&
    !mayCorrect(ask) &&
    hasFailed(ask, was) &&
    `Lô P.KN ${was.batchPKN} có kết quả không đạt: nhờ người có quyền xóa hoặc phê duyệt ẩn mẫu, sửa số lô, nhà máy, nguồn.`,
]

const sample: Rule = {
  holds: SAMPLE_HELD,
  read: record.read,
  write(ask) {
    const [was, is] = [ask.doc, ask.next] as (SvrSample | null)[]
    return (
      worksInLab(ask) &&
      (is ? meets({ was: was!, is }, ask, CONDITIONS) : ask.may('laboratory.canDelete')) &&
      isNext(ask) &&
      keepsSettled(ask, sampleSettled)
    )
  },
}

export const rules: Rules = {
  [SAMPLES]: intoTrash(SAMPLES, sample),
  [RECEIVE_LOG]: intoTrash(RECEIVE_LOG, { ...record, holds: RECEIPT_OF_DAY_HELD }),
  // The server counts the samples itself; who works here tells which lots wait.
  [LAB_STATS]: { read: record.read, write: (ask) => worksInLab(ask) && !!ask.next && ask.id !== 'summary' },
}
