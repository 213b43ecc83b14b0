// Orders together with those of the same department: for handing out, and for decisions on a whole department.
import type { SupplyOrder } from '#records/supplies'
import { instantOf } from '#utils/dates'
import { byText } from '#utils/text'
import { countOf } from './lines'

export const NO_DEPARTMENT = 'Không xác định'

export interface DepartmentGroup {
  department: string
  orders: SupplyOrder[]
  /** Order lines, not products. */
  totalItems: number
  totalQuantity: number
  /** Names of the requesters. */
  users: string[]
}

type Ordered = Partial<Pick<SupplyOrder, 'department' | 'departmentId' | 'requesterDeptId' | 'createdAt'>>
const unitId = ({ departmentId, requesterDeptId }: Ordered) => departmentId || requesterDeptId || ''

/** For `codeOf`: tells departments of one name apart. */
export type CodeOf = (departmentId: string) => string

/**
 * The department of each order. Its people have ordered before and after it was renamed: the name of the newest order is that
 * of all. With `codeOf` two departments of one name bear their codes.
 */
export function namesOf<Order extends Ordered>(orders: readonly Order[], codeOf?: CodeOf) {
  const newest = new Map<string, Order>()
  const time = ({ createdAt }: Order) => instantOf(createdAt ?? null)?.getTime() ?? 0
  for (const order of orders) {
    const known = newest.get(unitId(order))
    if (unitId(order) && order.department && !(known && time(known) >= time(order))) newest.set(unitId(order), order)
  }
  const nameOf = (order: Order) => newest.get(unitId(order))?.department ?? order.department ?? ''
  const units = new Map<string, Set<string>>()
  for (const order of codeOf ? orders : [])
    if (unitId(order)) units.set(nameOf(order), (units.get(nameOf(order)) ?? new Set()).add(unitId(order)))
  return (order: Order) => {
    const name = nameOf(order)
    const isShared = name && unitId(order) && (units.get(name)?.size ?? 0) > 1
    return isShared ? `${name} (${codeOf!(unitId(order))})` : name
  }
}

/** By the departments' names. */
export function groupByDepartment(orders: readonly SupplyOrder[], codeOf?: CodeOf): DepartmentGroup[] {
  const nameOf = namesOf(orders, codeOf)
  const groups = new Map<string, SupplyOrder[]>()
  for (const order of orders) {
    const department = nameOf(order) || NO_DEPARTMENT
    const group = groups.get(department)
    if (group) group.push(order)
    else groups.set(department, [order])
  }
  return [...groups]
    .map(([department, own]) => ({
      department,
      orders: own,
      totalItems: own.reduce((sum, { items }) => sum + (items?.length ?? 0), 0),
      totalQuantity: own.reduce((sum, { items }) => sum + countOf(items), 0),
      users: [...new Set(own.map(({ requesterName }) => requesterName).filter(Boolean))],
    }))
    .sort(byText(({ department }) => department))
}
