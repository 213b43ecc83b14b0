// The departments for which somebody approves, and whether an order is from one of them.
import type { AppRights } from '#records/personnel'
import type { SupplyOrder } from '#records/supplies'

export interface Scope {
  ids: string[]
  names: string[]
}
interface Named {
  id: string
  name: string
}

const scopeKey = (text?: string) => (text ?? '').trim().toLowerCase()

/** Of an executive, by his rights on this page. Undefined: all departments. */
export function executiveScope(rights: AppRights | undefined, departments: readonly Named[]): Scope | undefined {
  const granted = rights?.departments ?? rights?.scopes?.departments ?? []
  if (!rights || rights.roles?.includes('admin') || !granted.length || granted.includes('*')) return
  return named(granted, departments)
}

/** The entries are ids or names. */
function named(entries: readonly string[], departments: readonly Named[]): Scope {
  const scope: Scope = { ids: [], names: [] }
  for (const entry of entries) {
    const known =
      departments.find(({ id }) => id === entry) ?? departments.find(({ name }) => scopeKey(name) === scopeKey(entry))
    if (known) scope.ids.push(known.id)
    scope.names.push(known?.name ?? entry)
  }
  return scope
}

export interface UnitHead {
  /** Administrators and the chief of the office. */
  seesAll: boolean
  /** Names and ids of the departments that the person heads. */
  heads: readonly string[]
  rights: AppRights | undefined
  /** His own department. */
  department: string | undefined
}

/** Of a unit head. Undefined: all departments. */
export function unitScope({ seesAll, heads, rights, department }: UnitHead, departments: readonly Named[]) {
  if (seesAll) return
  const granted = rights?.departments ?? rights?.scopes?.departments
  const entries = heads.length
    ? heads
    : granted?.length && !granted.includes('*')
      ? granted
      : department
        ? [department]
        : undefined
  return entries && named(entries, departments)
}

export function isInScope(order: Partial<SupplyOrder>, scope?: Scope) {
  if (!scope) return true
  const { department, departmentId, requesterDeptId } = order
  const id = departmentId || requesterDeptId
  return (
    scope.names.some((name) => scopeKey(name) === scopeKey(department)) || (id !== undefined && scope.ids.includes(id))
  )
}
