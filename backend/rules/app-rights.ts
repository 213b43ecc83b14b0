// What the roles of an application allow somebody: his own ones and those of his position.
import type { FileAsk } from '#backend/files/contract'
import type { PositionRole, RoleDefinition } from '#records/rights'
import { kindOf, type Right } from '#utils/account/rights'
import type { Ask } from './index'
import { positionOf, staff } from './people'
import { inWords } from './rights-of'

/** "lots:delete", "lots:*", "*", with what was granted or denied to the person himself. */
export function permissionsIn(ask: Ask, appId: string) {
  const person = staff(ask)
  const { roles = [], customPermissions: own } = person?.appRolesCache?.[appId] ?? {}
  const position = person && positionOf(person)
  const byPosition = position
    ? (ask.find('positionRoles', 'positionId', '==', position) as unknown as PositionRole[])
    : []
  const all = [...roles, ...byPosition.flatMap((one) => (one.appId === appId ? (one.roles ?? []) : []))]
  const held = all.flatMap(
    (role) => (ask.get(`roleDefinitions/${appId}_${role}`) as RoleDefinition | null)?.permissions ?? [],
  )
  const denied = new Set(own?.denied)
  const isOwn = (one: string) => {
    // Approving and the like not as long as somebody else may know his password.
    const right = inWords(appId, one)
    return !ask.may || !kindOf(right).leads || ask.may(right as Right)
  }
  return [...held, ...(own?.granted ?? [])].filter((one) => !denied.has(one) && isOwn(one))
}

/** Does one of them cover "employee:edit"? */
export function allowedIn(ask: Ask, appId: string, permission: string) {
  if (staff(ask)?.appRolesCache?.[appId]?.customPermissions?.denied?.includes(permission)) return false
  const every = `${permission.split(':')[0]}:*`
  return permissionsIn(ask, appId).some((one) => one === permission || one === every || one === '*')
}

/** Rules of files find no documents: what a position grants stands under the position's own id. */
export function askForFile({ caller, get, may }: FileAsk, appId: string) {
  const person = staff({ caller, get })
  const byPosition = person && get(`positionRoles/${positionOf(person)}_${appId}`)
  return { caller, get, may, find: () => (byPosition ? [byPosition] : []) } as unknown as Ask
}
