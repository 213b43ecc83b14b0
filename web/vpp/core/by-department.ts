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

const unitId = ({ departmentId, requesterDeptId }: SupplyOrder) => departmentId || requesterDeptId || ''

/** By the departments' names. With `codeOf` two departments of one name are two groups, told apart by their codes. */
export function groupByDepartment(
  orders: readonly SupplyOrder[],
  codeOf?: (departmentId: string) => string,
): DepartmentGroup[] {
  const groups = new Map<string, SupplyOrder[]>()
  const units = new Map<string, Set<string>>()
  for (const order of codeOf ? orders : [])
    if (unitId(order)) units.set(order.department, (units.get(order.department) ?? new Set()).add(unitId(order)))
  for (const order of orders) {
    const name = order.department || NO_DEPARTMENT
    const isShared = unitId(order) && (units.get(order.department)?.size ?? 0) > 1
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
