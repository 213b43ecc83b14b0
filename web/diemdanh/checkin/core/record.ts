// What a check-in is stored as, and whether it counts at once or waits for a reviewer.
import type { FoundLot } from '#diemdanh/place/core/lots'
import {
  type Checkin,
  type CheckinMethod,
  type FormerDecision,
  type Lookalike,
  NO_FACE_REASON,
} from '#records/checkins'
import { dayOf, timeOf } from '#utils/dates'

/** Who is checked in. */
export interface Person {
  id: string
  name: string
  employeeCode?: string
  assignedLot?: string
  /** A reviewer says whether it is him. */
  isUnsure?: boolean
  /** Somebody else who may be meant: a reviewer says which of them it is. */
  lookalike?: Lookalike
}
/** Why somebody is checked in by hand, by what the record holds; other reasons stand there in words. */
export const MANUAL_REASONS: Record<string, string> = {
  [NO_FACE_REASON]: 'Không đồng ý dùng khuôn mặt (quản lý xác nhận, không chụp ảnh)',
  accident: 'Tai nạn/Băng bó khuôn mặt',
  ai_fail: 'AI không nhận diện được',
  camera_broken: 'Camera thiết bị hỏng/mờ',
  other: 'Lý do khác',
}
/** Metres to a lot that is still the place of the check-in. */
const NEAR_METRES = 2000

/** Only a manager who knows the person in front of him confirms without a face. */
export const checkinState = (method: CheckinMethod, reason: string | null, manager: boolean) =>
  method !== 'MANUAL_OVERRIDE' || (reason === NO_FACE_REASON && manager) ? 'APPROVED' : 'PENDING'

export const lotNameOf = (lot: Pick<FoundLot, 'malo' | 'name'>) => lot.malo || lot.name || 'Lô'

export const nearLot = (lot: FoundLot | null) =>
  lot && lot.distance <= NEAR_METRES
    ? { lotName: lot.malo || lot.name || '', farmName: lot.nongTruong || '', distance: lot.distance }
    : null

interface Made {
  person: Person
  method: CheckinMethod
  confidence?: number
  /** Of a check-in by hand. */
  reason?: string
  manager: boolean
  at: Date
  place: Checkin['location']
  lot: FoundLot | null
  by: { uid: string; name: string }
}

/** Without its photo, and without the server's times. */
export function checkinRecord({ person, method, confidence, reason, manager, at, place, lot, by }: Made): Checkin {
  const exceptionReason = method === 'MANUAL_OVERRIDE' ? reason || null : null
  return {
    employeeId: person.id,
    employeeName: String(person.name ?? ''), // a number of an older list would be refused
    employeeCode: String(person.employeeCode ?? ''),
    checkinDate: dayOf(at),
    checkinHour: Number(timeOf(at).slice(0, 2)),
    checkinMethod: method,
    confidence: confidence ?? null,
    location: place ?? null,
    nearestLot: place ? nearLot(lot) : null,
    assignedLot: person.assignedLot ?? '',
    locationStatus: 'OK',
    exceptionReason,
    adminVerifiedStatus: person.isUnsure ? 'PENDING' : checkinState(method, exceptionReason, manager),
    ...(person.lookalike && { lookalike: person.lookalike }),
    noFace: exceptionReason === NO_FACE_REASON,
    teamLeaderId: by.uid,
    teamLeaderName: by.name,
  }
}

/** His own word about somebody else proves nothing more when he confirms it himself. */
export const isWordOf = (uid: unknown, { checkinMethod, exceptionReason, teamLeaderId }: Checkin) =>
  checkinMethod === 'MANUAL_OVERRIDE' && exceptionReason !== NO_FACE_REASON && !!uid && teamLeaderId === uid
export const BY_ANOTHER = 'Lượt này do bạn ghi tay: quản lý khác, giám đốc hoặc quản trị viên duyệt.'

/** A reviewer saw somebody else in the photo. The record goes on naming both. */
export const asPerson = (
  { employeeId, employeeName = '', employeeCode = '' }: Checkin,
  { id, name, employeeCode: code }: Lookalike,
) => ({
  employeeId: id,
  employeeName: name,
  employeeCode: code,
  ...(employeeId && { lookalike: { id: employeeId, name: employeeName, employeeCode } }),
})

/** What a decided check-in keeps of its decisions when somebody changes the last one. */
export const decisionsOf = (checkin: Checkin): FormerDecision[] => [
  ...(checkin.formerDecisions ?? []),
  {
    adminVerifiedStatus: checkin.adminVerifiedStatus ?? 'APPROVED',
    employeeId: checkin.employeeId ?? '',
    verifiedBy: checkin.verifiedBy ?? '',
    verifiedAt: checkin.verifiedAt ?? null,
    verifyNote: checkin.verifyNote ?? '',
  },
]
