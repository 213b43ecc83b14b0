// All orders as figures: by status, by department and by product.
import type { SupplyOrder } from '#records/supplies'
import { compareText } from '#utils/text'
import { ISSUED, READY, AWAITS_ISSUE } from '#vpp/constants'
import { type CodeOf, namesOf } from '#vpp/core/by-department'
import { getAggregatedItemsForDept, type ProductSum, sumProducts } from '#vpp/core/lines'
import { isSentBack, statusLook } from '#vpp/core/status'
import { countPieces } from '#vpp/orders/steps'

type Order = Pick<SupplyOrder, 'items' | 'itemCount' | 'department' | 'total'> &
  Partial<Pick<SupplyOrder, 'departmentId' | 'requesterDeptId' | 'createdAt'>> & { status?: string }

export interface DepartmentFigures {
  department: string
  orders: number
  pieces: number
  money: number
  issued: number
  others: number
}

/** `done`: the statuses that count as issued. By the departments' names. */
export function byDepartment(
  orders: readonly Order[],
  codeOf: CodeOf,
  done: readonly string[] = [ISSUED],
): DepartmentFigures[] {
  const all = new Map<string, DepartmentFigures>()
  const nameOf = namesOf(orders, codeOf)
  for (const order of orders) {
    const department = nameOf(order) || 'Khác'
    const sum = all.get(department) ?? { department, orders: 0, pieces: 0, money: 0, issued: 0, others: 0 }
    all.set(department, sum)
    sum.orders++
    sum.pieces += countPieces(order)
    sum.money += Number(order.total) || 0
    sum[done.includes(order.status ?? '') ? 'issued' : 'others']++
  }
  return [...all.values()].sort((a, b) => compareText(a.department, b.department))
}

/** Refused and cancelled orders count in the total alone. */
export function byStatus(orders: readonly Order[]) {
  const counts = { total: orders.length, pending: 0, approved: 0, issued: 0 }
  for (const { status = '' } of orders)
    if (status === AWAITS_ISSUE) counts.approved++
    else if (status.includes('Chờ')) counts.pending++
    else if (status.includes('Duyệt')) counts.approved++
    else if (status === ISSUED) counts.issued++
  return counts
}

export interface ProductFigures extends ProductSum {
  /** Of the total: not approved yet, approved, handed out. */
  waiting: number
  ready: number
  issued: number
}

/** What is still wanted or was handed out, by the products' names: refused and cancelled orders want nothing. */
export function byProduct(orders: readonly Order[]): ProductFigures[] {
  const wanted = orders.filter(
    ({ status }) => statusLook(status) !== 'bad' && status !== 'Đã hủy' && !isSentBack(status),
  )
  const sums = (of: (status: string) => boolean) =>
    new Map(sumProducts(wanted.filter(({ status = '' }) => of(status))).map((sum) => [sum.key, sum.totalQuantity]))
  const ready = sums((status) => READY.includes(status))
  const issued = sums((status) => statusLook(status) === 'ok')
  return getAggregatedItemsForDept(wanted).map((sum) => {
    const [isReady, isIssued] = [ready.get(sum.key) ?? 0, issued.get(sum.key) ?? 0]
    return { ...sum, ready: isReady, issued: isIssued, waiting: sum.totalQuantity - isReady - isIssued }
  })
}
