// Whose records somebody keeps in the older personnel list. Page, server functions and access rules ask the same.
import { HEADS, highestLevel, type LevelOf } from '#nhansu/core/rights'
import { type Personnel, roleOf } from '#records/personnel'

/** Older records know a role that is no choice any more: "manager". */
export type Person = Omit<Personnel, 'role'> & { id?: string; role?: string }
export type Keeper = 'admin' | 'manager' | 'leader' | null

/** `teams`: ids of those that the person leads. */
export function keeperOf(me: Person | null | undefined, teams: readonly string[]): Keeper {
  const role = me && roleOf(me)
  if (role === 'admin') return 'admin'
  if (!me?.department || role === 'auditor') return null
  if (role === 'vpp') return 'manager'
  return teams.length ? 'leader' : null
}

/** Some older records have the administrators' role as a mark of its own, beside another one. */
export const withRole = <Someone extends Person>(person: Someone): Someone =>
  roleOf(person) === 'admin' ? { ...person, role: 'admin' } : person

/** Only administrators touch these accounts, and make new ones. */
export const isHigher = (person: Person) => ['admin', 'auditor'].includes(roleOf(person))

/** Has the person a higher position, or a role that gives more? */
function standsAbove(me: Person, person: Person, levelOf: LevelOf) {
  const own = highestLevel(me, levelOf)
  return (
    isHigher(person) ||
    (roleOf(person) === 'vpp' && roleOf(me) !== 'vpp') ||
    // Without a position of his own, a keeper counts as the head of the department.
    highestLevel(person, levelOf) < (own === Infinity ? HEADS : own)
  )
}

/** Of the same department, for a leader of his teams; and nobody keeps himself, or who stands above him. */
export function mayKeep(
  me: Person | null | undefined,
  teams: readonly string[],
  person: Person,
  levelOf: LevelOf,
): boolean {
  const keeper = keeperOf(me, teams)
  if (!keeper || keeper === 'admin') return !!keeper
  if (person.id === me!.id || person.department !== me!.department || standsAbove(me!, person, levelOf)) return false
  return keeper === 'manager' || teams.includes(person.team ?? '')
}

/** What these people may make of somebody: a leader's people keep their department, team and role. */
export function mayBecome(me: Person, teams: readonly string[], next: Person, levelOf: LevelOf): boolean {
  if (keeperOf(me, teams) === 'leader' && next.role !== 'user') return false
  return mayKeep(me, teams, next, levelOf)
}
