// One step with a stored order, decided on the order as it stands and not on the list that a device has loaded.
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { instantOf } from '#utils/dates'
import { answered, db, doc, getDocs, type Query, runTransaction, serverTimestamp } from '#utils/db'

/** `step` answers the fields that it writes, or why it cannot be taken any more: that is thrown, with these words. */
export async function takeStep(id: string, step: (stored: SupplyOrder) => Record<string, unknown> | string) {
  const place = doc(db, SUPPLY_ORDERS, id)
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as SupplyOrder | undefined
    const change = stored ? step({ ...stored, id }) : 'Không tìm thấy đơn hàng'
    if (typeof change === 'string') throw new Error(change)
    transaction.update(place, { ...change, updatedAt: serverTimestamp() })
  })
}

const time = ({ createdAt }: SupplyOrder) => instantOf(createdAt ?? null)?.getTime() ?? 0
export const newestFirst = (a: SupplyOrder, b: SupplyOrder) => time(b) - time(a)

/** The orders that a query finds; a device without a network is an error, not an empty list. */
export async function readOrders(from: Query) {
  const { docs } = answered(await getDocs(from))
  return docs.map((one) => ({ ...(one.data({ serverTimestamps: 'estimate' }) as SupplyOrder), id: one.id }))
}

/** What lists show instead of the code. */
export const shortId = ({ id }: Pick<SupplyOrder, 'id'>) => id.slice(-6).toUpperCase()
export const pieces = ({ itemCount, items }: Pick<SupplyOrder, 'itemCount' | 'items'>) =>
  itemCount || items?.length || 0
/** Who gets the goods, or did. */
export const receiverOf = (order: SupplyOrder) =>
  order.deliveryType === 'department'
    ? order.delegateReceiverName || ''
    : order.receiverName || order.requesterName || ''
