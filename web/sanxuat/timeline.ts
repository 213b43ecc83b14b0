// Who did what, and when: the change history of batches and line records, and their counts of bales.
import type { CountedBy, TimelineEntry } from '#records/production-stages'
import { thisMoment } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

/** To be appended with `arrayUnion`, in the same write as the change. */
export function timelineEntry(action: string, stage = '', details?: TimelineEntry['details']): TimelineEntry {
  const user = me.record
  return {
    action,
    stage,
    userId: user?.id ?? null,
    userName: me.name,
    userRole: user?.role ?? '',
    userDepartment: user?.department ?? '',
    timestamp: thisMoment().toISOString(),
    ...(details && { details }),
  }
}

/** Who counted bales, and when by the clock of Vietnam: "2026-02-14T07:30:05+07:00". */
export function countedNow(now = thisMoment()): Required<CountedBy> {
  const local = new Date(now.getTime() + 7 * 3_600_000).toISOString().slice(0, 19)
  return { luc: `${local}+07:00`, boi: me.name, boiId: me.id || null }
}

publish({ _bcWho: countedNow })
