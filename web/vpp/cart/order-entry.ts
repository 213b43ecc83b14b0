// How a sent order is stored: at once, or when the network is back, also from the portal.
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { entryOf, type TypedForm } from '#utils/offline/outbox'
import { freeCode } from '#vpp/orders/free-code'

export interface SentOrder {
  id: string
  /** Its code and its time it gets when it arrives. */
  order: Omit<SupplyOrder, 'id' | 'createdAt' | 'maDK'>
  /** The cart, which comes back where the server refuses the order. */
  form: TypedForm
  /** An earlier try may have stored it with other lines: these hold. */
  again?: boolean
}

/** The codes of the orders that have arrived since this page was opened, by their ids. */
export const codes = new Map<string, string>()

export const orderEntry = entryOf<SentOrder>('donvpp', async ({ id, order, again }) => {
  const place = doc(db, SUPPLY_ORDERS, id)
  const free = await freeCode()
  const maDK = await runTransaction(db, async (transaction) => {
    const stored = await transaction.get(place)
    const updatedAt = serverTimestamp()
    if (!stored.exists()) transaction.set(place, { ...order, maDK: free, createdAt: updatedAt, updatedAt })
    else if (again) transaction.update(place, { items: order.items, itemCount: order.itemCount, updatedAt })
    return stored.exists() ? (stored.get('maDK') as string) : free
  })
  codes.set(id, maDK)
})
