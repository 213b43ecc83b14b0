// Who may see and keep personnel files, from the stored grants and the person's record: pages and access rules ask the same.
import type { HrAccess, HrGrant } from '#records/garden'
import { roleOf } from '#records/personnel'

export type Grants = Record<string, HrGrant>

/** The grants by account; an entry goes before the older list, whose people have everything. */
export function grantsByAccount(access: HrAccess | null | undefined): Grants {
  const { grants, uids } = access ?? {}
  const all: Grants = {}
  for (const uid of Array.isArray(uids) ? uids : []) all[uid] = { scope: '*', pii: true }
  const isMap = !!grants && typeof grants === 'object' && !Array.isArray(grants)
  for (const [uid, grant] of Object.entries(isMap ? grants : {}))
    if (grant && typeof grant === 'object')
      all[uid] = {
        ...grant,
        scope: grant.scope === '*' ? '*' : Array.isArray(grant.scope) ? grant.scope : [],
        pii: grant.pii === true,
      }
  return all
}

/** A page shows an auditor as an administrator; `_realRole` is what he is. */
type Person = { role?: string; _realRole?: string; isAdmin?: boolean } | null | undefined

const realRole = (person: Person) => roleOf({ ...person, role: person?._realRole ?? person?.role })

/** Administrators alone grant, and need no grant themselves. */
export const isHrMaster = (person: Person) => realRole(person) === 'admin'

/** An auditor sees the files, but nobody's personal data without a grant. */
export function grantOf(person: Person, uid: string, grants: Grants): HrGrant | undefined {
  if (isHrMaster(person)) return { scope: '*', pii: true }
  const own = Object.hasOwn(grants, uid) ? grants[uid] : undefined
  return own ?? (realRole(person) === 'auditor' ? { scope: '*', pii: false } : undefined)
}

/** Whoever belongs to no unit is outside every list. */
export const grantCovers = (grant: HrGrant | undefined, unit: string | null | undefined) =>
  !!grant && (grant.scope === '*' || (!!unit && grant.scope.includes(unit)))
