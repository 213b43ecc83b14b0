// Who keeps the company's people and its organisation: administrators, and whoever has a role for it on the personnel page.
import { isDeepStrictEqual } from 'node:util'
import { POSITIONS, TEAMS } from '#records/departments'
import {
  type Assignment,
  EMPLOYEE_POSITIONS,
  type EmployeePosition,
  type Personnel,
  PERSONNEL,
  roleOf,
  positionOf,
  employeeNumber,
} from '#records/personnel'
import type { PositionRole } from '#records/rights'
import { upperCode, workerFaceId } from '#diemdanh/enrolment/core/roster'
import { APP, isInReach, type LevelOf, reachOf, scopeOf } from '#nhansu/core/rights'
import type { Ask } from '#backend/rules/index'
import { type Asker, changed, isAdmin, isOwn, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { departmentOf, workerAt } from '#backend/rules/workplace'

/** Rights come from a global role and from grants; those stay the administrators'. So do sign-in and private data. */
const kept = new Set(
  `hoTen name employeeCode code gender dateOfBirth phone personalEmail photoUrl permanentAddress currentAddress
  placeOfBirth ethnicity religion maritalStatus emergencyContact factory department team position positionId assignments
  orderByDept hireDate contractType status disabled createdAt updatedAt`.split(/\s+/),
)
const ofNewPeople = new Set([...kept, 'role', 'username', 'email'])

/** Administrators and auditors: nobody else touches their records. */
const isHigher = (person: Personnel) => ['admin', 'auditor'].includes(roleOf(person))

/** `id`: whose other positions count, too. */
function reaches(ask: Ask, person: Personnel, id?: string) {
  const me = staff(ask)!
  const own = me.appRolesCache?.[APP]
  const ofPosition = own
    ? undefined
    : (ask.find('positionRoles', 'positionId', '==', positionOf(me) ?? '') as unknown as PositionRole[]).find(
        ({ appId }) => appId === APP,
      )
  const scope = scopeOf(own ?? (ofPosition && { departments: ofPosition.departments ?? ['*'] }))
  if (scope.type === 'all') return true
  const leads = !!person.team && ask.get(`${TEAMS}/${person.team}`)?.managerId === ask.caller!.uid
  const concurrentPositions = (id ? ['userId', 'personnelId'] : []).flatMap(
    (field) => ask.find(EMPLOYEE_POSITIONS, field, '==', id) as EmployeePosition[],
  )
  return isInReach(reachOf(scope, me, leads ? [person.team!] : []), { ...person, concurrentPositions })
}

/** Keeps the organisation of a department, or with none what all of them share: positions, factories, new departments. */
export const organises = (ask: Ask, department?: string) =>
  isAdmin(ask) || (ask.may('people.organise:*') && reaches(ask, { department }))

const edits = (ask: Ask) => ask.may('people.place')

export const levelsOf =
  ({ get }: Asker): LevelOf =>
  (position) =>
    position.includes('/') ? null : (get(`${POSITIONS}/${position}`)?.level as number | undefined)

/** By his number somebody is that worker: his team's faces come to his telephone, and with him the worker's own would go. */
function numbersWithin(ask: Ask, before: Personnel | null | undefined, next: Personnel) {
  const [was, is] = [before, next].map((one) => upperCode(employeeNumber(one))) as [string, string]
  const worker = is && is !== was ? workerAt(ask.get, workerFaceId(is)) : null
  return insist(
    !worker?.idphongban || reaches(ask, { department: departmentOf(ask, workerFaceId(is)) }),
    `Mã ${is} là của công nhân đơn vị khác: nhờ người giữ nhân sự của đơn vị đó, hoặc quản trị viên.`,
  )
}

/** Before and after the change the person is within reach. Nobody deletes people, or changes those with more rights. */
export function keepsPeople(ask: Ask) {
  const [before, next] = [ask.doc, ask.next] as (Personnel | null)[]
  if (!next || isOwn(ask) || !edits(ask)) return false
  const fields = before ? kept : ofNewPeople
  if (!changed(ask).every((name) => fields.has(name)) || isHigher(next) || (!before && next.role !== 'user'))
    return false
  // A department opens applications: nobody moves people into one that is not his.
  const { department = '' } = next
  const moves = department !== (before?.department ?? '')
  const isTheirs = (one: Assignment) =>
    [department, ''].includes(one.departmentId ?? '') ||
    !!before?.assignments?.some((old) => isDeepStrictEqual(old, one)) ||
    reaches(ask, { department: one.departmentId })
  if (!(next.assignments ?? []).every(isTheirs)) return false
  return (
    (!before || reaches(ask, before, ask.id)) &&
    (moves ? reaches(ask, { department }) : reaches(ask, next, ask.id)) &&
    numbersWithin(ask, before, next)
  )
}

/** The positions that somebody holds beside his main one. */
export function keepsPositions(ask: Ask) {
  if (isAdmin(ask)) return true
  if (!edits(ask)) return false
  const { departmentId: department } = (ask.next ?? {}) as EmployeePosition
  if (department && department !== ask.doc?.departmentId && !reaches(ask, { department })) return false
  return [ask.doc, ask.next].every((entry) => {
    const { personnelId, userId = personnelId } = (entry ?? {}) as EmployeePosition
    if (!entry) return true
    if (personnelId && personnelId !== userId) return false // it would count for both
    const person = userId && userId !== ask.caller?.uid && (ask.get(`${PERSONNEL}/${userId}`) as Personnel | null)
    return !!person && !isHigher(person) && reaches(ask, person, userId)
  })
}
