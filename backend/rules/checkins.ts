// Check-ins, who decides on them, and whose face may be enrolled by whom.
import { administersAttendance, guards, reviews } from '#diemdanh/core/roles'
import { matchNongTruong } from '#diemdanh/place/core/lots'
import { type Checkin, CHECKINS, NO_FACE_REASON } from '#records/checkins'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { teams } from '#records/teams'
import type { Unit } from '#records/units'
import type { Worker } from '#records/workers'
import { documentId } from '#utils/text'
import { kinds, watches } from './attendance'
import type { Ask, Rule, Rules } from './index'
import { type Asker, changed, isAdmin, isOwn, mayWrite, staff } from './people'

/** A query says one of the two fields at most; asking for the other is no reason to refuse it. */
const either = (...tests: (() => boolean)[]) =>
  tests.some((test) => {
    try {
      return test()
    } catch {
      return false
    }
  })

/** Sees the tab for review. */
const decides = (ask: Asker) => kinds(ask).some(reviews)

/** Written once, in the name of who makes it. A face that was recognised counts at once, with its photo as evidence. */
function isNewCheckin(ask: Ask) {
  const { adminVerifiedStatus, checkinMethod, exceptionReason, evidencePhotoUrl, teamLeaderId, verifiedBy } =
    ask.next as Checkin
  if (ask.doc || teamLeaderId !== ask.caller?.uid || verifiedBy) return false
  if (adminVerifiedStatus === 'PENDING') return true
  if (adminVerifiedStatus !== 'APPROVED') return false
  if (checkinMethod === 'MANUAL_OVERRIDE') return exceptionReason === NO_FACE_REASON && watches(ask)
  return checkinMethod !== 'OFFLINE_SYNC' && /checkin_evidence(%2F|\/)/.test(String(evidencePhotoUrl))
}

const decision = new Set(['adminVerifiedStatus', 'verifiedBy', 'verifiedAt', 'verifyNote'])
/** Once, in one's own name. */
function isDecision(ask: Ask) {
  const { adminVerifiedStatus, verifiedBy } = ask.next as Checkin
  const open = ask.doc?.adminVerifiedStatus === 'PENDING' && /^(APPROVED|REJECTED)$/.test(adminVerifiedStatus ?? '')
  return open && verifiedBy === ask.caller?.uid && changed(ask).every((field) => decision.has(field)) && decides(ask)
}

const checkin: Rule = {
  read: (ask) =>
    decides(ask) ||
    (!!staff(ask) &&
      either(
        () => ask.doc?.teamLeaderId === ask.caller?.uid,
        () => ask.doc?.employeeId === ask.caller?.uid,
      )),
  write: (ask) => mayWrite(ask) && (ask.next ? isNewCheckin(ask) || isDecision(ask) : isAdmin(ask)),
}

/** Where the person of a face works: by the catalogue, else by the enrolment as it was. What a write says counts last. */
function unitOfFace({ id, doc, next, get }: Ask) {
  const account = get(`${PERSONNEL}/${id}`) as Personnel | null
  const code = account ? account.employeeCode || account.code : id.replace(/^nv_/, '')
  const worker = code && (get(`${COL.workers}/${documentId(code.toUpperCase())}`) as Worker | null)
  return (worker && worker.idphongban) || doc?.doiId || next?.doiId
}

/** The people of a unit enrol each other; whose unit nobody knows may do so everywhere, as managers do. */
function enrolsFor(ask: Ask, unit: unknown) {
  if (watches(ask)) return true
  if (kinds(ask).some(guards)) return false
  const { employeeCode, code, assignments = [] } = staff(ask)!
  const number = documentId((employeeCode || code || '').toUpperCase())
  const own = (ask.get(`${COL.workers}/${number}`) as Worker | null)?.idphongban
  if (own) return own === unit
  const names = assignments.map(({ departmentName }) => departmentName)
  const team = Object.values(teams).find((name) => names.some((department) => matchNongTruong(name, department)))
  const title = unit && (ask.get(`${COL.doi}/${documentId(String(unit))}`) as Unit | null)?.ten_doi
  return !team || matchNongTruong(team, String(title ?? ''))
}

/** Everybody enrols himself. Only administrators of attendance take a face out. */
const enrolment: Rule = {
  read: (ask) => !!staff(ask),
  write: (ask) => {
    if (!mayWrite(ask) || !ask.next) return isAdmin(ask)
    if (kinds(ask).some(administersAttendance)) return true
    const { status, enrolledBy } = ask.next as FaceEnrolment
    return status === 'active' && enrolledBy === ask.caller?.uid && (isOwn(ask) || enrolsFor(ask, unitOfFace(ask)))
  },
}

export const rules: Rules = { [CHECKINS]: checkin, [FACES]: enrolment }
