// Roles that people were given: what was granted, and the copy in the person's record that all pages read, in one commit.
import type { Admin } from '#backend/documents/admin'
import { clockInDoubt } from '#backend/jobs/index'
import { type AppRights, type Personnel, PERSONNEL } from '#records/personnel'
import { type AppGrant, PERMISSION_LOG, type RightsChange, USER_ROLES, type UserRoles } from '#records/rights'
import { today } from '#utils/dates'

/** There an empty list of departments means all of them. */
const EVERYWHERE = 'iso-hoso'

interface Grant {
  userId: string
  appId: string
  roles: string[]
  /** Empty: all. */
  departments: string[]
  /** Of the gardens; undefined leaves them. */
  teams?: string[]
  /** Its last day; '' for none, undefined leaves the earlier one. */
  expiryDate?: string
}

/** The person's roles in the application become exactly these. Answers the former ones, null without such a person. */
export function grantRoles(documents: Admin, { userId, appId, roles, departments, teams, expiryDate }: Grant) {
  const person = documents.get<Personnel>(`${PERSONNEL}/${userId}`)
  if (!person) return null
  const stored = documents.get<UserRoles>(`${USER_ROLES}/${userId}`)
  const before = person.appRolesCache?.[appId]
  const scope = departments.length || appId === EVERYWHERE ? departments : ['*']
  const rights: AppRights = {
    ...before,
    roles,
    scopes: { ...before?.scopes, ...(teams && { teams }), departments: scope },
  }
  const { expiryDate: earlier, ...granted } = stored?.appRoles?.[appId] ?? {}
  const until = expiryDate ?? earlier
  const customPermissions = before?.customPermissions ?? granted.customPermissions
  const grant: AppGrant = {
    ...granted,
    roles,
    departments,
    ...(customPermissions && { customPermissions }),
    ...(until && { expiryDate: until }),
  }
  documents.commit([
    { update: `${PERSONNEL}/${userId}`, data: { appRolesCache: { ...person.appRolesCache, [appId]: rights } } },
    {
      set: `${USER_ROLES}/${userId}`,
      data: { ...stored, appRoles: { ...stored?.appRoles, [appId]: grant }, ...(expiryDate && { expiryDate }) },
    },
  ])
  return before?.roles ?? []
}

/** What was granted or denied to the person himself stays. */
function without<Entry extends AppRights | AppGrant>(all: Record<string, Entry> = {}, apps: readonly string[]) {
  const left = { ...all }
  for (const appId of apps) {
    const { granted = [], denied = [] } = left[appId]?.customPermissions ?? {}
    if (granted.length || denied.length) left[appId] = { customPermissions: { granted, denied } } as Entry
    else delete left[appId]
  }
  return left
}

export function revokeRoles(documents: Admin, userId: string, apps: readonly string[], log?: RightsChange[]) {
  const person = documents.get<Personnel>(`${PERSONNEL}/${userId}`)
  const stored = documents.get<UserRoles>(`${USER_ROLES}/${userId}`)
  documents.commit([
    ...(person
      ? [{ update: `${PERSONNEL}/${userId}`, data: { appRolesCache: without(person.appRolesCache, apps) } }]
      : []),
    ...(stored ? [{ update: `${USER_ROLES}/${userId}`, data: { appRoles: without(stored.appRoles, apps) } }] : []),
  ])
  for (const entry of log ?? []) documents.add(PERMISSION_LOG, entry)
}

/** Ends the grants whose last day has passed, of one person or of all. */
export function endExpired(documents: Admin, userId?: string) {
  if (clockInDoubt({ documents })) return // a clock that is a year ahead would end them all
  const stored = userId ? documents.get<UserRoles>(`${USER_ROLES}/${userId}`) : null
  const all = userId ? (stored ? [{ id: userId, data: stored }] : []) : documents.list<UserRoles>(USER_ROLES)
  const day = today()
  for (const { id, data } of all) {
    const over = Object.entries(data.appRoles ?? {}).filter(([, { expiryDate }]) => expiryDate && expiryDate < day)
    if (!over.length) continue
    const person = documents.get<Personnel>(`${PERSONNEL}/${id}`)
    const log = over.map(([appId, { roles = [], expiryDate }]): RightsChange => ({
      timestamp: new Date(),
      action: 'REVOKE_ROLE',
      actor: { userId: '', name: `Hết hạn ${expiryDate}` },
      appId,
      target: { userId: id, userName: person?.hoTen || person?.name || id },
      changes: { before: roles, after: [] },
    }))
    revokeRoles(
      documents,
      id,
      over.map(([appId]) => appId),
      log,
    )
  }
}
