// What the roles of the personnel page allow, and whom they reach. The page and the access rules ask the same questions.
import type { AppRights, Personnel } from '#records/personnel'

export const APP = 'nhansu'

/** Changes people's records, within reach. */
export const EDIT = 'employee:edit'
/** Keeps departments, factories, positions and teams. */
export const ORGANISE = 'organisation:manage'

export interface Scope {
  type: 'department' | 'team' | 'all' | 'none'
  ids: string[]
}

/** Roles of a position come without `scopes`. */
export function scopeOf(rights: AppRights | undefined): Scope {
  const { scopes, departments } = rights ?? {}
  const offices = scopes?.departments ?? (scopes?.teams ? undefined : departments)
  if (offices?.includes('*')) return { type: 'all', ids: [] }
  if (scopes?.teams?.length && !offices?.length) return { type: 'team', ids: scopes.teams }
  if (offices) return { type: 'department', ids: offices }
  return { type: 'none', ids: [] }
}

export interface Reach {
  departments: string[]
  teams: string[]
}

/** `managed`: ids of the teams that the person leads. */
export function reachOf({ type, ids }: Scope, { department }: Personnel, managed: readonly string[]): Reach {
  return {
    departments: type === 'department' ? ids : department ? [department] : [],
    teams: type === 'team' ? ids : [...managed],
  }
}

type Placed = Pick<Personnel, 'department' | 'team'> & { concurrentPositions?: readonly { departmentId?: string }[] }

export const isInReach = ({ departments, teams }: Reach, { department, team, concurrentPositions = [] }: Placed) =>
  (!!department && departments.includes(department)) ||
  (!!team && teams.includes(team)) ||
  concurrentPositions.some(({ departmentId }) => !!departmentId && departments.includes(departmentId))

/** The level of a position, by its id: 1 is the highest. */
export type LevelOf = (positionId: string) => number | null | undefined

/** The level of who heads a department, a team or a factory; above them stand the directors. */
export const HEADS = 3

type Held = Pick<Personnel, 'position' | 'positionId' | 'assignments'>
/** All positions of somebody's record. */
export const positionsOf = ({ positionId, position, assignments }: Held) =>
  [positionId, position, ...(assignments ?? []).map((one) => one.positionId)].filter((one) => !!one) as string[]

export const highestLevel = (person: Held, levelOf: LevelOf) =>
  Math.min(...positionsOf(person).map((id) => levelOf(id) ?? Infinity))

/** Only administrators end a director's employment or give him another place. */
export const isDirector = (person: Held, levelOf: LevelOf) => highestLevel(person, levelOf) < HEADS
