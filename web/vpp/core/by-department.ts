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

/** Its people have ordered before and after it was renamed: the name of the newest order is that of all. */
export function namesOf<Order extends Ordered>(orders: readonly Order[]) {
  const newest = new Map<string, Order>()
  const time = ({ createdAt }: Order) => instantOf(createdAt ?? null)?.getTime() ?? 0
  for (const order of orders) {
    const known = newest.get(unitId(order))
    if (unitId(order) && order.department && !(known && time(known) >= time(order))) newest.set(unitId(order), order)
  }
  return (order: Order) => newest.get(unitId(order))?.department ?? order.department ?? ''
}

/** By the departments' names. With `codeOf` two departments of one name are two groups, told apart by their codes. */
export function groupByDepartment(
  orders: readonly SupplyOrder[],
  codeOf?: (departmentId: string) => string,
): DepartmentGroup[] {
  const nameOf = namesOf(orders)
  const groups = new Map<string, SupplyOrder[]>()
  const units = new Map<string, Set<string>>()
  for (const order of codeOf ? orders : [])
    if (unitId(order)) units.set(nameOf(order), (units.get(nameOf(order)) ?? new Set()).add(unitId(order)))
  for (const order of orders) {
    const name = nameOf(order) || NO_DEPARTMENT
    const isShared = unitId(order) && (units.get(name)?.size ?? 0) > 1
    const department = isShared ? `${name} (${codeOf!(unitId(order))})` : name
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
