// All orders as figures: by status, and by department.
import type { SupplyOrder } from '#records/supplies'
import { compareText } from '#utils/text'
import { ISSUED, TT_SAU_KY } from '#vpp/constants'
import { pieces } from '#vpp/orders/steps'

type Order = Pick<SupplyOrder, 'items' | 'itemCount' | 'department' | 'total'> & { status?: string }

export interface DepartmentFigures {
  department: string
  orders: number
  pieces: number
  money: number
  issued: number
  others: number
}

/** `done`: the statuses that count as issued. By the departments' names. */
export function byDepartment(orders: readonly Order[], done: readonly string[] = [ISSUED]): DepartmentFigures[] {
  const all = new Map<string, DepartmentFigures>()
  for (const order of orders) {
    const department = order.department || 'Khác'
    const sum = all.get(department) ?? { department, orders: 0, pieces: 0, money: 0, issued: 0, others: 0 }
    all.set(department, sum)
    sum.orders++
    sum.pieces += pieces(order)
    sum.money += Number(order.total) || 0
    sum[done.includes(order.status ?? '') ? 'issued' : 'others']++
  }
  return [...all.values()].sort((a, b) => compareText(a.department, b.department))
}

/** Refused and cancelled orders count in the total alone. */
export function byStatus(orders: readonly Order[]) {
  const counts = { total: orders.length, pending: 0, approved: 0, issued: 0 }
  for (const { status = '' } of orders)
    if (status === TT_SAU_KY) counts.approved++
    else if (status.includes('Chờ')) counts.pending++
    else if (status.includes('Duyệt')) counts.approved++
    else if (status === ISSUED) counts.issued++
  return counts
}
