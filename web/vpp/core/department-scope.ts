// The departments for which somebody approves, and whether an order is from one of them.
import type { AppRights } from '#records/personnel'
import type { SupplyOrder } from '#records/supplies'

interface Named {
  id: string
  name: string
}
/** An entry that names no department of today has no id. */
type Unit = Partial<Named>
export type Scope = readonly Unit[]

const scopeKey = (text?: string) => (text ?? '').trim().toLowerCase()

/**
 * Departments are renamed, and two may have one name: an order that knows the id of its department is no other one's. Older
 * orders have the name alone.
 */
export function isOfDepartment(order: Partial<SupplyOrder>, { id, name }: Unit) {
  const own = order.departmentId || order.requesterDeptId
  // Who has no department is no colleague of somebody else without one.
  return own && id ? own === id : !!scopeKey(name) && scopeKey(order.department) === scopeKey(name)
}

/** Of an executive, by his rights on this page. Undefined: all departments. */
export function executiveScope(rights: AppRights | undefined, departments: readonly Named[]): Scope | undefined {
  const granted = rights?.departments ?? rights?.scopes?.departments ?? []
  if (!rights || rights.roles?.includes('admin') || !granted.length || granted.includes('*')) return
  return named(granted, departments)
}

/** The entries are ids or names. */
const named = (entries: readonly string[], departments: readonly Named[]): Scope =>
  entries.map(
    (entry) =>
      departments.find(({ id }) => id === entry) ??
      departments.find(({ name }) => scopeKey(name) === scopeKey(entry)) ?? { name: entry },
  )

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

export const isInScope = (order: Partial<SupplyOrder>, scope?: Scope) =>
  !scope || scope.some((unit) => isOfDepartment(order, unit))
