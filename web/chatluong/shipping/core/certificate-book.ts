// The line that an issued certificate gets in the book of its product.
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'

export interface Issue {
  certNo: string
  certDate: string
  certRecipient: string
  contractRef: string
  lotNM: string
}

/** With the collection that it goes into. */
export function bookLine(
  order: Omit<ShippingOrder, 'id'>,
  shippingOrderId: string,
  { certNo, certDate, certRecipient, contractRef, lotNM }: Issue,
): [book: string, line: Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>] {
  const { customer, orderNo, grade, quantity, note, lotNamePallet, lotNameLoose, selectedLots } = order
  const common = { certDate, quantity: quantity || 0, customer, certRecipient, shippingOrderId, selectedLots }
  return order.productType === 'Latex'
    ? [
        CERTIFICATES_LATEX,
        { ...common, certNo, contractRef, lotNM, productType: grade || 'Zudor AD', note: note || '' },
      ]
    : [
        CERTIFICATES_SVR,
        {
          ...common,
          svrType: grade || '',
          soTT: orderNo,
          lotNamePallet: lotNamePallet || '',
          lotNameLoose: lotNameLoose || '',
        },
      ]
}
