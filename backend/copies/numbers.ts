// Running numbers stand on paper and on bales: an older state of the data must not give them once more. Most are the
// largest of the records that are there, and one: so what is lost stays known by its numbers, whatever field they stand in.
import { DatabaseSync } from '@photostructure/sqlite'
import type { Admin, Operation } from '#backend/documents/admin'
import { fromFields } from '#backend/documents/plain'
import { decodeFields } from '#backend/documents/values'
import { LOST_NUMBERS, type LostNumbers, type LostRow } from '#records/lost-numbers'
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

/** Of each collection, the newest; the database takes no larger documents. */
const MOST_ROWS = 2000
const MAX_LENGTH = 500_000
const LONGEST_NUMBER = 40

/** A series may be called by a plain word: lots are numbered by their source, "cty". */
const CODE = /\d|^[\w-]+$/
/** Numbers, codes and days: by them a page reckons the next number. */
function rowOf(id: string, text: string): LostRow {
  const data = fromFields(decodeFields(JSON.parse(text) as Record<string, unknown>))
  const own = Object.entries(data).filter(
    ([, value]) =>
      typeof value === 'number' || (typeof value === 'string' && value.length <= LONGEST_NUMBER && CODE.test(value)),
  )
  return { ...(Object.fromEntries(own) as Record<string, string | number>), id }
}

/** What the newer file knows and the older one does not, or otherwise, by collection. */
export function lostRows(older: string, newer: string): Map<string, LostRow[]> {
  const db = new DatabaseSync(newer, { readOnly: true })
  const lost = new Map<string, LostRow[]>()
  try {
    db.prepare('attach ? as older').run(older)
    const rows = db.prepare(`
      select colls.path, docs.name, docs.data from docs join colls on colls.id=docs.coll
      where docs.ut > (select coalesce(max(ut), 0) from older.docs) and colls.path not like '%/%' and colls.path<>?
        and not exists (select 1 from older.docs o join older.colls c on c.id=o.coll
          where c.path=colls.path and o.name=docs.name and o.data=docs.data)
      order by docs.ut desc`)
    for (const { path, name, data } of rows.iterate(LOST_NUMBERS) as Iterable<Record<string, string>>) {
      const all = lost.get(path!) ?? []
      if (all.length < MOST_ROWS) all.push(rowOf(name!, data!))
      lost.set(path!, all)
    }
  } finally {
    db.close()
  }
  return lost
}

/** Together with what went lost before, in the newer documents. */
export function keepLost(newer: Admin | null, lost: Map<string, LostRow[]>): Operation[] {
  for (const { id, data } of newer?.list<LostNumbers>(LOST_NUMBERS) ?? [])
    lost.set(id, [...(lost.get(id) ?? []), ...data.rows])
  return [...lost].map(([name, all]): Operation => {
    let length = 0
    const rows = all.slice(0, MOST_ROWS).filter((row) => (length += JSON.stringify(row).length) < MAX_LENGTH)
    return { set: `${LOST_NUMBERS}/${name}`, data: { rows } satisfies LostNumbers }
  })
}
