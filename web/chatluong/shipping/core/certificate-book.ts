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
  const { customer, orderNo, grade, quantity, note, lotNamePallet, lotNameLoose, selectedLots, lotTons } = order
  const lots = { selectedLots, ...(lotTons && { lotTons }) }
  const common = { certDate, quantity: quantity || 0, customer, certRecipient, shippingOrderId, ...lots }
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

const numbersIn = (certNo: string) => [...certNo.matchAll(/(?<![\p{L}\d])\d{1,9}(?!\d)/gu)]

/** In which year's numbering a certificate stands: "023/SVR-2026" is one of 2026, also when it is issued in January. */
export function yearOfCertNo(certNo: string, certDate: string): string {
  const year = certDate.slice(0, 4)
  const named = numbersIn(certNo).map(([digits]) => digits)
  return [year, String(Number(year) - 1)].find((one) => named.length > 1 && named.includes(one)) ?? year
}

/** After "021/SVR10-2026" comes "022/SVR10-2026": neither the year nor a grade is the running number. '' when there is none. */
export function nextCertNo(taken: string, certDate: string, isTaken: (number: string) => boolean): string {
  const year = yearOfCertNo(taken, certDate)
  const running = numbersIn(taken)
    .filter(([digits]) => digits !== year)
    .at(-1)
  if (!running) return ''
  const [digits] = running
  for (let more = 1; more <= 100; more++) {
    const next = String(Number(digits) + more).padStart(digits.length, '0')
    const number = taken.slice(0, running.index) + next + taken.slice(running.index + digits.length)
    if (!isTaken(number)) return number
  }
  return ''
}
