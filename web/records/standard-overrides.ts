// `admin_tccs_overrides`: what administrators have changed of an in-house standard; the id is the standard's code.
import type { StoredDate } from './values'

export const TCCS_OVERRIDES = 'admin_tccs_overrides'

export interface StandardOverride {
  /** By stage and parameter: only the bounds that were changed. */
  specs?: Record<string, Record<string, { min?: number; max?: number }>>
  updatedAt?: StoredDate
  updatedBy?: string | null
}
