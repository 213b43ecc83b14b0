// What roles mean in each application, the roles that come with a position, and those that people were given.
import type { AppRights } from './personnel'
import type { StoredDate } from './values'

/** `roleDefinitions`, document id: application id, "_", role id. */
export interface RoleDefinition {
  id: string
  appId: string
  roleId: string
  roleName?: string
  description?: string
  color?: string
  /** "resource:action", "resource:*" or "*". */
  permissions?: string[]
  /** False: no position gets it any more. */
  isActive?: boolean
}

/** `positionRoles`: the roles that everybody in a position has in an application. */
export interface PositionRole {
  positionId: string
  appId: string
  roles?: string[]
  positionName?: string
  departments?: string[]
  autoApply?: true
  updatedAt?: StoredDate
  updatedBy?: string
}

/** `appPermissions`, document id: application id, "_department_access". Which departments may use the application. */
export interface DepartmentAccess {
  appId?: string
  allowAll?: boolean
  departments?: string[]
}

export const USER_ROLES = 'userRoles'

/** `userRoles`, by the person's account: what was granted to him. Only the server writes it, with `appRolesCache`. */
export interface UserRoles {
  personnelId?: string
  userId?: string
  /** By application id. No departments: everywhere. */
  appRoles?: Record<string, AppGrant>
  /** The last date that was typed for this person. */
  expiryDate?: string
}

export interface AppGrant {
  roles?: string[]
  departments?: string[]
  customPermissions?: { granted?: string[]; denied?: string[] }
  /** `YYYY-MM-DD`: the last day of this grant. */
  expiryDate?: string
  /** What he had without an end before more was lent to him: it stays after the last day. */
  lasting?: Pick<AppRights, 'roles' | 'scopes'>
}

export const PERMISSION_LOG = 'permissionAuditLogs'

export type RightsAction =
  | 'GRANT_ROLE'
  | 'REVOKE_ROLE'
  | 'MODIFY_CUSTOM'
  | 'CREATE_ROLE'
  | 'UPDATE_ROLE'
  | 'DELETE_ROLE'

/** One change of rights; entries are only added. */
export interface RightsChange {
  timestamp?: StoredDate
  action: RightsAction
  actor: { userId: string; email?: string; name: string }
  appId: string
  target: { userId?: string; userName?: string; roleId?: string; roleName?: string }
  changes: { before?: string[]; after?: string[] }
  /** Which page wrote it. */
  ip?: string
}

export const PERMISSION_REQUESTS = 'permissionRequests'

/** Somebody asks for roles, for himself or for a colleague. */
export interface RightsRequest {
  status?: 'pending' | 'approved' | 'rejected'
  targetUserId?: string
  requesterId?: string
  appId?: string
  roles?: string[]
  reason?: string
  decidedAt?: StoredDate
  decidedBy?: string
  /** Of a rejection. */
  answer?: string
}
