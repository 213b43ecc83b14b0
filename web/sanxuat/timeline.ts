// Entries of the change history that batches and line records carry with them.
import type { TimelineEntry } from '#records/production-stages'
import { userName } from '#utils/current-user'
import { modules } from '#utils/modules'

/** To be appended with `arrayUnion`, in the same write as the change. */
export function timelineEntry(action: string, stage = '', details?: TimelineEntry['details']): TimelineEntry {
  const user = modules.currentUser
  return {
    action,
    stage,
    userId: user?.id ?? null,
    userName: userName(),
    userRole: user?.role ?? '',
    userDepartment: user?.department ?? '',
    timestamp: new Date().toISOString(),
    ...(details && { details }),
  }
}
