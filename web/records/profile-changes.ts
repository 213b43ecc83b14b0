// What people changed about themselves: `userProfileChanges`, only ever added to.
import type { StoredDate } from './values'

export const PROFILE_CHANGES = 'userProfileChanges'

export interface FieldChange {
  field: string
  /** As JSON values, times as ISO text; "***" for what is nobody's business. */
  oldValue: unknown
  newValue: unknown
}

export interface ProfileChange {
  userId: string
  userName: string
  changedAt: StoredDate
  source: 'self'
  changes: FieldChange[]
}
