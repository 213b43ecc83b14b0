// Where the goods stand on their way to the buyer, and what holds them up.
import type { Container } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import { linesOf } from '#eudr/containers/core/shipped'

export interface Compliance {
  ok: boolean
  total: number
  resolved: number
  compliant: number
  missing: number
  blank?: number
}

/** Why a lot may not leave under the regulation. */
export function whyNotCompliant({
  ok,
  total,
  missing,
  resolved,
  compliant,
  blank,
}: Compliance): { text: string; red: boolean } | undefined {
  if (ok) return undefined
  if (!total) return { text: 'Chưa khai lô vườn nguồn', red: true }
  if (blank) return { text: `${blank} hồ / ngăn nguồn chưa rõ lô vườn`, red: true }
  if (missing) return { text: `${missing}/${total} lô vườn thiếu tọa độ`, red: true }
  return { text: `${resolved - compliant} lô vườn chưa tuân thủ`, red: false }
}

/** The newest container of each lot. */
export function containersByLot(containers: readonly Container[]) {
  const found = new Map<string, Container>()
  for (const container of containers)
    for (const { lotId } of linesOf(container, () => undefined)) if (!found.has(lotId)) found.set(lotId, container)
  return found
}

export interface StatementRow {
  id: string
  code?: string
  ddsCode?: string
  orderId?: string
  orderCode?: string
  /** Missing: the statement is about the whole contract. */
  diId?: string
  diCode?: string
  status?: string
  euReferenceNumber?: string
  createdAt?: unknown
}

/** A statement about a whole contract gives way to those about its instructions. */
export const replacing = (one: StatementRow, all: readonly StatementRow[]) =>
  one.diId || !one.orderId ? [] : all.filter((other) => other.diId && other.orderId === one.orderId)

export interface LotGroup {
  factory: string
  month: string
  product: string
  count: number
}
export function groupsOfLots(lots: readonly FinishedLot[]): LotGroup[] {
  const groups = new Map<string, LotGroup>()
  for (const lot of lots) {
    const [factory, month, product] = [lot.factory || '?', lot.productionDate?.slice(0, 7) || '?', lot.product || '?']
    const key = `${factory}${month}${product}`
    const group = groups.get(key) ?? { factory, month, product, count: 0 }
    group.count++
    groups.set(key, group)
  }
  return [...groups].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, group]) => group)
}
