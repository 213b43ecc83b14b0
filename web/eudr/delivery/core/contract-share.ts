// What a delivery takes of its contract: all of it, or a part, beside other deliveries.
import type { Instruction, Order } from '#records/orders'
import { round, sum } from '#utils/numbers'

type Delivery = Pick<Instruction, 'id' | 'orderId' | 'tons' | 'isPart' | 'status'>

/** The other deliveries of its contract. */
const beside = ({ id, orderId }: Pick<Delivery, 'id' | 'orderId'>, deliveries: readonly Delivery[]) =>
  deliveries.filter((one) => one.id !== id && !!orderId && one.orderId === orderId && one.status !== 'cancelled')

/** Tonnes that the others leave of the contract; below 0 where they deliver more. Undefined: the contract names none. */
export function tonsLeft(
  order: Pick<Order, 'tons'> | undefined,
  delivery: Pick<Delivery, 'id' | 'orderId'>,
  deliveries: readonly Delivery[],
): number | undefined {
  return order?.tons ? round(order.tons - sum(beside(delivery, deliveries).map(({ tons = 0 }) => tons)), 3) : undefined
}

/** A delivery of the whole contract follows it when that is changed; one of several keeps what it was given. */
export const tonsNow = (
  order: Pick<Order, 'tons'> | undefined,
  stored: Delivery,
  deliveries: readonly Delivery[],
): number | undefined => (stored.isPart || beside(stored, deliveries).length ? stored.tons : order?.tons || stored.tons)
