// Why a check-in is refused or waits for a reviewer, who decides on it, and whose face may be enrolled by whom.
import { isDeepStrictEqual } from 'node:util'
import { asPerson, BY_ANOTHER, decisionsOf, isWordOf } from '#diemdanh/checkin/core/record'
import {
  type Checkin,
  CHECKINS,
  NO_FACE_REASON,
  ROLL_STATUSES,
  type RollStatus,
  STRANGER_ALERTS,
} from '#records/checkins'
import { isFaceOf } from '#diemdanh/enrolment/core/roster'
import { isSure } from '#diemdanh/faces/core/match'
import { type FaceEnrolment, FACES, holdsFace } from '#records/faces'
import { CONSENTS, type Consents } from '#records/consents'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import type { StrangerAlert } from '#records/patrols'
import { addDays, dayOf, today } from '#utils/dates'
import { unaccented } from '#utils/text'
import type { FileAsk, FileRule, FileRules } from '#backend/files/contract'
import { Pace } from '#backend/pace'
import { isToldIn } from './attendance'
import { isCaller, signs } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { isOwnPhoto } from '#backend/rules/own-files'
import { type Asker, changed, isAdmin, isJustNow, isOwn, mayWrite, staff } from '#backend/rules/people'
import { CLOCK_SKEW } from './position-agreement'
import { holdsAll, insist } from '#backend/rules/refusal'
import {
  accountAt,
  departmentOf,
  faceAt,
  hasLeftTeam,
  leadsUnit,
  personNow,
  unitOfFace,
  workerAt,
  worksOn,
} from '#backend/rules/workplace'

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
const reviews = (ask: Ask) => ask.may('attendance.review:*')

/** Whose people it is about. A query says it, a record of earlier days may not. */
const placeOf = ({ doc, get, find }: Pick<Ask, 'doc' | 'get' | 'find'>) =>
  (doc?.departmentId as string | undefined) ?? departmentOf({ get, find }, doc?.employeeId, doc?.teamLeaderId)

/** Days that a check-in may have waited for the network and still counts without a reviewer. */
const MAX_DAYS_LATE = 14
const byFace = new Set(['FACE_ID_OFFLINE', 'PHOTO_RECOGNITION', 'FACE_ID_LIVE', 'FACE_ID_MULTIPLE', 'FACE_ID'])

/**
 * A device's clock may be wrong by hours; another day is for a reviewer, and so is one that is not the time's own. Around
 * midnight the server's time may belong to the next one.
 */
function isOfLately({ checkinDate = '', checkinTime }: Checkin) {
  if (!(checkinTime instanceof Date)) return false
  const near = (time: number) => [-CLOCK_SKEW, 0, CLOCK_SKEW].map((more) => dayOf(new Date(time + more)))
  const [last] = near(Date.now()).slice(-1)
  return (
    near(+checkinTime).includes(checkinDate) && checkinDate >= addDays(today(), -MAX_DAYS_LATE) && checkinDate <= last!
  )
}

interface Made extends Ask {
  checkin: Checkin
  /** Whom it is about, by the code of today. */
  who: string
  /** With the photo that the page has stored for it. */
  proven: boolean
}
/** Why a check-in does not count at once: pages then store it as one that waits for a reviewer. */
const countsAtOnce = holdsAll<Made>({
  'it is of the last days, at its own time': ({ checkin }) =>
    insist(isOfLately(checkin), `Không phải giờ của ${MAX_DAYS_LATE} ngày gần đây: chờ người duyệt.`),
  'the person worked here that day': (made) => {
    const { checkin, who, get } = made
    const { checkinDate: day = '' } = checkin
    const isHere = !!who && worksOn(get, who, day) && !hasLeftTeam(made, who, day)
    return insist(isHere, 'Người này không còn làm ở đây ngày đó: chờ người duyệt.')
  },
  'the company knows the face': (made) => {
    const { checkin, who, proven, get } = made
    const { checkinMethod: method = '', employeeId = '', confidence } = checkin
    const isClear = typeof confidence !== 'number' || isSure(1 - confidence / 100)
    const isKnown = proven && byFace.has(method) && isClear && mayKnow(made, who, faceAt(get, employeeId))
    return insist(method === 'MANUAL_OVERRIDE' || isKnown, 'Chưa nhận ra khuôn mặt đã đăng ký: chờ người duyệt.')
  },
  'without a face, who leads the person vouches for him': (made) => {
    const { checkin, who, may } = made
    const isVouched =
      checkin.exceptionReason === NO_FACE_REASON &&
      !isCaller(made, who) &&
      may(`attendance.decide:${departmentOf(made, who)}`)
    const words = 'Không dùng khuôn mặt thì quản lý của người đó xác nhận: chờ người duyệt.'
    return insist(checkin.checkinMethod !== 'MANUAL_OVERRIDE' || isVouched, words)
  },
})

/** The older page counts whatever bears a day and a status of its roll. */
const isOnRoll = ({ date, status }: Record<string, unknown>) => date !== undefined || status !== undefined

/** Written once, in the name of who makes it. */
function isNewCheckin(ask: Ask) {
  const checkin = ask.next as Checkin
  const { adminVerifiedStatus: status = '', evidencePhotoUrl, employeeId, verifiedBy, formerDecisions } = checkin
  const proven = isOwnPhoto(ask, evidencePhotoUrl, 'checkin_evidence', (name) => name.endsWith(`_${ask.id}.jpg`))
  const isMine = signs(ask, checkin.teamLeaderId, checkin.teamLeaderName)
  const isOpen = /^(PENDING|APPROVED)$/.test(status) && !verifiedBy && !formerDecisions
  const isSent = checkin.departmentId === undefined && isJustNow(checkin.createdAt)
  insist(isMine, 'Lượt này do người khác ghi: người đó đăng nhập trên máy này để gửi.')
  insist(isOpen && isSent, 'Giờ gửi, đơn vị và người duyệt được ghi sau khi gửi: tải lại trang rồi điểm danh lại.')
  insist(!evidencePhotoUrl || proven, 'Ảnh không phải của lượt này: điểm danh lại.')
  const made = { ...ask, checkin, who: employeeId ? personNow(ask.get, employeeId) : '', proven }
  return status === 'PENDING' || countsAtOnce(made)
}

/** A face that the company knows, and that the caller's device may know. */
function mayKnow(ask: Ask, id: string, face: FaceEnrolment | null) {
  if (!face || !holdsFace(face)) return false
  const account = accountAt(ask.get, id)
  if (account && !isEmployed(account)) return false
  return id === ask.caller?.uid || isOfCaller(ask, id, () => unitOfFace(ask.get, id, face))
}

const decision = new Set(['adminVerifiedStatus', 'verifiedBy', 'verifiedAt', 'verifyNote'])
/** Of a decided one: taken back or approved after all, with a reason, and what was decided before stays in it. */
const isAnotherDecision = (before: Checkin, next: Checkin) =>
  next.adminVerifiedStatus !== before.adminVerifiedStatus &&
  /^(APPROVED|REJECTED)$/.test(before.adminVerifiedStatus ?? '') &&
  !!next.verifyNote?.trim() &&
  isJustNow(next.verifiedAt) &&
  isDeepStrictEqual(next.formerDecisions, decisionsOf(before))

/** Under an id of nobody, or his own number in another form, a reviewer would vouch for himself. */
function namesSomebody({ get }: Ask, { employeeId: id = '', employeeCode }: Checkin) {
  if (!id) return !employeeCode // from a device that recognised nobody
  return !!accountAt(get, id) || (/^nv_[^/]+$/i.test(id) && (!!workerAt(get, id) || !!get(`${FACES}/${id}`)))
}

/** What somebody else has refused does not count after all because its maker says so. */
const overrules = ({ caller }: Ask, { adminVerifiedStatus, verifiedBy, teamLeaderId }: Checkin) =>
  adminVerifiedStatus === 'REJECTED' && !!verifiedBy && verifiedBy !== caller?.uid && teamLeaderId === caller?.uid

/**
 * In one's own name, by those to whom the page shows the queue; nobody vouches for himself. The photo may show somebody
 * else, who worked here that day.
 */
function isDecision(ask: Ask) {
  const [before, next] = [ask.doc, ask.next] as [Checkin | null, Checkin]
  if (!before || next.verifiedBy !== ask.caller?.uid || !/^(APPROVED|REJECTED)$/.test(next.adminVerifiedStatus ?? ''))
    return false
  const open = before.adminVerifiedStatus === 'PENDING'
  if (!open && !isAnotherDecision(before, next)) return false
  const { employeeId: id = '', employeeName: name = '', employeeCode = '' } = next
  const other = id !== (before.employeeId ?? '') && asPerson(before, { id, name, employeeCode })
  if (other && !worksOn(ask.get, id, before.checkinDate ?? '')) return false
  const mayChange = (field: string) =>
    decision.has(field) ||
    (!open && field === 'formerDecisions') ||
    (other && isDeepStrictEqual(ask.next![field], (other as Record<string, unknown>)[field]))
  const places = [placeOf(ask), ...(other ? [departmentOf(ask, id, before.teamLeaderId)] : [])]
  return (
    changed(ask).every(mayChange) &&
    (isAdmin(ask) || ![before.employeeId, next.employeeId].some((id) => isCaller(ask, id))) &&
    places.every((place) => ask.may(`attendance.decide:${place}`)) &&
    insist(
      next.adminVerifiedStatus === 'REJECTED' || namesSomebody(ask, next),
      'Chưa rõ người trong ảnh: hãy chọn người rồi duyệt.',
    ) &&
    insist(isAdmin(ask) || next.adminVerifiedStatus === 'REJECTED' || !isWordOf(ask.caller?.uid, before), BY_ANOTHER) &&
    insist(
      isAdmin(ask) || !overrules(ask, before),
      'Lượt này do bạn ghi và người khác đã từ chối: nhờ người đó duyệt lại.',
    )
  )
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
  return mine && ask.may(`attendance.review:${departmentOf(ask, next.employeeId)}`)
}

/** A device brings what it kept of a whole team for a fortnight; those who decide see all that waits. Then three a minute. */
const BURST = 1500

const checkin: Rule = {
  pace: new Pace(BURST, 20_000),
  read: (ask) =>
    ask.may('attendance.review') ||
    either(
      () => ask.may(`attendance.review:${ask.doc ? placeOf(ask) : '*'}`),
      () => ask.doc?.teamLeaderId === ask.caller?.uid,
      () => ask.doc?.employeeId === ask.caller?.uid,
    ),
  write(ask) {
    if (!ask.next) return isAdmin(ask)
    if (!ask.doc) return isOnRoll(ask.next) ? isRollEntry(ask) : isNewCheckin(ask)
    return insist(
      isDecision(ask) || isRollEntry(ask),
      'Lượt này đã lưu: một quản lý khác của người đó duyệt hoặc từ chối.',
    )
  },
}

/** Whose faces the caller's device keeps: of all units, of one, or of his own people. The page offers the same ones. */
const isOfCaller = (ask: Ask, id: string, unit: () => unknown) =>
  ask.may('faces') || ask.may(`faces:${String(unit())}`) || ask.may(`attendance.lead:${departmentOf(ask, id)}`)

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

/** A number goes on to somebody else once its holder has left: the new one answers for himself. */
function hasPassedOn({ id, get }: Pick<Ask, 'id' | 'get'>, former: Personnel | null) {
  const { ten_nhanvien: name } = workerAt(get, id) ?? {}
  const hasLeft = former?.status === 'resigned' || former?.status === 'deleted'
  return hasLeft && !!name && unaccented(name) !== unaccented(nameOfPerson(former))
}

/**
 * Whoever took his consent back is asked himself: the word of a colleague or an administrator does not bring his face
 * back, also not under his number among the workers.
 */
function hasWithdrawn({ id: asked, doc, get, find }: Pick<Ask, 'id' | 'doc' | 'get' | 'find'>) {
  const id = personNow(get, asked)
  const accounts = [id]
  if (id.startsWith('nv_')) {
    const people = ['employeeCode', 'code'].flatMap((field) => find(PERSONNEL, field, '>', ''))
    const own = people.filter((one) => isFaceOf(id, String(one.id), one)).map((one) => String(one.id))
    accounts.push(...own, ...(isFaceOf(id, '', accountAt(get, doc?.deletedBy) ?? {}) ? [String(doc!.deletedBy)] : []))
  }
  return accounts.some(
    (uid) =>
      (get(`${CONSENTS}/${uid}`) as Consents | null)?.khuonMat?.action === 'withdraw' &&
      (uid === id || !hasPassedOn({ id, get }, accountAt(get, uid))),
  )
}

/** A new enrolment may name the unit of who is in no register; of somebody in another department it would be made up. */
function saysUnit(ask: Ask) {
  const account = accountAt(ask.get, ask.id)
  return !account || (!!account.department && account.department === staff(ask)?.department)
}

/** Everybody enrols himself. Only administrators of attendance take a face out. */
const enrolment: Rule = {
  // Colleagues' devices get from `unitFaces` what they know people by, and nothing else. Auditors see no faces.
  read: (ask) =>
    either(
      () => mayWrite(ask) && (ask.may('attendance.all') || leadsUnit(ask.may, ask.doc?.doiId)),
      () => isOwn(ask),
    ),
  write: (ask) => {
    if (!ask.next) return isAdmin(ask)
    const asksHer = isOwn(ask) || ask.next.status === 'deleted' || !hasWithdrawn(ask)
    const heard = () =>
      insist(asksHer, 'Người này đã rút lại đồng ý dùng khuôn mặt: chỉ chính người đó đăng ký lại được.')
    if (ask.may('attendance.admin')) return heard()
    const { status, enrolledBy } = ask.next as FaceEnrolment
    if (status !== 'active' || enrolledBy !== ask.caller?.uid || !isAgreed(ask)) return false
    if (!worksOn(ask.get, ask.id, today())) return false
    const enrolsOthers = reviews(ask) || !ask.may('own.guard')
    const unit = () => unitOfFace(ask.get, ask.id, ask.doc, saysUnit(ask) ? ask.next : null)
    return isOwn(ask) || (enrolsOthers && isOfCaller(ask, ask.id, unit) && heard())
  },
}

// ---- their photos

/** Of a photo that has no record yet: who sent it asks for its address. */
const isSender = ({ caller, file }: FileAsk) => !!caller && file?.sender === caller.uid
const DAY = 86_400_000

/**
 * Photos that prove something are never replaced, only administrators take them out or list them. Who sent one learns its
 * address.
 */
const evidence = (sees: (ask: FileAsk, name: string) => boolean, sent = isSender): FileRule => ({
  read: (ask) => isAdmin(ask) || (mayWrite(ask) && !!ask.file && (sent(ask) || sees(ask, ask.rest.join('/')))),
  write: (ask) => (ask.next ? !ask.file && ask.may('open.diemdanh') : isAdmin(ask)),
  limit: 16 * 1024 ** 2,
  personal: true,
  jpeg: true,
})
const recordOf = (name: string) => /^[a-z]+_\d+_(.+)\.jpg$/.exec(name)?.[1]

/** Whoever answers for the person, as the text says to which he agreed: his heads, the personnel office, administrators. */
function answersFor(ask: Asker, id: string) {
  const { get, may: holds } = ask
  const face = get(`${FACES}/${id}`) as FaceEnrolment | null
  const unit = unitOfFace(get, id, face)
  const department = accountAt(get, id)?.department
  const leads = department ? holds(`attendance.lead:${department}`) : leadsUnit(holds, unit)
  return leads || (department ? holds(`people.keep:${department}`) : !!unit && holds(`files.keep:${unit}`))
}

export const attendancePhotos: FileRules = {
  checkin_evidence: evidence((ask, name) => {
    const checkin = ask.get(`${CHECKINS}/${recordOf(name)}`) as Checkin | null
    const { teamLeaderId, employeeId, departmentId } = checkin ?? {}
    const mine = [teamLeaderId, employeeId].includes(ask.caller!.uid)
    return !!checkin && (mine || ask.may(`attendance.review:${departmentId ?? '*'}`))
  }),
  // Whoever enrolled a colleague keeps no key to his face.
  face_enrollments: evidence(
    (ask, name) => {
      const id = /^enroll_(.+)_[a-z]+_\d+\.jpg$/.exec(name)?.[1]
      return !!id && (id === ask.caller!.uid || answersFor(ask, id))
    },
    (ask) => isSender(ask) && ask.file!.created > Date.now() - DAY,
  ),
  patrol_evidence: evidence((ask, name) => {
    const id = recordOf(name)
    const alert = ask.get(`${STRANGER_ALERTS}/${id}`) as StrangerAlert | null
    return ask.may('attendance.all') || (!!alert && isToldIn(ask, () => alert.reportedByDepartment))
  }),
}

export const rules: Rules = { [CHECKINS]: checkin, [FACES]: enrolment }
