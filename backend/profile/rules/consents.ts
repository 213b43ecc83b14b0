// Consent to the processing of personal data: everybody's own, with a history that only grows.
import { DELETION_REQUESTS } from '#records/consents'
import type { Rules } from '#backend/rules/index'
import { anyAccount, isAdmin, isJustNow, isOwn, seesAll } from '#backend/rules/people'

export const rules: Rules = {
  pdpConsents: {
    read: (ask) => isAdmin(ask) || isOwn(ask),
    write: (ask) => isOwn(ask) && !!ask.next,
    auditorsToo: true,
    outsiders: isOwn,
  },
  'pdpConsents/{uid}/history': {
    read: (ask) => isAdmin(ask) || ask.caller?.uid === ask.above.uid,
    write: (ask) => ask.caller?.uid === ask.above.uid && !ask.doc,
    auditorsToo: true,
    outsiders: anyAccount,
  },
  /** Requests to delete face data: filed by the person, handled by administrators. */
  [DELETION_REQUESTS]: {
    read: isAdmin,
    write: (ask) => isAdmin(ask) || (!ask.doc && ask.next?.uid === ask.caller?.uid && isJustNow(ask.next?.at)),
    auditorsToo: true,
  },
  /** What people changed about themselves: nobody alters it afterwards. */
  userProfileChanges: {
    read: (ask) => seesAll(ask) || ask.doc?.userId === ask.caller?.uid,
    write: (ask) => !ask.doc && ask.next?.userId === ask.caller?.uid,
  },
}
