// The people on the GPS tab: who sees whom, and what the last position, the live record and the lots say about each.
import { guards } from '#diemdanh/core/roles'
import type { Place } from '#diemdanh/page'
import { extractKeyName, type FoundLot, matchNongTruong } from '#diemdanh/place/core/lots'
import { describeGuardSignal, type GuardSignal } from '#diemdanh/signal/core/signal'
import type { LiveGuard } from '#records/guards'
import type { Personnel } from '#records/personnel'
import { instantOf, type StoredDate } from '#utils/dates'
import type { Viewer, ZoneStatus } from './zones'

export interface Person {
  /** The account, also the key of the live records. */
  id: string
  name: string
  /** Ids in their catalogs. */
  department: string
  position: string
  departmentName: string
  positionName: string
  phone: string
  isSecurity: boolean
}

export interface Fix extends Place {
  timestamp: StoredDate
}

export interface Tracked extends Person {
  location: Fix | null
  isOffline: boolean
  isGpsDenied: boolean
  isOffDuty: boolean
  zoneStatus: ZoneStatus | null
  nearestLot: FoundLot | null
  /** Whole metres to the nearest lot's centre; null also for 0. */
  distance: number | null
  /** Metres to the nearest lot of the viewer's own farm; null where it has none. */
  farmDistance: number | null
  gpsStatusData: LiveGuard | null
  appStatus: string
  isAppInBackground: boolean
  /** Only of guards whose telephone runs the Android application. */
  guardSignal: GuardSignal | null
}

/**
 * A person's unit and position: by the main assignment, else by the catalogs' names. Page and server ask the same. Whom he watches
 * over follows from the unit's name: where its id is known that is the catalog's, not what somebody wrote beside it.
 */
export function placeOf(record: Personnel, nameIn: (catalog: 'department' | 'position', id: string) => string) {
  const { department = '', position = '' } = record
  const assignments = record.assignments ?? [] // older records have null
  const primary = assignments.find(({ isPrimary }) => isPrimary)
  const positionName = primary?.positionName || nameIn('position', position)
  const unit = primary?.departmentId ? nameIn('department', primary.departmentId) : ''
  return {
    department,
    position,
    departmentName: unit || primary?.departmentName || nameIn('department', department),
    positionName,
    isSecurity: [{ positionName }, ...assignments].some(guards),
  }
}

type Placed = Omit<ReturnType<typeof placeOf>, 'position'>

/** People of the viewer's unit, and guards whose position names it. */
export function isSeenBy({ seesAll, departmentName, department, others }: Viewer, person: Placed) {
  if (seesAll || others?.includes(person.department)) return true
  const own = (departmentName ?? '').toLowerCase()
  const unit = person.departmentName
  if (matchNongTruong(unit, departmentName) || (!!department && person.department === department)) return true
  if (own && unit.toLowerCase() === own) return true
  if (!person.isSecurity || !person.positionName || !own) return false
  const position = person.positionName.toLowerCase()
  const key = extractKeyName(departmentName)
  return (!!key && position.includes(key)) || position.includes(own) || matchNongTruong(position, departmentName)
}

/** Milliseconds; 0 for none. */
export const msOf = (time: StoredDate) => instantOf(time)?.getTime() ?? 0

/** The position that a record carries. Without a fix telephones write none, 0, or a text: one such stops no map. */
export function fixAt(place: Partial<Place>, timestamp: StoredDate): Fix | null {
  const [latitude, longitude] = [Number(place.latitude), Number(place.longitude)]
  return latitude && longitude ? { latitude, longitude, accuracy: Number(place.accuracy) || 0, timestamp } : null
}
export const fixOf = (record: LiveGuard | null | undefined) =>
  record ? fixAt(record, record.lastGpsUpdateAt || record.updatedAt) : null

export interface Known {
  fix?: Fix | null
  /** The copy of the live record among the documents. A refusal of location stands only there. */
  status?: LiveGuard | null
  live?: LiveGuard | null
  isOld: (time: StoredDate, isBackground: boolean) => boolean
  now?: number
}

export function trackedOf(person: Person, { fix = null, status = null, live = null, isOld, now }: Known): Tracked {
  const appStatus = status?.appStatus ?? 'active'
  const isAppInBackground = !!status?.isAppInBackground || appStatus === 'background'
  const reported = live ?? status
  const guardSignal = person.isSecurity ? describeGuardSignal(reported, now) : null
  const own = person.isSecurity ? (fix ?? fixOf(status)) : fix
  const location = guardSignal || (person.isSecurity && live) ? (fixOf(reported) ?? own) : own
  return {
    ...person,
    location,
    isOffline: guardSignal ? guardSignal.offline : !location || isOld(location.timestamp, isAppInBackground),
    isGpsDenied: guardSignal ? !!guardSignal.denied : status?.gpsStatus === 'denied',
    isOffDuty: !!guardSignal?.offDuty,
    zoneStatus: null,
    nearestLot: null,
    distance: null,
    farmDistance: null,
    gpsStatusData: status || live ? { ...status, ...live, gpsStatus: status?.gpsStatus } : null,
    appStatus,
    isAppInBackground,
    guardSignal,
  }
}

/**
 * What a document adds to the live record: the application's service writes it when it cannot reach the real-time tree,
 * and the server notes in it why a telephone is lost.
 */
export function newsOf(document: LiveGuard, cached: LiveGuard | undefined): LiveGuard | null {
  const [at, known] = [document.lastHeartbeatAt || 0, cached?.lastHeartbeatAt || 0]
  if (document.source === 'native' && (!cached || at > known)) return document
  const { trackingState, lostReason } = document
  return cached && trackingState === 'lost' && lostReason && at >= known ? { ...cached, lostReason } : null
}
