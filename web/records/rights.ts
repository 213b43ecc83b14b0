// What a person may do in each application.

/** One application's entry in `appRolesCache` of a user record. */
export interface AppRights {
  roles?: string[]
  /** Ids within the person's reach; "*" stands for all. */
  scopes?: AppScopes
  /** Exact permissions that go before those of the roles. */
  customPermissions?: { granted?: string[]; denied?: string[] }
  departments?: string[]
  source?: 'position_role'
  hasPositionRoles?: boolean
}

export interface AppScopes {
  departments?: string[]
  teams?: string[]
  factories?: string[]
}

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

/** `positionRoles`: the roles that everybody in a position has. */
export interface PositionRole {
  positionId: string
  appId: string
  roles?: string[]
  positionName?: string
  departments?: string[]
}
