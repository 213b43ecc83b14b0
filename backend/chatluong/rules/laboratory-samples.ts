// Why a sample of block rubber is refused. A result of a lot counts until somebody who may delete or approve says otherwise: a lot
// that has failed keeps its sample, and what a report or a certificate says of a lot stays until it is withdrawn. All else is
// corrected by whoever works in the laboratory, with results too; what stood there before is in its log
// (`jobs/laboratory-evidence`). What the factory's lot keeps on its side says `sampled-lots`.
import { type Container, CONTAINERS } from '#records/containers'
import { gradeKey, sameFactory } from '#records/factories'
import { RECEIVE_LOG, SAMPLES } from '#records/laboratory'
import { RECEIPT_OF_DAY_FIELDS, LAB_SAMPLE_FIELDS } from '#records/laboratory-fields'
import { LAB_STATS } from '#records/laboratory-plan'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { getGradeIndicatorsAt } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, INDICATOR_LABELS, quantityOf } from '#chatluong/terms/core/indicators'
import { lotKey, type Numbered, productionYear } from '#chatluong/terms/core/lot-identity'
import { leftBeside } from '#eudr/containers/core/beside'
import { hasLeft } from '#eudr/settled'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { lotsOfSample } from '#sanxuat/lots/core/known-by'
import { codeKey } from '#utils/text'
import { comesFromBin } from '#backend/rules/bin'
import type { Ask, Rules } from '#backend/rules/index'
import { isAdmin } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { keepsSettled } from '#backend/rules/settled'
import { intoTrash, labRecord, worksInLab } from './laboratory'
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
/** The year goes on behind its highest number: one far ahead is a slip of the keys. */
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

/** Test sheets, labels and reports name the number: a sample keeps it, unless it becomes one of another year. */
function keepsNumber({ doc: was, next: is, may }: Ask<SvrSample>) {
  const isOther = !!was && !!is && was.batchPKN !== is.batchPKN && productionYear(was) === productionYear(is)
  const words = 'Nhờ người có quyền xóa mẫu đổi số P.KN ("Mã hóa lại số P.KN").'
  return insist(!isOther || may('laboratory.canDelete'), words)
}

/** Hidden samples keep theirs, too. */
function hasOwnNumber(ask: Ask<SvrSample>) {
  const { doc: was, next: is } = ask
  if (!is?.batchPKN || (was && lotKey(was) === lotKey(is)) || isBackup(ask)) return true
  const isTaken = samplesWith(ask, 'batchPKN', is.batchPKN).some((one) => lotKey(one) === lotKey(is))
  const way = comesFromBin(ask, SAMPLES) ? ': đổi số P.KN của mẫu mới rồi khôi phục lại' : ''
  return insist(!isTaken, `Số P.KN ${is.batchPKN} đã có trong năm ${productionYear(is)}${way}.`)
}

/** One that was hidden doesn't stand in the way: whoever hid it has decided. */
function isOnlyOfLot(ask: Ask<SvrSample>) {
  const { doc: was, next: is } = ask
  const isOld = !!was && !!is && was.grade === is.grade && isOfSameLot(is)(was)
  const comesBack = !!was?.deletedAt
  if (!is?.batchNM || is.deletedAt || isOld || (isBackup(ask) && !comesBack)) return true
  const other = samplesWith(ask, 'batchNM', is.batchNM).find(isOfSameLot(is))
  const now = other?.grade === is.grade ? '' : `, nay là hạng ${other?.grade}`
  const way = comesBack ? ': ẩn mẫu đó trước' : now && ': bỏ dòng này'
  return insist(!other, `Lô NM ${is.batchNM} hạng ${is.grade} đã có mẫu số P.KN ${other?.batchPKN}${now}${way}.`)
}

function hasItsTests({ doc: was, next: is, may }: Ask<SvrSample>) {
  const asked = getGradeIndicatorsAt(is?.grade, is?.sampleDate)
  const isTested = (one: SvrSample, flag: SvrFlag) => one[flag] && one[quantityOf(flag)] !== 0
  const left = INDICATOR_KEYS.find((flag) => asked?.[flag] && !isTested(is!, flag) && (!was || isTested(was, flag)))
  const words = `Hạng ${is?.grade} phải thử ${INDICATOR_LABELS[left!]}: nhờ người có quyền ban hành số mẫu bỏ chỉ tiêu này.`
  return insist(!left || may('laboratory.canEditSampleQty'), words)
}

function keepsSoldGrade(ask: Ask<SvrSample>) {
  const { doc: was, next: is } = ask
  const isRegraded = !!was?.batchNM && !!is && gradeKey(was.grade) !== gradeKey(is.grade)
  const sold = isRegraded && !isAdmin(ask) ? soldLot(ask, was) : undefined
  return insist(!sold, `Lô ${sold && lotCode(sold)} đã xuất với hạng ${was?.grade}: kết quả phải theo hạng đó.`)
}

const LOT = ['batchNM', 'factory', 'materialSource', 'materialSuffix'] as const
function keepsFailed(ask: Ask<SvrSample>) {
  const { doc: was, next: is } = ask
  const isGone = !is || !!is.deletedAt || LOT.some((name) => was?.[name] && was[name] !== is[name])
  const hides = !!was && !was.deletedAt && isGone && !mayCorrect(ask) && hasFailed(ask, was)
  const words = `Lô P.KN ${was?.batchPKN} có kết quả không đạt: nhờ người có quyền xóa hoặc phê duyệt ẩn mẫu, sửa số lô, nhà máy, nguồn.`
  return insist(!hides, words)
}

/** Why a sample is refused. */
const keepsSample = holdsAll<Ask<SvrSample>>({
  'whoever works in the laboratory writes it': worksInLab,
  'who may delete takes it out for good': ({ next, may }) => !!next || may('laboratory.canDelete'),
  'it keeps its number': keepsNumber,
  'a number is given once a year': hasOwnNumber,
  'a lot has one sample': isOnlyOfLot,
  'it is tested for all that its grade asks; whoever issues quantities leaves something out': hasItsTests,
  'what has left under its label keeps its grade': keepsSoldGrade,
  'a lot that has failed is neither hidden nor given another name by the way': keepsFailed,
  'its number is among the next ones of the year': isNext,
  'what reports and certificates say of its lot stays': (ask) => keepsSettled(ask, sampleSettled),
})

export const rules: Rules = {
  [SAMPLES]: intoTrash(SAMPLES, { holds: LAB_SAMPLE_FIELDS, read: labRecord.read, write: keepsSample }),
  [RECEIVE_LOG]: intoTrash(RECEIVE_LOG, { ...labRecord, holds: RECEIPT_OF_DAY_FIELDS }),
  // The server counts the samples itself; who works here tells which lots wait.
  [LAB_STATS]: { read: labRecord.read, write: (ask) => worksInLab(ask) && !!ask.next && ask.id !== 'summary' },
}
