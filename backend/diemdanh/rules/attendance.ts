// Attendance and the guards: their positions are for the guard himself and for those who watch over them.
import { isDeepStrictEqual } from 'node:util'
import { PATROLS, STRANGER_ALERTS } from '#records/checkins'
import {
  DELETION_LOG,
  GUARD_EVENTS,
  GUARD_POINTS,
  GUARD_STATUS,
  GUARD_TRACKS,
  type GuardPoint,
  LIVE_GUARDS,
  type LiveGuard,
  OWN_POINTS,
  WORK_ZONES,
  WORK_ZONES_FIELDS,
} from '#records/guards'
import type { StoredDate } from '#records/values'
import { instantOf } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isSeenBy, placeOf } from '#diemdanh/watch/core/entries'
import type { Viewer } from '#diemdanh/watch/core/zones'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { isOwnPhoto } from '#backend/rules/own-files'
import { type Asker, changed, colleagues, isAdmin, isJustNow, isNotAhead, isOwn, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { hasAgreed, CLOCK_SKEW } from './position-agreement'
import type { Right } from '#utils/account/rights'

/** Heads of units, supervisors and the administrators of attendance follow guards; most of them only their own. */
export const watches = (ask: Asker) => ask.may('attendance.lead:*')

/** Boards ask for what is newer than the last of what they know. */
const isTimely = (time: unknown) => {
  const at = instantOf(time as StoredDate) // packages of the way carry none
  return !at || isNotAhead(+at)
}

const catalogs = { department: DEPARTMENTS, position: POSITIONS }
const placed = ({ get }: Pick<Asker, 'get'>, person: Personnel) =>
  placeOf(person, (kind, id) => (id && !id.includes('/') && (get(`${catalogs[kind]}/${id}`)?.name as string)) || '')

/** As whom the caller looks at the others. */
function viewerOf(ask: Asker): Viewer {
  const me = staff(ask)
  const { departmentName, department } = me ? placed(ask, me) : {}
  const others = me?.appRolesCache?.diemdanh?.scopes?.departments?.filter((id) => ask.may(`attendance.lead:${id}`))
  return { departmentName, department, others, seesAll: ask.may('attendance.all') }
}

/** Positions are open to who watches over the person. Undefined: everybody's. */
export function watchesOver(ask: Asker, uid?: unknown) {
  if (ask.may('attendance.all')) return true
  if (!watches(ask) || typeof uid !== 'string' || !uid || uid.includes('/')) return false
  const person = ask.get(`${PERSONNEL}/${uid}`) as Personnel | null
  if (!person) return false
  // Also those whose head he stands in for.
  return (
    isSeenBy(viewerOf(ask), placed(ask, person)) ||
    (!!person.department && ask.may(`attendance.lead:${person.department}`))
  )
}
const isGuard = (ask: Asker) => ask.may('own.guard')

/** A guard's own sign of life. A new place asks for his agreement, and after the end of the shift there is none. */
export function mayReport(
  ask: Pick<Ask, 'caller' | 'may' | 'get' | 'find'>,
  doc: LiveGuard | null,
  next: LiveGuard | null,
) {
  if (!isGuard(ask)) return false
  const placed = (['latitude', 'longitude', 'lastGpsUpdateAt'] as const).some(
    (field) => next?.[field] !== undefined && next[field] !== doc?.[field],
  )
  if (!placed) return true
  return next?.trackingState === 'offduty' ? doc?.trackingState !== 'offduty' : hasAgreed(ask)
}

/** A point of one's own way: with an agreement, and for guards while they are on duty. */
function mayRecord(ask: Ask) {
  const { isSecurity, timestamp } = ask.next as unknown as GuardPoint
  const guard = (ask.live(`${LIVE_GUARDS}/${ask.caller!.uid}`) ?? {}) as LiveGuard
  const { trackingState, offDutyAt = 0 } = guard
  const at = instantOf(timestamp) // packages of the way carry none
  if (at && trackingState === 'offduty' && +at > offDutyAt + CLOCK_SKEW) return false
  // Who got another position since may still have his last way on the telephone. Only guards have such a sign of life.
  const wasGuard = () => !!at && !!guard.isSecurity && +at <= Number(instantOf(staff(ask)?.updatedAt))
  return (!isSecurity || isGuard(ask) || wasGuard()) && hasAgreed(ask, timestamp)
}

/** The same record sent once more, by a device that did not hear the answer. */
const again = ({ doc, next }: Ask) =>
  changed({ doc, next }).every((field) => field === 'timestamp' || field === 'syncedFromOffline')

/** Written once by the person that it is about, and taken out by administrators alone. `see`: who reads those of all. */
const own = (field: string, who: (ask: Ask) => boolean, see: Right = 'attendance.all') => ({
  read: (ask: Ask) => ask.may(see) || ask.doc?.[field] === ask.caller?.uid || watchesOver(ask, ask.doc?.[field]),
  write: (ask: Ask) =>
    ask.next
      ? (!ask.doc || again(ask)) && ask.next[field] === ask.caller?.uid && isTimely(ask.next.timestamp) && who(ask)
      : isAdmin(ask),
})

/** It rings at the managers' telephones, with its photo. */
const isNewAlert = (ask: Ask) => {
  const { reportedBy, reportedByName, readBy, createdAt, evidencePhotoUrl: photo } = ask.next!
  return (
    signs(ask, reportedBy, reportedByName) &&
    isDeepStrictEqual(readBy, []) &&
    isJustNow(createdAt) &&
    (!photo || isOwnPhoto(ask, photo, 'patrol_evidence', (name) => name.endsWith(`_${ask.id}.jpg`)))
  )
}
/** For the people of the department that reported it, its heads, and who sees all units. */
export const isToldIn = (ask: Asker, department: () => unknown) =>
  ask.may('attendance.all') ||
  department() === staff(ask)?.department ||
  ask.may(`attendance.lead:${String(department())}`)
const seesAlert = (ask: Ask) => isToldIn(ask, () => ask.doc?.reportedByDepartment)

/** The caller has read it, too; the others stay in the list. */
const isRead = ({ doc, next, caller }: Ask) => {
  const [before, after] = [doc, next].map((alert) => new Set((alert?.readBy ?? []) as string[]))
  return (
    isDeepStrictEqual(after, before!.add(caller!.uid)) && changed({ doc, next }).every((field) => field === 'readBy')
  )
}

/** Supervisors' lists begin with the latest: one of a time to come would stay there. */
const isNewPatrol = (ask: Ask) =>
  !ask.doc &&
  signs(ask, ask.next!.patrolBy, ask.next!.patrolByName) &&
  insist(
    isNotAhead(instantOf(ask.next!.patrolTime as StoredDate)?.getTime()),
    'Đồng hồ máy này chạy trước: chỉnh lại rồi gửi.',
  )

export const rules: Rules = {
  /** Whoever scans writes his own; heads take their own patrols out, who sees all units all. */
  [PATROLS]: {
    read: (ask) => ask.may('attendance.all') || ask.doc?.patrolBy === ask.caller?.uid,
    write: (ask) =>
      ask.next
        ? isNewPatrol(ask)
        : ask.may('attendance.all') || (ask.doc?.patrolBy === ask.caller?.uid && ask.may('attendance.review:*')),
  },
  /** For the managers of the reporter's department; each adds himself to those who have read it. */
  [STRANGER_ALERTS]: {
    read: seesAlert,
    write: (ask) => !!ask.next && (ask.doc ? seesAlert(ask) && isRead(ask) : isNewAlert(ask)),
  },
  [GUARD_STATUS]: {
    read: (ask) => watchesOver(ask) || isOwn(ask) || watchesOver(ask, ask.id),
    write: (ask) => (ask.next ? isOwn(ask) && mayReport(ask, ask.doc, ask.next) : isAdmin(ask)),
  },
  [GUARD_TRACKS]: own('employeeId', (ask) => isGuard(ask) && mayRecord(ask)),
  [GUARD_POINTS]: own('employeeId', mayRecord),
  // They hold no positions.
  [GUARD_EVENTS]: own('odoo_id', isGuard, 'attendance.lead:*'),
  [OWN_POINTS]: own('employeeId', mayRecord),
  [WORK_ZONES]: {
    holds: WORK_ZONES_FIELDS,
    read: colleagues,
    write: watches,
  },
  /** Who deleted positions says so, in his own name. */
  [DELETION_LOG]: { read: isAdmin, write: (ask) => isAdmin(ask) && !ask.doc && ask.next?.actorUid === ask.caller?.uid },
}
