// Surprise checks in the gardens, and the alerts about people whom nobody knows.
import type { StoredDate } from './values'

export interface Patrol {
  patrolDate: string
  patrolTime: StoredDate
  patrolBy: string
  patrolByName: string
  location: { latitude: number; longitude: number; accuracy: number } | null
  nearestLot: { lotName: string; farmName: string; distance: number } | null
  checkResult: 'IDENTIFIED' | 'UNKNOWN'
  employeeId: string | null
  employeeName: string | null
  employeeCode: string | null
  expectedLot: string | null
  isViolation: boolean
  imageBase64?: string | null
  evidencePhotoUrl: string
  syncStatus?: 'pending' | 'synced'
  createdAt?: StoredDate
  syncedFromOffline?: true
}

export interface StrangerAlert {
  type: 'STRANGER_DETECTED'
  title?: string
  message?: string
  location?: Patrol['location']
  locationText?: string
  coordinates?: string
  nearestLot?: Patrol['nearestLot']
  evidencePhotoUrl?: string
  reportedBy?: string
  reportedByName?: string
  reportedByDepartment?: string
  reportedByDepartmentName?: string
  patrolDate?: string
  patrolTime?: string
  createdAt?: StoredDate
  /** Accounts. */
  readBy?: string[]
  status?: 'new'
}
