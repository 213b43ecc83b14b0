// How often guards switched location off and on again in a range of days.
import type { GuardEvent } from '#records/guards'
import { instantOf } from '#utils/dates'

export type LoadedEvent = GuardEvent & { id: string; employeeId?: string }

/**
 * Events with neither id share the empty key and are counted together as one person.
 */
export const whoOf = ({ odoo_id, employeeId }: LoadedEvent) => odoo_id || employeeId || ''
/**
 * A timestamp stored as text yields to `localTimestamp`; any other kind goes first and uses the
 * local one only as a fallback. Unreadable times become 0 and sort as the oldest.
 */
export const timeOfEvent = ({ timestamp, localTimestamp }: LoadedEvent) =>
  (typeof timestamp === 'string'
    ? instantOf(localTimestamp || timestamp)
    : (instantOf(timestamp) ?? instantOf(localTimestamp))
  )?.getTime() ?? 0

export interface GuardStats {
  name: string
  department: string
  denied: number
  enabled: number
  deniedDates: string[]
}

/**
 * One pass fills totals and persons. The first event of a person settles name and department, and
 * any event creates an entry, even one that counts nothing. Three refusals on two days give
 * `denied` 3 and two `deniedDates`.
 */
export function processGpsEventsStats(events: readonly LoadedEvent[]) {
  const stats = { totalDenied: 0, totalEnabled: 0, byEmployee: new Map<string, GuardStats>() }
  for (const event of events) {
    const { odoo_name: name = 'Unknown', departmentName: department = '', eventType, date } = event
    const id = whoOf(event)
    const own = stats.byEmployee.get(id) ?? { name, department, denied: 0, enabled: 0, deniedDates: [] }
    stats.byEmployee.set(id, own)
    if (eventType === 'denied') {
      stats.totalDenied++
      own.denied++
      if (!own.deniedDates.includes(date)) own.deniedDates.push(date)
    }
    if (eventType === 'enabled') {
      stats.totalEnabled++
      own.enabled++
    }
  }
  return stats
}

/** Those who switched it off, most often first. */
export const offenders = ({ byEmployee }: ReturnType<typeof processGpsEventsStats>) =>
  [...byEmployee.values()].filter(({ denied }) => denied).sort((a, b) => b.denied - a.denied)
