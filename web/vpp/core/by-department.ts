// Orders together with those of the same department: for handing out, and for decisions on a whole department.
import type { SupplyOrder } from '#records/supplies'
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

/** By the departments' names. */
export function groupByDepartment(orders: readonly SupplyOrder[]): DepartmentGroup[] {
  const groups = new Map<string, SupplyOrder[]>()
  for (const order of orders) {
    const department = order.department || NO_DEPARTMENT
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
