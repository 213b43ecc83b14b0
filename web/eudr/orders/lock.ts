// A contract with a due-diligence statement keeps what the statement declares.
import type { Order } from '#records/orders'
import { modules } from '#utils/modules'

/** What others need to know of a due-diligence statement (`eudrDDS`). */
export interface StatementOfOrder {
  id: string
  ddsCode?: string
  status?: string
  orderId?: string
}

/** While the statements are not loaded yet, the contract's own word counts. */
export function ddsOf(order: Order | undefined): StatementOfOrder | undefined {
  if (!order) return undefined
  const { EudrDDS } = modules
  const all = EudrDDS?.getItems() ?? []
  const named = all.find(({ id }) => id === order.ddsId)
  if (named) return named
  if (order.ddsId && !EudrDDS?.daNap()) return { id: order.ddsId, ddsCode: order.ddsCode ?? '', status: '' }
  return all.find(({ orderId }) => orderId === order.id)
}
export const statementLabel = ({ ddsCode }: StatementOfOrder) => ddsCode || 'DDS'
