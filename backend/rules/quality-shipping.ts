// Delivery instructions and the books of quality certificates.
import { CERTIFICATES_LATEX, CERTIFICATES_SVR, SHIPPING_ORDERS } from '#records/quality-shipping'
import type { Rule, Rules } from './index'
import { worksInLab } from './laboratory'
import { isAdmin, staff } from './people'

/** A certificate is written once; only administrators take one out again. */
const book: Rule = { read: (ask) => !!staff(ask), write: (ask) => worksInLab(ask) && (!ask.doc || isAdmin(ask)) }

export const rules: Rules = {
  [SHIPPING_ORDERS]: {
    read: book.read,
    write: (ask) => worksInLab(ask) && (!!ask.next || isAdmin(ask) || (ask.doc?.status ?? 'pending') === 'pending'),
  },
  [CERTIFICATES_SVR]: book,
  [CERTIFICATES_LATEX]: book,
}
