// The usual quantity of a product, by person and by department, and the order lines that lie far above it.
import type { SupplyOrder } from '#records/supplies'
import { lineKey } from './lines'

export interface Baseline {
  avg: number
  /** Order lines. */
  count: number
}
/** The keys: product, "_", and the requester's id or the department's name. */
export interface Baselines {
  user: Record<string, Baseline>
  dept: Record<string, Baseline>
}

export interface Anomaly {
  productId: string
  productName: string
  quantity: number
  avgQuantity: number
  /** Of the usual quantity. */
  percent: number
  source: 'cá nhân' | 'phòng ban'
  level: 'warning' | 'danger'
}

type Order = Pick<SupplyOrder, 'requesterId' | 'department' | 'items'>

export function baselinesOf(orders: readonly Order[]): Baselines {
  const [user, dept] = [new Map<string, number[]>(), new Map<string, number[]>()]
  for (const { requesterId, department, items } of orders)
    for (const line of items ?? [])
      for (const [all, whose] of [
        [user, requesterId],
        [dept, department],
      ] as const) {
        const key = `${lineKey(line)}_${whose}`
        const quantity = Number(line.quantity) || 0
        const list = all.get(key)
        if (list) list.push(quantity)
        else all.set(key, [quantity])
      }
  const mean = (all: Map<string, number[]>) =>
    Object.fromEntries(
      [...all].map(([key, list]) => [key, { avg: list.reduce((a, b) => a + b, 0) / list.length, count: list.length }]),
    )
  return { user: mean(user), dept: mean(dept) }
}

/** Lines of more than twice the usual; the order under review is among those that make the usual. */
export function anomaliesOf({ requesterId, department, items }: Order, { user, dept }: Baselines): Anomaly[] {
  return (items ?? []).flatMap((line) => {
    const key = lineKey(line)
    const own = user[`${key}_${requesterId}`]
    const isOwn = !!own && own.count >= 2
    const usual = isOwn ? own : dept[`${key}_${department}`]
    if (!usual || usual.count < 2 || line.quantity <= 2 * usual.avg) return []
    const percent = Math.round((line.quantity / usual.avg) * 100)
    return {
      productId: line.productId,
      productName: line.productName || line.name,
      quantity: line.quantity,
      avgQuantity: Math.round(usual.avg),
      percent,
      source: isOwn ? 'cá nhân' : 'phòng ban',
      level: percent > 300 ? 'danger' : 'warning',
    }
  })
}
