// What the signed-in person may do, and what the roles of the applications mean.
import { type Personnel, PERSONNEL } from '#records/personnel'
import type { RoleDefinition } from '#records/rights'
import { plain, text } from './registry'

plain('getUserRolesHttp', ({ caller, backend: { documents } }) => {
  const person = documents.get<Personnel>(`${PERSONNEL}/${caller.uid}`)
  const grants = documents.get(`userRoles/${caller.uid}`)
  return {
    userId: caller.uid,
    globalRole: person?.role || 'user',
    appRolesCache: person?.appRolesCache ?? {},
    userRoles: grants ? [{ id: caller.uid, ...grants }] : [],
  }
})

plain('getRoleDefinitionsHttp', ({ data, backend: { documents } }) => {
  const appId = text(data.appId)
  const found = documents.list<RoleDefinition>('roleDefinitions', appId ? { where: [['appId', '==', appId]] } : {})
  const roleDefinitions = found.map((role) => ({ ...role.data, id: role.id }))
  const groupedByApp: Record<string, RoleDefinition[]> = {}
  for (const role of roleDefinitions) (groupedByApp[role.appId] ??= []).push(role)
  return { roleDefinitions, groupedByApp }
})
