// The way of a delivery instruction: its certificate, its signature, its delivery.
import type { ShippingOrder, ShippingStatus } from '#records/quality-shipping'
import { namesOf } from '#chatluong/terms/core/lot-identity'

export const statusOf = ({ status }: Pick<ShippingOrder, 'status'>): ShippingStatus => status || 'pending'

/** The paper stays as it was issued: what it does not say of the order's lots, and what it says of others. */
export function offCertificate({ selectedLots, certifiedLots }: ShippingOrder): string[] {
  if (!certifiedLots) return []
  if (!certifiedLots.length) return ['Chứng chỉ không còn trong sổ']
  const missing = selectedLots.filter((lot) => !certifiedLots.includes(lot))
  const left = certifiedLots.filter((lot) => !selectedLots.includes(lot))
  return [
    ...(missing.length ? [`Chứng chỉ không có lô ${namesOf(missing).join(', ')}`] : []),
    ...(left.length ? [`Chứng chỉ còn ghi lô ${namesOf(left).join(', ')}`] : []),
  ]
}

/** Where an order goes next without more ado; with a certificate it first waits for that. */
export function nextStatus(order: Pick<ShippingOrder, 'status' | 'shippingType'>): ShippingStatus | undefined {
  const status = statusOf(order)
  if (status === 'pending') return order.shippingType === 'noCert' ? 'delivered' : undefined
  return status === 'certified' ? 'signed' : status === 'signed' ? 'delivered' : undefined
}
