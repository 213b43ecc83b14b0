// Who may use the assistant, and whose figures he gets: by position, as the administrator has chosen, else by its name.
import type { Backend, Caller } from '#backend/services'
import { askerOf, FunctionError, type Call } from '#backend/functions/registry'
import { type Asker, isAdmin, mayWrite, staff } from '#backend/rules/people'
import { levelByName } from './levels'
import { ASSISTANT_RIGHTS, type AssistantRights } from './records'
import { unitsNamed } from '#diemdanh/enrolment/core/roster'
import {
  type Department,
  DEPARTMENTS,
  type Position,
  POSITIONS,
  nameOfDepartment,
  nameOfPosition,
} from '#records/departments'
import { COL, type ManagerMap } from '#records/garden'
import { type Personnel, roleOf, nameOfPerson, positionOf } from '#records/personnel'
import { FORMER_UNITS, type FormerUnits, type Unit } from '#records/units'
import { ownTeams } from '#sanluong/core/rights'
import { formerTeams } from '#sanluong/core/unit-team'
import { DATA_GROUPS, type DataGroup, type Level } from '#utils/assistant/protocol'

/** The person who asks. */
export interface AssistantUser {
  uid: string
  backend: Backend
  ask: Asker
  person: Personnel
  ten: string
  chucVu: string
  level: Exclude<Level, ''>
  groups: DataGroup[]
  admin: boolean
  /** Not an auditor. */
  writes: boolean
  phong: string
  tenPhong: string
  /** Codes of the teams in the person's charge. */
  teams: string[]
  /** Everything, or his own teams and factory. */
  seesTeam: (team: string) => boolean
  seesFactory: (factory: string) => boolean
}

/** Every position that somebody holds. */
export const positionsHeld = (person: Personnel) => [
  ...new Set([positionOf(person), ...(person.assignments ?? []).map(({ positionId }) => positionId)].filter(Boolean)),
]

export function levelOf({ documents }: Backend, position: string): Level {
  const chosen = documents.get<AssistantRights>(ASSISTANT_RIGHTS)?.chucVu
  if (chosen) return chosen[position] ?? ''
  const found = documents.get<Position>(`${POSITIONS}/${position}`)
  return found ? levelByName(nameOfPosition(found)) : ''
}

const applicationsOf: Record<DataGroup, string> = {
  vuon: 'sanluong',
  nhamay: 'sanxuat',
  chatluong: 'chatluong',
  nhansu: 'nhansu',
  nhienlieu: 'nhienlieu',
}

/** Null: the assistant is not for this person. */
export function assistantUserOf({ caller, backend }: { caller: Caller; backend: Backend }): AssistantUser | null {
  const { documents } = backend
  const ask: Asker = askerOf({ caller, backend })
  const person = staff(ask)
  if (!person) return null
  const admin = isAdmin(ask)
  const held = positionsHeld(person).map((id) => levelOf(backend, id!))
  // Not as long as somebody else may know his password: then `may` says less than his positions.
  const has = (one: 'congty' | 'donvi') =>
    held.includes(one) && (roleOf(person) === 'auditor' || ask.may(`assistant.${one}`))
  const level = admin || has('congty') ? 'congty' : has('donvi') ? 'donvi' : ''
  if (!level) return null

  const office = person.department ?? ''
  const department = office ? documents.get<Department>(`${DEPARTMENTS}/${office}`) : null
  const tenPhong = nameOfDepartment(department)
  const units = documents.list<Unit>(COL.doi).map(({ id, data }) => ({ code: data.idphongban || id, ...data }))
  const managed = documents.get<ManagerMap>(`${COL.config}/doi_managers`)?.map?.[caller.uid] ?? []
  const here = unitsNamed(units, tenPhong).map(({ code }) => code)
  // Who led a team that was closed is no head of an office by that.
  const former = formerTeams(documents.get<FormerUnits>(`${COL.config}/${FORMER_UNITS}`) ?? {})
  const named = here.length ? here : unitsNamed(former, tenPhong).map(({ idphongban }) => idphongban)
  const teams = [...new Set([...managed, ...ownTeams(person), ...named])]
  const factory = person.factory || department?.factory
  // Offices serve the whole company; teams and factories look at themselves.
  const seesAll = level === 'congty' || !(teams.length || factory)
  /** Whoever sees nothing of a group is not told that there is none. */
  const seesAny = (group: DataGroup) =>
    seesAll || (group === 'vuon' ? !!teams.length : !['nhamay', 'chatluong'].includes(group) || !!factory)
  const main = documents.get<Position>(`${POSITIONS}/${positionOf(person)}`)
  return {
    uid: caller.uid,
    backend,
    ask,
    person,
    ten: nameOfPerson(person),
    chucVu: nameOfPosition(main),
    level,
    groups: (Object.keys(DATA_GROUPS) as DataGroup[]).filter(
      (group) => ask.may(`open.${applicationsOf[group]}`) && seesAny(group),
    ),
    admin,
    writes: mayWrite(ask),
    phong: office,
    tenPhong,
    teams,
    seesTeam: (team) => seesAll || teams.includes(team),
    seesFactory: (one) => seesAll || (!!factory && one === factory),
  }
}

/** The same, with a refusal. */
export function requireAssistantUser(call: Call): AssistantUser {
  const found = assistantUserOf(call)
  if (!found) throw new FunctionError('PERMISSION_DENIED', 'Trợ lý AI chưa mở cho chức vụ của anh/chị.')
  return found
}
