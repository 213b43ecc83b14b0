// What the signed-in person may do, and what the roles of the applications mean.
import { awaitsPassword, rightsHeldBy } from '#backend/rules/kept-rights'
import { colleagues, isPartner, staff } from '#backend/rules/people'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { type RoleDefinition, USER_ROLES, type UserRoles } from '#records/rights'
import { isDay, today } from '#utils/dates'
import { endExpired, grantRoles, revokeRoles } from './grants'
import {
  adminsOnly,
  anyAccount,
  askerOf,
  type Call,
  FunctionError,
  only,
  plainRequest,
  sentText,
} from '#backend/functions/registry'

plainRequest('getUserRolesHttp', anyAccount, ({ caller, backend: { documents, store } }) => {
  endExpired(documents, caller.uid)
  const person = documents.get<Personnel>(`${PERSONNEL}/${caller.uid}`)
  const grants = documents.get(`userRoles/${caller.uid}`)
  return {
    userId: caller.uid,
    globalRole: person?.role || 'user',
    appRolesCache: person?.appRolesCache ?? {},
    rights: [...rightsHeldBy(store, caller)],
    awaitsPassword: awaitsPassword(store, caller.uid),
    userRoles: grants ? [{ id: caller.uid, ...grants }] : [],
  }
})

const known = only(colleagues, 'Tài khoản của bạn chưa được cấp quyền.', { outsiders: isPartner })
plainRequest('getRoleDefinitionsHttp', known, (call) => {
  const { documents } = call.backend
  const appId = sentText(call.data.appId)
  // Partners have none of these roles, and their pages ask all the same.
  const found = !staff(askerOf(call))
    ? []
    : documents.list<RoleDefinition>('roleDefinitions', appId ? { where: [['appId', '==', appId]] } : {})
  const roleDefinitions = found.map((role) => ({ ...role.data, id: role.id }))
  const groupedByApp: Record<string, RoleDefinition[]> = {}
  for (const role of roleDefinitions) (groupedByApp[role.appId] ??= []).push(role)
  return { roleDefinitions, groupedByApp }
})

const texts = (value: unknown) =>
  Array.isArray(value) ? [...new Set(value.map((one) => sentText(one, 200)).filter(Boolean))] : []

/** Whose rights in which application a request is about. */
function named(data: Record<string, unknown>) {
  const [userId, appId] = [sentText(data.userId, 200), sentText(data.appId, 100)]
  if (!userId || userId.includes('/') || !/^[\w-]+$/.test(appId))
    throw new FunctionError('INVALID_ARGUMENT', 'Thiếu người dùng hoặc ứng dụng.')
  return { userId, appId }
}

const sorted = (list: unknown) => texts(list).sort().join()

/** What a colleague withdrew meanwhile must not come back with what a page still shows. `seen`: what it showed. */
function refuseUnseen({ data: { seen }, backend: { documents } }: Call, userId: string, appId: string) {
  if (!seen || typeof seen !== 'object') return
  const { roles, scopes } = documents.get<Personnel>(`${PERSONNEL}/${userId}`)?.appRolesCache?.[appId] ?? {}
  const { expiryDate = '' } = documents.get<UserRoles>(`${USER_ROLES}/${userId}`)?.appRoles?.[appId] ?? {}
  const departments = scopes?.departments?.filter((one) => one !== '*')
  const stored: Record<string, unknown> = { roles, departments, teams: scopes?.teams, expiryDate: [expiryDate] }
  const differs = ([name, shown]: [string, unknown]) => sorted(stored[name]) !== sorted([shown].flat())
  if (Object.entries(seen).some(differs))
    throw new FunctionError('ABORTED', 'Người khác vừa đổi quyền của người này. Xem lại rồi lưu.')
}

plainRequest('assignUserRoleHttp', adminsOnly, (call) => {
  const { data, backend } = call
  const { userId, appId } = named(data)
  refuseUnseen(call, userId, appId)
  const expiryDate = data.expiryDate === undefined ? undefined : sentText(data.expiryDate, 10)
  if (expiryDate && !isDay(expiryDate)) throw new FunctionError('INVALID_ARGUMENT', 'Hạn dùng không hợp lệ.')
  const scopes = (data.scopes ?? {}) as { departments?: unknown; teams?: unknown }
  const oldRoles = grantRoles(backend.documents, {
    userId,
    appId,
    roles: texts(data.roles),
    departments: texts(scopes.departments),
    teams: scopes.teams === undefined ? undefined : texts(scopes.teams),
    expiryDate,
  })
  if (!oldRoles) throw new FunctionError('NOT_FOUND', 'Không có hồ sơ nhân sự của người này.')
  if (expiryDate && expiryDate < today()) endExpired(backend.documents, userId) // it ends now, not at midnight
  return { success: true, oldRoles }
})

plainRequest('removeUserRoleHttp', adminsOnly, (call) => {
  const { userId, appId } = named(call.data)
  revokeRoles(call.backend.documents, userId, [appId])
  return { success: true }
})
