// The way of a delivery instruction: its certificate, its signature, its delivery.
import type { ShippingOrder, ShippingStatus } from '#records/quality-shipping'

export const statusOf = ({ status }: Pick<ShippingOrder, 'status'>): ShippingStatus => status || 'pending'

/** Where an order goes next without more ado; with a certificate it first waits for that. */
export function nextStatus(order: Pick<ShippingOrder, 'status' | 'shippingType'>): ShippingStatus | undefined {
  const status = statusOf(order)
  if (status === 'pending') return order.shippingType === 'noCert' ? 'delivered' : undefined
  return status === 'certified' ? 'signed' : status === 'signed' ? 'delivered' : undefined
}
