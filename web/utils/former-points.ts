// Reception points that were deleted: what was weighed there goes on naming them by their code.
import { COL } from '#records/garden'
import { FORMER_POINTS, type FormerPoints } from '#records/units'
import { db, doc } from './db'
import { getDataSoon } from './read-soon'

/** None where they could not be read: they only lack their names then. */
export async function readFormerPoints() {
  const { map = {} } =
    (await getDataSoon<FormerPoints>(doc(db, COL.config, FORMER_POINTS)).catch(() => undefined)) ?? {}
  return Object.entries(map).map(([idbophan, point]) => ({ ...point, id: idbophan, idbophan }))
}
