// Whose name a record bears. A signature is an account, its name and its day (`signsNow`); a name that somebody types into a
// register is text, as it stands on the paper that he copies.
import { isFaceOf } from '#diemdanh/enrolment/core/roster'
import type { Ask } from './index'
import { isNameOf, isOfAnother } from './names'
import { isLately, staff } from './people'
import { noteUnless } from './refusal'
import { isNamed } from './rights-of'
import { personNow } from './workplace'

/**
 * Does a record mean the caller, where nobody decides on himself? Some name people by their account, older ones by address or
 * user name, the attendance also by the number among the workers, or a former one. What people are called is no such name: two
 * may share it.
 */
export function isCaller(ask: Ask, name: unknown): boolean {
  const { uid, email } = ask.caller ?? {}
  const person = staff(ask) ?? {}
  const face = typeof name === 'string' ? personNow(ask.get, name) : name
  return !!uid && (isNamed(name, uid, person) || isNamed(name, uid, { email }) || isFaceOf(face, uid, person))
}

/**
 * One's own account, and nobody else's name. A name that nobody has may be one's own of before it was corrected: what
 * waited on a telephone since then is not lost.
 */
export function signs(ask: Ask, uid: unknown, name?: unknown): boolean {
  if (!ask.caller || uid !== ask.caller.uid) return false
  return !name || isNameOf(ask, uid, name) || !isOfAnother(ask, uid, name)
}

/** Days that a signature may have waited for the network. */
const LONGEST_WAIT = 7
/** A signature bears the day on which it was given: dated back it would prove what nobody had looked at by then. */
export const signsNow = (ask: Ask, uid: unknown, name: unknown, day: unknown): boolean =>
  signs(ask, uid, name) && isLately(day, LONGEST_WAIT)

/** Who is shown as the last to have changed a record. */
export function signsLastChange(ask: Ask): boolean {
  const { updatedBy, updatedByName } = ask.next ?? {}
  const isSame = updatedBy === ask.doc?.updatedBy && updatedByName === ask.doc?.updatedByName
  return noteUnless(isSame || !updatedBy || signs(ask, updatedBy, updatedByName), 'in the name of somebody else')
}

/** Where pages stamp a record with the writer's account or address: with nobody else's, and whoever made it stays. */
export function isStampedByCaller({ caller, doc, next }: Ask): boolean {
  const isMine = (by: unknown) => !by || by === 'unknown' || by === caller?.uid || by === caller?.email
  if (!next) return true
  const isMade = doc ? next.createdBy === doc.createdBy : isMine(next.createdBy)
  return isMade && (next.updatedBy === doc?.updatedBy || isMine(next.updatedBy))
}
