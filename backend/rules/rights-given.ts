// Nobody brings about a right that he may not give. The judge compares what people may do before and after a commit,
// wherever it touches what rights follow from; server functions that write past the judge ask the same.
import type { Data } from '#backend/contract'
import { DEPARTMENTS, POSITIONS, TEAMS } from '#records/departments'
import { FACTORY_RIGHTS } from '#records/factory-rights'
import { FUEL_CATALOGS } from '#records/fuel'
import { COL } from '#records/garden'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { EMPLOYEE_POSITIONS, isEmployed, type Personnel, PERSONNEL, positionOf } from '#records/personnel'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { USER_ROLES } from '#records/rights'
import { FACTORY_MANAGERS, FACTORY_SETTINGS } from '#records/shift-schedules'
import { ALL, hasRight, rightKind, type Rights } from '#utils/account/rights'
import type { Reader } from './place-ids'
import { isId, rightsAtWork } from './rights-of'
import { folderOf } from './commit-view'

/** Heads make their people leaders of shifts and groups, and put teams in their charge: by which right of theirs? */
function givenByHeads(right: string): string[] {
  const [, place] = /^attendance\.(?:lead|decide|review):(.+)/.exec(right) ?? []
  if (place) return [`people.keep:${place}`]
  if (/^garden\.(doi|to):/.test(right)) return ['garden.grantTeams']
  if (right.startsWith('faces:')) return ['garden.edit', `files.keep:${right.slice(6)}`]
  return right.startsWith('laboratory.') ? ['laboratory.canManageHR'] : []
}
/** Who keeps people and the organisation appoints the heads of departments and teams, and gives what comes with a position. */
function givenByKeepers(right: string): string[] {
  const [, department, team] = /^people\.keep:([^/]+)(\/)?/.exec(right) ?? []
  if (department) return [team ? `people.organise:${department}` : 'people.keep']
  const { with: way } = rightKind(right)
  return way ? ['people.place', 'people.organise:*', ...(way === 'place' ? ['factory'] : [])] : []
}
/** Never a director's rank, a list of names, or `*`: those are the administrators' to give. */
export const mayGive = (held: Rights, right: string) =>
  [right, ...givenByHeads(right), ...givenByKeepers(right)].some((one) => hasRight(held, one))

/** What sets somebody above his colleagues, and the other one does not hold himself. */
export const rightsAbove = (rights: Rights, other: Rights) =>
  [...rights].filter((right) => !right.startsWith('!') && rightKind(right).leads && !hasRight(other, right))

/**
 * How far a right sets somebody above others: as heads may set their people (1), as who keeps people sets heads and deputies (2),
 * by what its holders alone pass on (3), or as an administrator (4).
 */
export const stepOf = (right: string) =>
  right === ALL ? 4 : givenByHeads(right).length ? 1 : givenByKeepers(right).length ? 2 : 3
/** By the highest of somebody's rights; an ordinary colleague: 0. */
export const standingOf = (rights: Rights) => Math.max(0, ...rightsAbove(rights, new Set()).map(stepOf))

/** The first right that somebody gets and the writer may not give; none: ''. */
function firstGained(old: Rights, next: Rights, may: (right: string) => boolean) {
  for (const right of next) if (!right.startsWith('!') && !hasRight(old, right) && !may(right)) return right
  for (const right of old)
    if (right.startsWith('!') && !next.has(right) && hasRight(next, right.slice(1)) && !may(right.slice(1)))
      return right
  return ''
}
/** Who lowers somebody brings him within his own reach. */
const firstLowered = (old: Rights, next: Rights, may: (right: string) => boolean) =>
  [...old].find((right) => right.startsWith('rank.') && !next.has(right) && !may(right))

const DIRECTORS = new Set(['rank.1', 'rank.2'])
/** Only administrators end a director's employment or give him another place. */
const placeOf = (person: Personnel | null) =>
  person && isEmployed(person) ? [person.department ?? '', positionOf(person)] : null
const movesDirector = (old: Rights, records: (Data | null)[], may: (right: string) => boolean) =>
  !isSameValue(placeOf(records[0]!), placeOf(records[1]!)) &&
  [...old].find((right) => DIRECTORS.has(right) && !may(right))

/** Fields of a person from which rights follow: the others change every day. */
export const rightsFields =
  'role isAdmin status disabled department position positionId factory assignments team username email appRolesCache roles isoRoles employeeCode code'.split(
    ' ',
  )
export const isSameValue = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

/** Sees also those without a name. */
export interface WholeReader extends Reader {
  all: (collection: string) => Data[]
}

const idOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** The documents as these writes leave them; null: deleted. */
function readerAfter(before: WholeReader, written: ReadonlyMap<string, Data | null>): WholeReader {
  const places = new Map<string, Data[]>()
  for (const [path, data] of written) {
    const here = places.get(folderOf(path)) ?? []
    if (data) here.push({ ...data, id: idOf(path) })
    places.set(folderOf(path), here)
  }
  return {
    get: (path) => (written.has(path) ? written.get(path)! : before.get(path)),
    all: (collection) => [
      ...before.all(collection).filter(({ id }) => !written.has(`${collection}/${String(id)}`)),
      ...(places.get(collection) ?? []),
    ],
    find(collection, field, operator, value) {
      const found = before.find(collection, field, operator, value)
      const here = places.get(collection)
      if (!here) return found
      const fits = (one: unknown) =>
        operator === '==' ? one === value : typeof one === 'string' && one > String(value)
      return [
        ...found.filter(({ id }) => !written.has(`${collection}/${String(id)}`)),
        ...here.filter((data) => fits(data[field])),
      ]
    },
  }
}

/** Of these documents rights of several people follow: a whole collection, or one of it among settings of all kinds. */
const sources: readonly string[] = [
  POSITIONS,
  DEPARTMENTS,
  TEAMS,
  EMPLOYEE_POSITIONS,
  COL.doi,
  LAB_ASSIGNMENTS,
  FACTORY_RIGHTS,
  `${FACTORY_SETTINGS}/${FACTORY_MANAGERS}`,
  `${COL.config}/doi_managers`,
  `${COL.config}/to_managers`,
  `${COL.rights}/hr_access`,
  `${COL.rights}/quyen_quyhoach`,
  `${COL.rights}/quyen_giamsat`,
  `${FUEL_CATALOGS}/vi`,
  APPROVAL_SETTINGS,
  'itamConfig/main',
  'positionRoles',
  'roleDefinitions',
  'hoiAICauHinh',
]
/** What changes here may set somebody above his colleagues. */
export const givingPlaces = new Set([PERSONNEL, COL.workers, ...sources.map((path) => path.split('/')[0]!)])

/** Whatever changes here may change anybody's rights. Rules look up who holds them as it was before a commit. */
export const rightsCollections = new Set<string>([
  ...[...givingPlaces].filter((name) => name !== COL.workers),
  USER_ROLES,
  'appPermissions',
])

function reachedBy({ get, find, all }: WholeReader, path: string, before: Data | null, after: Data | null): unknown[] {
  const folder = folderOf(path)
  if (folder === PERSONNEL) {
    if (rightsFields.every((field) => isSameValue(before?.[field], after?.[field]))) return []
    // The head of a team keeps whoever joins it.
    return [
      idOf(path),
      get(`${TEAMS}/${String(before?.team)}`)?.managerId,
      get(`${TEAMS}/${String(after?.team)}`)?.managerId,
    ]
  }
  // An account has the faces of the unit in which its number works.
  if (folder === COL.workers)
    return before?.idphongban === after?.idphongban
      ? []
      : ['employeeCode', 'code'].flatMap((field) => find(PERSONNEL, field, '==', idOf(path)).map(({ id }) => id))
  if (!sources.includes(folder) && !sources.includes(path)) return []
  return all(PERSONNEL).map(({ id }) => id)
}

/** Whose rights a write may change, by their accounts. */
export const accountsReached = (...write: Parameters<typeof reachedBy>) =>
  [...new Set(reachedBy(...write))].filter(isId)

/**
 * What these writes do to people's rights, for a writer who held `mine` and is no administrator: the first right that they bring
 * about and that he may not give (none: ''), who leads less than before, and which ordinary colleagues lead from now on.
 */
export function rightsMoved(
  before: WholeReader,
  written: ReadonlyMap<string, Data | null>,
  writer: string,
  mine: Rights,
): { gained: string; lowered: string[]; raised: string[] } {
  const after = readerAfter(before, written)
  const people = new Set([...written].flatMap(([path, data]) => accountsReached(after, path, before.get(path), data)))
  const may = (right: string) => mayGive(mine, right)
  const lowered: string[] = []
  const raised: string[] = []
  for (const uid of people) {
    const [old, next] = [rightsAtWork(before, uid), rightsAtWork(after, uid)]
    const records = [before, after].map((reader) => reader.get(`${PERSONNEL}/${uid}`))
    const right =
      // To himself nobody gives what he may give to others.
      firstGained(old, next, uid === writer ? (one) => hasRight(mine, one) : may) ||
      firstLowered(old, next, may) ||
      movesDirector(old, records, may)
    if (right) return { gained: `${right} of ${uid}`, lowered: [], raised: [] }
    if (rightsAbove(old, next).length) lowered.push(uid)
    if (standingOf(next) && !standingOf(old)) raised.push(uid)
  }
  return { gained: '', lowered, raised }
}
