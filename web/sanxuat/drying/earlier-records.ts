// The sheets of a line from the days before: their last trolleys are still in the oven, or leave it on the day in view.
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { addDays } from '#utils/dates'

const DAYS_BACK = 5

/** Of the five days before, and of `others`. Fails when they cannot be read. */
export async function recordsBefore(
  factory: string,
  line: string,
  day: string,
  others: readonly string[] = [],
): Promise<LineRecord[]> {
  if (!factory || !line || !day) return []
  const days = [...Array.from({ length: DAYS_BACK }, (_, at) => addDays(day, -1 - at)), ...others]
  const found = answered(
    await getDocs(query(collection(db, LINE_RECORDS), where('factory', '==', factory), where('date', 'in', days))),
  )
  return found.docs
    .map((one) => ({ ...one.data(), id: one.id }) as LineRecord)
    .filter(({ deletedAt, productionLine }) => !deletedAt && productionLine === line)
}
