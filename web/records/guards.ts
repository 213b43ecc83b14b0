// Security guards on their rounds: the live node of each, `security_gps/UID` in the real-time tree, its copy in
// `diemdanh_gps`, the points of their way and what happened on it. The Android application writes the same.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const LIVE_GUARDS = 'security_gps'
export const GUARD_STATUS = 'diemdanh_gps'
/** Packages of the dense way, which only the Android application writes: `date`, `employeeId` and up to 150 points. */
export const GUARD_TRACKS = 'gps_tracks'
export const GUARD_POINTS = 'gps_locations'
export const GUARD_EVENTS = 'gps_events'
/** Positions of people who watch, as far as they agreed. */
export const OWN_POINTS = 'gps_history'
export const WORK_ZONES = 'gps_work_zones'
/** A place where people are expected to be. */
export interface AddedZone {
  name: string
  latitude: number
  longitude: number
  /** Metres. */
  radius: number
  createdBy?: string
  createdAt?: StoredDate
}
export const WORK_ZONES_FIELDS: Declaration<AddedZone> = {
  name: WORK_ZONES,
  holds: {
    latitude: { is: 'number', label: 'Vĩ độ', min: 8, max: 24 },
    longitude: { is: 'number', label: 'Kinh độ', min: 102, max: 110 },
    radius: { is: 'number', label: 'Bán kính', unit: 'm', min: 50, max: 5000, whole: true },
  },
  texts: ['name'],
}
export const DELETION_LOG = 'audit_log'

/** The account under the names that outside writers use; nowhere shown. */
interface Named {
  odoo_id?: string
  odoo_name?: string
  departmentId?: string
  departmentName?: string
  positionName?: string
}

/** Times in ms. Only nodes with `isSecurity` are guards. */
export interface LiveGuard extends Named {
  isSecurity?: boolean
  latitude?: number
  longitude?: number
  /** Metres. */
  accuracy?: number
  gpsStatus?: 'active' | 'denied'
  appStatus?: string
  isAppInBackground?: boolean
  lastGpsUpdateAt?: number
  updatedAt?: number
  offlineSyncAt?: number
  backOnlineAt?: number
  appStatusUpdatedAt?: number
  lastActiveAt?: number | null

  // ---- written by the Android application's service alone

  source?: 'native'
  lastHeartbeatAt?: number
  trackingState?: 'offduty' | 'shutdown' | 'lost' | (string & {})
  offDutyAt?: number
  lostReason?: string
  /** Percent. */
  battery?: number
  charging?: boolean
  /** False: its sign-in has ended. */
  authOk?: boolean
  gpsIssue?: 'off' | 'permission' | 'searching' | (string & {})
  gpsOffWhy?: string
  mock?: boolean
  /** Seconds. */
  fixAgeSec?: number
  moving?: boolean
  /** False: the system may close the application to save power. */
  batteryOptOk?: boolean
  appVersion?: string
  device?: string
  shiftStartedAt?: number
  /** Metres. */
  shiftDistanceM?: number
}
/** `apk_devices/UID` in the real-time tree: what a telephone with the Android application says of itself. */
export interface DeviceReport {
  v?: string
  code?: number
  device?: string
  android?: string
  sdk?: number
  email?: string
  /** Milliseconds. */
  at?: number
}
/** Its copy in the store, which keeps the server's times. */
export type GuardStatus = Omit<LiveGuard, 'updatedAt' | 'appStatusUpdatedAt'> & {
  updatedAt?: StoredDate
  appStatusUpdatedAt?: StoredDate
}

export interface GuardPoint {
  employeeId: string
  employeeName: string
  departmentId: string
  departmentName: string
  positionId: string
  positionName: string
  isSecurity: boolean
  latitude: number
  longitude: number
  accuracy: number
  timestamp: StoredDate
  device: string
  syncedFromOffline?: boolean
}

export interface GuardEvent extends Named {
  eventType: string
  description: string
  /** Vietnam's day. */
  date: string
  /** ISO text of the device's clock. */
  localTimestamp: string
  device: string
  timestamp: StoredDate
  syncedFromOffline?: boolean
}

/** One guard's shift of a day, as the report has it. Times in ms, 0 for none. */
export interface ShiftRow {
  /** The account. */
  id: string
  name: string
  dept: string
  first: number
  last: number
  /** Metres. */
  m: number
  gpsOff: number
  /** The reasons for switching location off; they may repeat. */
  lyDo: string[]
  lost: number
  restart: number
  batt: number
}
export interface ShiftReport {
  date: string
  /** Guards whose telephone does not run the shift application. */
  chuaApp: number
  rows: ShiftRow[]
}
