// Running numbers stand on paper and on bales: an older state of the data must not give them once more.
import type { Admin, Operation } from '#backend/documents/admin'
import { LOT_COUNTERS, type LotCounter } from '#records/finished-lots'
import { REPORT_NUMBERS } from '#records/quality-reports'
import { MINUTES_NUMBERS } from '#records/supervision-minutes'

const YEAR = 366 * 86_400_000
/** Collections whose documents count up, and the field that does. */
const counters = { [MINUTES_NUMBERS]: 'so', [REPORT_NUMBERS]: 'last' }

/** What the older documents must hold to go on behind the numbers of the newer ones. */
export function numbersGiven(older: Admin, newer: Admin): Operation[] {
  const operations: Operation[] = []
  for (const [collection, field] of Object.entries(counters))
    for (const { path, data } of newer.list(collection))
      if (Number(data[field]) > (Number(older.get(path)?.[field]) || 0))
        operations.push({ set: path, data: { [field]: data[field] }, merge: true })
  for (const { path, data } of newer.list<LotCounter>(LOT_COUNTERS)) {
    const { next: from = 1, held = [] } = older.get<LotCounter>(path) ?? {}
    if (data.next <= from) continue
    // The lots themselves are missing: their numbers are kept for whoever enters them again.
    const kept = { from, to: data.next - 1, until: Date.now() + YEAR }
    operations.push({ set: path, data: { ...data, held: [...held, kept] } })
  }
  return operations
}
