// Check-ins, who decides on them, and whose face may be enrolled by whom.
import { type Checkin, CHECKINS, NO_FACE_REASON, ROLL_STATUSES, type RollStatus } from '#records/checkins'
import { type FaceEnrolment, FACES, holdsFace } from '#records/faces'
import { COL } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import type { Worker } from '#records/workers'
import { addDays, dayOf, today } from '#utils/dates'
import { documentId } from '#utils/text'
import { isOwnPhoto, may, watches } from './attendance'
import type { Ask, Rule, Rules } from './index'
import { changed, isAdmin, isJustNow, isOwn, mayWrite, staff } from './people'

/** A query says one of the two fields at most; asking for the other is no reason to refuse it. */
const either = (...tests: (() => boolean)[]) =>
  tests.some((test) => {
    try {
      return test()
    } catch {
      return false
    }
  })

/** Sees the tabs for review and report. */
const decides = (ask: Ask) => may(ask, 'attendance.review:*')

/** Days that a check-in may have waited for the network and still counts without a reviewer. */
const LATEST = 14
const byFace = new Set(['FACE_ID_OFFLINE', 'PHOTO_RECOGNITION', 'FACE_ID_LIVE', 'FACE_ID_MULTIPLE', 'FACE_ID'])

/** A device's clock may be wrong by hours; another day is for a reviewer. */
const isOfLately = ({ checkinDate = '', checkinTime }: Checkin) =>
  [checkinDate, checkinTime instanceof Date ? dayOf(checkinTime) : ''].every(
    (day) => day >= addDays(today(), -LATEST) && day <= addDays(today(), 1),
  )

/** Managers' lists show it: one with a time of its own would stand at their top for ever, one of another kind stop them. */
const isReadable = ({ employeeName = '', employeeCode = '', confidence = null, createdAt }: Checkin) =>
  [employeeName, employeeCode].every((text) => typeof text === 'string') &&
  (confidence === null || typeof confidence === 'number') &&
  isJustNow(createdAt)

/**
 * Written once, in the name of who makes it. What counts at once is a face that the company knows, with the photo as
 * evidence, or somebody whom his manager knows; everything else waits for a reviewer.
 */
function isNewCheckin(ask: Ask) {
  const checkin = ask.next as Checkin
  const { adminVerifiedStatus, checkinMethod, employeeId, exceptionReason, evidencePhotoUrl } = checkin
  if (ask.doc || checkin.teamLeaderId !== ask.caller?.uid || checkin.verifiedBy || !isReadable(checkin)) return false
  const proven = isOwnPhoto(ask, evidencePhotoUrl, 'checkin_evidence', (name) => name.endsWith(`_${ask.id}.jpg`))
  if (evidencePhotoUrl && !proven) return false
  if (adminVerifiedStatus === 'PENDING') return true
  if (adminVerifiedStatus !== 'APPROVED' || !employeeId || !isOfLately(checkin)) return false
  if (checkinMethod === 'MANUAL_OVERRIDE') return exceptionReason === NO_FACE_REASON && watches(ask)
  return proven && byFace.has(checkinMethod!) && holdsFace(ask.get(`${FACES}/${employeeId}`) as FaceEnrolment)
}

const decision = new Set(['adminVerifiedStatus', 'verifiedBy', 'verifiedAt', 'verifyNote'])
/** Once, in one's own name, by those to whom the page shows the queue. */
function isDecision(ask: Ask) {
  const { adminVerifiedStatus, verifiedBy } = ask.next as Checkin
  const open = ask.doc?.adminVerifiedStatus === 'PENDING' && /^(APPROVED|REJECTED)$/.test(adminVerifiedStatus ?? '')
  return open && verifiedBy === ask.caller?.uid && changed(ask).every((field) => decision.has(field)) && watches(ask)
}

const ofRoll = new Set('employeeId employeeName date time status method checkedBy createdAt updatedAt'.split(' '))
const ofCorrection = new Set(['status', 'updatedBy', 'updatedAt'])

/** The daily roll of the older page: other fields, so that neither page counts the other's. Whoever decides keeps it. */
function isRollEntry(ask: Ask) {
  const next = ask.next!
  const me = staff(ask)!.username || 'system'
  if ((ask.doc ?? next).method !== 'manual' || !ROLL_STATUSES.includes(next.status as RollStatus)) return false
  const mine = ask.doc
    ? next.updatedBy === me && changed(ask).every((field) => ofCorrection.has(field))
    : next.checkedBy === me &&
      changed(ask).every((field) => ofRoll.has(field)) &&
      !!ask.get(`${FACES}/${next.employeeId}`)
  return mine && decides(ask)
}

const checkin: Rule = {
  read: (ask) =>
    decides(ask) ||
    (!!staff(ask) &&
      either(
        () => ask.doc?.teamLeaderId === ask.caller?.uid,
        () => ask.doc?.employeeId === ask.caller?.uid,
      )),
  write: (ask) => mayWrite(ask) && (ask.next ? isNewCheckin(ask) || isDecision(ask) || isRollEntry(ask) : isAdmin(ask)),
}

/** Where the person of a face works: by the catalogue, else by the enrolment as it was. What a write says counts last. */
function unitOfFace({ id, doc, next, get }: Ask) {
  const account = get(`${PERSONNEL}/${id}`) as Personnel | null
  const code = account ? account.employeeCode || account.code : id.replace(/^nv_/, '')
  const worker = code && (get(`${COL.workers}/${documentId(code.toUpperCase())}`) as Worker | null)
  return (worker && worker.idphongban) || doc?.doiId || next?.doiId
}

/** Whose faces the caller's device keeps: of all units, or of one. The page offers the same ones. */
const isOfCaller = (ask: Ask, unit: () => unknown) => may(ask, 'faces') || may(ask, `faces:${String(unit())}`)

/**
 * The person has been asked now, and photographed: nobody brings a face back that was taken out, or puts another in its
 * place, with the consent of former days.
 */
function isAgreed(ask: Ask) {
  const { khuonMatDongY: consent, faceImages } = ask.next as FaceEnrolment
  const asked = isOwn(ask) ? consent?.hinhThuc === 'tu_ghi' : consent?.ghiNhanBoi === ask.caller?.uid
  const belongs = (name: string) => name.startsWith(`face_enrollments/enroll_${ask.id}_`)
  const photographed = (images: FaceEnrolment['faceImages']) =>
    !!images?.length && images.every(({ url }) => isOwnPhoto(ask, url, 'face_enrollments', belongs))
  return asked && isJustNow(consent?.at) && changed(ask).includes('faceImages') && photographed(faceImages)
}

/** Everybody enrols himself. Only administrators of attendance take a face out. */
const enrolment: Rule = {
  read: (ask) =>
    !!staff(ask) &&
    either(
      () => isOfCaller(ask, () => ask.doc?.doiId),
      () => isOwn(ask),
    ),
  write: (ask) => {
    if (!mayWrite(ask) || !ask.next) return isAdmin(ask)
    if (may(ask, 'attendance.admin')) return true
    const { status, enrolledBy } = ask.next as FaceEnrolment
    if (status !== 'active' || enrolledBy !== ask.caller?.uid || !isAgreed(ask)) return false
    const enrolsOthers = decides(ask) || !may(ask, 'own.guard')
    return isOwn(ask) || (enrolsOthers && isOfCaller(ask, () => unitOfFace(ask)))
  },
}

export const rules: Rules = { [CHECKINS]: checkin, [FACES]: enrolment }
