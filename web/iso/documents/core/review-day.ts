// When a document is looked through again.
import type { IsoDocument } from '#records/iso-documents'
import { addMonths, dayOf, daysBetween, today, type StoredDate } from '#utils/dates'

/** '' for a document without a cycle or an issue date. */
export function calcNextReview(effective: StoredDate, cycle: unknown): string {
  const months = Number.parseInt(String(cycle), 10)
  return months > 0 ? addMonths(dayOf(effective), months) : ''
}

/** Negative when the day has passed; undefined for a document that is not looked through again. */
export function reviewDaysLeft(doc: Pick<IsoDocument, 'effectiveDate' | 'reviewCycleMonths'>, day = today()) {
  const next = calcNextReview(doc.effectiveDate, doc.reviewCycleMonths)
  return next ? daysBetween(day, next) : undefined
}
