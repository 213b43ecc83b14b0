// Units, reception points, workers and accounts, read once per page; and the enrolments of a unit.
import { isManager, myRecord, seesAllUnits } from '#diemdanh/page'
import { COL } from '#records/garden'
import { PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { me } from '#utils/me'
import { Permissions } from '#utils/account/permissions'
import { pointLabel } from '#utils/map/reception-points'
import { allowedUnits as allowed, type Catalogue, catalogueOf, type Enrolled, upperCode } from './core/roster'

let loading: Promise<Catalogue> | undefined
/** Undefined until it is read. */
export let catalogue: Catalogue | undefined

/** A failed read is tried anew by the next call. */
export const loadCat = () =>
  (loading ??= Promise.all([
    CatalogCache.list(db, COL.doi),
    CatalogCache.list(db, COL.to),
    CatalogCache.list(db, COL.workers),
    CatalogCache.list(db, PERSONNEL),
  ]).then(
    ([units, points, workers, people]) => (catalogue = catalogueOf({ units, points, workers, people }, pointLabel)),
    (error) => {
      loading = undefined
      throw error
    },
  ))

export function allowedUnits() {
  if (!catalogue) return []
  const others = Permissions.placesOf('faces') ?? []
  const leads = isManager() && (!others.length || me.sees('faces.list')) // a clerk may stand in for one team's head
  return allowed(catalogue, myRecord() ?? {}, { all: seesAllUnits(), leads, others })
}

/** Of a worker, by the code. */
export function unitOfWorker(code: string) {
  const worker = catalogue?.byCode.get(upperCode(code))
  return worker && { doiId: worker.unit, toId: worker.point, maNV: worker.code }
}

const MAX_AGE_MS = 60_000
const read = new Map<string, { at: number; records: Enrolled[] }>()
export const forgetUnitFaces = () => read.clear()

/** With those that were taken back. From the server alone: some of them would pass for all. */
export async function unitFaces(unit: string, fresh = false) {
  const known = read.get(unit)
  if (!fresh && known && Date.now() - known.at < MAX_AGE_MS) return known.records
  const records = await callFunction<Enrolled[]>('unitFaces', { unit, numbers: true })
  read.set(unit, { at: Date.now(), records })
  return records
}
