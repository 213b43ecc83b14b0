// What the executives see of a session's orders, and how long orders have waited for an approval.
import type { OrderStatus, SupplyOrder } from '#records/supplies'
import { instantOf, thisMoment } from '#utils/dates'
import { DEADLINE_HOURS, NEAR_HOURS } from '#vpp/constants'
import { type CodeOf, namesOf } from './by-department'
import { countOf } from './lines'

export interface DepartmentSum {
  department: string
  orders: number
  /** Order lines. */
  products: number
  quantity: number
}
export interface ProductCount {
  name: string
  quantity: number
  /** Order lines. */
  orders: number
}

type Order = Partial<Omit<SupplyOrder, 'status'>> & { status?: string }

const AFTER_APPROVAL = ['Chờ Xuất Kho', 'Đã Xuất Kho', 'Đã Phát']
const largest = (a: { quantity: number }, b: { quantity: number }) => b.quantity - a.quantity

/** `uid`: whose decisions are counted. */
export function executiveFigures(orders: readonly Order[], uid: string, codeOf?: CodeOf) {
  const figures = { pending: 0, approved: 0, rejected: 0, quantity: 0 }
  const departments = new Map<string, DepartmentSum>()
  const products = new Map<string, ProductCount>()
  const nameOf = namesOf(orders, codeOf)
  for (const order of orders) {
    const { status = '', approvals, items = [] } = order
    const isMine = !!uid && approvals?.ld?.userId === uid
    if (status === 'Chờ LĐ') figures.pending++
    else if (isMine && AFTER_APPROVAL.includes(status)) figures.approved++
    else if (isMine && status === 'Đã Từ Chối') figures.rejected++
    const department = nameOf(order) || 'Khác'
    const sum = departments.get(department) ?? { department, orders: 0, products: 0, quantity: 0 }
    departments.set(department, sum)
    sum.orders++
    sum.products += items.length
    sum.quantity += countOf(items)
    figures.quantity += countOf(items)
    for (const line of items) {
      const label = line.name || line.productName || 'N/A'
      const product = products.get(label) ?? { name: label, quantity: 0, orders: 0 }
      products.set(label, product)
      product.quantity += Number(line.quantity) || 0
      product.orders++
    }
  }
  return {
    ...figures,
    departments: [...departments.values()].sort(largest),
    products: [...products.values()].sort(largest),
  }
}

const mean = (sums: readonly DepartmentSum[]) =>
  sums.length ? sums.reduce((sum, { quantity }) => sum + quantity, 0) / sums.length : 0

/** In percent of the average of all departments; high above 150. */
export function withRatios(sums: readonly DepartmentSum[]) {
  const average = mean(sums)
  return sums.map((sum) => {
    const ratio = average ? Math.round((sum.quantity / average) * 100) : 0
    return { ...sum, ratio, isHigh: ratio > 150 }
  })
}

/** The largest eight for the chart, against the average of these. */
export function chartDepartments(sums: readonly DepartmentSum[]) {
  const shown = sums.slice(0, 8)
  const average = mean(shown)
  return shown.map((sum) => ({ ...sum, isHigh: sum.quantity > 1.5 * average }))
}

type Level = keyof typeof DEADLINE_HOURS
const levels: Partial<Record<OrderStatus, [level: Level, label: string]>> = {
  'Chờ LĐĐV': ['lddv', 'LĐĐV'],
  'Chờ CVP': ['cvp', 'CVP'],
  'Chờ LĐ': ['ld', 'LĐ'],
}
export const WAITING_LEVELS = Object.keys(levels)

function waitsSince({ status, approvals = {}, createdAt }: Order) {
  const { unitLeader, cvp } = approvals
  const start =
    status === 'Chờ CVP' ? unitLeader?.approvedAt : status === 'Chờ LĐ' ? cvp?.routedAt || cvp?.approvedAt : undefined
  return instantOf(start ?? null) ?? instantOf(createdAt ?? null)
}

export type Punctuality = 'onTime' | 'near' | 'overdue'

/** How many of the waiting orders are in time: in total, and by level as "LĐĐV: 2, LĐ: 1". */
export function deadlines(orders: readonly Order[], now = thisMoment(), hours = DEADLINE_HOURS) {
  const counts = {
    onTime: new Map<string, number>(),
    near: new Map<string, number>(),
    overdue: new Map<string, number>(),
  }
  for (const order of orders) {
    const [level, label] = levels[order.status as OrderStatus] ?? []
    if (!level || !label) continue
    const left = hours[level] - (now.getTime() - (waitsSince(order) ?? now).getTime()) / 3_600_000
    const bucket = counts[left < 0 ? 'overdue' : left < NEAR_HOURS ? 'near' : 'onTime']
    bucket.set(label, (bucket.get(label) ?? 0) + 1)
  }
  const result = {} as Record<Punctuality, { total: number; detail: string }>
  for (const [name, bucket] of Object.entries(counts))
    result[name as Punctuality] = {
      total: [...bucket.values()].reduce((a, b) => a + b, 0),
      detail: Object.values(levels)
        .flatMap(([, label]) => (bucket.has(label) ? `${label}: ${bucket.get(label)}` : []))
        .join(', '),
    }
  return result
}
