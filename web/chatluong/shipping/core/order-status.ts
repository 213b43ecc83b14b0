// The way of a delivery instruction: its certificate, its signature, its delivery.
import type { ShippingOrder, ShippingStatus } from '#records/quality-shipping'
import { lotNames } from '#chatluong/terms/core/lot-identity'
import { showNumber } from '#utils/numbers'

export const statusOf = ({ status }: Pick<ShippingOrder, 'status'>): ShippingStatus => status || 'pending'

/** The paper stays as it was issued: what it does not say of the order's lots, what it says of others, and what is no longer so. */
export function offCertificate({
  quantity,
  customer,
  selectedLots,
  certifiedLots,
  certifiedQuantity = quantity || 0,
  certifiedCustomer = customer,
  correctedLots = [],
  failedLots = [],
}: ShippingOrder): string[] {
  if (!certifiedLots) {
    const failed = failedLots.filter((lot) => selectedLots.includes(lot))
    return failed.length ? [`Lô ${lotNames(failed).join(', ')} không đạt`] : []
  }
  if (!certifiedLots.length) return ['Chứng chỉ không còn trong sổ']
  const missing = selectedLots.filter((lot) => !certifiedLots.includes(lot))
  const left = certifiedLots.filter((lot) => !selectedLots.includes(lot))
  const corrected = correctedLots.filter((lot) => !failedLots.includes(lot))
  return [
    ...(certifiedQuantity === (quantity || 0) ? [] : [`Chứng chỉ ghi ${showNumber(certifiedQuantity)} tấn`]),
    ...(certifiedCustomer === customer ? [] : [`Chứng chỉ ghi khách hàng ${certifiedCustomer}`]),
    ...(missing.length ? [`Chứng chỉ không có lô ${lotNames(missing).join(', ')}`] : []),
    ...(left.length ? [`Chứng chỉ còn ghi lô ${lotNames(left).join(', ')}`] : []),
    ...(failedLots.length ? [`Sau khi cấp chứng chỉ, lô ${lotNames(failedLots).join(', ')} không đạt`] : []),
    ...(corrected.length ? [`Sau khi cấp chứng chỉ, kết quả lô ${lotNames(corrected).join(', ')} đã đổi`] : []),
  ]
}

/** Nobody signs a certificate whose lots have failed since. */
export const hasFailedLots = (order: ShippingOrder) => statusOf(order) === 'certified' && !!order.failedLots?.length

/** What to do about it while the goods are here: a certificate is not rewritten. One that nobody may sign is replaced. */
export function wayOut(order: ShippingOrder): string {
  if (!order.certifiedLots || statusOf(order) === 'delivered' || !offCertificate(order).length) return ''
  return hasFailedLots(order)
    ? 'Cần chứng chỉ khác: lập chỉ thị mới cùng số CTGH, với các lô đạt, rồi cấp.'
    : 'Cần chứng chỉ khác: nhờ quản trị viên xóa chỉ thị này, rồi lập và cấp lại.'
}

/** Where an order goes next without more ado; with a certificate it first waits for that. */
export function nextStatus(order: Pick<ShippingOrder, 'status' | 'shippingType'>): ShippingStatus | undefined {
  const status = statusOf(order)
  if (status === 'pending') return order.shippingType === 'noCert' ? 'delivered' : undefined
  return status === 'certified' ? 'signed' : status === 'signed' ? 'delivered' : undefined
}
