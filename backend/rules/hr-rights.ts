// Who keeps the company's people and its organisation: administrators, and whoever has a role for it on the personnel page.
import { TEAMS } from '#records/departments'
import { EMPLOYEE_POSITIONS, type EmployeePosition, type Personnel, PERSONNEL } from '#records/personnel'
import type { PositionRole } from '#records/rights'
import { APP, EDIT, isInReach, ORGANISE, reachOf, scopeOf } from '#nhansu/core/rights'
import { allowedIn } from './app-rights'
import type { Ask } from './index'
import { changed, isAdmin, isOwn, mayWrite, positionOf, staff } from './people'

export const organises = (ask: Ask) => isAdmin(ask) || (mayWrite(ask) && allowedIn(ask, APP, ORGANISE))

/** Rights come from a global role and from grants; those stay the administrators'. So does the sign-in. */
const closed = new Set(['role', 'isAdmin', 'appRolesCache', 'username', 'email', 'lastLogin', 'lastLoginDevice'])
const ofNewPeople = new Set(['role', 'username', 'email'])

const isHigher = ({ isAdmin: marked, role }: Personnel) => marked === true || role === 'admin' || role === 'auditor'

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
  const concurrentPositions = id ? (ask.find(EMPLOYEE_POSITIONS, 'userId', '==', id) as EmployeePosition[]) : []
  return isInReach(reachOf(scope, me, leads ? [person.team!] : []), { ...person, concurrentPositions })
}

const edits = (ask: Ask) => mayWrite(ask) && allowedIn(ask, APP, EDIT)

/** Before and after the change the person is within reach. Nobody deletes people, or changes those with more rights. */
export function keepsPeople(ask: Ask) {
  const [before, next] = [ask.doc, ask.next] as (Personnel | null)[]
  if (!next || isOwn(ask) || !edits(ask)) return false
  const allowed = (name: string) => !closed.has(name) || (!before && ofNewPeople.has(name))
  if (!changed(ask).every(allowed) || isHigher(next) || (!before && next.role !== 'user')) return false
  // A department opens applications: nobody moves people into one that is not his.
  const { department = '' } = next
  const moves = department !== (before?.department ?? '')
  return (
    (!before || reaches(ask, before, ask.id)) && (moves ? reaches(ask, { department }) : reaches(ask, next, ask.id))
  )
}

/** The positions that somebody holds beside his main one. */
export function keepsPositions(ask: Ask) {
  if (isAdmin(ask)) return true
  return [ask.doc, ask.next].every((entry) => {
    const { userId } = (entry ?? {}) as EmployeePosition
    if (!entry) return true
    const person = userId && userId !== ask.caller?.uid && (ask.get(`${PERSONNEL}/${userId}`) as Personnel | null)
    return !!person && edits(ask) && !isHigher(person) && reaches(ask, person, userId)
  })
}
