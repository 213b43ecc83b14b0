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
} from '#records/guards'
import { instantOf } from '#utils/dates'
import type { Ask, Rules } from './index'
import { type Asker, changed, isAdmin, isJustNow, isOwn, mayWrite, staff } from './people'
import { agreed, SKEW } from './position-agreement'
import { holds, type Right } from '#utils/rights'
import { rightsOf } from './rights-of'

type Asks = Asker & { may?: (right: Right) => boolean; find?: Ask['find'] }
/** The real-time tree asks without a judge. */
export const may = (ask: Asks, right: Right) =>
  ask.may?.(right) ?? (!!ask.caller && holds(rightsOf({ get: ask.get, find: ask.find! }, ask.caller.uid), right, true))

/** Managers, supervisors and the administrators of attendance follow the guards. */
export const watches = (ask: Asks) => may(ask, 'attendance.lead')
const isGuard = (ask: Asks) => may(ask, 'own.guard')

/** A guard's own sign of life. A new place asks for his agreement, and after the end of the shift there is none. */
export function mayReport(ask: Pick<Ask, 'caller' | 'get' | 'find'>, doc: LiveGuard | null, next: LiveGuard | null) {
  if (!isGuard(ask)) return false
  const placed = (['latitude', 'longitude', 'lastGpsUpdateAt'] as const).some(
    (field) => next?.[field] !== undefined && next[field] !== doc?.[field],
  )
  if (!placed) return true
  return next?.trackingState === 'offduty' ? doc?.trackingState !== 'offduty' : agreed(ask)
}

/** A point of one's own way: with an agreement, and for guards while they are on duty. */
function mayRecord(ask: Ask) {
  const { isSecurity, timestamp } = ask.next as unknown as GuardPoint
  const { trackingState, offDutyAt = 0 } = (ask.live(`${LIVE_GUARDS}/${ask.caller!.uid}`) ?? {}) as LiveGuard
  const at = instantOf(timestamp) // packages of the way carry none
  if (at && trackingState === 'offduty' && +at > offDutyAt + SKEW) return false
  return (!isSecurity || isGuard(ask)) && agreed(ask, timestamp)
}

/** The same record sent once more, by a device that did not hear the answer. */
const again = ({ doc, next }: Ask) =>
  changed({ doc, next }).every((field) => field === 'timestamp' || field === 'syncedFromOffline')

/** Written once by the person that it is about, and taken out by administrators alone. */
const own = (field: string, who: (ask: Ask) => boolean) => ({
  read: (ask: Ask) => watches(ask) || (!!staff(ask) && ask.doc?.[field] === ask.caller?.uid),
  write: (ask: Ask) =>
    mayWrite(ask) &&
    (ask.next ? (!ask.doc || again(ask)) && ask.next[field] === ask.caller?.uid && who(ask) : isAdmin(ask)),
})

/** Of a photo that the page stored for this very record. Addresses of our own carry no server's name, or a test's. */
export function isOwnPhoto({ file }: Ask, address: unknown, folder: string, belongs: (name: string) => boolean) {
  if (typeof address !== 'string' || !/^(http:\/\/127\.0\.0\.1:\d+)?\/v0\//.test(address)) return false
  const name = file(address)?.name ?? ''
  return name.startsWith(`${folder}/`) && belongs(name)
}

/** It rings at the managers' telephones, with its photo: nobody sends them a picture from elsewhere. */
const isNewAlert = (ask: Ask) => {
  const { reportedBy, readBy, createdAt, evidencePhotoUrl: photo } = ask.next!
  const mine = reportedBy === ask.caller?.uid && isDeepStrictEqual(readBy, []) && isJustNow(createdAt)
  return mine && (!photo || isOwnPhoto(ask, photo, 'patrol_evidence', (name) => name.endsWith(`_${ask.id}.jpg`)))
}
const seesAlert = (ask: Ask) =>
  watches(ask) || (!!staff(ask) && ask.doc?.reportedByDepartment === staff(ask)?.department)

/** The caller has read it, too; the others stay in the list. */
const isRead = ({ doc, next, caller }: Ask) => {
  const [before, after] = [doc, next].map((alert) => new Set((alert?.readBy ?? []) as string[]))
  return (
    isDeepStrictEqual(after, before!.add(caller!.uid)) && changed({ doc, next }).every((field) => field === 'readBy')
  )
}

export const rules: Rules = {
  /** Whoever scans writes his own; heads take their own patrols out, managers all. */
  [PATROLS]: {
    read: (ask) => watches(ask) || (!!staff(ask) && ask.doc?.patrolBy === ask.caller?.uid),
    write: (ask) =>
      mayWrite(ask) &&
      (ask.next
        ? !ask.doc && ask.next.patrolBy === ask.caller?.uid
        : watches(ask) ||
          (ask.doc?.patrolBy === ask.caller?.uid && may(ask, `attendance.review:${staff(ask)?.department ?? ''}`))),
  },
  /** For the managers of the reporter's department; each adds himself to those who have read it. */
  [STRANGER_ALERTS]: {
    read: seesAlert,
    write: (ask) => mayWrite(ask) && !!ask.next && (ask.doc ? seesAlert(ask) && isRead(ask) : isNewAlert(ask)),
  },
  [GUARD_STATUS]: {
    read: (ask) => watches(ask) || (!!staff(ask) && isOwn(ask)),
    write: (ask) => mayWrite(ask) && (ask.next ? isOwn(ask) && mayReport(ask, ask.doc, ask.next) : isAdmin(ask)),
  },
  [GUARD_TRACKS]: own('employeeId', (ask) => isGuard(ask) && mayRecord(ask)),
  [GUARD_POINTS]: own('employeeId', mayRecord),
  [GUARD_EVENTS]: own('odoo_id', isGuard),
  [OWN_POINTS]: own('employeeId', mayRecord),
  [WORK_ZONES]: { read: (ask) => !!staff(ask), write: (ask) => mayWrite(ask) && watches(ask) },
  /** Who deleted positions says so, in his own name. */
  [DELETION_LOG]: { read: isAdmin, write: (ask) => isAdmin(ask) && !ask.doc && ask.next?.actorUid === ask.caller?.uid },
}
