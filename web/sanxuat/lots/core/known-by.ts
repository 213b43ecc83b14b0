// By what the laboratory knows a lot: which samples are its own, and which other lot it could be taken for.
import { sameFactory, gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { isDay, showDay } from '#utils/dates'
import { firstDay, isOfGrade, lotCode, lotDay, lotGrade, lotYear } from './finished-lots'
import { hasNumber, lotRange } from './lot-ranges'

/**
 * What the laboratory had in hand before a lot was packed was another one, whose number was mistyped or is given anew. `day`: of
 * the sample's preparation, by which its results are dated.
 */
export const isPackedAfter = (lot: Partial<FinishedLot>, day: string | undefined) => isDay(day) && day < firstDay(lot)

/** By number, factory, grade, source and year the laboratory's results are a lot's. */
export const isSampleOf =
  (lot: FinishedLot) =>
  ({ batchNM, factory, grade, materialSource, sampleDate = '', prepDate }: SvrSample) =>
    hasNumber(lot, batchNM) &&
    !isPackedAfter(lot, prepDate) &&
    sameFactory(factory, lot.factory) &&
    gradeKey(grade) === gradeKey(lotGrade(lot)) &&
    (materialSource || '') === (lot.materialSource || '') &&
    sampleDate.startsWith(String(lotYear(lot) ?? ''))

export function sharesNumbers(one: FinishedLot, other: FinishedLot) {
  const [a, b] = [lotRange(one), lotRange(other)]
  return a.first <= b.last && b.first <= a.last
}

/**
 * Bought lots have their makers' numbers: by one of them the laboratory would take a lot for one of the factory's, or for
 * another that came on the same day or is sampled already. `one` has a number of `lot`.
 */
export function isTakenFor(one: FinishedLot, lot: FinishedLot) {
  const isBought = lot.origin === 'external'
  return (
    !one.deletedAt &&
    !one.latexStorage &&
    ((one.origin === 'external') !== isBought || (isBought && (!!one.sampled || lotDay(one) === lotDay(lot)))) &&
    sameFactory(one.factory, lot.factory ?? '') &&
    // One that got another grade after it was sampled is still known by the former.
    (isOfGrade(one, lotGrade(lot)) ||
      isOfGrade(lot, lotGrade(one)) ||
      gradeKey(lotGrade(one)) === gradeKey(lotGrade(lot))) &&
    (one.materialSource || '') === (lot.materialSource || '') &&
    lotYear(one) === lotYear(lot)
  )
}

/** Why `lot` cannot be entered beside that one, and what to do. */
export function takenText(one: FinishedLot, lot: FinishedLot) {
  const isBought = lot.origin === 'external'
  if (one.origin !== 'external')
    return `Nhà máy đã có lô ${lotCode(one)} cùng hạng và nguồn: chọn nguồn khác cho hàng mua.`
  const name = `Đã nhập lô mua ngoài ${lotCode(one)} ngày ${showDay(lotDay(one))}, cùng hạng và nguồn`
  return isBought
    ? `${name}: xem lại số lô. Hàng của nơi khác trùng số thì chọn nguồn khác.`
    : `${name}: dùng số lô khác.`
}
