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
