// How a new visit to a lot, or minutes of one, is stored: from its form, or later, also from the portal.
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import { COL } from '#records/garden'
import { type LotVisit, GARDEN_VISITS } from '#records/lot-visits'
import type { Lot } from '#records/lots'
import { collection, db, getDocsFromServer, limit, query, where } from '#utils/db'
import { createOnce, entryOf } from '#utils/offline/outbox'

type Stored = (LotVisit & { id: string }) | FertiliserMinutes | WorkMinutes

/** The lot may have been measured anew while its minutes waited: nobody typed its area, and the server takes no other. */
async function withAreaOfNow<Visit extends object>(visit: Visit): Promise<Visit> {
  const { loCode, dtLo } = visit as Partial<WorkMinutes>
  if (!dtLo) return visit
  const lotWith = async (...filter: Parameters<typeof where>) =>
    (await getDocsFromServer(query(collection(db, COL.lo), where(...filter), limit(1)))).docs[0]
  // Its code may have been corrected, too.
  const lot = (await lotWith('idvc_danhmuc_lo', '==', loCode)) ?? (await lotWith('maCu', 'array-contains', loCode))
  const area = Number((lot?.data() as Lot | undefined)?.dienTich)
  return area ? { ...visit, dtLo: area } : visit
}

export const visitEntry = entryOf<Stored>('giamsatlo', async ({ id, ...visit }) =>
  createOnce(GARDEN_VISITS, id, await withAreaOfNow(visit)),
)

/** What the server has, and what of the same still waits here. */
export function joinWaiting<Row extends { id: string }>(rows: readonly Row[], waiting: readonly Row[]) {
  const known = new Set(rows.map(({ id }) => id))
  return [...rows, ...waiting.filter(({ id }) => !known.has(id))]
}
