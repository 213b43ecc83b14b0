// Older records of people name their department and position where the ids belong: nobody would find them there.
import type { Data } from '#backend/contract'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import { type Personnel, mainAssignment } from '#records/personnel'
import { unaccented } from '#utils/text'

/** The documents as they stand, or as a commit leaves them. */
export interface Reader {
  get: (path: string) => Data | null
  find: (collection: string, field: string, operator: '==' | '>', value: unknown) => Data[]
}

/** Older entries have their name in another field. */
const namedBy = { [DEPARTMENTS]: ['name', 'tenPhongBan', 'tenDonVi'], [POSITIONS]: ['name', 'tenChucVu'] }

/** Of what does not stand in the catalog, the id of the only entry so named; each factory has a "Ca 1". Undefined for none. */
function idIn({ get, find }: Reader, catalog: keyof typeof namedBy, said: unknown, factory?: string) {
  if (typeof said !== 'string' || !said) return undefined
  if (!said.includes('/') && get(`${catalog}/${said}`)) return said
  const name = unaccented(said)
  const all = namedBy[catalog].flatMap((field) =>
    find(catalog, field, '>', '').filter((one) => unaccented(one[field]) === name),
  )
  const own = all.filter((one) => !!factory && one.factory === factory)
  const ids = new Set((own.length ? own : all).map(({ id }) => String(id)))
  return ids.size === 1 ? [...ids][0] : undefined
}

/**
 * What a record says of somebody's place, by ids: only what differs from the record. Where a field is missing, the main
 * assignment tells; an empty one says that he has no place.
 */
export function placeIds(reader: Reader, { department, position, positionId, factory, assignments }: Personnel) {
  const held = (Array.isArray(assignments) ? assignments : []).filter((one) => !!one)
  const main = mainAssignment({ assignments: held })
  const find = (catalog: keyof typeof namedBy, ...said: unknown[]) =>
    said.reduce<string | undefined>((found, one) => found ?? idIn(reader, catalog, one, factory), undefined)
  const ids = {
    department: find(
      DEPARTMENTS,
      ...(department === undefined ? [main?.departmentId, main?.departmentName] : [department]),
    ),
    position: find(POSITIONS, ...(position === undefined ? [main?.positionId, main?.positionName] : [position])),
    positionId: find(POSITIONS, positionId),
  }
  const known = { department, position, positionId }
  return Object.fromEntries(
    Object.entries(ids).filter(([field, id]) => id && id !== known[field as keyof typeof known]),
  ) as Partial<typeof ids>
}
