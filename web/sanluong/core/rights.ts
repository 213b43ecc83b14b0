// Who may do what with the garden catalogs and sees what tappers earn: pages and access rules ask the same.
import type { ViewGrant } from '#records/garden'
import { type Personnel, roleOf } from '#records/personnel'
import type { May } from '#utils/account/rights'

type Fields = Pick<Personnel, 'role' | 'isAdmin' | 'appRolesCache' | 'department'>
type Person = (Partial<Fields> & { concurrentPositions?: { departmentId?: string }[] }) | null | undefined

const entry = (person: Person) => person?.appRolesCache?.sanluong
const holds = (person: Person, ...roles: string[]) => !!entry(person)?.roles?.some((role) => roles.includes(role))

/** Administrator of the whole suite. On a page an auditor reads as one. */
export const isAdminRole = (person: Person) => !!person && roleOf(person) === 'admin'
/** "ADMIN TỔNG": may delete for good. */
export const isMasterAdmin = (person: Person) => isAdminRole(person) || holds(person, 'admin')
/** Administrator or manager of the garden-and-yield application. */
export const isGardenAdmin = (person: Person) => isMasterAdmin(person) || holds(person, 'manager')
/** May keep the catalogs of all teams. */
export const mayEditCatalogs = (person: Person) => isGardenAdmin(person) || holds(person, 'editor')
/** May see all teams. */
export const maySeeAllTeams = (person: Person) =>
  mayEditCatalogs(person) || holds(person, 'viewer') || !!entry(person)?.scopes?.teams?.includes('*')
/** Teams given to the person with the application's rights; the manager maps add others. */
export const ownTeams = (person: Person) => (entry(person)?.scopes?.teams ?? []).filter((team) => team !== '*')

/** What was denied goes before what was granted; undefined: neither. */
export function ownPermission(person: Person, permission: string): boolean | undefined {
  const { granted, denied } = entry(person)?.customPermissions ?? {}
  if (denied?.includes(permission)) return false
  return granted?.includes(permission) || undefined
}

/** The person's departments, also those of further positions. */
const departmentsOf = (person: Person) => [
  person?.department,
  ...(person?.concurrentPositions ?? []).map(({ departmentId }) => departmentId),
]

const ANYBODY = { idphongban: '*', idbophan: '*' }
/**
 * What a tapper earns, or without one, what any of them does: who sees all teams, keeps the personnel files of his, or has his
 * team or reception point in charge.
 */
export const seesPay = (may: May, { idphongban = '', idbophan = '' }: Partial<typeof ANYBODY> = ANYBODY) =>
  may('garden.see') ||
  may(`files.keep:${idphongban}`) ||
  may(`garden.doi:${idphongban}`) ||
  may(`garden.to:${idbophan}`)

/** Field supervision: the person's own permission decides, else `quyen_giamsat`; administrators need it too. */
export function maySupervise(person: Person, id: string, grant: ViewGrant | undefined) {
  const own = ownPermission(person, 'giamsat:view')
  if (own !== undefined) return own
  return !!grant?.users?.includes(id) || departmentsOf(person).some((one) => one && grant?.phongban?.includes(one))
}

/** Routes of the latex vehicles. */
export const maySeeRoutes = (person: Person, viewAll: boolean) =>
  isAdminRole(person) ||
  viewAll ||
  (ownPermission(person, 'lotrinhxe:view') ?? ownPermission(person, 'giamsat:view') ?? false)
