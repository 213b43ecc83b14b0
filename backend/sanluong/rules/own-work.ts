// Who may judge a team's work: no team accepts its own.
import { type Department, DEPARTMENTS, nameOfDepartment } from '#records/departments'
import { FORMER_TEAMS, type FormerTeams } from '#records/units'
import { hasLeft } from '#records/workers'
import { addDays, today } from '#utils/dates'
import type { Ask } from '#backend/rules/index'
import { isAdmin, LATE_DAYS, staff } from '#backend/rules/people'
import { unitsOf } from '#backend/rules/rights-of'
import { workerAt } from '#backend/rules/workplace'
import { chargesOf, inCharge } from './garden'

interface Place {
  idphongban?: unknown
  idbophan?: unknown
}

/** The production teams, or departments of that name, that the caller belongs to. */
function ownUnits(ask: Ask) {
  const department = ask.get(`${DEPARTMENTS}/${staff(ask)?.department || '-'}`) as Department | null
  return unitsOf(ask, nameOfDepartment(department))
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
 * before he went on to another team may have waited for the network.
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
  return tu <= String(day) && den >= String(day) && den >= addDays(today(), -LATE_DAYS) ? time : undefined
}
/** What a telephone without a network kept, of days on which its owner was still in charge of the team. */
export const ledThen = (ask: Ask, team: unknown, day: unknown): boolean => !!timeThen(ask, team, day)?.phuTrach

/** Was he of the team in these days? Who becomes a supervisor does not accept what he led before. */
export function wasOfTeam(ask: Ask, team: unknown, from: string, to = from): boolean {
  const { doi = {} } = (ask.get(`${FORMER_TEAMS}/${ask.caller!.uid}`) ?? {}) as Partial<FormerTeams>
  const { tu = '', den = '' } = doi[String(team)] ?? {}
  return !isAdmin(ask) && tu <= to && den >= from
}
export const WAS_OWN_WORK = 'Khi đó bạn còn ở đội này: nhờ người khác của tổ giám sát nghiệm thu.'

export const NOT_OWN_WORK = 'Người của đội sản xuất không tự nghiệm thu: nhờ tổ giám sát lập biên bản.'
