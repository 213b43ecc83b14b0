// Nobody brings about a right that he may not give. The judge compares what people may do before and after a commit,
// wherever it touches what rights follow from; server functions that write past the judge ask the same.
import type { Data } from '#backend/contract'
import { type Department, DEPARTMENTS, POSITIONS, TEAMS } from '#records/departments'
import { FACTORY_RIGHTS, type FactoryRightsDocument } from '#records/factory-rights'
import { FUEL_CATALOGS } from '#records/fuel'
import { COL, type ManagerMap } from '#records/garden'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { EMPLOYEE_POSITIONS, type EmployeePosition, isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { USER_ROLES } from '#records/rights'
import { FACTORY_MANAGERS, FACTORY_SETTINGS } from '#records/shift-schedules'
import type { Unit } from '#records/units'
import type { Worker } from '#records/workers'
import { ALL, holds, kindOf, type Rights } from '#utils/account/rights'
import { positionOf } from './people'
import { calledSo, placeNames, type Reader } from './place-ids'
import { isNamed, ofDepartment, ofPosition, rightsOf, unitsOf } from './rights-of'
import { folderOf } from './commit-view'

/** Never a director's rank, a list of names, or `*`: those are the administrators' to give. */
export function mayGive(held: Rights, right: string) {
  if (holds(held, right)) return true
  // Heads make their people leaders of shifts and groups, and put teams in their charge.
  const [, place] = /^attendance\.(?:lead|decide|review):(.+)/.exec(right) ?? []
  if (place && holds(held, `people.keep:${place}`)) return true
  if (/^garden\.(doi|to):/.test(right) && holds(held, 'garden.grantTeams')) return true
  if (right.startsWith('faces:') && (holds(held, 'garden.edit') || holds(held, `files.keep:${right.slice(6)}`)))
    return true
  if (right.startsWith('laboratory.') && held.has('laboratory.canManageHR')) return true
  // Who keeps the organisation appoints the heads of its teams.
  const [, team] = /^people\.keep:(.+)\//.exec(right) ?? []
  if (team && holds(held, `people.organise:${team}`)) return true
  const { with: way } = kindOf(right)
  const places = held.has('people.place') || holds(held, 'people.organise:*')
  return places ? !!way : way === 'place' && held.has('factory')
}

/** What sets somebody above his colleagues, and the other one does not hold himself. */
export const above = (rights: Rights, other: Rights) =>
  [...rights].filter((right) => !right.startsWith('!') && kindOf(right).leads && !holds(other, right))

/** The first right that somebody gets and the writer may not give; none: ''. */
function firstGained(old: Rights, next: Rights, may: (right: string) => boolean) {
  for (const right of next) if (!right.startsWith('!') && !holds(old, right) && !may(right)) return right
  for (const right of old)
    if (right.startsWith('!') && !next.has(right) && holds(next, right.slice(1)) && !may(right.slice(1))) return right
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
  !same(placeOf(records[0]!), placeOf(records[1]!)) && [...old].find((right) => DIRECTORS.has(right) && !may(right))

/** Fields of a person from which rights follow: the others change every day. */
export const decisive =
  'role isAdmin status disabled department position positionId factory assignments team username email appRolesCache roles isoRoles employeeCode code'.split(
    ' ',
  )
export const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

interface Touched {
  id: string
  before: Data | null
  after: Data | null
}

const idOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** The documents as these writes leave them; null: deleted. */
export function readerAfter(before: Reader, written: ReadonlyMap<string, Data | null>): Reader {
  const places = new Map<string, Data[]>()
  for (const [path, data] of written) {
    const here = places.get(folderOf(path)) ?? []
    if (data) here.push({ ...data, id: idOf(path) })
    places.set(folderOf(path), here)
  }
  return {
    get: (path) => (written.has(path) ? written.get(path)! : before.get(path)),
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

/** Whom a write touches, by their accounts; or what it gives to whoever has a place: they need not be looked up. */
interface Reach {
  people?: unknown[]
  places?: [old: readonly string[], next: readonly string[]]
}
type Way = (write: Touched, before: Reader, after: Reader) => Reach

const keysThatDiffer = (old: object = {}, next: object = {}) =>
  Object.keys({ ...old, ...next }).filter((key) => !same(old[key as never], next[key as never]))
/** Who is meant by an account, an address or a user name. */
const named = ({ find }: Reader, name: unknown) =>
  typeof name === 'string' && name
    ? [
        name,
        ...['email', 'username']
          .flatMap((field) => find(PERSONNEL, field, '>', ''))
          .flatMap((one) => (isNamed(name, String(one.id), one) ? String(one.id) : [])),
      ]
    : []

/** Among settings of all kinds these documents hold lists of accounts, or what each account was given. */
const lists: Record<string, readonly string[]> = {
  [COL.rights]: ['hr_access', 'quyen_quyhoach', 'quyen_giamsat'],
  [FACTORY_SETTINGS]: [FACTORY_MANAGERS],
  [FUEL_CATALOGS]: ['vi'],
  appConfig: [APPROVAL_SETTINGS.split('/')[1]!],
  itamConfig: ['main'],
}
const accountsIn = (value: unknown): unknown[] =>
  Array.isArray(value)
    ? value
    : value && typeof value === 'object'
      ? Object.entries(value).flatMap(([name, one]) => [name, ...accountsIn(one)])
      : []
/** Names of other things among them are nobody's. */
const byLists =
  (documents: readonly string[]): Way =>
  ({ id, before, after }) => {
    if (!documents.includes(id)) return {}
    const fields = keysThatDiffer(before ?? {}, after ?? {})
    return { people: [...new Set(fields.flatMap((name) => [before?.[name], after?.[name]].flatMap(accountsIn)))] }
  }

/** Older records name a place where its id belongs: under another name it is that of other people. */
function renamed(catalog: typeof POSITIONS | typeof DEPARTMENTS, { id, before, after }: Touched, reader: Reader) {
  const [old, next] = [before, after].map((entry) => [...placeNames(catalog, entry), entry?.factory])
  if (before && after) return same(old, next) ? [] : calledSo(reader, [...old!, ...next!])
  return calledSo(reader, [...old!, ...next!, id])
}

/**
 * Collections in which others than administrators bring about rights, or lists name who has some. A field that keeps a
 * list of names of its own adds its line.
 */
const ways: Record<string, Way> = {
  ...Object.fromEntries(Object.entries(lists).map(([collection, documents]) => [collection, byLists(documents)])),
  [PERSONNEL]: ({ id, before: old, after: next }, before, after) => {
    if (!decisive.some((field) => !same(old?.[field], next?.[field]))) return {}
    if (same(old?.team, next?.team) && same(old?.department, next?.department)) return { people: [id] }
    // The head of a team keeps whoever joins it.
    const heads = [before.get(`${TEAMS}/${String(old?.team)}`), after.get(`${TEAMS}/${String(next?.team)}`)]
    return { people: [id, ...heads.map((team) => team?.managerId)] }
  },
  [POSITIONS]: (write, before, after) => ({
    people: renamed(POSITIONS, write, before),
    places: [ofPosition(before, write.id), ofPosition(after, write.id)],
  }),
  [DEPARTMENTS]: (write, before, after) => ({
    people: renamed(DEPARTMENTS, write, before),
    places: [ofDepartment(before, write.id), ofDepartment(after, write.id)],
  }),
  /** A unit that gets the name of a department opens its faces there. */
  [COL.doi]: ({ id, before: old, after: next }, before, after) => {
    if (!next || ['ten_doi', 'tenCu', 'tenPhong'].every((name) => same(old?.[name], next[name]))) return {}
    const departments = after.find(DEPARTMENTS, 'name', '>', '') as Department[]
    const isOf = (reader: Reader, name?: string) => unitsOf(reader, name).some((unit) => unit.id === id)
    const isNew = departments.some(({ name }) => isOf(after, name) && !isOf(before, name))
    return isNew ? { places: [[], [`faces:${(next as Partial<Unit>).idphongban || id}`]] } : {}
  },
  [TEAMS]: ({ before: old, after: next }) => ({ people: [old?.managerId, next?.managerId] }),
  [EMPLOYEE_POSITIONS]: ({ before: old, after: next }) => ({
    people: ([old, next] as (EmployeePosition | null)[]).flatMap((one) => [one?.userId, one?.personnelId]),
  }),
  [COL.config]: ({ before: old, after: next }) => ({
    people: keysThatDiffer((old as ManagerMap | null)?.map, (next as ManagerMap | null)?.map),
  }),
  /** An account has the faces of the unit in which its number works. */
  [COL.workers]: ({ id, before: old, after: next }, before) => {
    const [was, is] = [old, next].map((worker) => (worker as Worker | null)?.idphongban)
    if (!is || was === is) return {}
    return {
      people: ['employeeCode', 'code'].flatMap((field) => before.find(PERSONNEL, field, '==', id).map((one) => one.id)),
    }
  },
  [LAB_ASSIGNMENTS]: ({ before: old, after: next }, before) => ({
    people: [...named(before, old?.userId), ...named(before, next?.userId)],
  }),
  [FACTORY_RIGHTS]: ({ before: old, after: next }, before) => {
    const [was, is] = [old, next] as (FactoryRightsDocument | null)[]
    const admins = [was, is].map((one) => (Array.isArray(one?.superAdmins) ? one.superAdmins : []))
    const added = admins[1]!.filter((name) => !admins[0]!.includes(name))
    return { people: [...keysThatDiffer(was?.users, is?.users), ...added.flatMap((name) => named(before, name))] }
  },
}
/** Collections in which other people's rights are brought about, and whom a write there touches. */
export const givingPlaces = Object.keys(ways)
export function touched(now: Reader, path: string, before: Data | null, after: Data | null): unknown[] {
  const old = readerAfter(now, new Map([[path, before]]))
  return ways[folderOf(path)]!({ id: idOf(path), before, after }, old, now).people ?? []
}
/** Does what somebody may do follow from this collection, so that others than administrators can change it? */
export const isSource = (collection: string) => collection in ways

/** Whatever changes here may change anybody's rights. Rules look up who holds them as it was before a commit. */
export const follows = new Set<string>([
  ...Object.keys(ways).filter((name) => name !== COL.workers),
  USER_ROLES,
  'appPermissions',
  'positionRoles',
  'roleDefinitions',
  'hoiAICauHinh',
])

/** The first right that these writes bring about and that the writer may not give; none: ''. `mine`: what he held before. */
export function gained(
  before: Reader,
  written: ReadonlyMap<string, Data | null>,
  writer: string,
  mine: () => Rights,
): string {
  const writes = [...written].filter(([path]) => folderOf(path) in ways)
  if (!writes.length || mine().has(ALL)) return ''
  const after = readerAfter(before, written)
  const may = (right: string) => mayGive(mine(), right)
  const people = new Set<unknown>()
  for (const [path, data] of writes) {
    const write = { id: idOf(path), before: before.get(path), after: data }
    const { people: some = [], places } = ways[folderOf(path)]!(write, before, after)
    some.forEach((uid) => people.add(uid))
    if (places) {
      const [old, next] = [new Set(places[0]), new Set(places[1])]
      const right = firstGained(old, next, may) || (write.before && firstLowered(old, next, may))
      if (right) return right
      people.add(writer) // by his own position, department or unit he may gain himself
    }
  }
  for (const uid of people) {
    if (typeof uid !== 'string' || !uid || uid.includes('/')) continue
    const [old, next] = [rightsOf(before, uid, undefined, true), rightsOf(after, uid, undefined, true)]
    const records = [before, after].map((reader) => reader.get(`${PERSONNEL}/${uid}`))
    const right =
      // To himself nobody gives what he may give to others.
      firstGained(old, next, uid === writer ? (one) => holds(mine(), one) : may) ||
      firstLowered(old, next, may) ||
      movesDirector(old, records, may)
    if (right) return `${right} of ${uid}`
  }
  return ''
}
