// What the next session will need, and which products are asked for more or less than before.
import type { OrderLine, SupplyOrder } from '#records/supplies'
import { instantOf } from '#utils/dates'
import { countOf, hasSameUnit } from './lines'

type Orders = readonly Partial<Pick<SupplyOrder, 'items'>>[]

const lineLabel = ({ name, productName }: Partial<OrderLine>) => name || productName || 'N/A'

/** How many pieces there were says nothing of how many boxes there will be. */
const isCountedBy = (one: { unit?: string }, other: { unit?: string }) =>
  !one.unit || !other.unit || one.unit === other.unit || hasSameUnit(one, other)

export interface Forecast {
  productName: string
  unit: string
  avg: number
  /** Not rounded. */
  trend: number
  forecast: number
}

/** From the approved orders of each session, the newest session first. Averages are by order line. */
export function forecastOf(sessions: readonly Orders[]): Forecast[] {
  const products = new Map<string, { productName: string; unit: string; quantities: number[] }>()
  for (const line of sessions.flat().flatMap(({ items }) => items ?? [])) {
    const productName = lineLabel(line)
    const key = line.productId || productName
    const product = products.get(key) ?? { productName, unit: line.unit || '', quantities: [] }
    products.set(key, product)
    if (isCountedBy(product, line)) product.quantities.push(Number(line.quantity) || 0)
  }
  return [...products.values()]
    .map(({ productName, unit, quantities }) => {
      const count = quantities.length
      const average = quantities.reduce((a, b) => a + b, 0) / count
      const trend = count > 1 ? (quantities[0]! - quantities[count - 1]!) / count : 0
      return {
        productName,
        unit,
        avg: Math.round(average),
        trend,
        forecast: Math.max(0, Math.round(average + trend)),
      }
    })
    .sort((a, b) => b.forecast - a.forecast)
}

export interface Change {
  name: string
  change: number
}

/** Sessions from the oldest on: the quantity of each, and the five products that rose or fell most. */
export function trendsOf(sessions: readonly { name: string; orders: Orders }[]) {
  const products = new Map<string, { first: number; last: number; unit?: string }>()
  const totals = sessions.map(({ name, orders }) => {
    const lines = orders.flatMap(({ items }) => items ?? [])
    for (const line of lines) {
      const quantity = Number(line.quantity) || 0
      const product = products.get(lineLabel(line))
      if (product && isCountedBy(product, line)) product.last = quantity
      else products.set(lineLabel(line), { first: quantity, last: quantity, unit: line.unit })
    }
    return { name, quantity: countOf(lines) }
  })
  const changes = [...products].map(([name, { first, last }]): Change => ({ name, change: last - first }))
  const rising = changes.filter(({ change }) => change > 0).sort((a, b) => b.change - a.change)
  const falling = changes.filter(({ change }) => change < 0).sort((a, b) => a.change - b.change)
  return { totals, rising: rising.slice(0, 5), falling: falling.slice(0, 5) }
}

export interface HandlingTime {
  count: number
  /** Hours. */
  totalTime: number
}
export type HandlingTimes = Record<string, HandlingTime>

/** How long orders stayed at each stage: of the signed letter's way, and of the older approval inside the page. */
export function handlingTimes(orders: readonly Partial<SupplyOrder>[]) {
  const letter: HandlingTimes = {}
  const approval: HandlingTimes = {}
  for (const { createdAt, approvals = {}, vanBanKy } of orders) {
    const { unitLeader, cvp, ld, executive, director, warehouse, received } = approvals
    const accepted = vanBanKy?.nhanLuc as SupplyOrder['createdAt'] | undefined
    const reviewed = cvp?.routedAt || cvp?.approvedAt
    const decided = ld?.approvedAt || executive?.approvedAt || director?.approvedAt
    const stays: [HandlingTimes, string, typeof createdAt | undefined, typeof createdAt | undefined][] = [
      [letter, 'Ký và nhận văn bản', createdAt, accepted],
      [letter, 'Xuất kho', accepted, warehouse?.issuedAt],
      [letter, 'Nhận hàng', warehouse?.issuedAt, received?.receivedAt],
      [approval, 'LĐĐV', createdAt, unitLeader?.approvedAt],
      [approval, 'CVP', unitLeader?.approvedAt || createdAt, reviewed],
      [approval, 'LĐ', reviewed, decided],
    ]
    for (const [into, stage, from, to] of stays) {
      const [start, end] = [instantOf(from ?? null), instantOf(to ?? null)]
      if (!start || !end || end < start) continue
      const time = (into[stage] ??= { count: 0, totalTime: 0 })
      time.count++
      time.totalTime += (end.getTime() - start.getTime()) / 3_600_000
    }
  }
  return { letter, approval }
}
