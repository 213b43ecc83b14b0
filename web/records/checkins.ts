// Attendance: `diemdanh_checkins`, one record for each check-in, and the patrols of `diemdanh_patrols`.
import type { StoredDate } from './values'

export const CHECKINS = 'diemdanh_checkins'
export const PATROLS = 'diemdanh_patrols'
export const STRANGER_ALERTS = 'diemdanh_alerts'

export type CheckinMethod =
  | 'FACE_ID_OFFLINE'
  | 'PHOTO_RECOGNITION'
  | 'FACE_ID_LIVE'
  | 'FACE_ID_MULTIPLE'
  | 'MANUAL_OVERRIDE'
  | 'FACE_ID'
  /** A photo of somebody whom nobody recognised: it names no person. */
  | 'OFFLINE_SYNC'
  | 'FACE_ID_ONLINE'
  | 'MANUAL'

export type CheckinState = 'PENDING' | 'APPROVED' | 'REJECTED'
/** The reason of a check-in by hand for people who refused the use of their face. */
export const NO_FACE_REASON = 'khong_dong_y_khuon_mat'

/** Somebody whose face is nearly as near as that of the person named. */
export interface Lookalike {
  id: string
  name: string
  employeeCode: string
}
/** A decision that somebody changed later. */
export interface FormerDecision {
  adminVerifiedStatus: CheckinState
  /** Whom it was about. */
  employeeId: string
  /** Empty for a face that counted at once. */
  verifiedBy: string
  verifiedAt: StoredDate
  verifyNote: string
}

/** Records of older pages lack fields. */
export interface Checkin {
  employeeId?: string
  employeeName?: string
  employeeCode?: string
  /** Vietnam's day. */
  checkinDate?: string
  checkinTime?: StoredDate
  /** 0 to 23, by the device's clock. */
  checkinHour?: number
  checkinMethod?: CheckinMethod
  /** Percent. */
  confidence?: number | null
  location?: { latitude: number; longitude: number; accuracy: number } | null
  /** Within 2 km; `distance` in metres. */
  nearestLot?: { lotName: string; farmName: string; distance: number } | null
  assignedLot?: string
  locationStatus?: 'OK'
  evidencePhotoUrl?: string
  exceptionReason?: string | null
  adminVerifiedStatus?: CheckinState
  noFace?: boolean
  /** Account of who made it. */
  teamLeaderId?: string
  teamLeaderName?: string
  /** Where the person works, "-" for nowhere: the server says so, and the heads of that department decide. */
  departmentId?: string
  createdAt?: StoredDate
  offlineSyncNote?: string
  verifiedBy?: string
  verifiedAt?: StoredDate
  verifyNote?: string
  /** Where two people may be meant: the other one. A reviewer says which. */
  lookalike?: Lookalike
  /** Oldest first. */
  formerDecisions?: FormerDecision[]
}

export const ROLL_STATUSES = ['present', 'absent', 'late', 'leave'] as const
export type RollStatus = (typeof ROLL_STATUSES)[number]

/** The older page's daily roll: records among the check-ins, with fields of their own. Neither page counts the other's. */
export interface RollEntry {
  /** A record of `diemdanh_employees`. */
  employeeId?: string
  employeeName?: string
  /** Some moment of the day. */
  date?: StoredDate
  time?: StoredDate
  status?: RollStatus
  method?: 'manual'
  /** User names. */
  checkedBy?: string
  updatedBy?: string
  note?: string
}
