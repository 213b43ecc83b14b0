// Managers and team leaders keep the people of their own department, in the older personnel list.
import type { Find } from '#backend/documents/typed'
import { isDeepStrictEqual } from 'node:util'
import type { Admin } from '#backend/documents/admin'
import { keeperOf, mayKeep, type Person } from '#legacy/personnel/rights'
import type { LevelOf } from '#nhansu/core/rights'
import { TEAMS } from '#records/departments'
import { levelsOf } from './hr-rights'
import type { Ask } from '#backend/rules/index'
import { type Asker, changed, isAdmin, mayWrite, staff } from '#backend/rules/people'

export const findIn = (documents: Admin) =>
  ((collection, ...where) =>
    documents.list(collection, { where: [where] }).map(({ id, data }) => ({ ...data, id }))) as Find

/** The caller as these rules know him, with the teams that he leads. */
export function peopleKeeper(ask: Asker & { find: Find }): { me: Person; teams: string[]; levelOf: LevelOf } | null {
  const person = mayWrite(ask) && staff(ask)
  // Not as long as somebody else may know his password.
  if (!person || !ask.may('people.keep:*')) return null
  const id = ask.caller!.uid
  const teams = ask.find(TEAMS, 'managerId', '==', id).map((team) => String(team.id))
  return { me: { ...person, id, role: isAdmin(ask) ? 'admin' : person.role }, teams, levelOf: levelsOf(ask) }
}

const kept = new Set(
  'hoTen name phone role department position positionId assignments team factory disabled updatedAt'.split(' '),
)
const ofLeaders = new Set('hoTen name phone position positionId assignments factory disabled updatedAt'.split(' '))

export function keepsUnitPeople(ask: Ask): boolean {
  const [before, next] = [ask.doc, ask.next] as (Person | null)[]
  const who = before && next && peopleKeeper(ask)
  if (!who) return false
  const { me, teams, levelOf } = who
  const fields = keeperOf(me, teams) === 'leader' ? ofLeaders : kept
  // Whoever lets somebody work again says so in both fields.
  const back = next.status === 'active' && !next.disabled
  if (!changed(ask).every((name) => fields.has(name) || (name === 'status' && back))) return false
  if (![before, next].every((one) => mayKeep(me, teams, { ...one, id: ask.id }, levelOf))) return false
  // Places in other departments open what those may see.
  const elsewhere = (next.assignments ?? []).filter(({ departmentId }) => departmentId !== me.department)
  const isOld = (one: unknown) => (before.assignments ?? []).some((old) => isDeepStrictEqual(old, one))
  return elsewhere.every(isOld)
}
