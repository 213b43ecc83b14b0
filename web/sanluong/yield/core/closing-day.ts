// Up to which day a computed table is complete.
import type { StoredDate } from '#records/values'
import { addDays, dayOf } from '#utils/dates'

/** The table's last day, but never the day of its computation: a run sees only a part of that. '' when nothing is known. */
export function closingDay(asOf: string | undefined, computedAt: StoredDate) {
  const before = addDays(dayOf(computedAt), -1)
  return before && (!asOf || before < asOf) ? before : (asOf ?? '')
}
