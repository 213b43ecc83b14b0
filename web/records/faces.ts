// Face enrolments: `diemdanh_employees`, by account id, or `nv_` and the worker's code for people without an account.
import type { Lookalike } from './checkins'
import type { StoredDate } from './values'

export const FACES = 'diemdanh_employees'

export interface FaceEnrolment {
  name?: string
  employeeCode?: string
  department?: string
  /** In the order in which they were taken; `uploadedAt` as ISO text. */
  faceImages?: { angle: string; url: string; uploadedAt: string }[]
  /** 128 numbers, from the front photo. */
  faceDescriptor?: number[]
  hasOfflineDescriptor?: boolean
  enrolledAt?: StoredDate
  lastUpdated?: StoredDate
  /** Account id. */
  enrolledBy?: string
  status?: 'active' | 'deleted'
  /** The consent under which it was made: by the person alone, or on the device of whoever took the photos. */
  khuonMatDongY?: { hinhThuc: 'tu_ghi' | 'truc_tiep'; version: string; ghiNhanBoi?: string; at: StoredDate }
  doiId?: string
  toId?: string
  maNV?: string
  uploadedFrom?: 'local_sync'
  deletedAt?: StoredDate
  deletedBy?: string
  assignedLot?: string
}

/** Does the company hold face data of this person? */
export const holdsFace = (face: FaceEnrolment | undefined) =>
  !!face && face.status !== 'deleted' && (Array.isArray(face.faceDescriptor) || !!face.faceImages?.length)

/** What a look at a face gives. */
export interface FaceMatch {
  success: boolean
  employee?: {
    id: string
    name: string
    employeeCode?: string
    /** The same, for a face in the moving picture. */
    code?: string
    department?: string
    assignedLot?: string
    /** A person decides whether it is him. */
    isUnsure?: boolean
    /** Nearly as near: a person has to say which of the two it is. */
    lookalike?: Lookalike
  }
  /** Percent. */
  confidence?: number
  message?: string
  reason?: 'NO_REGISTERED' | 'NO_MATCH' | 'MODEL_NOT_READY' | 'NO_FACE' | 'LOW_SCORE' | 'FACE_TOO_SMALL' | 'ERROR'
}
