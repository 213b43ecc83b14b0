// Up to which day a computed table is complete.
import type { StoredDate } from '#records/values'
import type { YieldState } from '#records/yield-tables'
import { addDays, dayOf, today } from '#utils/dates'

/** The table's last day, but never the day of its computation: a run sees only a part of that. '' when nothing is known. */
export function closingDay(asOf: string | undefined, computedAt: StoredDate) {
  const before = addDays(dayOf(computedAt), -1)
  return before && (!asOf || before < asOf) ? before : (asOf ?? '')
}

/** The year that the tables hold: on 1 January still the old one. */
export const tableYear = ({ from, asOf }: Partial<YieldState>) => Number((from || asOf || today()).slice(0, 4))
