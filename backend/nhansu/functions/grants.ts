// Roles that people were given: what was granted, and the copy in the person's record that all pages read, in one commit.
import type { Admin } from '#backend/documents/admin'
import { clockInDoubt } from '#backend/jobs/index'
import { type AppRights, type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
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

const listed = (departments: readonly string[] = []) => (departments.length ? departments : ['*'])

/** Departments that are taken from somebody while a role is lent to him do not come back after its last day. */
function remaining(lasting: string[] | undefined, held: string[] | undefined, now: string[]) {
  const taken = listed(held).filter((one) => !listed(now).includes(one))
  const left = listed(lasting).filter((one) => !taken.includes(one))
  if (left.length === listed(lasting).length) return lasting
  return left.length ? left : now
}

/** Who gets further roles until a day keeps after it what he had without one, and what he gets without one meanwhile. */
function lastingOf(grant: Grant, scope: string[], held: AppRights = {}, stored: AppGrant = {}) {
  const { roles, teams, expiryDate } = grant
  if (expiryDate && expiryDate < today()) return undefined // all of it is withdrawn now
  const added = roles.filter((role) => !held.roles?.includes(role))
  const isLent = !stored.expiryDate && !!expiryDate && !!added.length
  const before = isLent ? held : stored.lasting
  const lasting = [...(before?.roles ?? []), ...(expiryDate === undefined ? added : [])]
  const left = lasting.filter((role) => roles.includes(role))
  const { departments: had, ...others } = (before ?? held).scopes ?? {}
  const departments = isLent ? had : remaining(had, held.scopes?.departments, scope)
  const scopes = { ...others, ...(teams && { teams }), ...(departments && { departments }) }
  return left.length ? { roles: left, scopes } : undefined
}

/** The person's roles in the application become exactly these. Answers the former ones, null without such a person. */
export function grantRoles(documents: Admin, grant: Grant) {
  const { userId, appId, roles, departments, teams, expiryDate } = grant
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
  const { expiryDate: earlier, lasting: _, ...granted } = stored?.appRoles?.[appId] ?? {}
  const until = expiryDate ?? earlier
  const lasting = until && lastingOf(grant, scope, before, stored?.appRoles?.[appId])
  const customPermissions = before?.customPermissions ?? granted.customPermissions
  const given: AppGrant = {
    ...granted,
    roles,
    departments,
    ...(customPermissions && { customPermissions }),
    ...(until && { expiryDate: until }),
    ...(lasting && { lasting }),
  }
  documents.commit([
    { update: `${PERSONNEL}/${userId}`, data: { appRolesCache: { ...person.appRolesCache, [appId]: rights } } },
    {
      set: `${USER_ROLES}/${userId}`,
      data: { ...stored, appRoles: { ...stored?.appRoles, [appId]: given }, ...(expiryDate && { expiryDate }) },
    },
  ])
  return before?.roles ?? []
}

/** What was granted or denied to the person himself stays. `lasting`: with the roles that he had before. */
function without<Entry extends AppRights | AppGrant>(
  all: Record<string, Entry> = {},
  apps: readonly string[],
  lasting: (appId: string) => Entry | undefined,
) {
  const left = { ...all }
  for (const appId of apps) {
    const { granted = [], denied = [] } = left[appId]?.customPermissions ?? {}
    const own = (granted.length || denied.length) && { customPermissions: { granted, denied } }
    if (own || lasting(appId)) left[appId] = { ...own, ...lasting(appId) } as Entry
    else delete left[appId]
  }
  return left
}

export function revokeRoles(
  documents: Admin,
  userId: string,
  apps: readonly string[],
  log: RightsChange[] = [],
  lasting: Record<string, AppGrant['lasting']> = {},
) {
  const person = documents.get<Personnel>(`${PERSONNEL}/${userId}`)
  const stored = documents.get<UserRoles>(`${USER_ROLES}/${userId}`)
  const granted = (appId: string) => {
    const { roles, scopes } = lasting[appId] ?? {}
    return roles && { roles, departments: (scopes?.departments ?? []).filter((one) => one !== '*') }
  }
  const rights = person && { appRolesCache: without(person.appRolesCache, apps, (appId) => lasting[appId]) }
  documents.commit([
    ...(rights ? [{ update: `${PERSONNEL}/${userId}`, data: rights }] : []),
    ...(stored
      ? [{ update: `${USER_ROLES}/${userId}`, data: { appRoles: without(stored.appRoles, apps, granted) } }]
      : []),
  ])
  for (const entry of log) documents.add(PERMISSION_LOG, entry)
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
    const log = over.map(([appId, { roles = [], expiryDate, lasting }]): RightsChange => ({
      timestamp: new Date(),
      action: 'REVOKE_ROLE',
      actor: { userId: '', name: `Hết hạn ${expiryDate}` },
      appId,
      target: { userId: id, userName: nameOfPerson(person) || id },
      changes: { before: roles, after: lasting?.roles ?? [] },
    }))
    revokeRoles(
      documents,
      id,
      over.map(([appId]) => appId),
      log,
      Object.fromEntries(over.map(([appId, { lasting }]) => [appId, lasting])),
    )
  }
}
