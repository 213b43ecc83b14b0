// Reception points and teams that were deleted: what was weighed and found there goes on naming them by their code.
import { COL } from '#records/garden'
import { FORMER_POINTS, FORMER_UNITS, type FormerPoints, type FormerUnits } from '#records/units'
import { db, doc } from '#utils/db'
import { getDataSoon } from '#utils/lists/read-soon'

/** None where they could not be read: they only lack their names then. */
export async function readFormerPoints() {
  const { map = {} } =
    (await getDataSoon<FormerPoints>(doc(db, COL.config, FORMER_POINTS)).catch(() => undefined)) ?? {}
  return Object.entries(map).map(([idbophan, point]) => ({ ...point, id: idbophan, idbophan }))
}

export const readFormerUnits = () => getDataSoon<FormerUnits>(doc(db, COL.config, FORMER_UNITS)).catch(() => undefined)
