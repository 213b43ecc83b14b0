// The factory corrects grade or day of a lot that the laboratory has sampled: both say the same afterwards. The samples follow, as
// long as nobody reads their results under the former name; else the lot stays as it was reported.
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { sampleSettled } from '#chatluong/samples/core/settled'
import {
  getGradeIndicatorsAt,
  hasFixedMooney,
  isInternalGrade,
  SAMPLE_GRADE_OPTIONS,
} from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, indicatorOf, quantityOf } from '#chatluong/terms/core/indicators'
import { lotCode, lotGrade, numberedOn } from '#sanxuat/lots/core/finished-lots'
import { showDay } from '#utils/dates'
import type { Ask } from '#backend/rules/index'
import { requiredOf } from './lot-verdicts'
import type { Reader } from '#backend/rules/reader'
import { insist } from '#backend/rules/refusal'
import { samplesOf } from './sampled-lots'

/** As the laboratory writes it; undefined where it tests nothing under that name. */
const labGrade = (lot: FinishedLot) => SAMPLE_GRADE_OPTIONS.find((one) => gradeKey(one) === gradeKey(lotGrade(lot)))

/** What a sample becomes under the grade that its lot gets: its grade decides what it is tested for. */
export function regradedAs(from: Reader, sample: SvrSample, lot: FinishedLot): Partial<SvrSample> | undefined {
  const [grade, { sampleDate }] = [labGrade(lot), sample]
  if (!grade) return undefined
  const set = getGradeIndicatorsAt(grade, sampleDate)
  const required = requiredOf(from)
  const isOwn = [grade, sample.grade].some((one) => isInternalGrade(one))
  const hasOwnMooney = [grade, sample.grade].some((one) => hasFixedMooney(one, sampleDate))
  const asks = INDICATOR_KEYS.map((flag) => {
    const quantity = quantityOf(flag)
    const isAsked = set ? set[flag] : !!sample[flag]
    // So many were cut of the lot already.
    const agreed = (!isOwn && !(flag === 'chkML' && hasOwnMooney) && sample[flag] && sample[quantity]) || undefined
    const next = { ...sample, grade, [quantity]: agreed }
    return { [flag]: isAsked, [quantity]: isAsked ? required(next, indicatorOf(flag), grade) : 0 }
  })
  return Object.assign({ grade }, ...asks) as Partial<SvrSample>
}

/** The samples that go along with the lot's new grade. What the laboratory itself has graded otherwise stays so. */
export const regradedWith = (from: Pick<Ask, 'id' | 'get' | 'earlier'>, was: FinishedLot): SvrSample[] =>
  samplesOf(from, was).filter(
    (sample) => gradeKey(sample.grade) === gradeKey(lotGrade(was)) && !sampleSettled(sample, from.earlier),
  )

/** Whoever corrects it, administrators too: the laboratory takes the lot out of its report first. */
export function saysAsLaboratory(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (FinishedLot | null)[]
  if (!was?.batchNM || !is || was.deletedAt || is.deletedAt || was.latexStorage) return true
  const isRegraded = gradeKey(lotGrade(was)) !== gradeKey(lotGrade(is))
  const isMoved = numberedOn(was) !== numberedOn(is)
  if (!isRegraded && !isMoved) return true
  const name = `Lô ${lotCode(was)}`
  for (const sample of samplesOf(ask, was)) {
    const { grade, sampleDate } = sample
    const settled = sampleSettled(sample, ask.earlier)
    const isOther = isRegraded && gradeKey(grade) !== gradeKey(lotGrade(is))
    const way = `${settled?.by}. Sai thì nhờ Phòng QLCL sửa ở đó trước.`
    insist(!settled || !isOther, `${name} giữ hạng ${grade}: ${way}`)
    const keepsDay = !isMoved || sampleDate === numberedOn(is) || !settled?.fields.includes('sampleDate')
    insist(keepsDay, `${name} giữ ngày ${showDay(sampleDate)}: ${way}`)
  }
  return true
}
