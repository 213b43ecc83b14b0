// Whose records somebody keeps in the older personnel list. Page, server functions and access rules ask the same.
import { type Personnel } from '#records/personnel'

/** Older records know a role that is no choice any more: "manager". */
export type Person = Omit<Personnel, 'role'> & { id?: string; role?: string }
export type Keeper = 'admin' | 'manager' | 'leader' | null

/** `teams`: ids of those that the person leads. */
export function keeperOf(me: Person | null | undefined, teams: readonly string[]): Keeper {
  if (me?.role === 'admin') return 'admin'
  if (!me?.department || me.role === 'auditor') return null
  if (me.role === 'vpp' || me.role === 'manager') return 'manager'
  return teams.length ? 'leader' : null
}

/** Only administrators touch these accounts, and make new ones. */
export const isHigher = ({ isAdmin, role }: Person) => isAdmin === true || role === 'admin' || role === 'auditor'

/** Of the same department, for a leader of his teams; and nobody keeps himself. */
export function mayKeep(me: Person | null | undefined, teams: readonly string[], person: Person): boolean {
  const keeper = keeperOf(me, teams)
  if (!keeper || keeper === 'admin') return !!keeper
  if (isHigher(person) || person.id === me!.id || person.department !== me!.department) return false
  return keeper === 'manager' || teams.includes(person.team ?? '')
}

/** What these people may make of somebody: a leader's people keep their department, team and role. */
export function mayBecome(me: Person, teams: readonly string[], next: Person): boolean {
  if (keeperOf(me, teams) === 'leader' && next.role !== 'user') return false
  return mayKeep(me, teams, next)
}
