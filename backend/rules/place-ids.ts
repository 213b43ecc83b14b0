// Older records of people name their department and position where the ids belong: nobody would find them there.
import type { Data } from '#backend/contract'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import { type Personnel } from '#records/personnel'
import { fold } from '#utils/text'

/** The documents as they stand, or as a commit leaves them. */
export interface Reader {
  get: (path: string) => Data | null
  find: (collection: string, field: string, operator: '==' | '>', value: unknown) => Data[]
}

/** Older entries have their name in another field. */
const namedBy = { [DEPARTMENTS]: ['name', 'tenPhongBan', 'tenDonVi'], [POSITIONS]: ['name', 'tenChucVu'] }

/** Of what does not stand in the catalog, the id of the only entry so named; each factory has a "Ca 1". */
function idIn({ get, find }: Reader, catalog: keyof typeof namedBy, stored: string, factory?: string) {
  const name = fold(stored)
  if (!name || (!stored.includes('/') && get(`${catalog}/${stored}`))) return stored
  const all = namedBy[catalog].flatMap((field) =>
    find(catalog, field, '>', '').filter((one) => fold(one[field]) === name),
  )
  const own = all.filter((one) => !!factory && one.factory === factory)
  const ids = new Set((own.length ? own : all).map(({ id }) => String(id)))
  return ids.size === 1 ? [...ids][0]! : stored
}

/** What a record says of somebody's place, by ids: only what differs from the record. */
export function placeIds(reader: Reader, { department, position, positionId, factory, assignments }: Personnel) {
  const main = Array.isArray(assignments) ? assignments.find((one) => one?.isPrimary) : undefined
  const said = { department: department ?? main?.departmentId, position, positionId }
  const differing: Partial<typeof said> = {}
  const note = (field: keyof typeof said, catalog: keyof typeof namedBy, old: unknown) => {
    const id = typeof said[field] === 'string' && idIn(reader, catalog, said[field], factory)
    if (id && id !== old) differing[field] = id
  }
  note('department', DEPARTMENTS, department)
  note('position', POSITIONS, position)
  note('positionId', POSITIONS, positionId)
  return differing
}
