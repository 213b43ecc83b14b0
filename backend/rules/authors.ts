// Whose name a record bears, and who may judge a team's work. A signature is an account, its name and its day (`signsNow`); a name
// that somebody types into a register is text, as it stands on the paper that he copies.
import { type Department, DEPARTMENTS } from '#records/departments'
import { FORMER_TEAMS, type FormerTeams } from '#records/units'
import { hasLeft } from '#records/workers'
import { isFaceOf } from '#diemdanh/enrolment/core/roster'
import { addDays, today } from '#utils/dates'
import { chargesOf, inCharge } from '#backend/sanluong/rules/garden'
import type { Ask } from './index'
import { isNameOf, isOfAnother } from './names'
import { isAdmin, isLately, LATE, staff } from './people'
import { noted } from './refusal'
import { isNamed, unitsOf } from './rights-of'
import { personNow, workerAt } from './workplace'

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
  return noted(isSame || !updatedBy || signs(ask, updatedBy, updatedByName), 'in the name of somebody else')
}

/** Where pages stamp a record with the writer's account or address: with nobody else's, and whoever made it stays. */
export function isStampedByCaller({ caller, doc, next }: Ask): boolean {
  const isMine = (by: unknown) => !by || by === 'unknown' || by === caller?.uid || by === caller?.email
  if (!next) return true
  const isMade = doc ? next.createdBy === doc.createdBy : isMine(next.createdBy)
  return isMade && (next.updatedBy === doc?.updatedBy || isMine(next.updatedBy))
}

interface Place {
  idphongban?: unknown
  idbophan?: unknown
}

/** The production teams, or departments of that name, that the caller belongs to. */
function ownUnits(ask: Ask) {
  const department = ask.get(`${DEPARTMENTS}/${staff(ask)?.department || '-'}`) as Department | null
  return unitsOf(ask, department?.name || department?.tenPhongBan)
}

/** Leaders, tappers and guards find the supervisors' page in their menu, to sign there: some are chosen to judge other teams. */
function supervises(ask: Ask) {
  const { teams, points } = chargesOf(ask)
  const isOfTeam = teams.length > 0 || points.length > 0 || ownUnits(ask).some((unit) => unit.loai_donvi !== 'phongban')
  return !isOfTeam || ask.may('supervision.see')
}
const isOfUnit = (ask: Ask, code: unknown) => ownUnits(ask).some((unit) => (unit.idphongban || unit.id) === code)

/**
 * Who may write down what a team's tappers did wrong: supervisors, and who leads them, also by his position alone. What he found
 * before he went on to another team may have waited for a line.
 */
export const mayCheck = (ask: Ask, place: Place, day: unknown) =>
  supervises(ask) ||
  inCharge(ask, { ...place }) ||
  ledThen(ask, place.idphongban, day) ||
  (ask.may(`attendance.lead:${staff(ask)?.department}`) &&
    (isOfUnit(ask, place.idphongban) || !!timeThen(ask, place.idphongban, day)))

/** Of the caller's own team, or of another one while he belongs to a team himself: neither is his to accept. */
export function isOwnWork(ask: Ask, { idphongban, idbophan }: Place): boolean {
  if (isAdmin(ask)) return false
  if (inCharge(ask, { idphongban, idbophan }) || !supervises(ask)) return true
  // Some accounts tell of no team, or of a former one: the register of the workers knows it by the number.
  const worker = workerAt(ask.get, ask.caller?.uid ?? '')
  return (
    isOfUnit(ask, idphongban) || (!!worker?.idphongban && worker.idphongban === idphongban && !hasLeft(worker, today()))
  )
}

/** The caller's time in a team that he has left lately, where the day lies in it. */
function timeThen(ask: Ask, team: unknown, day: unknown) {
  const { doi = {} } = (ask.get(`${FORMER_TEAMS}/${ask.caller!.uid}`) ?? {}) as Partial<FormerTeams>
  const time = doi[String(team)]
  const { tu = '', den = '' } = time ?? {}
  return tu <= String(day) && den >= String(day) && den >= addDays(today(), -LATE) ? time : undefined
}
/** What a telephone without a line kept, of days on which its owner was still in charge of the team. */
export const ledThen = (ask: Ask, team: unknown, day: unknown): boolean => !!timeThen(ask, team, day)?.phuTrach

/** Was he of the team in these days? Who becomes a supervisor does not accept what he led before. */
export function wasOfTeam(ask: Ask, team: unknown, from: string, to = from): boolean {
  const { doi = {} } = (ask.get(`${FORMER_TEAMS}/${ask.caller!.uid}`) ?? {}) as Partial<FormerTeams>
  const { tu = '', den = '' } = doi[String(team)] ?? {}
  return !isAdmin(ask) && tu <= to && den >= from
}
export const WAS_OWN_WORK = 'Khi đó bạn còn ở đội này: nhờ người khác của tổ giám sát nghiệm thu.'

export const NOT_OWN_WORK = 'Người của đội sản xuất không tự nghiệm thu: nhờ tổ giám sát lập biên bản.'
