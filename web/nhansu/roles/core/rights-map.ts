// Who has which roles in which application: granted ones and those of positions together, and what each person may do.
import type { Employee, Row } from '#nhansu/core/people'
import { type EmployeePosition, type Personnel, positionOf } from '#records/personnel'
import type { DepartmentAccess, PositionRole, RoleDefinition, UserRoles } from '#records/rights'

/**
 * One person's rights in one application. `roles` holds his own and those of his positions
 * together; `granted` and `denied` are single permissions that go before the roles.
 */
export interface Entry {
  roles: string[]
  granted: string[]
  denied: string[]
  scope: { departments?: string[]; teams?: string[]; factories?: string[] }
  /** Those of `roles` that come with a position. */
  posRoles: string[]
}
/** By the person's id and the application's. */
export type RightsMap = Map<string, Record<string, Entry>>

type User = Employee & { concurrentPositions?: readonly EmployeePosition[] }

/** Without repeats: entries of their own, the record's position, its concurrent ones, its assignments. */
export function positionsOf(user: User, entries: readonly EmployeePosition[]): string[] {
  // An entry belongs to the person by its `userId`; `personnelId` is compared when that is empty.
  const all = [
    ...entries.filter(({ userId, personnelId }) => (userId || personnelId) === user.id),
    { positionId: positionOf(user) },
    ...user.concurrentPositions,
    ...(user.assignments ?? []),
  ]
  // Empty position ids fall out in the flatMap. The set keeps the first of each: clerk, clerk,
  // chief becomes clerk, chief.
  return [...new Set(all.flatMap(({ positionId }) => positionId || []))]
}

export function buildRightsMap(
  grants: readonly Row<UserRoles>[],
  users: readonly Row<Personnel>[],
  positions: ReadonlyMap<string, readonly string[]>,
  defaults: readonly PositionRole[],
): RightsMap {
  const map: RightsMap = new Map()
  // Makes a person's record on first use, so people without any entry are absent from the map, and
  // readers must expect that.
  const of = (id: string) => {
    if (!map.has(id)) map.set(id, {})
    return map.get(id)!
  }
  // Grants go in first because the records below overwrite them. The key is the person's id if the
  // grant names one, otherwise the grant's own id.
  for (const { id, personnelId, userId, appRoles } of grants)
    for (const [appId, { roles = [], departments = [], customPermissions: own }] of Object.entries(appRoles ?? {}))
      of(personnelId || userId || id)[appId] = {
        roles,
        granted: own?.granted ?? [],
        denied: own?.denied ?? [],
        scope: { departments },
        posRoles: [],
      }
  // Replaces the entry for that application as a whole: nothing of the grant's roles, permissions
  // or denials is mixed in. Applications that the record does not mention keep the grant. The
  // scope here may also name teams and factories.
  for (const { id, appRolesCache } of users)
    for (const [appId, { roles = [], scopes = {}, customPermissions: own }] of Object.entries(appRolesCache ?? {}))
      of(id)[appId] = {
        roles,
        granted: own?.granted ?? [],
        denied: own?.denied ?? [],
        scope: scopes,
        posRoles: [],
      }
  // Must run after both loops above, since it adds to their result. It goes through the users, so
  // a grant for somebody who is not among them gets no roles from positions.
  for (const { id } of users) {
    const held = positions.get(id) ?? []
    for (const { positionId, appId, roles = [] } of defaults) {
      // Skipping defaults without roles avoids an empty entry for an application in which the
      // person has nothing.
      if (!held.includes(positionId) || !roles.length) continue
      const entry = of(id)[appId] ?? { roles: [], granted: [], denied: [], scope: {}, posRoles: [] }
      // Builds new arrays, because `entry.roles` may be the very array of the passed record.
      // Several positions add up: own ['new'] with ['approver', 'new'] gives ['new', 'approver'].
      of(id)[appId] = {
        ...entry,
        roles: [...new Set([...entry.roles, ...roles])],
        posRoles: [...new Set([...entry.posRoles, ...roles])],
      }
    }
  }
  return map
}

export type Status = 'admin' | 'denied' | 'granted' | 'role' | 'none'

/** Where a permission of a person comes from. */
export function statusOf(
  user: Row<Personnel>,
  appId: string,
  permission: string,
  map: RightsMap,
  definitions: readonly RoleDefinition[],
): Status {
  // Needs no entry in the map, and no denial holds against it.
  if (user.role === 'admin') return 'admin'
  const entry = map.get(user.id)?.[appId]
  if (!entry) return 'none'
  // Denials and grants are compared literally, so a wildcard among them covers nothing but itself.
  // A permission in both lists is denied.
  if (entry.denied.includes(permission)) return 'denied'
  if (entry.granted.includes(permission)) return 'granted'
  // For 'order:edit' in vpp a role may hold 'order:edit', 'order:*', '*' or 'vpp:*'.
  const covering = [permission, `${permission.split(':')[0]}:*`, '*', `${appId}:*`]
  // Role ids are unique within an application at most, so both are compared. A role without a
  // definition allows nothing.
  const allows = (role: string) =>
    definitions
      .find((one) => one.appId === appId && one.roleId === role)
      ?.permissions?.some((held) => covering.includes(held))
  return entry.roles.some(allows) ? 'role' : 'none'
}

/** Until departments are named, the application's own rule counts: `unnamed`. */
export const mayUse = (access: DepartmentAccess | undefined, department: string | undefined, unnamed: boolean) =>
  access ? !!access.allowAll || !!access.departments?.includes(department ?? '') : unnamed
