// What has changed of a collection, as the server notes it: devices read these documents anew, not all.
import { changeLogPath, EVERYTHING } from '#records/catalogs'
import { collection, db, type Timestamp } from '#utils/db'
import { readWhole } from './whole-collection'

/** With more changes the whole is read again. */
export const MOST_CHANGES = 200
/** Changes may arrive in the log a little out of order, ms. */
const LOOK_BACK = 10_000

/** Ids of what has changed between two stamps; nothing when the log does not tell. */
export async function changedBetween(name: string, from: string, to: string) {
  const since = new Date(Math.max(0, (Date.parse(from) || 0) - LOOK_BACK))
  const log = await readWhole(collection(db, changeLogPath(name)), [['at', '>', since]], {
    orderBy: [{ field: { fieldPath: 'at' } }],
    limit: MOST_CHANGES + 1,
  })
  const last = log.at(-1)?.data.at as Timestamp | undefined
  if (log.length > MOST_CHANGES || !last || !(last.toMillis() >= Date.parse(to))) return
  const ids = new Set(log.map(({ data }) => String(data.id)))
  return ids.has(EVERYTHING) ? undefined : [...ids]
}
