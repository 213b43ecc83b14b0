// A running number follows the largest one that was given: of the records, and of those that went lost when a copy of the
// data was put back.
//
//   const lost = lostRows<Complaint>(COMPLAINTS)   // when the module is loaded
//   nextNumber([...complaints.rows, ...lost])
import { LOST_NUMBERS, type LostNumbers } from '#records/lost-numbers'
import { db, doc, getDocFromServer } from '#utils/db'
import { settings } from '#utils/settings'

/** Filled as soon as the server has answered; hardly any company has such rows, and then nobody is asked. */
export function lostRows<Row>(name: string): Row[] {
  const rows: Row[] = []
  if (settings.lostNumbers.includes(name))
    getDocFromServer(doc(db, LOST_NUMBERS, name)).then(
      (found) => rows.push(...(((found.data() as LostNumbers | undefined)?.rows ?? []) as Row[])),
      (error: unknown) => console.warn('[lost numbers]', error),
    )
  return rows
}
