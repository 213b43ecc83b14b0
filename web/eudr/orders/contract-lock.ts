// A contract with a due-diligence statement keeps what the statement declares.
import type { Order } from '#records/orders'
import type { Statement } from '#records/statements'
import type {} from '#eudr/dds/dds'
import { modules } from '#utils/modules'

export type StatementOfOrder = Pick<Statement, 'id' | 'code' | 'orderId'>

/** While the statements are not loaded yet, the contract's own word counts. */
export function ddsOf(order: Order | undefined): StatementOfOrder | undefined {
  if (!order) return undefined
  const { EudrDDS } = modules
  const all = EudrDDS?.getItems() ?? []
  const named = all.find(({ id }) => id === order.ddsId)
  if (named) return named
  if (order.ddsId && !EudrDDS?.daNap()) return { id: order.ddsId, code: order.ddsCode ?? '' }
  return all.find(({ orderId }) => orderId === order.id)
}
export const statementLabel = ({ code }: StatementOfOrder) => code || 'DDS'
