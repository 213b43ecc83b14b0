// Roles of the management system, for its page and for the access rules.
import type { Personnel } from '#records/personnel'

/** The application under which the rights are stored. */
export const ISO_APP = 'iso-hoso'

export interface IsoPerson extends Personnel {
  id: string
  /** Rights of older accounts. */
  roles?: string[]
  isoRoles?: string[]
}

/** `iso_admin`, `iso_owner` (the secretary). The older lists count only for who has no entry of the rights administration. */
export function holdsIsoRole(person: Omit<IsoPerson, 'id'> | null | undefined, role: string): boolean {
  if (!person) return false
  if (person.role === 'admin') return true
  const entry = person.appRolesCache?.[ISO_APP]
  return (entry ? (entry.roles ?? []) : (person.roles ?? person.isoRoles ?? [])).includes(role)
}
