// What roles mean in each application, and the roles that come with a position.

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
}

/** `positionRoles`: the roles that everybody in a position has in an application. */
export interface PositionRole {
  positionId: string
  appId: string
  roles?: string[]
  positionName?: string
  departments?: string[]
}

/** `appPermissions`, document id: application id, "_department_access". Which departments may use the application. */
export interface DepartmentAccess {
  appId?: string
  allowAll?: boolean
  departments?: string[]
}
