// Delivery instructions and the books of quality certificates.
import { CERTIFICATES_LATEX, CERTIFICATES_SVR, SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import type { Rule, Rules } from './index'
import { worksInLab } from './laboratory'
import { isAdmin, staff } from './people'

/** A line belongs to the certificate of an order, which is issued with it, and is written once; only administrators take it out. */
const book = (name: string): Rule => ({
  read: (ask) => !!staff(ask),
  write(ask) {
    if (!worksInLab(ask)) return false
    if (ask.doc || !ask.next) return isAdmin(ask)
    const id = String(ask.next.shippingOrderId)
    const order = ask.after(`${SHIPPING_ORDERS}/${id}`) as Partial<ShippingOrder> | null
    return (
      !!order?.certDate &&
      order.certDate === ask.next.certDate &&
      !ask.get(`${SHIPPING_ORDERS}/${id}`)?.certDate &&
      !ask.find(name, 'shippingOrderId', '==', id).length
    )
  },
})

export const rules: Rules = {
  [SHIPPING_ORDERS]: {
    read: (ask) => !!staff(ask),
    write: (ask) => worksInLab(ask) && (!!ask.next || isAdmin(ask) || (ask.doc?.status ?? 'pending') === 'pending'),
  },
  [CERTIFICATES_SVR]: book(CERTIFICATES_SVR),
  [CERTIFICATES_LATEX]: book(CERTIFICATES_LATEX),
}
