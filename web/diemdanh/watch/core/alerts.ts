// What calls for a look at somebody: guards who are lost, without location or far from their farm, people outside.
import type { StoredDate } from '#utils/dates'
import type { Tracked } from './entries'

export interface Warning {
  type: 'danger' | 'warning' | 'success'
  message: string
  icon: string
  color: string
}

/** Metres from the nearest lot of the viewer's own farm. */
const FAR_METRES = 1000

/**
 * Null means not a guard. For guards a missing location or silence outranks distance, and off duty
 * counts as offline here too.
 */
export function getSecurityWarningStatus({ isSecurity, location, isOffline, farmDistance }: Tracked): Warning | null {
  if (!isSecurity) return null
  if (!location || isOffline) return { type: 'danger', message: 'Cần xác nhận', icon: '⚠️', color: '#ef4444' }
  // Null and 0 both skip this, and exactly 1000 m still counts as inside.
  if (farmDistance && farmDistance > FAR_METRES)
    return { type: 'warning', message: `Cần chú ý (${farmDistance}m)`, icon: '⚡', color: '#f59e0b' }
  return { type: 'success', message: 'Trong khu vực', icon: '✓', color: '#22c55e' }
}

/**
 * Denied guards are counted only as denied, and those off duty in no group. The warnings are a
 * part of online, not a group beside it: online guards without a location or too far away.
 */
export function guardCounts(entries: readonly Tracked[]) {
  const guards = entries.filter(({ isSecurity }) => isSecurity)
  const on = guards.filter(({ isOffline, isGpsDenied }) => !isOffline && !isGpsDenied)
  return {
    online: on.length,
    offline: guards.filter(({ isOffline, isGpsDenied, isOffDuty }) => isOffline && !isGpsDenied && !isOffDuty).length,
    warning: on.filter((one) => getSecurityWarningStatus(one)?.type !== 'success').length,
    denied: guards.filter(({ isGpsDenied }) => isGpsDenied).length,
  }
}

export interface GpsAlert {
  severity: 'critical' | 'warning' | 'info'
  color: string
  icon: string
  employee: { id: string; name: string }
  message: string
  detail: string
  timestamp?: StoredDate
}

/**
 * These states give an alert by themselves; searching, online and offduty go on to the later
 * checks.
 */
const urgent = new Set(['lost', 'gps_off', 'no_permission', 'mock'])

/** The most urgent first. Whoever is off duty, or has not begun, gives no alert. */
export function alertsOf(entries: readonly Tracked[], warningDistance: number): GpsAlert[] {
  const alerts = entries.flatMap((entry): GpsAlert[] => {
    const { id, name, guardSignal: signal, isSecurity, isOffline, isGpsDenied, location, zoneStatus, distance } = entry
    // Returns a list of one, as the empty list stands for no alert and flatMap joins them.
    const make = (severity: GpsAlert['severity'], icon: string, message: string, detail = '', at?: StoredDate) => {
      const color = severity === 'critical' ? '#dc2626' : '#f59e0b'
      return [{ severity, color, icon, message, detail, employee: { id, name }, timestamp: at ?? location?.timestamp }]
    }
    // A heartbeat of 0 is passed as undefined, so that the time of the last location is used
    // instead.
    if (signal && urgent.has(signal.state))
      return make('critical', signal.icon, signal.label, signal.detail, signal.lastHeartbeatAt || undefined)
    // Reached by guards without a signal of their own, whose refusal comes from the stored status.
    if (isGpsDenied) return make('critical', '🚫', 'Từ chối GPS', 'Bảo vệ chưa bật lại vị trí')
    if (isOffline) return []
    const warning = getSecurityWarningStatus(entry)
    // Only distance counts here. An online guard without a location is "danger" and gives no
    // alert, for the next check lets guards go.
    if (warning?.type === 'warning') return make('warning', warning.icon, warning.message, 'Xa lô của đơn vị')
    // An unknown distance counts as 0 and so raises nothing.
    if (isSecurity || zoneStatus?.inZone || (distance ?? 0) <= warningDistance) return []
    return make('warning', '📍', 'Ngoài khu vực làm việc', `Cách lô gần nhất ${distance}m`)
  })
  // The sort is stable: within the same severity people keep the order in which they came.
  return alerts.sort((a, b) => +(b.severity === 'critical') - +(a.severity === 'critical'))
}
