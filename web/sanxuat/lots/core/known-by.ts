// By what the laboratory knows a lot: which samples are its own, which lot a sample was taken from, and which other lot it could
// be taken for.
import { sameFactory, gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { daysBetween, isDay, showDay } from '#utils/dates'
import {
  firstDay,
  isOfGrade,
  keepsNumber,
  lotCode,
  lotDay,
  lotGrade,
  lotYear,
  numberedOn,
  storeOf,
} from './finished-lots'
import { hasNumber, lotRange } from './lot-ranges'

/**
 * What the laboratory had in hand before a lot was packed was another one, whose number was mistyped or is given anew. `day`: of
 * the sample's preparation, by which its results are dated.
 */
export const isPackedAfter = (lot: Partial<FinishedLot>, day: string | undefined) => isDay(day) && day < firstDay(lot)

/** What names the lot of a sample. */
export type SampleName = Pick<
  SvrSample,
  'batchNM' | 'factory' | 'grade' | 'testedAs' | 'materialSource' | 'sampleDate' | 'prepDate'
>

/** By number, factory, grade, source and year the laboratory's results are a lot's. */
export const isSampleOf =
  (lot: FinishedLot) =>
  ({ batchNM, factory, grade, materialSource, sampleDate = '', prepDate }: SampleName) =>
    hasNumber(lot, batchNM) &&
    !isPackedAfter(lot, prepDate) &&
    sameFactory(factory, lot.factory) &&
    gradeKey(grade) === gradeKey(lotGrade(lot)) &&
    (materialSource || '') === (lot.materialSource || '') &&
    sampleDate.startsWith(String(lotYear(lot) ?? ''))

/**
 * Laboratory and factory may have given it another grade since, and older books name no source. Then it is the lot's only if no
 * other has it by its whole name.
 */
export const maybeSampleOf = (lot: FinishedLot) => (sample: SampleName) => {
  const { grade, materialSource } = sample
  const isUnsourced = !lot.materialSource || !materialSource
  return (
    isSampleOf({ ...lot, product: grade })(sample) || (isUnsourced && isSampleOf({ ...lot, materialSource })(sample))
  )
}

/**
 * The lot that a sample was taken from: buyers read its results there, certificates weigh it, and it takes no more bales. None
 * where nobody could tell which. `lots` and `samples`: at least all with its number.
 */
export function lotOfSample(
  sample: SampleName,
  lots: readonly FinishedLot[],
  samples: readonly SvrSample[],
): FinishedLot | undefined {
  const { grade, testedAs = [], sampleDate } = sample
  const known = lots.filter((lot) => !lot.deletedAt && !lot.latexStorage && !!lotYear(lot))
  const living = samples.filter((one) => !one.deletedAt)
  /** Another sample, taken when the lot had its former grade. */
  const isOfFormerGrade = (lot: FinishedLot) => (one: SvrSample) =>
    gradeKey(one.grade) !== gradeKey(grade) &&
    isOfGrade({ sampledAs: lot.sampledAs }, one.grade) &&
    isSampleOf({ ...lot, product: one.grade })(one)
  /** Bought lots may have one number twice a year, and after a change of grade two lots one name: days tell them apart. */
  const only = (some: FinishedLot[]) => {
    const ofDay = some.filter((lot) => numberedOn(lot) === sampleDate)
    const left = ofDay.length ? ofDay : some
    const named = left.filter((lot) => isSampleOf(lot)(sample))
    const alike = named.length ? named : left
    const waiting = alike.filter((lot) => !living.some(isOfFormerGrade(lot)))
    const [lot, another] = waiting.length ? waiting : alike
    return another ? undefined : lot
  }
  const isOfOneGrade = (lot: FinishedLot) => [grade, ...testedAs].some((one) => isOfGrade(lot, one))
  const own = known.filter((lot) => isOfOneGrade(lot) && isSampleOf({ ...lot, product: grade })(sample))
  if (own.length) return only(own)
  // A lot with a sample of its own is another one.
  return only(known.filter((lot) => maybeSampleOf(lot)(sample) && !living.some(isSampleOf(lot))))
}

/** The same for what must not get lost: where nobody could tell, each lot that has the sample's name. */
export function lotsOfSample(...[sample, lots, samples]: Parameters<typeof lotOfSample>): readonly FinishedLot[] {
  const lot = lotOfSample(sample, lots, samples)
  return lot ? [lot] : lots.filter((one) => !one.deletedAt && !one.latexStorage && isSampleOf(one)(sample))
}

/** The same latex may be sampled again for some months; then its number begins anew. In days. */
const SAMPLED_FOR = 183
export const isNear = (one: string, other: string) => Math.abs(daysBetween(one, other)) <= SAMPLED_FOR

/**
 * The storage tank of a sample that names it by its number alone. `numbered`: tanks with that number; `about`: the year in which
 * it was counted, and the day of its first latex.
 */
export function tankOfNumber<Tank>(
  numbered: readonly Tank[],
  sampleDate: string,
  about: (tank: Tank) => { year: number; first: string },
): Tank | undefined {
  // Numbers begin again each year, and latex of December is tested in January.
  const year = Number(sampleDate.slice(0, 4))
  const [own, older] = [year, year - 1].map((one) => numbered.find((tank) => about(tank).year === one))
  // This year's tank of that number may have begun since.
  const isOlder = !!own && !!older && about(own).first > sampleDate && isNear(about(older).first, sampleDate)
  return isOlder ? older : (own ?? older)
}

export function sharesNumbers(one: FinishedLot, other: FinishedLot) {
  const [a, b] = [lotRange(one), lotRange(other)]
  return a.first <= b.last && b.first <= a.last
}

type Named =
  | 'batchNM'
  | 'code'
  | 'lotCode'
  | 'materialSuffix'
  | 'materialSource'
  | 'factory'
  | 'product'
  | 'grade'
  | 'year'
type Told = 'productionDate' | 'packDate' | 'origin' | 'sampledAs' | 'sampled' | 'deletedAt' | 'latexStorage'
export type LotName = Partial<Pick<FinishedLot, 'id' | Named | Told>>

/** What one of them does not say may be the same. */
const agree = <Value>(one: Value, other: Value) => !one || !other || one === other
/**
 * Would people or the laboratory take one lot for the other, whose number it has? They know them by source, store, grade and
 * year. Bought lots have their makers' numbers, which may come again on another day.
 */
export function isTwin(one: LotName, lot: LotName) {
  const [bought, other] = [lot, one].map(({ origin }) => origin === 'external')
  const [source, own] = [lot, one].map(({ materialSource }) => materialSource || '')
  // A company without a list of sources tells bought lots from its own by their origin.
  const isOfSource = bought === other ? source === own || (!bought && agree(source, own)) : !!source && source === own
  return (
    one.id !== lot.id &&
    !one.latexStorage &&
    keepsNumber(one) &&
    isOfSource &&
    (!bought || !other || !!one.sampled || lotDay(one) === lotDay(lot)) &&
    agree(storeOf(one.factory), storeOf(lot.factory)) &&
    // One that got another grade after it was sampled is still known by the former.
    (!lotGrade(one) || !lotGrade(lot) || isOfGrade(one, lotGrade(lot)) || isOfGrade(lot, lotGrade(one))) &&
    agree(lotYear(one), lotYear(lot))
  )
}

/** Why `lot` cannot be entered beside that one, and what to do. */
export function twinText(one: LotName, lot: LotName) {
  const [name, number] = [lotCode(one), `Lô ${lotCode(lot)}`]
  if (one.deletedAt) return `${number} đã lấy mẫu đang ở Thùng rác: khôi phục lô đó, hoặc xóa hẳn rồi mới dùng lại số.`
  if (one.origin === 'external') {
    const known = `Đã nhập lô mua ngoài ${name} ngày ${showDay(lotDay(one))}, cùng hạng và nguồn`
    return lot.origin === 'external'
      ? `${known}: xem lại số lô. Hàng của nơi khác trùng số thì chọn nguồn khác.`
      : `${known}: dùng số lô khác.`
  }
  return lot.origin === 'external'
    ? `Nhà máy đã có lô ${name} cùng hạng và nguồn: chọn nguồn khác cho hàng mua.`
    : `Đã có lô ${name} năm ${lotYear(one) ?? lotYear(lot) ?? '?'}: dùng số khác.`
}
