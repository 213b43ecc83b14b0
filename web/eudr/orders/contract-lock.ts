// A contract with a due-diligence statement keeps what the statement declares.
import type { Order } from '#records/orders'
import type { Statement } from '#records/statements'
import { statementBook } from '#eudr/dds/statement-store'

export type StatementOfOrder = Pick<Statement, 'id' | 'code' | 'orderId'>

/** While the statements are not loaded yet, the contract's own word counts. */
export function ddsOf(order: Order | undefined): StatementOfOrder | undefined {
  if (!order) return undefined
  const named = statementBook.byId(order.ddsId)
  if (named) return named
  if (order.ddsId && !statementBook.loadedAt()) return { id: order.ddsId, code: order.ddsCode ?? '' }
  return statementBook.rows.find(({ orderId }) => orderId === order.id)
}
/** Each delivery may have its own. */
export function statementsOf(order: Order): StatementOfOrder[] {
  const own = statementBook.rows.filter(({ orderId }) => orderId === order.id)
  return own.length > 1 ? own : [ddsOf(order) ?? []].flat()
}
export const statementLabel = ({ code }: StatementOfOrder) => code || 'DDS'
